// The healers against the local cloud.
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { deleteAppState, getAppState, setAppState } from '#db/app-state.ts';
import { resetDatabaseConnection, sharedDb } from '#db/connection.ts';
import { type LocalDataEvent, localDataEvents } from '#db/events.ts';
import { getRow, insertRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { SqlParams } from '#db/types.ts';
import { catalogDownloadKey } from '#services/catalog/catalog-keys.ts';
import { recordCreditTransaction } from '#services/customers/ledger/ledger.ts';
import { DEMO_OUTLETS, type DemoOutletKey, demoProductId, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { queueChange } from '#tests/outbox.ts';
import { column } from '#tests/pulled-rows.ts';
import { resetSession, signInAs } from '#tests/session.ts';
import { save } from '../../../../cloud/core/rows.ts';
import { movement } from '../../../../cloud/testing/operations.ts';
import { downloadAndBootstrapStore } from '../download/store/download-store.ts';
import {
  countLocalSellableListings,
  getLastLocalIntegrityReport,
  localSellableMembershipDigest,
  localSellableValueDigest,
} from '../offered.ts';
import { setOplogChangefeedCapability } from '../pull/oplog-cursor.ts';
import { pullDuringCycle } from '../pull/pull.ts';
import { refreshCatalogFromServer } from './catalog-refresh.ts';
import { refreshCreditFromServer } from './credit-refresh.ts';
import { runIntegrityAfterSyncCycle, runLocalDataIntegrity } from './integrity.ts';
import { getLastPullServerCounts } from './server-counts.ts';
import { refreshBalancesFromServer } from './stock-refresh.ts';

// However slow the machine, a pass here waits for its download. The simulation's stories cover the slow line.
vi.mock('#lib/async.ts', async (original) => ({
  ...(await original<object>()),
  // Hands back the pending promise itself, so no time limit applies in these tests.
  withTimeoutOr: <T>(pending: Promise<T>) => pending,
}));

const db = useTestDatabase();
const cloud = useTestCloud();
const rice = demoProductId('NP-101');
/**
 * The requests counted under this path include the one that `open` makes, so a count of 1 means
 * that no healer downloaded anything.
 */
const SNAPSHOT = '/stores/*/bootstrap';
let storeId: string;

beforeEach(() => {
  resetDevice(cloud.apiUrl);
  resetSession();
  setOplogChangefeedCapability(true);
});

/**
 * Signing in comes first, because it yields the store id that the download needs.
 */
async function open(outlet: DemoOutletKey = 'adum') {
  ({ storeId } = await signInAs('abena', outlet));
  await downloadAndBootstrapStore(storeId);
}

/** The ids of the reconcilers that healed something. */
async function cycle(): Promise<string[]> {
  // The pull goes first, so that the pass has its counts to compare with. A pass that did not take
  // place gives an empty list. Errors are checked here, so an empty list cannot hide a reconciler
  // that failed.
  const { pullSuccess } = await pullDuringCycle();
  const { results = [] } = (await runIntegrityAfterSyncCycle({ pullSuccess, storeId })) ?? {};
  expect(results.filter(({ error }) => error)).toEqual([]);
  return results.filter(({ healed }) => healed > 0).map(({ id }) => id);
}

/**
 * More than 500 cents, so that a payment of 500 still leaves a debt. The demo data must hold such
 * a customer.
 */
const aDebtor = async () =>
  (await db.first<{ id: string; cents: number }>(
    'SELECT id, credit_balance_cents AS cents FROM customers WHERE store_id = ? AND credit_balance_cents > 500',
    [storeId],
  ))!;

/**
 * Writes the outbox row directly, with the entity's id as its own id, so an entity can be queued
 * only once this way.
 */
const queue = (entity_type: string, entity_id: string, payload = '{}') =>
  insertRow('sync_queue', { id: entity_id, entity_type, entity_id, operation: 'update', payload });

test.each<DemoOutletKey>(['adum', 'tafo'])(
  'a sound copy of %s is left alone, and no table read whole',
  async (outlet) => {
    await open(outlet);
    await runLocalDataIntegrity({ trigger: 'startup' });
    expect(await cycle()).toEqual([]);
    expect(await cloud.requests(SNAPSHOT)).toHaveLength(1);
    // The device's own count and digest must equal what the cloud sent with the pull. If the two
    // were computed differently, each cycle would see drift in a sound copy.
    expect([await countLocalSellableListings(db, storeId), await localSellableMembershipDigest(db, storeId)]).toEqual([
      getLastPullServerCounts()?.products,
      getLastPullServerCounts()?.products_id_digest,
    ]);

    // Drops the planner's statistics and makes SQLite reload them, so that the plans below do not
    // depend on how small the demo tables are.
    await db.exec('DELETE FROM sqlite_stat1; ANALYZE sqlite_schema');
    const spies = (['all', 'first', 'run'] as const).map((method) => vi.spyOn(sharedDb, method));
    await runIntegrityAfterSyncCycle({ pullSuccess: true, storeId });
    // The calls are copied and the spies taken off before the EXPLAIN queries run, so those are
    // not counted among the statements of the pass.
    const statements = spies.flatMap((spy) => [...spy.mock.calls] as [string, SqlParams][]);
    for (const spy of spies) spy.mockRestore();
    const steps: string[] = [];
    for (const [sql, params] of statements) {
      steps.push(
        ...(await db.all<{ detail: string }>(`EXPLAIN QUERY PLAN ${sql}`, params)).map(({ detail }) => detail),
      );
    }
    // A step is wide if it scans a table, or searches by the store or location alone, which can
    // match nearly the whole table on a device with one outlet. So `(store_id=?)` counts, and
    // `(store_id=? AND id=?)` does not. Constant rows, json_each, the aliases `s` and `ss`, and
    // scans through the two kinds of index named here are let through.
    const isWide =
      /^SCAN (?!CONSTANT|json_each |s$|.*(_unsynced|_without_stage)$)|^SEARCH (?!ss ).*\((store_id|location_id)=\?\)$/;
    // Without this, a pass that recorded no statements would satisfy the next check with an empty
    // list.
    expect(steps.length).toBeGreaterThan(10);
    expect(steps.filter((step) => isWide.test(step))).toEqual([]);
  },
);

test('a balance that the cloud holds without ledger rows reaches the till, whose clock was set back', async () => {
  await open();
  // A last refresh that lies in the future is what a clock set back leaves behind. It must not
  // hold the refresh off until 2099.
  await setAppState('local_integrity:last_server_credit_refresh', '2099-01-01T00:00:00.000Z');
  const { id, cents } = await aDebtor();
  const setInCloud = (credit_balance_cents: number) =>
    cloud.cloud.write(() => save(cloud.cloud, 'customers', { id, credit_balance_cents }));
  setInCloud(cents + 1234);
  // Listening starts before the cycle. The event of the pass itself comes last, after all
  // reconcilers, and names only the tables of those that healed.
  const heard: LocalDataEvent[] = [];
  onTestFinished(localDataEvents.subscribe((event) => heard.push(event)));
  expect(await cycle()).toEqual(['server_credit_authority']);
  expect((await getRow('customers', id))?.credit_balance_cents).toBe(cents + 1234);
  expect(heard.at(-1)).toMatchObject({
    reason: 'local-integrity:post_sync',
    tables: ['customers', 'credit_transactions'],
  });

  // The cloud changes again, but the refresh has just run, so the cycle leaves the till's balance
  // alone. A manual pass does not wait for the interval.
  setInCloud(cents);
  expect(await cycle(), 'within five minutes').toEqual([]);
  await runLocalDataIntegrity({ trigger: 'manual' });
  expect((await getRow('customers', id))?.credit_balance_cents).toBe(cents);
});

test('a balance that goes wrong right after a refresh is not taken for agreed', async () => {
  await open();
  const { id, cents } = await aDebtor();
  const spoil = () =>
    withDbTransaction((tx) => tx.run('UPDATE customers SET credit_balance_cents = 77 WHERE id = ?', [id]));
  await spoil();
  // Spoils the balance again as soon as the refresh announces itself, while the pass is still
  // going on. It stops listening first, so the refresh of the later cycle is not spoiled too.
  const stop = localDataEvents.subscribe(({ reason }) => {
    if (reason !== 'snapshot-refresh') return;
    stop();
    void spoil();
  });
  // The refresh counts as healed although the balance is wrong again by the end. The pass must not
  // record this state as the one that agrees with the cloud, or the next comparison would find
  // nothing to do.
  expect(await cycle()).toEqual(['server_credit_authority']);
  expect((await getRow('customers', id))?.credit_balance_cents).toBe(77);

  // Removing the time of the last refresh stands for the interval having passed.
  await deleteAppState('local_integrity:last_server_credit_refresh');
  expect(await cycle(), 'five minutes later').toEqual(['server_credit_authority']);
  expect((await getRow('customers', id))?.credit_balance_cents).toBe(cents);
});

test('a payment holds the credit refresh off while it is sent, and outlives it in Review', async () => {
  await open();
  const { id, cents } = await aDebtor();
  await recordCreditTransaction(id, storeId, -500, 'payment');
  // Even a forced refresh waits here: the snapshot does not know the payment yet and would put the
  // old balance back.
  expect(await refreshCreditFromServer(storeId, { force: true })).toMatchObject({ skipReason: 'pending_outbox' });
  // In Review the payment is no longer on its way, so the refresh may run. It must still keep the
  // 500 off the balance: the cloud says `cents`, and the till shows `cents - 500`.
  await db.run(`UPDATE sync_queue SET sync_status = 'failed', retry_policy_reason = 'needs_review'`);
  expect(await cycle()).toEqual([]);
  expect(await refreshCreditFromServer(storeId, { force: true })).toMatchObject({ skipped: false });
  expect((await getRow('customers', id))?.credit_balance_cents).toBe(cents - 500);
  // The payment's own ledger row must survive the replacement by the snapshot as well. It is found
  // through the outbox entry that names it.
  expect(
    await column('SELECT id FROM credit_transactions WHERE id IN (SELECT entity_id FROM sync_queue)'),
  ).toHaveLength(1);
});

// The two outlets keep their stock in different tables, so the same miscount of 3 must be healed
// by a different reconciler at each.
test.each<[DemoOutletKey, string, string, string]>([
  ['adum', 'inventory_balances', 'quantity_base', 'server_balances_authority'],
  ['tafo', 'inventory', 'quantity', 'server_inventory_authority'],
])("miscounted stock at %s is set to the cloud's", async (outlet, table, quantity, reconciler) => {
  await open(outlet);
  // `total` gives 0 for no rows, where `sum` would give null, so the comparison always has a
  // number.
  const read = () => column(`SELECT total(${quantity}) FROM ${table} WHERE product_id = '${rice}'`);
  const before = await read();
  await db.run(`UPDATE ${table} SET ${quantity} = ${quantity} + 3 WHERE product_id = ? AND store_id = ?`, [
    rice,
    storeId,
  ]);
  // Exactly one reconciler may report a heal. At tafo this also shows that the floor's ledger
  // reconciler stands back once the cloud's figure has been applied.
  expect(await cycle()).toEqual([reconciler]);
  expect(await read()).toEqual(before);
});

test('a stock movement that waits in Review is no drift, and costs no download', async () => {
  await open('tafo');
  // The till is 2 below the cloud, and the movement waiting in Review accounts for just those 2.
  // Without it the same difference would be drift.
  await db.run('UPDATE inventory SET quantity = quantity - 2 WHERE product_id = ?', [rice]);
  const inReview = { sync_status: 'failed', retry_policy_reason: 'needs_review' } as const;
  await queueChange('inventory', `${storeId}:${rice}`, { quantity_change: -2 }, inReview);
  expect(await cycle()).toEqual([]);
  expect(await cloud.requests(SNAPSHOT)).toHaveLength(1);
});

test("a pull that brings no counts is not compared with the last one's", async () => {
  await open();
  // This cycle leaves the counts of a good pull behind. The movement pushed next makes them out of
  // date, and the pull after it is refused, so comparing with the old counts would prove nothing.
  await cycle();
  await (await cloud.signIn('kwabena')).push(movement(-2));
  await cloud.addRule({ when: { path: '/sync/pull' }, do: { status: 503, body: { error: 'oplog_unavailable' } } });
  expect(await cycle()).toEqual([]);
  expect(await cloud.requests(SNAPSHOT)).toHaveLength(1);
});

test('a download that fails is not begun again at the next cycle', async () => {
  await open();
  await db.run('UPDATE customers SET credit_balance_cents = 77 WHERE id = ?', [(await aDebtor()).id]);
  await cloud.addRule({ when: { path: SNAPSHOT }, do: { status: 404, body: {} } });
  // One download belongs to `open` and one to the first cycle. The other two cycles see the same
  // wrong balance, but must not try again.
  for (const _ of [1, 2, 3]) await cycle();
  expect(await cloud.requests(SNAPSHOT)).toHaveLength(2);
});

test('a missing snapshot does not wipe the floor', async () => {
  await open();
  const before = await column('SELECT count(*) FROM inventory_balances');
  await cloud.addRule({ when: { path: SNAPSHOT }, do: { status: 404, body: {} } });
  // The refresh is forced, so only the check for an empty snapshot stands between the 404 and the
  // stock rows.
  expect(await refreshBalancesFromServer(storeId, { force: true })).toMatchObject({
    skipReason: 'empty_server_snapshot',
  });
  expect(await column('SELECT count(*) FROM inventory_balances')).toEqual(before);
});

test('at start stock follows a movement that it missed, but none that the cloud has vouched for', async () => {
  await open('tafo');
  const stock = async () => (await getRow('inventory', { product_id: rice, store_id: storeId }))?.quantity;
  // The date in 2099 puts these movements after all others, so a ledger that is replayed would end
  // on their `quantity_after`.
  const move = (id: string, quantity_after: number) => {
    const movement = { id, product_id: rice, store_id: storeId, adjustment_type: 'sale', quantity_after };
    return insertRow('inventory_adjustments', { ...movement, created_at: '2099-01-01T00:00:00.000Z' });
  };
  const counted = await stock();
  // This one is in place before the cycle, in which the cloud's figures confirm the stock. The
  // start that follows must therefore not set the stock to 999.
  await move('from a fast clock', 999);
  await cycle();
  await runLocalDataIntegrity({ trigger: 'startup' });
  expect(await stock()).toBe(counted);
  // Added after the confirmation, so the ledger is the only one to know of it, and the start sets
  // the stock to 4.
  await move('missed', 4);
  await runLocalDataIntegrity({ trigger: 'startup' });
  expect(await stock()).toBe(4);
  // The four are the reconcilers that compare with the cloud: credit, inventory, balances and
  // catalog. They run only after a sync or by hand.
  const skipped = (await getLastLocalIntegrityReport())?.results.filter(
    (it) => it.skipReason === 'not_scheduled_for_startup',
  );
  expect(skipped).toHaveLength(4);
});

test('a listing that was lost comes back, and a lost product costs one download', async () => {
  await open();
  await cycle();
  const sound = await localSellableValueDigest(db, storeId);
  // Two kinds of damage at once: a listing switched off and its product gone. Both must come back
  // in a single cycle.
  await db.run('UPDATE store_products SET is_active = 0 WHERE product_id = ?', [rice]);
  await db.run('DELETE FROM products WHERE id = ?', [rice]);
  localDataEvents.emit({ tables: ['store_products'], source: 'local-write', reason: 'test' });
  expect(await localSellableValueDigest(db, storeId)).not.toBe(sound);
  expect(await cycle()).toEqual(['server_catalog_authority']);
  expect(await localSellableValueDigest(db, storeId)).toBe(sound);
  // The cycle after the repair must find nothing to fetch, which leaves `open`'s download and one
  // more. The stored key of the catalog download must be gone by then too.
  await cycle();
  expect(await cloud.requests(SNAPSHOT)).toHaveLength(2);
  expect(await getAppState(catalogDownloadKey(storeId))).toBeNull();
});

test('an updated till has what was filled in before its build knew the column, for one download', async () => {
  await open();
  const labelHere = () => getRow('store_products', { store_id: storeId, product_id: rice });
  const shelf_label_id = (await column('SELECT id FROM product_categories ORDER BY id DESC LIMIT 1'))[0];
  cloud.cloud.write(() =>
    save(cloud.cloud, 'store_products', {
      store_id: storeId,
      product_id: rice,
      shelf_label_id: String(shelf_label_id),
    }),
  );
  // The label reaches the till with this pull. Dropping the column then loses it, as on a build
  // that never had the column, and reopening the database adds the column back empty. The pull has
  // already passed that change, so only a download can bring the label.
  await cycle();
  await db.exec('ALTER TABLE store_products DROP COLUMN shelf_label_id');
  await resetDatabaseConnection();
  expect((await labelHere())?.shelf_label_id).toBeNull();
  // The second round shows that the download is not repeated once the column is filled.
  for (let times = 0; times < 2; times++) await cycle();
  expect((await labelHere())?.shelf_label_id).toBe(shelf_label_id);
  expect(await cloud.requests(SNAPSHOT)).toHaveLength(2);
});

test('an envelope spares an outlet price that is set while it is on its way', async () => {
  await open();
  const key = { store_id: storeId, product_id: rice, uom_id: 'bag' };
  // Complete but without listings, so applying it takes everything off sale that nothing protects.
  const envelope = { listings: [], sell_options: [], complete: true, as_of: '2026-01-01T00:00:00.000Z' };
  const refresh = (fetchEnvelope: () => Promise<unknown>) =>
    refreshCatalogFromServer(storeId, { force: true, fetchEnvelope });
  expect(await refresh(async () => ({ ...envelope, complete: false }))).toMatchObject({
    skipReason: 'incomplete_envelope',
  });
  // The price is written inside the fetch, after the refresh has begun and before the envelope
  // arrives. A look at the outbox taken only at the beginning would miss it.
  await refresh(async () => {
    await insertRow('store_product_sell_options', { ...key, sell_price_cents: 777 });
    await queue('store_product_sell_options', `${storeId}:${rice}:bag`);
    return envelope;
  });
  expect(await getRow('store_product_sell_options', key)).toMatchObject({ is_active: 1, sell_price_cents: 777 });
  const onSale = `SELECT product_id FROM store_products WHERE is_active AND store_id = '${DEMO_OUTLETS.adum.id}'`;
  // The rest of the outlet's listings went off sale, which proves that the envelope was applied
  // and not merely skipped.
  expect(await column(onSale)).toEqual([rice]);
});

test('a reconciler that fails stops no other, and an orphan is confirmed unless the outbox names it', async () => {
  await open();
  for (const id of ['orphan', 'queued']) await insertRow('transactions', { id, store_id: storeId });
  // The outbox names this transaction with the store id in front, one of the two forms that the
  // orphan check must recognise.
  await queue('transactions', `${storeId}:queued`);
  await cloud.addRule({ when: { path: SNAPSHOT }, do: { status: 403, body: { error: 'No' } } });
  const { results } = await runLocalDataIntegrity({ trigger: 'manual' });
  expect(results.filter(({ error }) => error).map(({ id }) => id)).toContain('server_credit_authority');
  // Only the transaction without an outbox entry is confirmed. The sale below is made by a
  // reconciler that comes after the failing one in the list, so the pass did go on.
  expect(await column('SELECT id FROM transactions WHERE synced = 0')).toEqual(['queued']);
  expect(await getRow('sales', 'orphan')).not.toBeNull();
});
