/*
 * Checks that a device ends up with the right copy of an outlet, whichever way it gets there:
 * snapshot, feed, pull by time or pages of profiles. The tests sign in tills against a cloud in
 * this process, change data through a till or behind its back, and compare what arrives. Several
 * of them set the cloud back to an earlier state, to see whether it learns from a till that it has
 * lost records. Most share one cloud, while the test of slow downloads starts its own.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { newSyncUuid, sha256Hex } from '#lib/ids.ts';
import { DAY_MS, nowIso } from '#lib/time.ts';
import { DEMO_OUTLETS, demoCustomerId, startTestCloud, type TestTill, useTestCloud } from '#tests/cloud.ts';
import { backUp } from '../testing/backup.ts';
import { AKUA, LATER, movement, operation, RICE, sale, saleOnAccount } from '../testing/operations.ts';

const cloud = useTestCloud();
const { adum, tafo } = DEMO_OUTLETS;

const tablesOf = (changes: { table: string }[]) => new Set(changes.map(({ table }) => table));
/**
 * Rows without an id, as those of `store_products`, are keyed by outlet and product. Of several
 * rows with one key the last wins, so a list of changes boils down to the newest state of each
 * row.
 */
const byId = (rows: any[]) =>
  Object.fromEntries(rows.map((row) => [row.id ?? `${row.store_id}:${row.product_id}`, row]));

test('the feed from the start and the snapshot hold the same whole rows', async () => {
  const till = await cloud.signIn('kwabena');
  // The push gives the feed newer versions of rows that it already holds, so the comparison also
  // covers rows that changed.
  await till.push(
    sale('s', 2),
    movement(-2),
    operation('products', { id: RICE, price_cents: 1, version: 2 }, 'update'),
  );
  // A small, odd page size makes the ends of pages fall in the middle of tables.
  await cloud.configure({ page_size: 97 });
  // Nothing is written between the two, so any difference comes from the way the rows are read.
  const [{ changes }, snapshot] = [await till.pull(), await till.snapshot()];

  for (const table of [
    'products',
    'product_uom_stacks',
    'inventory',
    'inventory_balances',
    'customers',
    'transactions',
    'sales',
  ]) {
    expect(byId(changes.filter((change) => change.table === table).map(({ data }) => data))).toEqual(
      byId(snapshot[table]),
    );
  }
  // Both ways could agree on a wrong row, so one is checked by value: nulls are present, flags are
  // booleans and objects are not text.
  expect(byId(snapshot.products)[RICE]).toMatchObject({
    stock_quantity: 238,
    description: null,
    is_active: true,
    spec_values: {},
  });
  const firstAt = (table: string) => changes.findIndex((change) => change.table === table);
  // A device that applies the changes in order needs the product before the rows that belong to
  // it.
  expect(firstAt('products')).toBeLessThan(firstAt('product_uom_stacks'));
});

test('an outlet gets its own stock and prices, and nothing of the customers and sales of another', async () => {
  const till = await cloud.signIn('kwabena', 'tafo');
  const [snapshot, { changes, server_counts }] = [await till.snapshot(), await till.pull()];
  // Only tables whose rows carry a `store_id` are of use here.
  const own = changes.filter(({ table }) =>
    ['customers', 'sales', 'credit_transactions', 'store_members'].includes(table),
  );

  expect(new Set(own.map(({ data }) => data.store_id))).toEqual(new Set([tafo.id]));
  // The product is shared by the outlets but its stock is not, so feed and snapshot both have to
  // show this outlet's figure.
  expect(changes.find(({ entity_id }) => entity_id === RICE).data.stock_quantity).toBe(25);
  expect(byId(snapshot.products)[RICE].stock_quantity).toBe(25);
  const listed = snapshot.store_products.map(({ product_id }: any) => product_id).sort();
  // The digest is built anew from the listing in the snapshot, sorted and joined as the cloud does
  // it. That ties the counts to what a device really received.
  expect(server_counts).toMatchObject({
    products: 14,
    products_id_digest: sha256Hex(listed.join('\n')),
    inventory: 14,
    inventory_quantity_sum: 760,
  });
});

test('the count of products follows each change of the catalog and of what the outlet sells', async () => {
  const till = await cloud.signIn();
  const countsOf = async () => (await till.pull()).server_counts;
  const first = await countsOf();
  // Nothing has changed in between, so a kept result has to equal a fresh one.
  expect(await countsOf()).toEqual(first);
  const listing = { store_id: till.storeId, product_id: RICE };
  await cloud.change('store_products', 'update', { ...listing, is_active: false });
  const without = await countsOf();
  // The number falls by one and the digest changes with it.
  expect([without.products, without.products_id_digest === first.products_id_digest]).toEqual([
    first.products - 1,
    false,
  ]);
  await cloud.change('store_products', 'update', { ...listing, is_active: true });
  // Equal in full, digest included, since the same ids are back.
  expect(await countsOf()).toEqual(first);
  // This touches the other table that the count rests on: the outlet's listing stays, but the
  // product is gone.
  await cloud.change('products', 'delete', { id: RICE });
  expect(await countsOf()).toMatchObject({ products: first.products - 1 });
});

test('a till on which a balance has drifted gets the accounts alone', async () => {
  const till = await cloud.signIn('kwabena');
  const { customers, sales, transactions, products } = await till.snapshot('?lists=customers,credit_transactions');
  expect(customers.length).toBeGreaterThan(5);
  // Lists that were not asked for are empty and not missing, so a client can still walk through
  // them.
  expect([sales, transactions, products]).toEqual([[], [], []]);
});

test.each(['memory', 'a file'])(
  'a sale that arrives while two tills download from %s is in neither snapshot, and follows in the feed',
  async (place) => {
    const folder = mkdtempSync(join(tmpdir(), 'cloud-'));
    const dataFile = place === 'memory' ? undefined : join(folder, 'cloud.db');
    // The switches for tests would read the answers themselves, and so would the check against the contract.
    const busy = await startTestCloud({ test: false, dataFile, around: undefined });
    try {
      // The answer has to be too long for one piece, or the download would be over before the sale
      // arrives.
      busy.grow({ products: 2000, sales: 100, customers: 10 });
      const tills = [await busy.signIn(), await busy.signIn('kwabena')];
      const downloads = [];
      for (const { headers, storeId } of tills) {
        const answer = await busy.fetch(new Request(`${busy.apiUrl}/stores/${storeId}/bootstrap`, { headers }));
        const reader = answer.body!.getReader();
        // Only the first piece is read, which leaves both downloads open at this point.
        downloads.push({ reader, pieces: [(await reader.read()).value!] });
      }
      // The push is awaited while both answers are half read, so a download that blocked writing
      // would hang the test here.
      await tills[0]!.push(sale('late'));

      for (const { reader, pieces } of downloads) {
        for (let next = await reader.read(); !next.done; next = await reader.read()) pieces.push(next.value);
        const snapshot = JSON.parse(Buffer.concat(pieces).toString());
        expect(snapshot.counts.transactions).toBeGreaterThanOrEqual(100);
        // The number stands apart from the list, and the two agree only if both come from the same
        // moment.
        expect(snapshot.transactions).toHaveLength(snapshot.counts.transactions);
        expect(byId(snapshot.sales)).not.toHaveProperty('late');
        // The watermark must lie before the sale. A later one would lose it for good, as it is not
        // in the snapshot either.
        const { changes } = await tills[0]!.pull(snapshot.oplog_watermark);
        expect(byId(changes.map(({ data }) => data))).toHaveProperty('late');
      }
    } finally {
      // The cloud lets go of its file before the folder is removed, and both happen even if a
      // check fails.
      await busy.close();
      rmSync(folder, { recursive: true });
    }
  },
);

test('what a snapshot does not carry follows it, for that device alone', async () => {
  const [till, other] = [await cloud.signIn(), await cloud.signIn()];
  // Taken before the other till downloads, so anything which that download added for everyone
  // would show up in the last check.
  const { cursor } = await other.pull();
  const { oplog_watermark } = await till.snapshot();

  expect([...tablesOf((await till.pull(oplog_watermark)).changes)]).toEqual(
    expect.arrayContaining(['partners', 'agent_route_stops', 'departments']),
  );
  expect((await other.pull(cursor)).changes).toEqual([]);
});

test('a refused upload does not make the cloud forget that it was set back', async () => {
  const till = await cloud.signIn('kwabena');
  // Without a second argument the push names no place, as from a till that was told nothing.
  const send = (row: ReturnType<typeof operation>, feed = {}) =>
    till.call('POST', '/sync/push', { ...till.pushBody([row]), feed });
  const change = (name: string) => operation('customers', { id: demoCustomerId('akua'), name, version: 1 }, 'update');
  const rename = () => cloud.change('customers', 'update', { id: demoCustomerId('akua'), name: 'Akua Mensah' });
  // `backUp` remembers the state at this moment and returns the function that brings it back.
  const setBack = backUp(cloud.cloud);
  await rename();
  const { cursor, mark }: Record<string, any> = await till.pull();
  setBack();
  // Changed once more after the setback, so that the till's edit, based on version 1, meets a
  // newer row and is refused.
  await rename();
  // Refused because of the place. Here the cloud learns that it was set back, although it saves
  // nothing of the request.
  expect(await send(change('Akua'), { cursor, mark })).toMatchObject({ status: 409 });
  // Refused for another reason, the conflict, and this must not wipe out what was learned.
  expect(await send(change('Akua'))).toMatchObject({ status: 409, body: { conflicts: [{}] } });
  const [result] = await till.push(operation('sales', { id: 'of another till', notes: 'Ring twice' }, 'update'));
  // A cloud that had forgotten would answer `sale_missing`, as in the test further down on places
  // that are lost.
  expect(result).toMatchObject({ reason: 'record_lost' });
});

test('a till that asks before its download makes the cloud know that it was set back', async () => {
  const till = await cloud.signIn('kwabena');
  const setBack = backUp(cloud.cloud);
  await cloud.change('customers', 'update', { id: demoCustomerId('akua'), name: 'Akua Mensah' });
  const { cursor, mark }: Record<string, any> = await till.pull();
  setBack();
  const place = new URLSearchParams({ cursor, mark });
  // Only the status is asked for. The question alone, with cursor and mark, has to be enough for
  // the cloud to learn of the setback.
  await till.succeed('GET', `/stores/${till.storeId}/bootstrap/status?${place}`);
  const edit = { id: 'of another till', base_version: 1, name: 'Top shelf' };
  const [result] = await till.push(operation('product_categories', edit, 'update'));
  expect(result).toMatchObject({ reason: 'record_lost' });
});

test('for store credit that is spent already no till waits as for a lost record', async () => {
  const till = await cloud.signIn('kwabena');
  const setBack = backUp(cloud.cloud);
  await cloud.change('customers', 'update', { id: AKUA.customer_id, name: 'Akua Mensah' });
  const { cursor, mark }: Record<string, any> = await till.pull();
  setBack();
  // Sent with `call` and not `succeed`, since a place that the cloud does not know is refused. The
  // empty batch serves only to name it.
  await till.call('POST', '/sync/push', { ...till.pushBody([]), feed: { cursor, mark } });
  const spent = operation('use_credit_allocations', { ...AKUA, sale_id: 'order', amount_cents: 500 });
  const lost = operation('use_credit_allocations', { ...AKUA, sale_id: 'of another till', amount_cents: 500 });
  // The order counts: the sale on account comes first, so `spent` points to a sale that is there,
  // while the sale of `lost` is nowhere.
  const results = await till.push(saleOnAccount('order', 1, LATER), spent, lost);
  // Both allocations are held back, but only the one whose sale is unknown may be put down to the
  // setback.
  expect(results.map(({ reason }) => reason)).toEqual([undefined, 'store_credit_awaited', 'record_lost']);
});

test('only who was told of a place that is lost makes the cloud know that it was set back', async () => {
  const kwabena = await cloud.signIn('kwabena');
  const setBack = backUp(cloud.cloud);
  await cloud.change('customers', 'update', { id: demoCustomerId('akua'), name: 'Akua Mensah' });
  const place = await kwabena.pull();
  /** What the cloud says of a sale that it lacks, once a device has named that place. */
  const reasonAfter = async ({ cursor, mark }: Record<string, any>, till = kwabena) => {
    const body = { ...till.pushBody([]), feed: { cursor, mark } };
    // The answer is 409 in each case below, so the status does not show whether the cloud believed
    // the device. The reason given for the missing sale does.
    expect(await till.call('POST', '/sync/push', body)).toMatchObject({ status: 409 });
    const [result] = await till.push(operation('sales', { id: 'of another till', notes: 'Ring twice' }, 'update'));
    return result?.reason;
  };
  // A place far beyond the end of the feed, with a mark that belongs elsewhere. The cloud never
  // gave it out, so it proves nothing.
  expect(await reasonAfter({ ...place, cursor: '99999999' })).toBe('sale_missing');
  // Here the place is real and the mark is wrong, so the digits alone do not convince either.
  expect(await reasonAfter({ ...place, mark: 'of a later feed' })).toBe('sale_missing');
  setBack();
  // The same cursor and mark as the till was given, and now the entry is gone: this is the one
  // case that counts.
  expect(await reasonAfter(place)).toBe('record_lost');
  // By then no till could send it again.
  await cloud.advanceClock(15 * DAY_MS);
  expect(await reasonAfter(place, await cloud.signIn('kwabena'))).toBe('sale_missing');
});

// Three ways to make a cursor useless: the feed starts anew, much data is added at once, or a
// change after the cursor grows older than the time for which changes are kept.
test.each([
  { code: 'CURSOR_UNKNOWN', happen: () => cloud.reset({ restart_log: true }) },
  { code: 'CURSOR_PAST_RETENTION', happen: async () => cloud.grow({ products: 3, sales: 3 }) },
  {
    code: 'CURSOR_PAST_RETENTION',
    happen: () =>
      cloud.change('customers', 'create', { id: 'c', name: 'Ama' }).then(() => cloud.advanceClock(31 * DAY_MS)),
  },
])('feed and status agree on $code, and a snapshot mends it', async ({ code, happen }) => {
  const before = await cloud.signIn();
  await before.snapshot();
  // Taken before the event, so it points to a place that held until then.
  const { cursor } = await before.pull();
  await happen();
  const till = await cloud.signIn();
  const statusAt = (at: string) => till.succeed('GET', `/stores/${adum.id}/bootstrap/status?cursor=${at}`);

  // The feed refuses and the status below says the same beforehand. If they differed, a till could
  // be sent round in circles.
  expect(await till.call('POST', '/sync/pull', { protocol: 'oplog', cursor })).toMatchObject({
    status: 409,
    body: { bootstrap_required: true, code },
  });
  expect(await statusAt(cursor)).toMatchObject({ incremental_ok: false, snapshot_required: true });
  const { oplog_watermark } = await till.snapshot();
  expect(await statusAt(oplog_watermark)).toMatchObject({ incremental_ok: true });
  // The watermark of a new snapshot is usable at once, which is what ends the refusals.
  await till.pull(oplog_watermark);
});

test('a quiet month is no reason to download again', async () => {
  // Unlike the case above with a new customer, nothing follows this cursor during the 31 days. No
  // change is lost to the till, so its age alone must not matter.
  const { cursor } = await (await cloud.signIn('akosua', 'adum', 'till_WEB')).pull();
  await cloud.advanceClock(31 * DAY_MS);
  expect((await (await cloud.signIn('akosua', 'adum', 'till_WEB')).pull(cursor)).changes).toEqual([]);
});

describe('the pull by time', () => {
  async function pullSince(till: TestTill, since: string) {
    const changes: any[] = [];
    // The first page is made up, so that the loop starts with `since`. From then on each answer's
    // `server_timestamp` is the next `last_sync`, and the changes are added after each round, the
    // last one included.
    for (
      let page = { server_timestamp: since, hasMore: true, changes: [] };
      page.hasMore;
      changes.push(...page.changes)
    ) {
      page = await till.succeed('POST', '/sync/pull', { last_sync: page.server_timestamp });
    }
    return changes;
  }

  test('is as complete as the feed, and gets through a busy minute', async () => {
    const till = await cloud.signIn();
    // Thirty movements from one push lie close together and do not fit on a page of 20. Were the
    // time not to move on within them, the loop would never end.
    await till.push(...Array.from({ length: 30 }, () => movement(-1)));
    await cloud.configure({ page_size: 20 });
    expect(await pullSince(till, '2020-01-01T00:00:00.000Z')).toEqual((await till.pull()).changes);
  });

  test('brings nothing back that was deleted since, whatever page is the last to arrive', async () => {
    const till = await cloud.signIn('abena');
    // Noted before the push, so both the creation and the deletion fall within the time asked for.
    const since = nowIso();
    const customer = { id: newSyncUuid(), name: 'Yaw', store_id: DEMO_OUTLETS.adum.id };
    await till.push(operation('customers', customer), operation('customers', { id: customer.id }, 'delete'));
    const changes = (await pullSince(till, since)).filter(({ entity_id }) => entity_id === customer.id);
    // The creation may not come along, on this page or a later one, or a till could end up with
    // the customer alive again.
    expect(changes.map((change) => change.operation)).toEqual(['delete']);
  });

  test('forgives a device whose clock runs ahead', async () => {
    const till = await cloud.signIn();
    // Turning the cloud back by a minute has the same effect as a till that runs a minute ahead:
    // `since` is later than the time of the change that follows.
    await cloud.advanceClock(-60_000);
    await cloud.change('customers', 'update', { id: demoCustomerId('kofi'), town: 'Ejisu' });
    expect(await pullSince(till, nowIso())).toContainEqual(
      expect.objectContaining({ entity_id: demoCustomerId('kofi') }),
    );
  });
});

test('profiles come page by page, each once', async () => {
  const till = await cloud.signIn();
  await cloud.configure({ page_size: 4 });
  const ids = [];
  // Each page hands its `next` to the following request, and the first one starts from null.
  for (let page: any = { hasMore: true, next: null }; page.hasMore; ids.push(...page.rows.map(({ id }: any) => id))) {
    page = (
      await till.succeed('POST', '/sync/pull', { hydrate_customer_profiles: true, profile_snapshot_after: page.next })
    ).customer_profile_snapshot;
  }
  // Sorted lists are compared and not sets, so a profile that came twice would fail as surely as
  // one that is missing.
  expect(ids.sort()).toEqual((await cloud.rows('customer_profiles')).map(({ id }) => id).sort());
});

test('a client that is too old is stopped by the handshake and by the snapshot', async () => {
  const till = await cloud.signIn();
  const shake = async (body: object) => (await till.succeed('POST', '/sync/schema-handshake', body)).client.drift?.kind;
  // Without a drift the answer holds null, which the optional access turns into undefined.
  expect(await shake({ local_schema_version: '2026-10-18' })).toBeUndefined();
  // One day below the lowest version that is accepted, so the limit itself is tested.
  expect(await shake({ local_schema_version: '2026-07-12' })).toBe('client_schema_outdated');
  // The snapshot checks for itself, for a client that skips the handshake or ignores its answer.
  const { body } = await till.call('GET', `/stores/${adum.id}/bootstrap`, undefined, {
    'X-Max-Store-Protocol-Version': '0',
  });
  expect(body.reason).toBe('store_protocol_update_required');
  const upgrade = async (max_store_protocol_version: number) =>
    (
      await (
        await cloud.signIn('abena')
      ).call('POST', `/stores/${adum.id}/protocol/upgrade`, {
        max_store_protocol_version,
      })
    ).status;
  // A client that understands only version 0 cannot lift the outlet to 1, as it would lock itself
  // out.
  expect([await upgrade(0), await upgrade(1)]).toEqual([409, 200]);
});

test('a till of an earlier build is not asked for columns that came after it', async () => {
  const client_shape_version = '2026-10-18-use-credit-allocations';
  const reply = await (await cloud.signIn()).succeed('POST', '/sync/schema-handshake', { client_shape_version });
  // The build is old but still accepted, so it has to be let through without any drift.
  expect(reply.client.drift).toBeNull();
  // The two versions must differ, or the test would no longer be about an earlier build. The
  // difference also tells such a till not to look at the required columns.
  expect(reply.required_shape_version).not.toBe(client_shape_version);
});
