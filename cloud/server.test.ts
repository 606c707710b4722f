/*
 * Checks a running cloud from outside: its addresses, compression, refusals, restarts on one data
 * file and the upload of pictures. Where one cloud is enough, `start` gives it and closes it at
 * the end. The tests of a restart open the first cloud by hand, close it, and only then open the
 * second on the same file. In between, some take the database back to an earlier form by SQL, so
 * that opening it again has to bring it up to date.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { toIso } from '#lib/time.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, demoCustomerId, demoId, startTestCloud, type TestCloud } from '#tests/cloud.ts';
import { WITHOUT_TRIGGERS } from '#tests/earlier-file.ts';
import { ROUTES } from './routes.ts';
import { allocation, ledgerRow, operation, RICE, sale, saleOnAccount } from './testing/operations.ts';

/**
 * For a cloud that lives until its test ends, also when an expectation fails halfway. One that
 * must be closed earlier comes from `startTestCloud` directly, or it would be closed a second time
 * here.
 */
async function start(options?: Parameters<typeof startTestCloud>[0]) {
  const cloud = await startTestCloud(options);
  onTestFinished(() => cloud.close());
  return cloud;
}

test('the API answers at the root and under /api, for any origin; what it lacks is plain text', async () => {
  // With the test switches shut, /api/test/rows/users has to look like a path that does not exist:
  // the same 404 and the same text as /api/nothing.
  const { url } = await start({ test: false });
  const answer = async (path: string, init?: RequestInit) => {
    const response = await fetch(url + path, init);
    return [response.status, await response.text(), response.headers.get('Access-Control-Allow-Origin')];
  };
  expect(await answer('/healthz')).toEqual(await answer('/api/healthz'));
  expect(await answer('/api/nothing')).toEqual([404, 'Not found', '*']);
  expect(await answer('/api/test/rows/users')).toEqual([404, 'Not found', '*']);
  expect(await answer('/api/auth/profile')).toEqual([401, expect.stringContaining('"error"'), '*']);
  // Two bodies that never become a push: a lone brace is no JSON and gets 400, and six million
  // characters are over the limit and get 413.
  expect((await answer('/api/sync/push', { method: 'POST', body: '{' }))[0]).toBe(400);
  expect((await answer('/api/sync/push', { method: 'POST', body: 'x'.repeat(6_000_000) }))[0]).toBe(413);

  const preflight = await fetch(`${url}/sync/push`, {
    method: 'OPTIONS',
    headers: { 'Access-Control-Request-Headers': 'x-store-id' },
  });
  expect(preflight.headers.get('Access-Control-Allow-Headers')).toBe('x-store-id');
});

// A caller that takes both gets Brotli; gzip is the choice when `br` is not on the list.
test.each([
  ['gzip, deflate, br', 'br'],
  ['gzip, deflate', 'gzip'],
])('a snapshot travels compressed: %s', async (accepted, encoding) => {
  const cloud = await start();
  const { headers, storeId } = await cloud.signIn();
  const response = await fetch(`${cloud.apiUrl}/stores/${storeId}/bootstrap`, {
    headers: { ...headers, 'Accept-Encoding': accepted },
  });
  expect(response.headers.get('Content-Encoding')).toBe(encoding);
  // `fetch` unpacks the body by itself but leaves the header in place, so this reads what was
  // compressed and shows that it came through whole.
  expect((await response.json()).store.id).toBe(storeId);
});

test('with a fallback, only /api is the API', async () => {
  const { url } = await start({ fallback: (_, response) => response.end('page') });
  // /apiary begins with the same letters as /api, but the server compares with the slash behind
  // it, so the page answers. /api/nothing stays with the API and gets its 404.
  const texts = await Promise.all(
    ['/products', '/apiary', '/api/nothing'].map(async (path) => (await fetch(url + path)).text()),
  );
  expect(texts).toEqual(['page', 'page', 'Not found']);
});

test('no call fails inside the cloud, whatever is missing from it', async () => {
  const owner = await (await start({ holdsRequests: false })).signIn('abena');
  // Stands in for the parameters in the paths of the routes, by their names. A parameter without
  // an entry becomes 'unknown', so both what exists and what does not is asked for.
  const ids: Record<string, string> = {
    storeId: DEMO_OUTLETS.adum.id,
    merchantId: DEMO_BUSINESS.id,
    catalogId: DEMO_BUSINESS.catalogId,
    outletId: DEMO_OUTLETS.tafo.id,
    productId: RICE,
    customerId: demoCustomerId('akua'),
    institutionId: demoId('institutions', 'ashtown-clinic'),
    departmentId: demoId('departments', 'kitchen'),
    deviceId: owner.deviceId,
  };
  await owner.pull();
  // Logging out would end the session with which the other routes are called.
  for (const name of Object.keys(ROUTES).filter((route) => route !== 'POST /auth/logout')) {
    // 'PATCH /warehouses/:id' becomes 'PATCH /warehouses/unknown', and the space then parts method
    // and path. A pattern in braces behind a parameter goes away together with its name.
    const [method = '', path = ''] = name.replace(/:(\w+)(\{.*\})?/g, (_, param) => ids[param] ?? 'unknown').split(' ');
    // An empty object lacks every field that a call demands. That must end in a refusal, not in an
    // error of the cloud.
    const { status, body } = await owner.call(method, path, method === 'GET' ? undefined : {});
    // /download leads to a page, which this cloud does not serve.
    const isText = status === 204 || path === '/download' || (status === 200 && /\/(export|tiles)/.test(path));
    // Soft, so that one failing route does not hide those after it; the name tells which it was.
    expect.soft([status < 500, typeof body], name).toEqual([true, isText ? 'string' : 'object']);
  }
});

test('data, sessions and pictures outlive a restart at another port', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'cloud-'));
  // Vitest runs these in reverse order, so a cloud that is started later is closed before the
  // folder with its file is removed.
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // The folder 'data' does not exist yet, so opening the file has to make it.
  const dataFile = join(folder, 'data', 'cloud.db');
  const first = await startTestCloud({ dataFile });
  const till = await first.signIn();
  await till.push(sale('kept'));
  await first.close();

  const second = await start({ dataFile });
  // The headers are those of the first cloud. Nobody signs in at the second, so the session must
  // have come from the file.
  const { body } = await second.call('GET', `/products/${RICE}`, undefined, till.headers);
  expect(await second.rows('sales', { id: 'kept' })).toHaveLength(1);
  // The second cloud has another port, and the address of a picture contains the port. What was
  // stored by the first has to be rewritten at the start, or the picture would be asked for at a
  // closed door.
  expect(new URL(body.image_url).host).toBe(`imagekit.localhost:${second.port}`);
  expect((await second.fetch(new Request(body.image_thumbnail_url))).headers.get('Content-Type')).toBe('image/svg+xml');
});

test('the data of an earlier version takes edits, though a column that it demanded is gone', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'cloud-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const dataFile = join(folder, 'cloud.db');
  const earlier = await startTestCloud({ dataFile });
  // The old table demands `sent_version` and has no default for it. If it stayed as it is, SQLite
  // would refuse a row that does not name that column.
  earlier.cloud.db.run('DROP TABLE newest_edits');
  earlier.cloud.db.run(`CREATE TABLE newest_edits
    (id TEXT NOT NULL, queued_ms INTEGER NOT NULL, sent_version INTEGER NOT NULL, taken_ms INTEGER NOT NULL, PRIMARY KEY (id))`);
  earlier.cloud.db.run(`DELETE FROM role_definitions WHERE role_key = 'storekeeper'`);
  await earlier.close();

  const cloud = await start({ dataFile });
  // A job that is newer than a business can be given there too.
  expect(await cloud.rows('role_definitions', { role_key: 'storekeeper' })).not.toEqual([]);
  const owner = await cloud.signIn('abena');
  const edit = {
    ...operation('products', { id: RICE, price_cents: 3300, base_version: 1 }, 'update'),
    queued_at: toIso(0),
  };
  expect(await owner.push(edit)).toMatchObject([{ success: true }]);
});

test('the data of an earlier version knows a customer by each id that was theirs', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'cloud-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const dataFile = join(folder, 'cloud.db');
  const earlier = await startTestCloud({ dataFile });
  const till = await earlier.signIn('abena');
  const entry = (id: string) => operation('customers', { id, name: 'Esi', phone: '0244000777' });
  // Two entries with one phone number are one customer: the second id leads to the first, which
  // the last expectation relies on.
  await till.push(entry('kept'), entry('merged'));
  // Writes the bare id over what the table holds. After the restart a payment for 'merged' must
  // still land at 'kept'.
  earlier.cloud.db.run(`UPDATE merged_ids SET id = 'merged'`);
  await earlier.close();

  const cloud = await start({ dataFile });
  const again = await cloud.signIn('abena');
  await again.push(ledgerRow('payment', -100, { id: 'late', customer_id: 'merged' }));
  expect(await cloud.rows('credit_transactions', { id: 'late' })).toMatchObject([{ customer_id: 'kept' }]);
});

test('the data of an earlier version gets in columns what stood in notes alone, and so do rows of earlier tills', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'cloud-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const dataFile = join(folder, 'cloud.db');
  const earlier = await startTestCloud({ dataFile });
  const cut = { id: 'cut', notes: 'Order changed' };
  const byCard = { notes: 'Paid by card' };
  const till = await earlier.signIn('abena');
  const voided = {
    payment_status: 'cancelled',
    notes: 'Voided: Customer cancelled',
    metadata: { void: { at: toIso(0) } },
  };
  // Both sales end up with notes that begin with 'Voided:', but 'typed' never gets
  // `metadata.void`. It must stay without an outcome, before and after the restart.
  await till.push(sale('void'), sale('typed', 1, { notes: 'Voided: wrong price' }), ledgerRow('adjustment', -100, cut));
  await till.push(operation('transactions', { transaction: { id: 'void', ...voided } }, 'update'));
  const facts = async (cloud: TestCloud, table: string, column: string, ...ids: string[]) =>
    Promise.all(ids.map(async (id) => (await cloud.row(table, id))[column]));
  expect(await facts(earlier, 'transactions', 'outcome', 'void', 'typed')).toEqual(['voided', null]);
  // The triggers go first, since SQLite drops no column that a trigger still names.
  for (const drop of WITHOUT_TRIGGERS.split(';')) if (drop) earlier.cloud.db.run(drop);
  for (const column of ['credit_transactions DROP COLUMN cause', 'transactions DROP COLUMN outcome'])
    earlier.cloud.db.run(`ALTER TABLE ${column}`);
  await earlier.close();

  const cloud = await start({ dataFile });
  // The columns were gone with their values, so these can only have been worked out again from the
  // rest of the rows.
  expect(await facts(cloud, 'transactions', 'outcome', 'void', 'typed')).toEqual(['voided', null]);
  expect(await facts(cloud, 'credit_transactions', 'cause', 'cut')).toEqual(['order_changed']);

  // A cashier has typed on a cash payment what the till writes for a card. Only of a card does the sale know.
  const again = await cloud.signIn('abena');
  await again.push(saleOnAccount('owed', 2), saleOnAccount('other', 2));
  await again.push(
    ledgerRow('payment', -100, { ...byCard, id: 'card' }),
    ledgerRow('payment', -100, { ...byCard, id: 'cash' }),
  );
  // Each payment belongs to a sale of its own. Both have the same notes, so what tells them apart
  // is `card_paid_cents`, which only 'owed' gets, and only after its payment has arrived.
  await again.push(allocation('card', 'owed', 100), allocation('cash', 'other', 100));
  await again.push(operation('sales', { id: 'owed', metadata: { card_paid_cents: 100 } }, 'update'));
  expect(await facts(cloud, 'credit_transactions', 'tender', 'card', 'cash')).toEqual(['card', null]);
});

test('a signed upload becomes the main photo of a product, once', async () => {
  const cloud = await start();
  const manager = await cloud.signIn('kwabena');
  // What remains in `permit` goes into the form as it is, so the folder, which is no part of it,
  // is taken out.
  const { uploadFolder: _, ...permit } = await manager.succeed('GET', '/media/imagekit/auth');
  const upload = (fields: object) => {
    // The given fields are spread last and replace those of the permit: that is how 'forged' takes
    // the place of the true signature. Name and folder contain '..', and the picture must still be
    // found at the address that the answer gives.
    const body = new FormData();
    for (const [name, value] of Object.entries({ ...permit, fileName: '../rice.png', folder: '/a/../b', ...fields }))
      body.set(name, value as string);
    return fetch(`${cloud.apiUrl}/media/upload`, { method: 'POST', body });
  };
  expect((await upload({ file: btoa('picture'), signature: 'forged' })).status).toBe(400);
  const file = await (await upload({ file: new Blob(['picture']) })).json();
  expect(await (await cloud.fetch(new Request(file.url))).text()).toBe('picture');

  const photo = { image_url: file.url, imagekit_file_id: file.fileId, make_primary: true };
  for (const _ of [1, 2]) await manager.succeed('POST', `/products/${RICE}/images`, photo);
  // `toMatchObject` also compares the length of a list, so a third row after the second post would
  // fail here.
  expect(await cloud.rows('product_images', { product_id: RICE })).toMatchObject([
    { display_order: 1 },
    { display_order: 0 },
  ]);
  expect((await cloud.row('products', RICE)).image_url).toBe(file.url);
});
