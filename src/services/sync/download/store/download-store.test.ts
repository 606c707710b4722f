/*
 * Runs whole downloads, refreshes and the setup of a new outlet against a test database, with a
 * fake cloud in place of the network. `snapshot` builds a small reply, `signIn` puts the cloud and
 * a session in place, and `download` runs one forced download; the checks then read the tables
 * directly. The database is shared by the steps of a test, so a second download meets what the
 * first one and the offline edits have left. Requests need `signIn` first. Clock and timers are
 * global and are put back after each test.
 */
import { afterEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { getRow, insertRow, updateRow } from '#db/rows.ts';
import { dropSideTables } from '#db/side-tables.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { withDbTurn } from '#db/turns.ts';
import { MINUTE_MS, setClock } from '#lib/time.ts';
import { hearOtherTabs } from '#platform/tabs/download-news.ts';
import { isSyncPaused } from '#services/outbox/sync-pause.ts';
import { listCachedStores } from '#services/outlets/directory.ts';
import { useTestDatabase } from '#tests/database.ts';
import { type FakeCloud, resetDevice } from '#tests/device.ts';
import {
  column,
  customerRow,
  ledgerRow,
  markAllSent,
  productRow,
  queueMovement,
  queueUnsent,
  STORE,
  saleRow,
} from '#tests/pulled-rows.ts';
import { pretendSignedIn, resetSession } from '#tests/session.ts';
import { replayDeadLettersIfOnline } from '../../apply/replay.ts';
import { getOplogCursor } from '../../pull/oplog-cursor.ts';
import { MAX_SILENCE_MS } from '../receiving/receive-json.ts';
import { fetchBootstrapEnvelope, getBootstrapData } from '../receiving/snapshot-request.ts';
import { applyServerBalancesSnapshot, applyServerCreditSnapshot } from '../snapshot-refresh.ts';
import { downloadAndBootstrapStore, type StoreDownloadOptions } from './download-store.ts';
import { bootstrapStore } from './local-store.ts';
import type { DownloadProgress } from './progress.ts';

const db = useTestDatabase();

// Runs after a failed test too; otherwise a stopped clock would carry over into the next ones.
afterEach(() => {
  vi.useRealTimers();
  setClock();
});

/**
 * The location id matches the `floor` row in `snapshot`, so these balances count as the sales
 * floor. Tests for another place override `location_id`.
 */
const floorBalance = (product_id: string, quantity_base: number) => ({
  product_id,
  store_id: STORE,
  location_id: 'floor',
  quantity_base,
});

/**
 * `more` replaces whole top-level lists and merges nothing: `products: []` is an outlet without
 * products. The figures agree with each other, 10 in both kinds of stock and 700 for both the debt
 * and the customer's balance, so later sums can be traced.
 */
const snapshot = (more = {}) => ({
  version: 'v1',
  oplog_watermark: '40',
  store: { id: STORE, name: 'Adum' },
  settings: { stock_authority: 'balances_v1', sync_interval_minutes: 2 },
  members: [{ id: 'm', user_id: 'user-1', role: 'cashier', user: { id: 'user-1', username: 'akosua' } }],
  products: [productRow('rice')],
  store_products: [{ store_id: STORE, product_id: 'rice' }],
  inventory: [{ product_id: 'rice', quantity: 10 }],
  inventory_locations: [{ id: 'floor', store_id: STORE, code: 'floor' }],
  inventory_balances: [floorBalance('rice', 10)],
  customers: [customerRow({ credit_balance_cents: 700, party_type: 'business' })],
  credit_transactions: [ledgerRow('debt', 700, { transaction_id: 'long-gone' })],
  transactions: [saleRow('s', { visit_id: 'visit' })],
  sales: [saleRow('s')],
  ...more,
});

/**
 * Resets device and session but leaves the rows in the database. The device is returned for the
 * tests that count its `requests`.
 */
async function signIn(cloud: FakeCloud) {
  const device = resetDevice(cloud);
  resetSession();
  await pretendSignedIn();
  return device;
}

/**
 * Forced, because a second download within the hour would otherwise be skipped as fresh. `options`
 * come last and can override that.
 */
async function download(more = {}, options: StoreDownloadOptions = {}) {
  await signIn(() => snapshot(more));
  return downloadAndBootstrapStore(STORE, { force: true, skipPreSync: true, ...options });
}

/**
 * Gives the plain stock first and the balance second. With UNION in place of UNION ALL two equal
 * figures would melt into one, and `[7, 7]` could not be told from a missing row.
 */
const stockOf = (product: string) =>
  column(`SELECT quantity FROM inventory WHERE product_id = '${product}'
    UNION ALL SELECT quantity_base FROM inventory_balances WHERE product_id = '${product}'`);

describe('a download', () => {
  test('puts the outlet on the device, inside the turn that outlet entry holds', async () => {
    const progress: DownloadProgress[] = [];
    // The turn is already held here, as on entry to an outlet. A download that waited for that
    // turn to be free would hang.
    const result = await withDbTurn('bootstrap', 'entry', () =>
      download({}, { onProgress: (step) => progress.push(step) }),
    );
    expect(result).toMatchObject({ status: 'updated', store: { name: 'Adum' }, metadata: { version: 'v1' } });
    expect(await getOplogCursor(STORE)).toBe('40');
    // The cloud sent an interval of 2 minutes and no time zone, so this also checks the least
    // interval and the default zone.
    expect(await getRow('store_settings', STORE)).toMatchObject({ sync_interval_minutes: 5, timezone: 'Africa/Accra' });
    expect(await getRow('customers', 'ama')).toMatchObject({ credit_balance_cents: 700, party_type: 'business' });
    expect(await getRow('transactions', 's')).toMatchObject({ visit_id: 'visit', total_amount_cents: 500, synced: 1 });
    // The same sale is in both lists, so each of the two line tables must hold its one line of
    // 0.5.
    expect(await column('SELECT quantity FROM transaction_items UNION ALL SELECT quantity FROM sale_items')).toEqual([
      0.5, 0.5,
    ]);
    // The debt points at a sale that the snapshot does not contain, and must be kept all the same.
    expect(await column('SELECT transaction_id FROM credit_transactions')).toEqual(['long-gone']);
    expect(await listCachedStores()).toMatchObject([{ id: STORE, role: 'cashier', target: ['b2c'] }]);
    expect(progress.map((step) => step.message)).toContain('Saving products… 1 of 1');
    // A pause that outlived the download would keep the outbox from being sent.
    expect([progress.at(-1)?.stage, isSyncPaused()]).toEqual(['completed', false]);
  });

  test('tells a tab that waits for the database how far it is, until it has ended', async () => {
    const heard: (string | null)[] = [];
    onTestFinished(hearOtherTabs((message) => heard.push(message)));
    await download();
    // Messages between tabs arrive later than the download's own promise, so the last one is
    // polled for. Null is the sign that it has ended.
    await expect.poll(() => heard.at(-1)).toBe(null);
    expect(heard).toContain('Saving products… 1 of 1');
  });

  test('leaves a product that was made here to the other outlet that still sells it', async () => {
    await download({ products: [productRow('rice'), productRow('oil')] });
    // The other outlet starts to sell `rice` after the first download. The second one brings no
    // products, so `oil` goes and `rice` stays on account of this row.
    await insertRow('store_products', { store_id: 'tafo', product_id: 'rice' });
    await download({ products: [] });
    expect(await column('SELECT id FROM products')).toEqual(['rice']);
  });

  test('does not fail over a business that comes without its owner', async () => {
    expect((await download({ merchant: { id: 'm', name: 'Abena' } })).status).toBe('updated');
  });

  test('parks a nameless product and keeps its neighbours', async () => {
    // The bad row stands between two good ones, so the test would notice if its failure took the
    // rows before or after it along.
    const products = [productRow('oil'), { ...productRow('rice'), name: null }, productRow('salt')];
    expect((await download({ products })).status).toBe('updated');
    expect(await column('SELECT id FROM products ORDER BY id')).toEqual(['oil', 'salt']);
    expect(await column(`SELECT payload ->> 'entity_id' FROM sync_dead_letters`)).toEqual(['rice']);
  });

  test('parks a sale with a nameless line and a ledger row without its amount, and opens with all others', async () => {
    // `bad` lies between `a` and `b` in one list and at the end of the other.
    const bad = saleRow('bad', { items: [{ product_id: 'rice', quantity: 1 }] });
    const rows = { transactions: [saleRow('a'), bad, saleRow('b')], sales: [saleRow('a'), bad] };
    const credit_transactions = [ledgerRow('c', 5), { ...ledgerRow('d', 5), amount_cents: null }];
    expect((await download({ ...rows, credit_transactions })).status).toBe('updated');
    expect(await column('SELECT id FROM transactions ORDER BY id')).toEqual(['a', 'b']);
    const parked = `SELECT table_name || ' ' || (payload ->> 'entity_id') FROM sync_dead_letters ORDER BY 1`;
    // The sale is parked once for each table it was meant for, so one bad sale leaves two letters
    // beside that of the ledger row.
    expect(await column(parked)).toEqual(['credit_transactions d', 'sales bad', 'transactions bad']);
  });

  test('removes what the cloud no longer has', async () => {
    // Gives the device an assignment that can be removed. The second reply does not name that list
    // at all: for lists that are not optional, a missing one counts as empty.
    await download({ location_assignments: [{ id: 'a', location_id: 'floor', user_id: 'user-1', merchant_id: 'm' }] });
    await download({
      products: [],
      inventory_balances: [],
      customers: [],
      credit_transactions: [],
      transactions: [],
      sales: [],
    });
    // The two line tables have no list of their own in the reply, so their rows must go together
    // with their sales.
    for (const table of [
      'location_assignments',
      'products',
      'inventory_balances',
      'customers',
      'credit_transactions',
      'transaction_items',
      'sale_items',
    ]) {
      // The table's name is the message of the check, as the bare count would not tell which one
      // failed.
      expect(await column(`SELECT count(*) FROM ${table}`), table).toEqual([0]);
    }
  });

  test('of many sales leaves every index in place', async () => {
    const indexes = () => column(`SELECT sql FROM sqlite_master WHERE type = 'index' ORDER BY name`);
    // The SQL of every index is compared, so one that was dropped for the writing and not built
    // again, or built differently, would show.
    const before = await indexes();
    const sales = Array.from({ length: 5001 }, (_, n) => saleRow(`s${n}`));
    const refund = saleRow('refund', { total_cents: -500, payment_ref: 's9', metadata: { type: 'return' } });
    // The refund sits in the middle of `transactions` and is absent from `sales`. Hence 5001 sale
    // lines and not 5002, and one return that points at `s9` by its `payment_ref`.
    await download({ transactions: [...sales.slice(0, 1500), refund, ...sales.slice(1500)], sales });
    expect([await column('SELECT count(*) FROM sale_items'), await indexes()]).toEqual([[5001], before]);
    expect(await column('SELECT sale_id FROM sale_returns')).toEqual(['s9']);
  });

  describe('of a busy outlet onto a new device', () => {
    // One fixed time for all rows, and ids for the lines, so that two downloads can be compared
    // row by row.
    const at = '2026-01-02T03:04:05.000Z';
    // The notes make the answer long: 5000 sales with 500 characters each are 2.5 million
    // characters a list, far more than one piece of 256 KiB.
    const sale = (n: number, more = {}) => {
      const items = [{ id: `${n}-line`, product_id: 'rice', product_name: 'Rice', updated_at: at }];
      return saleRow(`s${n}`, { items, created_at: at, updated_at: at, notes: 'x'.repeat(500), ...more });
    };
    const many = Array.from({ length: 5000 }, (_, n) => sale(n));
    // Its line needs the name of a product, which may come last.
    const sales = [
      ...many.slice(0, 4000),
      sale(5000, { items: [{ id: 'nameless', product_id: 'rice', updated_at: at }] }),
      ...many.slice(4000),
    ];
    const busy = { transactions: sales, sales };

    const TABLES = ['transactions', 'transaction_items', 'sales', 'sale_items'];
    // Lists tables and indexes alike, without SQLite's own, so a leftover helper table changes the
    // result.
    const schema = () =>
      column(`SELECT tbl_name || ' ' || name FROM sqlite_master WHERE name NOT GLOB 'sqlite_*' ORDER BY 1`);
    const content = () => Promise.all(TABLES.map((table) => db.all(`SELECT * FROM ${table} ORDER BY id`)));

    test('writes its sales while they arrive, unseen, and as any other download would', async () => {
      const before = await schema();
      // Filled from the progress callback while the download is under way. The callback does not
      // wait for the queries; they are awaited once the download is over.
      let early: unknown[] = [];
      const onProgress = ({ stage }: DownloadProgress) => {
        if (stage !== 'processing') return;
        // As another tab does that opens now.
        void withDbTransaction(dropSideTables);
        // The count shows what other readers see at this moment, the schema what stands beside the
        // real tables.
        early = [column('SELECT count(*) FROM transactions'), schema()];
      };
      await download(busy, { onProgress });
      const [seen, during] = (await Promise.all(early)) as unknown[][];
      // Other readers still see no sales, while the schema has grown by one object for each of the
      // four tables. It also shows that the clean-up above spared them.
      expect([seen, during?.length]).toEqual([[0], before.length + TABLES.length]);
      expect(await schema()).toEqual(before);
      const written = await content();
      expect(written.map((rows) => rows.length)).toEqual([5001, 5001, 5001, 5001]);
      // The line came without a name and must have got that of the product, though the sales may
      // be written before the products are known.
      expect(await column(`SELECT product_name FROM sale_items WHERE id = 'nameless'`)).toEqual(['rice']);

      // The device is no longer new, so the sales meet rows that exist. The outcome has to be the
      // same, down to each column.
      await download(busy);
      expect(await content()).toEqual(written);
    });

    test('leaves nothing behind when it is cancelled, and succeeds when it is repeated', async () => {
      const before = await schema();
      const cancelled = new AbortController();
      const onProgress = ({ stage }: DownloadProgress) => stage === 'importing' && cancelled.abort();
      await expect(download(busy, { signal: cancelled.signal, onProgress })).rejects.toThrow('Aborted');
      // Neither helper tables nor a part of the sales may stay behind.
      expect([await schema(), await content()]).toEqual([before, [[], [], [], []]]);
      await download(busy);
      expect((await content()).map((rows) => rows.length)).toEqual([5001, 5001, 5001, 5001]);
    });
  });

  test('drops what the feed had parked for this outlet or its catalog, and not for another', async () => {
    const store = { ...snapshot().store, catalog_id: 'shared' };
    await download({ store });
    // Written between two downloads, as the first would have no letters to drop. A letter belongs
    // to this outlet by its tenant or by the catalog it shares, even where its `store_id` is
    // another's.
    const letters = {
      own: { tenant_id: STORE },
      others: { tenant_id: 'tafo' },
      'of the catalog': { store_id: 'tafo', catalog_id: 'shared' },
      'of another catalog': { store_id: 'tafo', catalog_id: 'tafo' },
    };
    for (const [id, data] of Object.entries(letters))
      await insertRow('sync_dead_letters', { id, table_name: 'products', payload: JSON.stringify({ data }) });
    await download({ store });
    expect(await column('SELECT id FROM sync_dead_letters ORDER BY id')).toEqual(['of another catalog', 'others']);
  });

  test('keeps everything that was done offline', async () => {
    await download();
    // The outbox gets an entry for the product alone. Its listing, its pack and its stock must be
    // kept along with it, though the cloud's reply has none of them.
    await insertRow('products', { id: 'gari', store_id: STORE, name: 'Gari' });
    await insertRow('store_products', { store_id: STORE, product_id: 'gari' });
    await insertRow('product_uom_stacks', { id: 'olonka', product_id: 'gari', uom_id: 'u' });
    await insertRow('inventory', { store_id: STORE, product_id: 'gari', quantity: 4 });
    await queueUnsent('products', 'gari');
    await queueMovement('gari', 4, { location_id: 'floor' });
    // The cloud says 10 and knows nothing of this sale, so the second download must end at 7 in
    // both stock tables.
    await queueMovement('rice', -3, { location_id: 'floor' });
    await insertRow('customers', { id: 'kofi', store_id: STORE, name: 'Kofi', credit_balance_cents: 50 });
    await queueUnsent('customers', 'kofi');
    // The cloud's 700 less this unsent payment of 200 gives the 500 expected below; the customer
    // `kofi`, whom the cloud does not know, keeps 50.
    await insertRow('credit_transactions', ledgerRow('paid', -200));
    await queueUnsent('credit_transactions', 'paid');
    await updateRow('transactions', 's', { payment_status: 'cancelled' });
    await queueUnsent('transactions', `${STORE}:s`);
    // This sale has no outbox row. It is to be kept for its `upload_intent`.
    await insertRow('transactions', { id: 'new', store_id: STORE, upload_intent: 1 });
    await updateRow('store_settings', STORE, { auto_lock_minutes: 1 });
    await queueUnsent('store_settings', STORE);

    await download();
    expect(
      await column('SELECT product_id FROM store_products JOIN products p ON p.id = product_id ORDER BY 1'),
    ).toEqual(['gari', 'rice']);
    expect(await column('SELECT id FROM product_uom_stacks')).toEqual(['olonka']);
    expect([await stockOf('rice'), await stockOf('gari')]).toEqual([
      [7, 7],
      [4, 4],
    ]);
    expect(await column('SELECT credit_balance_cents FROM customers ORDER BY id')).toEqual([500, 50]);
    // Sorted by id, `new` comes first without a status, then `s` with the local cancellation,
    // which the cloud's copy must not undo.
    expect(await column('SELECT payment_status FROM transactions ORDER BY id')).toEqual([null, 'cancelled']);
    // The lines of `s` came twice and must be there once.
    expect(await column('SELECT count(*) FROM transaction_items')).toEqual([1]);
    expect((await getRow('store_settings', STORE))?.auto_lock_minutes).toBe(1);
  });

  test('lets go of goods and packs that were withdrawn meanwhile, also where an edit of them waits here', async () => {
    const pack = { product_id: 'rice', conversion_factor: 12 };
    // Goods of another outlet that are sold here through the shared catalog `main`.
    const shared = ['oil', 'salt'].map((id) => productRow(id, { store_id: 'tafo', catalog_id: 'main' }));
    const store = { id: STORE, name: 'Adum', catalog_id: 'main' };
    await download({
      store,
      products: [productRow('rice'), ...shared],
      store_products: ['rice', 'oil', 'salt'].map((product_id) => ({ store_id: STORE, product_id })),
      product_uom_stacks: ['carton', 'bale'].map((id) => ({ ...pack, id, uom_id: id })),
    });
    // Edits of one product and one pack still wait when the cloud withdraws both.
    await queueUnsent('products', 'salt', { id: 'salt', price_cents: 90, base_version: 1 });
    await queueUnsent('product_uom_stacks', 'bale', { id: 'bale', display_name: 'Big', base_version: 1 });
    await download({ store });
    // Holds for `salt` as well: a waiting edit does not keep a withdrawn product on sale.
    expect(await column('SELECT id FROM products WHERE deleted_at IS NULL')).toEqual(['rice']);
    expect(await column('SELECT product_id FROM store_products WHERE is_active = 1')).toEqual(['rice']);
    // The pack with the waiting edit stays for now, while `carton` is gone at once. After the
    // outbox is marked sent and the parked changes are replayed, `bale` goes too.
    expect(await column('SELECT id FROM product_uom_stacks')).toEqual(['bale']);
    await markAllSent();
    await replayDeadLettersIfOnline();
    expect(await column('SELECT id FROM product_uom_stacks')).toEqual([]);
  });

  test('counts once what the cloud has saved though its answer was lost', async () => {
    await download();
    await insertRow('credit_transactions', ledgerRow('debt-2', 100));
    await queueUnsent('credit_transactions', 'debt-2');
    // The movement carries the same id as the adjustment in the next reply. That is how the
    // download can tell that the cloud's 7 already includes it.
    await queueMovement('rice', -3, { location_id: 'floor', adjustment_id: 'sold' });
    await download({
      customers: [customerRow({ credit_balance_cents: 800 })],
      credit_transactions: [ledgerRow('debt', 700), ledgerRow('debt-2', 100)],
      inventory: [{ product_id: 'rice', quantity: 7 }],
      inventory_balances: [floorBalance('rice', 7)],
      inventory_adjustments: [{ id: 'sold', product_id: 'rice', adjustment_type: 'sale' }],
    });
    const figures = async () => [await stockOf('rice'), await column('SELECT credit_balance_cents FROM customers')];
    // Counting the waiting rows again would give 4 in stock and a debt of 900.
    expect(await figures()).toEqual([[7, 7], [800]]);
    await markAllSent();
    await replayDeadLettersIfOnline();
    // Replaying what was parked must not add the two changes a second time either.
    expect(await figures()).toEqual([[7, 7], [800]]);
  });

  test('brings a share back that a repair has left with its outbox row alone, and spares one that is here', async () => {
    const keys = { store_id: STORE, customer_id: 'ama', credit_transaction_id: 'debt' };
    const share = (id: string) => ({ ...keys, id, amount_cents: 100, status: 'applied' });
    await download();
    // Both shares have an outbox row, but only `here` has a row in its table. Its local status
    // must win over the cloud's, while `lost` can come from the reply alone.
    await insertRow('payment_balance_allocations', { ...share('here'), status: 'reversed' });
    for (const id of ['here', 'lost']) await queueUnsent('payment_balance_allocations', id);
    await download({ payment_balance_allocations: [share('here'), share('lost')] });
    expect(await column('SELECT status FROM payment_balance_allocations ORDER BY id')).toEqual(['reversed', 'applied']);
  });

  test('keeps a photo that is not uploaded in its place, and drops one that the cloud has removed', async () => {
    const photo = (id: string) => ({ id, product_id: 'rice', image_path: `/${id}.jpg`, imagekit_file_id: id });
    await download({ product_images: [photo('removed')] });
    // Has a local path and no id from the image service, which marks it as not yet uploaded;
    // `removed` was uploaded, and is missing from the second reply.
    await insertRow('product_images', { id: 'mine', product_id: 'rice', image_path: 'file:mine' });
    await download({ product_images: [photo('theirs')] });
    expect(await column('SELECT id FROM product_images ORDER BY display_order')).toEqual(['mine', 'theirs']);
    // The product's main picture follows the first photo in order, here the local one.
    expect((await getRow('products', 'rice'))?.image_path).toBe('file:mine');
  });

  test.each([
    ['their stored role', {}, true, 'cashier'],
    ['no rights', {}, false, 'team_member'],
    ['the owner role only as the owner', { merchant: { id: 'b', owner_user_id: 'user-1' } }, false, 'owner'],
  ])('gives a user whom the cloud does not list %s', async (_, more, wasMember, role) => {
    // The first download lists the user as a cashier, which is the stored role that the second one
    // has to fall back on.
    if (wasMember) await download();
    // With no members sent, the role must come from elsewhere: the stored row, the merchant's
    // `owner_user_id` if it is the signed-in user, or else the plain `team_member`.
    await download({ members: [], ...more });
    expect(await column('SELECT role FROM store_members')).toEqual([role]);
  });

  test.each([
    ['a disk that is full', { sales: [saleRow('x')] }],
    ['an answer without the outlet', { store: null }],
  ])('leaves the saved copy as it was after %s', async (_, more) => {
    await download();
    // Created after the first download, so that it strikes the second one alone. It stands in for
    // a write that fails in the middle of the import.
    await db.exec(`CREATE TRIGGER full BEFORE INSERT ON sales BEGIN SELECT RAISE(ABORT, 'disk is full'); END`);
    // Empty products and a new watermark make a half-finished import visible: `rice` would be
    // gone, or the cursor would be 99.
    await expect(download({ products: [], oplog_watermark: '99', ...more })).rejects.toThrow();
    expect([await column('SELECT id FROM products'), await getOplogCursor(STORE), isSyncPaused()]).toEqual([
      ['rice'],
      '40',
      false,
    ]);
  });

  test('is shared by two callers, and skipped for an hour', async () => {
    const { requests } = await signIn(() => snapshot());
    const at = (minutes: number) => {
      // Sets the clock to a minute of the test's own and asks without `force`, so the age of the
      // saved copy decides.
      setClock(() => minutes * MINUTE_MS);
      return downloadAndBootstrapStore(STORE, { skipCatchUp: true });
    };
    // Both start at the same moment and must share one request, which the count of 1 below
    // confirms.
    await Promise.all([at(0), at(0)]);
    expect([(await at(59)).status, requests.length]).toEqual(['fresh', 1]);
    expect((await at(60)).status).toBe('updated');
    // The copy now dates from minute 60. A clock that is one minute behind it still finds it
    // fresh; one that is 61 minutes behind does not trust its age and downloads anew.
    expect([(await at(59)).status, (await at(-1)).status]).toEqual(['fresh', 'updated']);
  });

  test('goes on for the second caller when the first one cancels', async () => {
    const { requests } = await signIn(() => snapshot());
    const cancelled = new AbortController();
    const onProgress = ({ stage }: DownloadProgress) => stage === 'importing' && cancelled.abort();
    const first = downloadAndBootstrapStore(STORE, { signal: cancelled.signal, onProgress, skipPreSync: true });
    const second = downloadAndBootstrapStore(STORE, { skipPreSync: true });
    await expect(first).rejects.toThrow('Aborted');
    // The cancelled download has used up the first request. The second caller must not inherit
    // that cancellation, and gets its outlet through a request of its own.
    expect([(await second).status, requests.length]).toEqual(['updated', 2]);
  });
});

describe('the request', () => {
  async function fetchInFakeTime(cloud: FakeCloud) {
    const { requests } = await signIn(cloud);
    vi.useFakeTimers();
    // The failure is turned into a value, so that it can be compared like a result and does not go
    // unhandled while the time is moved on.
    const outcome = fetchBootstrapEnvelope(STORE).catch((error) => error);
    // An hour is ample: the slow answer needs 17 pauses of just under 45 seconds, some 13 minutes,
    // and four silent tries with their waits little more than 3.
    await vi.advanceTimersByTimeAsync(60 * MINUTE_MS);
    return { outcome: await outcome, attempts: requests.length };
  }

  // Sends one byte after each pause, so letters of two bytes are torn apart and the reader has to
  // join them again. One more pause passes before the stream closes.
  const trickle = (text: string, pauseMs: number) => {
    const bytes = [...new TextEncoder().encode(text)];
    const pull = async (stream: ReadableStreamDefaultController) => {
      await new Promise((resolve) => setTimeout(resolve, pauseMs));
      if (bytes.length > 0) stream.enqueue(new Uint8Array(bytes.splice(0, 1)));
      else stream.close();
    };
    return new Response(new ReadableStream({ pull }));
  };

  // The last number is how many requests the cloud must have seen: 4 for the first try and its
  // three repeats, 1 where the answer settles the matter.
  test.each<[string, FakeCloud, object, number]>([
    [
      'lasts as long as bytes come',
      () => trickle('{"name":"Ɔdɔ"}', MAX_SILENCE_MS - 1),
      { payload: { name: 'Ɔdɔ' } },
      1,
    ],
    ['ends on silence', () => trickle('{}', MAX_SILENCE_MS + 1), { message: expect.stringContaining('timed out') }, 4],
    ['repeats a broken answer', () => new Response('{"store'), { message: 'Invalid bootstrap response (200).' }, 4],
    [
      'repeats a 503, and leaves its words to the log',
      () => Response.json({ error: 'Busy' }, { status: 503 }),
      { message: 'Busy', told: 'Our servers are temporarily unavailable.', statusCode: undefined },
      4,
    ],
    [
      'says in plain words that nobody answers',
      () => Promise.reject(new TypeError('Failed to fetch')),
      { message: 'Our servers are temporarily unavailable.', reason: 'server_unreachable' },
      4,
    ],
    [
      'takes a denial at once',
      () => Response.json({ reason: 'device_blocked' }, { status: 403 }),
      { reason: 'device_blocked' },
      1,
    ],
  ])('%s', async (_, cloud, outcome, attempts) => {
    expect(await fetchInFakeTime(cloud)).toMatchObject({ outcome, attempts });
  });

  test('takes a 404 for no snapshot, not for an empty outlet', async () => {
    await signIn(() => Response.json({ error: 'Gone' }, { status: 404 }));
    // There is no repeat for this kind of request, and null must be told apart from an outlet
    // whose list of customers is empty.
    expect(await getBootstrapData(STORE, ['customers'])).toBeNull();
  });
});

describe('a refresh', () => {
  test('of balances replaces the floor, but not while stock changes are unsent', async () => {
    await download({
      inventory_balances: [floorBalance('rice', 10), { ...floorBalance('rice', 99), location_id: 'depot' }],
    });
    await queueMovement('rice', -1);
    // The unsent movement holds the refresh back, so nothing is written and the result is 0.
    expect(await applyServerBalancesSnapshot(STORE, [floorBalance('oil', 2)])).toBe(0);
    await markAllSent();
    // One row written for `oil` and one deleted for `rice` on the floor make 2. The 99 in the
    // depot are neither counted nor touched.
    expect(await applyServerBalancesSnapshot(STORE, [floorBalance('oil', 2)])).toBe(2);
    expect(await column('SELECT quantity_base FROM inventory_balances ORDER BY 1')).toEqual([2, 99]);
  });

  test("of credit takes the cloud's figures and leaves names alone", async () => {
    await download({ customers: [customerRow({ created_by: 'yaw', primary_owner_id: 'yaw' })] });
    // The field `created_by` is missing and must stay `yaw`, whereas the owner is sent as null and
    // must be cleared. The second customer is unknown here and comes without a name.
    const sent = [{ id: 'ama', name: 'Other', credit_balance_cents: 30, primary_owner_id: null }, { id: 'new' }];
    await applyServerCreditSnapshot(STORE, sent, [ledgerRow('only', 30)]);
    expect(await getRow('customers', 'ama')).toMatchObject({
      name: 'Ama',
      credit_balance_cents: 30,
      created_by: 'yaw',
      primary_owner_id: null,
    });
    expect((await getRow('customers', 'new'))?.name).toBe('Unknown Customer');
    // The debt from the download is gone, as the ledger is replaced and not added to.
    expect(await column('SELECT id FROM credit_transactions')).toEqual(['only']);
  });
});

test('sets up a new outlet with its owner and sample goods', async () => {
  // No cloud is given: this setup is made from local data alone.
  resetDevice();
  const sampleProducts = [
    productRow('cola', { category: 'Soft Drinks!', stock_quantity: 6 }),
    productRow('x', { category: '?' }),
  ];
  await bootstrapStore({ id: STORE }, { owner: { id: 'abena' }, sampleProducts });
  expect(await column('SELECT id FROM product_categories ORDER BY 1')).toEqual([
    'cat-soft-drinks',
    'cat-uncategorized',
  ]);
  // A single 6 and not a pair: a row exists in just one of the two stock tables.
  expect([await column('SELECT role FROM store_members'), await stockOf('cola')]).toEqual([['owner'], [6]]);
});
