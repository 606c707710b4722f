/*
 * Runs the device's fiscal code against a test cloud and a test database, from stamping and
 * reprinting to credit notes, credentials and the inbox. Most tests follow one path: set how the
 * cloud will behave, act as the till would, then compare the device's rows with the cloud's. The
 * device and the session are set up anew before each test, while the cloud's behaviour is changed
 * inside the test that needs it. Stamping in the cloud may finish after the request has been
 * answered, so such results are polled for. The tables at the end check the outlet form and the
 * receipt's tax without the cloud.
 */
import { beforeEach, expect, test } from 'vitest';
import { withLocalDb } from '#db/connection.ts';
import { upsertRow } from '#db/rows.ts';
import { DEMO_OUTLETS, demoId, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice, type TestDevice } from '#tests/device.ts';
import { resetSession, signInAs } from '#tests/session.ts';
import { buildReceiptTaxSummary } from '../offered.ts';
import { catchUpFiscalEvents } from './catch-up.ts';
import { resolveEvatReceiptView } from './evat-view.ts';
import {
  loadLocalFiscalEventsForSale,
  loadReprintNeededEvents,
  loadTillFiscalBadge,
  upsertLocalFiscalEvent,
} from './events.ts';
import {
  createFiscalCreditNote,
  fiscalApiError,
  getFiscalCredentials,
  markFiscalReprintDone,
  putFiscalCredentials,
} from './fiscal-service.ts';
import {
  fetchFiscalCallback,
  fetchFiscalInbox,
  fiscalInboxActions,
  mergeFiscalInboxes,
  retryFiscalEvent,
} from './inbox.ts';
import { validateGhanaEvatForm } from './outlet-form.ts';
import { getOutletFiscalMode } from './outlet-mode.ts';
import { loadFiscalArtifactForReceipt, noteStampPrinted } from './receipt-stamp.ts';

const cloud = useTestCloud();
useTestDatabase();

const storeId = DEMO_OUTLETS.adum.id;
const [rice, riceReturn, drinks] = ['rice', 'return', 'drinks'].map((key) => demoId('transactions', key)) as string[];
let device: TestDevice;

// A new device undoes a setOnline(false) left by the test before. The person signed in here may
// mark reprints as done; tests that need someone without that right sign in again.
beforeEach(async () => {
  device = resetDevice(cloud.apiUrl);
  resetSession();
  await signInAs('abena');
});

/**
 * With no `kind` this asks for the sale's own stamp; a receiptType or returnId turns the same
 * question to a refund or a credit note.
 */
const stampOf = (saleId = rice!, kind = {}) => loadFiscalArtifactForReceipt({ storeId, saleId, ...kind });
/**
 * The key follows from the amount, so two calls with the same amount count as one request tried
 * twice, and different amounts as separate notes.
 */
const credit = (amountCents: number, idempotencyKey = `key-${amountCents}`) =>
  createFiscalCreditNote({ storeId, saleId: rice!, amountCents, idempotencyKey });

/**
 * These are the two facts isGhanaEvatOn looks up on the device: the outlet's country and a fiscal
 * mode in its tax configuration.
 */
async function switchEvatOn(): Promise<void> {
  await upsertRow('stores', { id: storeId, name: 'Adum', country_code: 'GH' });
  await upsertRow('store_settings', { store_id: storeId, tax_configuration: '{"fiscal_mode":"simulator"}' });
}

test('a till that heard no event catches up on what is open and on what has ended', async () => {
  await switchEvatOn();
  // The cloud has this sale stamped already; setting the device's copy back to 'queued' makes it
  // the open document that must catch up.
  await upsertLocalFiscalEvent({ ...(await stampOf()), status: 'queued' });
  await cloud.configure({ fiscal_outcome: 'reprint_needed', fiscal_delay_ms: 0 });
  await credit(100);
  // One is the drinks sale, which waits for its reprint from the start, the other the new credit
  // note. The device has heard of neither, yet its badge must come to 2, with pending back at 0.
  await expect.poll(() => cloud.rows('fiscal_events', { reprint_needed: 1 })).toHaveLength(2);
  await catchUpFiscalEvents(storeId);
  expect(await loadTillFiscalBadge(storeId)).toEqual({ reprintNeeded: 2, pending: 0, failed: 0 });

  // rowOf renews updated_at on every write, so equal rows show that the second run wrote nothing.
  const written = () => withLocalDb((db) => db.all('SELECT id, updated_at FROM fiscal_events ORDER BY id'));
  const before = await written();
  await catchUpFiscalEvents(storeId);
  expect(await written(), 'what has not changed is not written again').toEqual(before);
});

test('asks the cloud for a stamp once, and keeps it through a bare change of status', async () => {
  const stamp = await stampOf();
  expect(stamp).toMatchObject({ doc_type: 'sale', status: 'stamped', mode: 'simulator', line_item_count: 2 });
  // No signature, receipt number or QR payload is passed here. If the defaults of the schema were
  // written too, the next line would find the stamp gone.
  await upsertLocalFiscalEvent({ id: stamp!.id, store_id: storeId, status: 'stamped', reprint_needed: false });
  expect(await stampOf()).toEqual(stamp);
  // Both calls of stampOf are done by now, so a single request means that the second was answered
  // from the device.
  expect(await cloud.requests('/stores/*/fiscal/sales/*')).toHaveLength(1);
});

test("a refund's slip never carries the stamp of the sale or of another refund", async () => {
  // The device holds the sale's stamp alone, so while offline there is a wrong stamp within reach,
  // and the refund must still get null.
  await upsertLocalFiscalEvent((await cloud.rows('fiscal_events', { sale_id: rice!, doc_type: 'sale' }))[0]);
  const refund = { receiptType: 'Return Receipt' };
  device.setOnline(false);
  expect(await stampOf(rice, refund)).toBeNull();
  device.setOnline(true);
  expect(await stampOf(rice, refund)).toMatchObject({ doc_type: 'refund', return_id: riceReturn });
  // The cloud has a refund for this sale, but for another return; its stamp must not stand in for
  // the one asked for.
  expect(await stampOf(rice, { returnId: 'a-later-return' })).toBeNull();
});

// The first person lacks the right to mark a reprint: the cloud's 403 is swallowed and the slip
// stays owed. The second has the right, and the updated document clears the badge.
test.each([
  ['akosua', 1],
  ['abena', 0],
] as const)("%s's mark leaves %i slips to reprint", async (person, reprintNeeded) => {
  await signInAs(person);
  // Asking for the stamp first brings the document onto the device; without it the badge would
  // have nothing to count.
  await markFiscalReprintDone(storeId, (await stampOf(drinks))!.id);
  expect(await loadTillFiscalBadge(storeId)).toEqual({ reprintNeeded, pending: 0, failed: 0 });
});

test('everybody sees that a colleague has printed a slip, also one that came out while there was no line', async () => {
  await switchEvatOn();
  await signInAs('akosua');
  const slip = (await stampOf(drinks))!;
  device.setOnline(false);
  // Without a line only the device learns of the print. The slip stays on the reprint list, now
  // with a time.
  await noteStampPrinted(slip);
  const [printed] = await loadReprintNeededEvents(storeId);
  expect(printed).toMatchObject({ id: slip.id, reprinted_at: expect.any(String) });
  device.setOnline(true);
  await catchUpFiscalEvents(storeId);
  await signInAs('abena');
  const { needs_you } = await fetchFiscalInbox(storeId);
  // The time must be the very one noted offline, not that of the catching up. The flag stays set
  // because the person who printed had no right to clear it.
  expect(needs_you).toMatchObject([{ id: slip.id, reprinted_at: printed?.reprinted_at, reprint_needed: true }]);
});

test('the till prints the stamp that the simulator gives the sale later', async () => {
  const sale = { transaction_date: Date.parse('2026-03-10T09:08:07Z') };
  // The seed is the sale's id. The till and the cloud's simulator must derive the same QR payload
  // from it, or the printed slip would not match the stamp that follows.
  const preview = { outletMode: 'simulator', previewSeed: rice, sale };
  const { qrPayload, blockLines } = resolveEvatReceiptView(null, true, preview);
  expect(blockLines).toContainEqual(expect.stringMatching(/^DATE & TIME: +10\/03\/2026, 09:08:07$/));
  expect((await stampOf())?.qr_payload).toBe(qrPayload);
});

test('a credit note whose answer was lost is made once, and notes never add up to the whole invoice', async () => {
  // The cloud carries out the request and then drops the answer, so the till sees a failure
  // although the note exists.
  await cloud.addRule({ when: { path: '/stores/*/fiscal/credit-notes' }, do: { drop: 'after' } });
  await credit(30_000).catch(() => {});
  // Same amount, hence the same key 'key-30000': the cloud recognises the request and makes no
  // second note.
  await credit(30_000);
  expect(await cloud.rows('fiscal_events', { doc_type: 'credit_note' })).toHaveLength(1);
  // 30,000 and 5,200 make 35,200 cents, which the cloud refuses as voiding the whole sale, though
  // the second note alone is far smaller.
  expect(await credit(5200).catch(fiscalApiError)).toMatchObject({ code: 'VOID_WHOLE_SALE_FORBIDDEN' });
});

test.each([
  ['failed', 'retry', retryFiscalEvent],
  ['callback_needed', 'callback', fetchFiscalCallback],
] as const)('a document that is %s waits in the inbox until its %s', async (fiscal_outcome, action, act) => {
  await cloud.configure({ fiscal_outcome, fiscal_delay_ms: 0 });
  await credit(1200);
  const stuck = async () => (await fetchFiscalInbox(storeId)).needs_you.find((event) => event.credit_note_id);
  await expect.poll(stuck).toMatchObject({ needs_you_reason: fiscal_outcome });
  const event = (await stuck())!;
  // The same event offers its one action to a person who may act and nothing to one who may not.
  expect([fiscalInboxActions(event, true), fiscalInboxActions(event, false)]).toEqual([[action], []]);

  // The outcome has to change before the action, or the document would get stuck again in the same
  // way.
  await cloud.configure({ fiscal_outcome: 'stamped' });
  await act(storeId, event.id);
  await expect.poll(async () => (await stampOf(rice, { receiptType: 'Credit Note' }))?.status).toBe('stamped');
  const { tax_picture } = await fetchFiscalInbox(storeId);
  expect(tax_picture).toMatchObject({ credit_notes_cents: 200, stamped_cents: tax_picture.net_collected_cents });
  // The sale, its refund and the new credit note. They reached the device through stampOf, since
  // the inbox actions write nothing there.
  expect(await loadLocalFiscalEventsForSale(storeId, rice!)).toHaveLength(3);
});

test('the sandbox needs its key, never tells it, goes stale, and is not switched off unawares', async () => {
  const sandbox = { enabled: true, mode: 'sandbox', tin: 'C001', branch: '1' } as const;
  await expect(putFiscalCredentials(storeId, sandbox)).rejects.toThrow('need a security key');
  await putFiscalCredentials(storeId, { ...sandbox, security_key: 'secret' });
  expect(await getFiscalCredentials(storeId)).toEqual({ ...sandbox, has_key: true });
  // Both credential calls pass the mode on to cacheOutletFiscalMode; this test writes no settings
  // row itself.
  expect(await getOutletFiscalMode(storeId)).toBe('sandbox');

  await credit(100);
  expect((await fetchFiscalInbox(storeId)).in_flight).toMatchObject([{ status: 'sent' }]);
  // Five hours exceed the inbox's default of four, so the document moves from in_flight to
  // needs_you. As it was already sent, the action is a callback and not a retry.
  await cloud.advanceClock(5 * 3_600_000);
  expect(fiscalInboxActions((await fetchFiscalInbox(storeId)).needs_you[0]!, true)).toEqual(['callback']);

  const off = { ...sandbox, enabled: false };
  const refusal = await putFiscalCredentials(storeId, off).catch(fiscalApiError);
  // The open credit note is the one pending document. Switching off goes through once
  // confirm_disable acknowledges it.
  expect(refusal).toMatchObject({ code: 'FISCAL_PENDING_EVENTS', pending: 1 });
  expect(await putFiscalCredentials(storeId, { ...off, confirm_disable: true })).toMatchObject({ enabled: false });
});

test('merges the inboxes of outlets, however little each answers', async () => {
  const answers = [
    {},
    { mode: 'simulator', tax_picture: { collected_cents: 1000, stamped_cents: 900 }, needs_you: [{ id: 'undated' }] },
    {
      mode: 'live',
      enabled: true,
      tax_picture: { collected_cents: 500, refunds_cents: 200 },
      needs_you: [{ id: 'dated', created_at: '2026-01-01' }],
    },
  ];
  // The outlet's id is the third piece of '/stores/1/fiscal/inbox' split at the slashes, so outlet
  // '1' gets answers[1].
  resetDevice(({ path }) => answers[Number(path.split('/')[2])]);
  // Collected 1000 + 500 less 200 of refunds is 1300; 900 of that is stamped, which leaves 400.
  // Two different modes become 'mixed', and the undated event sorts last.
  expect(mergeFiscalInboxes(await Promise.all(['0', '1', '2'].map((id) => fetchFiscalInbox(id))))).toMatchObject({
    mode: 'mixed',
    enabled: true,
    needs_you: [{ id: 'dated' }, { id: 'undated' }],
    tax_picture: { net_collected_cents: 1300, unstamped_cents: 400 },
  });
});

test.each([
  [{ fiscalMode: 'sandbox', fiscalTin: ' ' }, true],
  [{ fiscalMode: 'simulator', fiscalTin: ' ' }, false],
  [{ fiscalMode: 'live', fiscalHasKey: false }, true],
  [{ fiscalMode: 'live' }, false],
  [{ fiscalMode: 'live', fiscalTin: '', code: '1-NG' }, false],
])('the outlet form with %o is refused: %s', (fields, refused) => {
  // This form is complete, so each row above shows the effect of its own change: a blank TIN is
  // refused for the sandbox but not for the simulator, and an outlet outside Ghana passes even
  // without one.
  const form = { code: '1-GH', taxIncluded: true, fiscalHasKey: true, fiscalTin: 'C001', fiscalBranch: '1' };
  expect(validateGhanaEvatForm({ ...form, ...fields }) !== null).toBe(refused);
});

const tax_breakdown = {
  components: [
    { code: 'vat', cents: 300 },
    { code: 'nhil', cents: 0 },
  ],
};

// A tax of 0 that is given outright wins over the breakdown's 300. Without it the breakdown
// counts, less its zero component. With neither, the tax is what the items leave of the total:
// 11,500 - 10,000 = 1,500.
test.each([
  [
    { tax_cents: 0, tax_breakdown },
    { taxCents: 0, subtotalCents: 11_500 },
  ],
  [{ metadata: { tax_breakdown } }, { taxCents: 300, components: [{ code: 'VAT', cents: 300 }] }],
  [{ items: [{ subtotal_cents: 10_000 }] }, { taxCents: 1500, subtotalCents: 10_000 }],
])('the tax of a receipt with %j', (fields, summary) => {
  expect(buildReceiptTaxSummary({ total_amount_cents: 11_500, ...fields })).toMatchObject(summary);
});
