/*
 * Runs the repairs, quick fixes and wipes from end to end on the open till, cloud and local
 * database of the test helpers. Most tests sell or break something, run one action, and then look
 * at three things: whether the database was replaced, what is still saved in it, and what reached
 * the cloud. A witness entry written before each test tells a new database from the old one. Cloud
 * rules make chosen requests fail, and clearing them shows that the next attempt gets through. The
 * last two tests exercise only the stores behind the quick-fix assistant.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getAppState, setAppState } from '#db/app-state.ts';
import { getRow } from '#db/rows.ts';
import { downloadTextFileInBrowser } from '#platform/download.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { matchOfflinePasscode } from '#services/auth/passcodes/match.ts';
import { enqueueSecurityAuditEvent, flushSecurityAuditQueue } from '#services/auth/security-audit-queue.ts';
import { productImageService } from '#services/catalog/images/image-service.ts';
import { imageUploadQueue } from '#services/catalog/images/upload-queue.ts';
import { productService } from '#services/catalog/product-service.ts';
import { listOpenQueueItems } from '#services/outbox/queries.ts';
import { isSyncPaused } from '#services/outbox/sync-pause.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { keepCharge, openCharges } from '#services/sales/payments/online/open-charges.ts';
import { downloadAndBootstrapStore } from '#services/sync/download/store/download-store.ts';
import { getLocalStoreStatus, isSavedHere, listOutletsSavedHere } from '#services/sync/download/store/local-status.ts';
import { openImporter, setImporter } from '#services/sync/download/worker/importer.ts';
import { backupPendingUploadsBeforeUpdate } from '#services/sync/rescue/backup.ts';
import { stopSending } from '#services/sync/review/decisions.ts';
import { listReviewCards } from '#services/sync/review/review-cards.ts';
import { setPendingSaleGuard } from '#services/till/session/pending-sale.ts';
import { openQuickFixAssistant, useQuickFixStore } from '#state/quick-fix-store.ts';
import { useSyncAttentionStore } from '#state/sync-attention-store.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, demoProductId } from '#tests/cloud.ts';
import { damageTable } from '#tests/database.ts';
import { useOpenTill } from '#tests/open-till.ts';
import { signInAs } from '#tests/session.ts';
import { flushDiagnosticOutbox } from '../diagnostic-outbox.ts';
import { submitDiagnosticReport } from '../diagnostic-reports.ts';
import { fixDeviceAndWait } from './fix-device.ts';
import { clearOfflineDataAndReload } from './offline-data.ts';
import { runQuickFixAction } from './quick-fix.ts';
import { rebuildDatabase } from './rebuild.ts';
import { OUTLET_DATA_MISSING, UNSENT_SALES } from './texts.ts';

vi.mock('#platform/download.ts');

const till = useOpenTill();
const { cloud, db, storeId } = till;
const reload = vi.fn();
const HANDSHAKE = { path: '/sync/schema-handshake' };
const BOOTSTRAP = { path: '/stores/*/bootstrap' };

/**
 * The witness is not unsent work, so a rebuilt database lacks it. A database that was wiped and
 * then brought back has it again, and counts as not wiped.
 */
const wasWiped = async () => (await getAppState('witness')) === null;

beforeEach(async () => {
  await setAppState('witness', 'here');
  // The whole location is replaced by one counting function, so a reload shows up as a call and
  // the test page stays.
  vi.stubGlobal('location', { reload });
});

afterEach(() => {
  vi.unstubAllGlobals();
  // This also sets the call count of reload back to zero, on which the tests that expect exactly
  // one reload depend.
  vi.resetAllMocks();
  // A guard left on would make assertNoOpenSale stop the repair of the next test.
  setPendingSaleGuard(false);
});

test('a repair brings the outlet back, with the sale that waited in Review', async () => {
  const sale = await till.sellRice();
  // A row that waits for review is not pushed by the repair's first step. The sale therefore has
  // to survive the wipe itself, and is still unsynced at the end.
  await db.run(`UPDATE sync_queue SET sync_status = 'failed', retry_policy_reason = 'needs_review'`);
  const phases = new Set<string>();
  expect(await fixDeviceAndWait((phase) => phases.add(phase))).toMatchObject({ ok: true });
  // A Set keeps the place of the first report. 'checking' comes back after 'preparing' for the
  // second handshake, but stays second in this list.
  expect([...phases]).toEqual(['starting', 'checking', 'receiving', 'saving', 'clearing', 'preparing', 'done']);
  expect([await wasWiped(), isSyncPaused()]).toEqual([true, false]);
  expect(await getRow('stores', storeId)).not.toBeNull();
  expect(await getRow('transactions', sale)).toMatchObject({ synced: 0 });
});

test('a repair first adds a column that the file has lost, however lately one was added', async () => {
  // The second round loses the column again right after a repair, so a repair that skipped the
  // migration as recently done would fail here. A column still missing at the first handshake ends
  // the repair with updateStillNeeded.
  for (const _ of ['first', 'again']) {
    await db.exec('ALTER TABLE store_products DROP COLUMN marketplace_enabled');
    expect(await fixDeviceAndWait()).toMatchObject({ ok: true });
  }
});

test.each([
  [
    'a sale cannot go up',
    UNSENT_SALES,
    async () => {
      // Pushes keep failing, so the sale still waits after the flush and sendWhatWaits throws
      // before any handshake is made.
      await cloud.addRule({ when: { path: '/sync/push' }, do: { status: 503 }, times: 0 });
      await till.sellRice();
    },
  ],
  ['the cloud is out of reach', OUTLET_DATA_MISSING, () => till.device.setOnline(false)],
  [
    'the cloud is being updated',
    OUTLET_DATA_MISSING,
    () => cloud.addRule({ when: HANDSHAKE, do: { merge: { capability: { ok: false } } } }),
  ],
])('a repair wipes nothing while %s', async (_, error, arrange) => {
  // In the two cases without a sale nothing waits to be sent, so the repair gets as far as the
  // handshake. assertWipeWouldHelp gives the same error for a request that failed and for a cloud
  // that is not ready.
  await arrange();
  expect(await fixDeviceAndWait()).toMatchObject({ ok: false, error });
  expect(await wasWiped()).toBe(false);
});

test.each(['products', 'sync_queue'])(
  'a damaged file is replaced, and a sale that waits is kept: %s',
  async (table) => {
    const sale = await till.sellRice();
    // The backup has to exist before the damage, because a repair makes none from a damaged file.
    await backupPendingUploadsBeforeUpdate();
    await damageTable(table);
    expect(await fixDeviceAndWait()).toMatchObject({ ok: true });
    expect(await wasWiped()).toBe(true);
    // Nothing is sent first from a damaged file, so the sale comes back unsynced and its queue row
    // with it.
    expect(await getRow('transactions', sale)).toMatchObject({ synced: 0 });
    expect((await listOpenQueueItems()).map((row) => row.entity_id)).toContain(`${storeId}:${sale}`);
  },
);

test.each([
  ['with the outlet open', true],
  ['with none open', false],
])(
  'a repair whose download fails leaves a till that sells, and the next one brings all back: %s',
  async (_, isOpen) => {
    // With no open outlet the repair has no store id to go by and takes its outlets from what is
    // saved on the device.
    if (!isOpen) await secureStorage.clearCurrentStoreId();
    await cloud.addRule({ when: BOOTSTRAP, do: { status: 503 }, times: 0 });
    // The download fails before the old database is touched, so the message can promise that
    // selling goes on.
    expect(await fixDeviceAndWait()).toMatchObject({ ok: false, error: expect.stringContaining('can go on selling') });
    expect([await wasWiped(), isSavedHere(await getLocalStoreStatus(storeId))]).toEqual([false, true]);
    await cloud.clearRules();
    expect(await fixDeviceAndWait()).toMatchObject({ ok: true });
    expect([await wasWiped(), isSavedHere(await getLocalStoreStatus(storeId))]).toEqual([true, true]);
  },
);

test('with no outlet open a quick fix that finds nothing wrong touches nothing', async () => {
  await secureStorage.clearCurrentStoreId();
  // Requests are counted before and after, since the till may have downloaded its outlet already.
  // An equal count proves that the fix downloaded nothing.
  const before = (await cloud.requests('/stores/*/bootstrap')).length;
  expect(await runQuickFixAction('manual')).toMatchObject({ ok: true });
  expect([await wasWiped(), (await cloud.requests('/stores/*/bootstrap')).length]).toEqual([false, before]);
});

test('what somebody left on this device alone is still there after a repair', async () => {
  const gari = demoProductId('NP-105');
  const result = { success: false, needs_review: true, error: 'Needs review: check this.' };
  // The cloud answers every product change with a request for review, so both the new product and
  // the new price end up as review cards.
  await cloud.addRule({ when: { entity_type: 'products' }, times: 0, do: { result } });
  const { id } = await productService.create({ storeId, name: 'Fufu', priceCents: 900, stockQuantity: 5 });
  await productService.update({ id: gari, priceCents: 3300 });
  await triggerForegroundSync();
  // Sending is given up for each card, which leaves the values on this device alone.
  for (const { item } of await listReviewCards()) await stopSending(item.id);
  await cloud.clearRules();
  // The cloud would now accept the changes. This sync shows that they are neither sent nor
  // overwritten, even before the repair.
  await triggerForegroundSync();
  const shown = async () => [
    (await getRow('products', gari))?.price_cents,
    (await getRow('products', id))?.name,
    (await getRow('products', id))?.stock_quantity,
  ];
  expect(await shown()).toEqual([3300, 'Fufu', 5]);
  expect(await fixDeviceAndWait()).toMatchObject({ ok: true });
  expect(await shown()).toEqual([3300, 'Fufu', 5]);
  await triggerForegroundSync();
  expect(await shown()).toEqual([3300, 'Fufu', 5]);
  // The product was kept by this device itself: the cloud never got a row from which the repair
  // could have brought it back.
  expect(await cloud.rows('products', { id })).toEqual([]);
});

test('a repair brings back every outlet of the device, or none goes', async () => {
  const tafo = DEMO_OUTLETS.tafo.id;
  await downloadAndBootstrapStore(tafo);
  const saved = async () => (await listOutletsSavedHere()).map(({ id }) => id).sort();
  const both = [storeId, tafo].sort();
  // Only the second outlet fails. The wipe waits until all outlets have arrived, so one failure
  // keeps both in the old database.
  await cloud.addRule({ when: { path: `/stores/${tafo}/bootstrap` }, do: { status: 503 }, times: 0 });
  expect(await fixDeviceAndWait()).toMatchObject({ ok: false });
  expect([await wasWiped(), await saved()]).toEqual([false, both]);
  await cloud.clearRules();
  expect(await fixDeviceAndWait()).toMatchObject({ ok: true });
  expect([await wasWiped(), await saved()]).toEqual([true, both]);
});

test('on a till that also holds an outlet of others, a repair renews what its cashier may have, and leaves theirs', async () => {
  const tafo = DEMO_OUTLETS.tafo.id;
  await downloadAndBootstrapStore(tafo);
  // This cashier is refused the second outlet, which sends the repair from replacing the database
  // to renewing it in place.
  await signInAs('akosua');
  await till.sellRice();
  // The wrong name exists only on this device. Its disappearance proves that the cashier's own
  // outlet was downloaded again, and not just left alone.
  await db.run(`UPDATE products SET name = 'Wrong' WHERE id = ?`, [demoProductId('NP-101')]);
  expect(await fixDeviceAndWait()).toMatchObject({ ok: true });
  expect((await getRow('products', demoProductId('NP-101')))?.name).not.toBe('Wrong');
  expect((await listOutletsSavedHere()).map(({ id }) => id).sort()).toEqual([storeId, tafo].sort());
});

test('an outlet that arrives but cannot be saved leaves the till as it was, with what was sold meanwhile', async () => {
  const sales = [await till.sellRice()];
  await db.run(`UPDATE sync_queue SET sync_status = 'failed', retry_policy_reason = 'needs_review'`);
  const importer = openImporter();
  // The outlet arrives, but saving it fails, and that comes after the wipe. The repair must
  // therefore bring the old database back.
  setImporter(() => ({ ...importer, save: () => Promise.reject(new Error('No room')) }));
  let selling: Promise<unknown> | undefined;
  const result = await fixDeviceAndWait((phase) => {
    // 'preparing' is first reported right after the wipe, so this sale starts while the old
    // database is set aside. Later reports of the phase must not sell again, hence the assignment
    // only when empty.
    if (phase === 'preparing') selling ??= till.sellRice().then((sale) => sales.push(sale));
  });
  // The sale adds its id to the list when it finishes, so the list is complete only after this.
  await selling;
  expect(result).toMatchObject({ ok: false, error: expect.stringContaining('can go on selling') });
  expect([await wasWiped(), isSavedHere(await getLocalStoreStatus(storeId))]).toEqual([false, true]);
  const unsent = (await listOpenQueueItems()).map((row) => row.entity_id);
  // Both sales must be queued: the one from before the repair, and the one made after the wipe,
  // which has to move back into the old database.
  expect(unsent).toEqual(expect.arrayContaining(sales.map((sale) => `${storeId}:${sale}`)));
});

test('after a repair that was cut short people can sign in offline, and the outlet comes by itself', async () => {
  const { userId, passcode } = { userId: DEMO_PEOPLE.abena.id, passcode: DEMO_PEOPLE.abena.passcode };
  // Rebuilding without a download leaves what an interrupted repair would: a new database with the
  // sign-ins, but no outlet.
  await rebuildDatabase({ keepsSignIns: true });
  expect(await matchOfflinePasscode(db, { userId, passcode })).toMatchObject({ user: { id: userId } });
  // The failing download holds the outlet back, to show first that it is really missing.
  await cloud.addRule({ when: BOOTSTRAP, do: { status: 503 }, times: 0 });
  await triggerForegroundSync();
  expect(isSavedHere(await getLocalStoreStatus(storeId))).toBe(false);
  await cloud.clearRules();
  // No sync is started by the test after the rule is gone. The outlet has to arrive through the
  // app's own next try, so the check polls.
  await expect.poll(async () => isSavedHere(await getLocalStoreStatus(storeId))).toBe(true);
});

test('a repair first sends what was sold a moment before', async () => {
  const sale = await till.sellRice();
  expect(await fixDeviceAndWait()).toMatchObject({ ok: true });
  // Exactly one row: the sale was pushed before the wipe, and not sent a second time from the new
  // database.
  expect(await cloud.rows('transactions', { id: sale })).toHaveLength(1);
});

test.each(['receiving', 'clearing'])(
  'what is sold while the repair is %s goes along, and counts once',
  async (moment) => {
    const riceHere = async () => (await getRow('products', demoProductId('NP-101')))?.stock_quantity;
    const before = Number(await riceHere());
    let selling: Promise<string> | undefined;
    const result = await fixDeviceAndWait((phase) => {
      // A phase can be reported many times, so only its first report sells. 'receiving' falls in
      // the download, and 'clearing' after the backup has been made, so that sale cannot be in the
      // backup.
      if (phase === moment) selling ??= till.sellRice();
    });
    expect(result).toMatchObject({ ok: true });
    expect(await wasWiped()).toBe(true);
    const sale = (await selling) ?? '';
    expect(await getRow('transactions', sale)).toMatchObject({ synced: 0 });
    // The downloaded stock does not know of the sale yet, so the sale must be taken off it once.
    // With 10 bags before, 9 must show here, and still 9 after the sync below, not 10 or 8.
    expect(await riceHere()).toBe(before - 1);
    await triggerForegroundSync();
    expect(await cloud.rows('transactions', { id: sale })).toHaveLength(1);
    expect(await riceHere()).toBe(before - 1);
  },
);

test.each(['repair_device', 'update_app'] as const)('"%s" takes the till once nobody is being served', async (kind) => {
  vi.stubGlobal('__POS_NEW_VERSION_HELD__', true);
  // Two promises hold the fix at its waiting point: asked tells the test that the fix has got
  // there, and served lets it go on.
  const served = Promise.withResolvers<void>();
  const asked = Promise.withResolvers<void>();
  // A repair takes the till by wiping and an update by reloading, so either one counts.
  const isTaken = async () => (await wasWiped()) || reload.mock.calls.length > 0;
  let phase = '';
  const fix = runQuickFixAction(
    kind,
    (now) => {
      phase = now;
    },
    () => {
      asked.resolve();
      return served.promise;
    },
  );
  await asked.promise;
  // Selling must still work while the fix waits. For the repair, this sale also has to come along
  // into the new database.
  await till.sellRice();
  // Both kinds wait under 'receiving'. The repair moves to 'saving' and the update to
  // 'updating_app' only after the wait is over.
  expect([await isTaken(), phase]).toEqual([false, 'receiving']);
  served.resolve();
  expect(await fix).toMatchObject({ ok: true });
  expect(await isTaken()).toBe(true);
});

test.each(['repair_device', 'manual'] as const)('"%s" only updates an app that is too old', async (kind) => {
  vi.stubGlobal('__POS_NEW_VERSION_HELD__', true);
  // The handshake now calls the app too old. The repair turns to the update before it wipes, and
  // 'manual' gets there through its diagnosis.
  await cloud.addRule({ when: HANDSHAKE, do: { merge: { client: { drift: { kind: 'client_schema_outdated' } } } } });
  expect(await runQuickFixAction(kind)).toMatchObject({ ok: true, reloading: true });
  expect([await wasWiped(), reload.mock.calls.length]).toEqual([false, 1]);
});

test.each([
  ['nothing to install', false, 'This device still needs an app update. Quit the desktop app'],
  ['an open sale', true, 'Finish the sale first'],
])('on the desktop an update with %s ends in words', async (_, isSaleOpen, error) => {
  // This makes the app take itself for the desktop host, whose update check succeeds but names no
  // new version.
  vi.stubGlobal('desktopHostAPI', {
    isDesktopHost: true,
    getEnv: async () => ({}),
    checkForUpdates: async () => ({ ok: true }),
  });
  setPendingSaleGuard(isSaleOpen);
  const result = await runQuickFixAction('update_app');
  // A result that failed has no reloading field at all, so undefined is expected and not false.
  expect([result.ok, result.reloading, result.error]).toEqual([false, undefined, expect.stringContaining(error)]);
});

test('clearing offline data without a network hands over a file and keeps the unsent sale', async () => {
  const sale = await till.sellRice();
  const queued = (await listOpenQueueItems()).map(({ id }) => id);
  // Nothing can be pushed without a network, so the sale can only survive in the file and in the
  // new database.
  till.device.setOnline(false);
  await clearOfflineDataAndReload();
  // The second argument of the download call is searched for the sale's id, to show that the file
  // really holds the sale.
  expect(vi.mocked(downloadTextFileInBrowser).mock.calls[0]?.[1]).toContain(sale);
  // One reload, although no update can be fetched: the old screens have to go after a wipe in any
  // case.
  expect([await wasWiped(), reload.mock.calls.length]).toEqual([true, 1]);
  // The same ids in the same order mean that the queue rows were carried over, not made anew.
  expect((await listOpenQueueItems()).map(({ id }) => id)).toEqual(queued);
});

test('a wipe keeps what waits outside the outbox: a photo, an open charge, a report, a security event', async () => {
  const productId = demoProductId('NP-105');
  till.device.setOnline(false);
  const localUri = URL.createObjectURL(new Blob([new Uint8Array(2000).fill(0xff).fill(0xd8, 1, 2)]));
  await productImageService.add({ productId, storeId, localUri });
  const charge = { subject: 'cart', storeId, amountCents: 900, currency: 'GHS', reference: 'r', email: '' };
  await keepCharge({ ...charge, method: 'card', authorizationUrl: null });
  // With the page's share used up, the next report's bundle goes to the database.
  const large = { clientReportId: 'large', storeId, attempts: 0, bundle: { filler: 'x'.repeat(100_000) } };
  keyValueStorage.setJson('support:diagnostic_outbox', [large]);
  await submitDiagnosticReport({ storeId, note: 'Slow' });
  await enqueueSecurityAuditEvent({ action: 'session_lockout', entityType: 'session' });

  await clearOfflineDataAndReload();
  // The open charge is checked at once, while still offline. The photo, the report and the
  // security event are each sent by their own queue, and so are looked for in the cloud below.
  expect([await wasWiped(), openCharges()]).toMatchObject([true, [charge]]);
  till.device.setOnline(true);
  await imageUploadQueue.resume();
  expect(await cloud.rows('product_images', { product_id: productId })).toHaveLength(1);
  await flushDiagnosticOutbox();
  expect(await cloud.rows('diagnostic_reports', { client_note: 'Slow' })).toMatchObject([{ payload: { triage: {} } }]);
  await flushSecurityAuditQueue();
  expect(JSON.stringify(await cloud.requests('/stores/*/audit-events'))).toContain('session_lockout');
});

test.each([
  ['the outbox cannot be read', () => db.exec('ALTER TABLE sync_queue RENAME TO unreadable'), 'left unchanged'],
  [
    'the file cannot be saved',
    () => vi.mocked(downloadTextFileInBrowser).mockImplementation(() => expect.unreachable('No room')),
    'Could not export backup',
  ],
])('offline data stays when %s', async (_, arrange, error) => {
  await till.sellRice();
  await arrange();
  // Both cases end in saveMySalesBeforeWipe: the renamed table makes the count fail, and the
  // throwing download makes the export fail. The rebuild is not reached.
  await expect(clearOfflineDataAndReload()).rejects.toThrow(error);
  // The cleanup at the end runs on failure too, but does nothing without a wipe, so no reload is
  // counted.
  expect([await wasWiped(), reload.mock.calls.length]).toEqual([false, 0]);
});

test.each(['storage_full', 'manual'] as const)('a clean cycle leaves the assistant open for "%s"', (kind) => {
  openQuickFixAssistant(kind);
  useSyncAttentionStore.getState().clearPendingPull();
  expect(useQuickFixStore.getState()).toMatchObject({ visible: true, kind });
  // The store outlives the test, so the assistant is closed by hand for the next one.
  useQuickFixStore.getState().dismiss();
});

test('a clean cycle does not take the assistant away while its action runs, nor the reason why it failed', () => {
  openQuickFixAssistant('repair_device');
  // While an action runs, a clean cycle may not close the assistant.
  useQuickFixStore.getState().setRunning(true);
  useSyncAttentionStore.getState().clearPendingPull();
  expect(useQuickFixStore.getState()).toMatchObject({ visible: true, kind: 'repair_device' });
  // The run is over but failed, so the assistant stays open with its reason through another clean
  // cycle.
  useQuickFixStore.getState().setRunning(false, { failed: true });
  useSyncAttentionStore.getState().clearPendingPull();
  expect(useQuickFixStore.getState().visible).toBe(true);
  // Ending a run without the failed flag drops the failure, and only now does a clean cycle close
  // the assistant.
  useQuickFixStore.getState().setRunning(false);
  useSyncAttentionStore.getState().clearPendingPull();
  expect(useQuickFixStore.getState().visible).toBe(false);
});
