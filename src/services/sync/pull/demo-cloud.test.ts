// The download and both pulls against the local cloud: whatever the road, the device ends up with the cloud's rows.
import { beforeEach, expect, test } from 'vitest';
import { newSyncUuid } from '#lib/ids.ts';
import { DEMO_OUTLETS, type DemoOutletKey, demoMemberId, demoProductId, useTestCloud } from '#tests/cloud.ts';
import { switchDatabase, useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { column } from '#tests/pulled-rows.ts';
import { resetSession, signInAs } from '#tests/session.ts';
import { wireSyncEngine } from '../../../start/sync.ts';
import { repairPlaceholderMerchantIfNeeded } from '../download/merchant-repair.ts';
import { catchUpStore, downloadAndBootstrapStore } from '../download/store/download-store.ts';
import { setOplogChangefeedCapability, setOplogCursor } from './oplog-cursor.ts';
import { pullDuringCycle } from './pull.ts';

const db = useTestDatabase();
const cloud = useTestCloud();

// Each test starts signed out on a fresh device that takes the cloud to have a change feed; tests
// that want another road change that themselves.
beforeEach(() => {
  resetDevice(cloud.apiUrl);
  resetSession();
  setOplogChangefeedCapability(true);
});

/**
 * A pull can report success and still have put rows aside, so the dead letters must be empty too.
 * Table and message are joined so that a failing test names the culprit.
 */
async function pull() {
  expect(await pullDuringCycle()).toMatchObject({ pullSuccess: true, pullError: null });
  expect(await column(`SELECT table_name || ': ' || error_message FROM sync_dead_letters`)).toEqual([]);
}

/**
 * The pull belongs to opening: it also brings rows that no snapshot holds, such as partners.
 */
async function openOutlet(outlet: DemoOutletKey) {
  const { storeId } = await signInAs('abena', outlet);
  await downloadAndBootstrapStore(storeId);
  await pull();
  return storeId;
}

/** A sale on account, as another till would send it. */
async function sellElsewhere(outlet: DemoOutletKey) {
  const till = await cloud.signIn('kwabena', outlet);
  const [store_id, product_id] = [till.storeId, demoProductId('NP-101')];
  const [id, customer_id] = [newSyncUuid(), newSyncUuid()];
  // 1.5 units at 3200 make 4800, the amount that the transaction and the debit repeat, while the
  // stock movement takes off the same 1.5.
  const line = { id: newSyncUuid(), product_id, quantity: 1.5, unit_price_cents: 3200, subtotal_cents: 4800 };
  const transaction = {
    id,
    store_id,
    customer_id,
    total_cents: 4800,
    payment_method: 'on_account',
    payment_status: 'pending',
  };
  const movement = {
    adjustment_id: newSyncUuid(),
    adjustment_type: 'sale',
    store_id,
    product_id,
    quantity_change: -1.5,
  };
  // The customer goes first and the sale before its debit, because the later entries refer to the
  // ids of the earlier ones.
  const results = await till.push(
    { entity_type: 'customers', payload: { id: customer_id, store_id, name: 'Kofi' } },
    { entity_type: 'transactions', entity_id: `${store_id}:${id}`, payload: { transaction, items: [line] } },
    { entity_type: 'inventory', entity_id: `${store_id}:${product_id}`, operation: 'upsert', payload: movement },
    {
      entity_type: 'credit_transactions',
      payload: { id: newSyncUuid(), store_id, customer_id, transaction_id: id, type: 'debit', amount_cents: 4800 },
    },
  );
  // Comparing the failed results with an empty list prints them when the push goes wrong.
  expect(results.filter((result) => !result.success)).toEqual([]);
}

/**
 * Compares one telling field for each row of four tables, for instance the quantity of every
 * product in stock. Rows are matched by key, so their order does not matter, but a row that only
 * one side has fails the test.
 */
async function expectLevelWithCloud(store_id: string) {
  const compared = {
    customers: ['id', 'credit_balance_cents'],
    sales: ['id', 'buyer_payment_status'],
    transactions: ['id', 'total_cents'],
    inventory: ['product_id', 'quantity'],
  };
  for (const [table, [key = '', field = '']] of Object.entries(compared)) {
    const byKey = (rows: any[]) => Object.fromEntries(rows.map((row) => [row[key], row[field]]));
    const here = await db.all(`SELECT * FROM ${table} WHERE store_id = ?`, [store_id]);
    expect(byKey(here), table).toEqual(byKey(await cloud.rows(table, { store_id })));
  }
  // Lists sales that arrived without a single line, which the comparison above would not notice.
  expect(await column('SELECT id FROM sales EXCEPT SELECT sale_id FROM sale_items')).toEqual([]);
}

/**
 * Only the feed's path is refused; the rest of the cloud goes on answering, so the pull can take
 * its other road.
 */
const feedDown = () =>
  cloud.addRule({ when: { path: '/sync/pull' }, do: { status: 503, body: { error: 'oplog_unavailable' } } });

test.each<[DemoOutletKey, string, (storeId: string) => Promise<unknown>]>([
  ['adum', 'by the feed', async () => {}],
  ['tafo', 'by the feed', async () => {}],
  ['adum', 'by time while the feed is down', feedDown],
  ['tafo', 'by time while the feed is down', feedDown],
  ['adum', 'from the start of the feed', (storeId) => setOplogCursor('0', storeId)],
  ['tafo', 'from the start of the feed', (storeId) => setOplogCursor('0', storeId)],
  ['adum', 'by a new download when the cursor is unknown', (storeId) => setOplogCursor('9'.repeat(12), storeId)],
])("%s gets another till's sale %s", async (outlet, _, arrange) => {
  const storeId = await openOutlet(outlet);
  // Level before the sale, so that any later difference comes from the sale or from the road
  // taken.
  await expectLevelWithCloud(storeId);
  await sellElsewhere(outlet);
  await arrange(storeId);
  await pull();
  await expectLevelWithCloud(storeId);
  // A second pull must change nothing: a movement of -1.5 applied twice would show up in the
  // stock.
  await pull();
  await expectLevelWithCloud(storeId);
});

test('brings what no snapshot holds with the first pull', async () => {
  await openOutlet('adum');
  expect((await column('SELECT id FROM partners')).length).toBeGreaterThan(0);
});

test('withdraws a price book that was deleted before a new download', async () => {
  const storeId = await openOutlet('adum');
  const live = () => column('SELECT id FROM price_books WHERE deleted_at IS NULL');
  const [id] = await live();
  // Deleted while the device still holds the book as live, so the new download and the pull have
  // to withdraw it rather than just not bring it.
  await cloud.change('price_books', 'delete', { id });
  await downloadAndBootstrapStore(storeId, { force: true });
  await pull();
  expect(await live()).not.toContain(id);
});

// The last number counts all snapshot requests. openOutlet makes the first, so 1 means that
// catching up needed none and 2 that it downloaded again.
test.each([
  ['by a sync', false, 1],
  ['by a download when the feed has forgotten its place', true, 2],
])('a saved outlet catches up %s', async (_, isLost, downloads) => {
  wireSyncEngine();
  const storeId = await openOutlet('adum');
  await sellElsewhere('adum');
  if (isLost) await setOplogCursor('9'.repeat(12), storeId);
  await catchUpStore(storeId);
  await expectLevelWithCloud(storeId);
  expect(await cloud.requests('/stores/*/bootstrap')).toHaveLength(downloads);
});

test.each<[DemoOutletKey, string, number]>([
  ['tafo', "from the user's businesses", 1],
  ['adum', 'from a snapshot when that list is refused', 2],
])('the missing business row of %s is fetched once, %s', async (outlet, _, downloads) => {
  const { storeId } = await signInAs('abena', outlet);
  // The expected count of 2 also marks the case in which the list of businesses is refused,
  // leaving the snapshot as the source.
  if (downloads > 1) await cloud.addRule({ when: { path: '/merchants/mine' }, do: { status: 403, body: {} } });
  await downloadAndBootstrapStore(storeId);
  const business = await db.all('SELECT * FROM merchants');
  await db.run('DELETE FROM merchants');
  expect(await repairPlaceholderMerchantIfNeeded(storeId)).toBe(true);
  expect(await db.all('SELECT * FROM merchants')).toEqual(business);
  expect(await cloud.requests('/stores/*/bootstrap')).toHaveLength(downloads);

  // The row is missing again, yet the second call must return false: the repair is not repeated.
  await db.run('DELETE FROM merchants');
  expect(await repairPlaceholderMerchantIfNeeded(storeId)).toBe(false);
});

test('keeps one outlet whole when the other is downloaded, also after a broken answer', async () => {
  // The joins count a listing only while its product and a unit stack are there, so goods lost to
  // the other outlet's download would lower the number.
  const sellable = () =>
    column(`SELECT count(*) FROM store_products l JOIN products p ON p.id = l.product_id
      JOIN product_uom_stacks u ON u.product_id = p.id WHERE l.store_id = '${DEMO_OUTLETS.tafo.id}'`);
  const tafo = await openOutlet('tafo');
  const before = await sellable();
  // Set after tafo is complete, so the cut answer can only hit the download of adum.
  await cloud.addRule({ when: { path: '/stores/*/bootstrap' }, do: { truncate: 5000 } });
  await expectLevelWithCloud(await openOutlet('adum'));
  await expectLevelWithCloud(tafo);
  expect(await sellable()).toEqual(before);
});

test('whoever has no job here downloads an empty outlet that fills with the job, and takes no goods from a shared till', async () => {
  const goods = async () => (await column('SELECT count(*) FROM products'))[0];
  const owner = await cloud.signIn('abena');
  const give = (role: string) =>
    owner.succeed('PATCH', `/stores/${owner.storeId}/staff/${demoMemberId('akosua')}/role`, { role });
  await openOutlet('adum');
  const before = await goods();
  await give('team_member');
  // Same database as before, now with a member whose role brings no goods: the forced download
  // must not remove those that the till already holds.
  await downloadAndBootstrapStore((await signInAs('akosua')).storeId, { force: true });
  expect(await goods()).toBe(before);

  // Now a device that has never held an outlet. Device and session are set up anew, as beforeEach
  // does, before the same member signs in.
  await switchDatabase();
  resetDevice(cloud.apiUrl);
  resetSession();
  await downloadAndBootstrapStore((await signInAs('akosua')).storeId);
  expect(await goods()).toBe(0);
  // The role changes only in the cloud, and nothing is downloaded by hand. The next pull has to
  // notice it and bring as many products as the owner's till had.
  await give('cashier');
  await pull();
  expect(await goods()).toBe(before);
});
