// What tills of earlier builds had queued when they came back after two weeks without a network, one operation a line:
// sales of every kind, orders packed short and paid at the door, voids, returns, an exchange, cheques and store credit; and
// a visit, a new price, stock that was found and goods that were torn. One till is a cashier's, at which her manager worked too.

import { readFileSync } from 'node:fs';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { DAY_MS, HOUR_MS, setClock } from '#lib/time.ts';
import { DEMO_PEOPLE, demoProductId, useTestCloud } from '#tests/cloud.ts';
import type { PushedOperation } from '../../../tests/support/cloud-calls.ts';
import { operation } from '../../testing/operations.ts';

// All within one month: at its end reports are read and goals run out, which people are told as well.
beforeEach(() => {
  const aheadMs = Date.parse('2027-03-02T09:00:00Z') - Date.now();
  setClock(() => Date.now() + aheadMs);
});
afterEach(() => setClock());

const cloud = useTestCloud({ holdsRequests: false });
const RICE = demoProductId('NP-101');

const CASH = `SELECT sum(cents) FROM money_movements
  WHERE place = 'drawer' AND sale_id IN (SELECT value FROM json_each(?))`;

/** As they were sent, and as long ago as if the first change had been made just now. */
function requestsOf(build: string) {
  const recorded = readFileSync(`tests/support/earlier-uploads/${build}.jsonl`, 'utf8');
  const movedMs = cloud.cloud.now() - Date.parse(JSON.parse(recorded.split('\n', 1)[0] ?? '').queued_at);
  const moved = recorded.replaceAll(/"(\d{4}-\d\d-\d\dT[\d:.]+Z)"/g, (_, time) =>
    JSON.stringify(new Date(Date.parse(time) + movedMs).toISOString()),
  );
  const operations: PushedOperation[] = moved
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line));
  return [...Map.groupBy(operations, ({ sent_at }) => String(sent_at))];
}

/** Answers the operations, none of which was refused. */
async function bringIn(build: string): Promise<PushedOperation[]> {
  const brought: PushedOperation[] = [];
  let till = await cloud.signIn('kwabena');
  await till.snapshot();
  const { outbox_author_token } = await till.succeed('POST', '/sync/schema-handshake', { store_id: till.storeId });
  for (const [sentAt, operations] of requestsOf(build)) {
    await cloud.advanceClock(Date.parse(sentAt) - cloud.cloud.now());
    till = await cloud.signIn('kwabena', 'adum', till.deviceId);
    const results = await till.push(...operations.map((operation) => ({ ...operation, outbox_author_token })));
    expect(results.filter(({ success }) => !success)).toEqual([]);
    brought.push(...operations);
  }
  return brought;
}

async function toldOwner(): Promise<string[]> {
  const owner = await cloud.signIn('abena', 'adum', 'O1_WEB');
  await owner.push();
  const { messages } = await owner.succeed('GET', `/messages/inbox?storeId=${owner.storeId}`);
  return messages.map(({ type }: { type: string }) => type);
}

const riceOnFloor = async () => (await cloud.rows('inventory', { product_id: RICE }))[0].quantity;

test.each(['75d5113f', 'bc687596'])('a till of build %s that was away for two weeks brings all in', async (build) => {
  const before = await riceOnFloor();
  const [saleIds, depositIds] = [new Set<string>(), new Set<string>()];
  for (const { payload } of await bringIn(build)) {
    if (payload.transaction) saleIds.add(payload.transaction.id);
    else if (payload.type === 'payment') depositIds.add(payload.id);
  }

  const names = ['Ama Serwaa', 'Yaw Mensah', 'Esi Addo'];
  const owed = await Promise.all(
    names.map(async (name) => (await cloud.rows('customers', { name }))[0].credit_balance_cents),
  );
  expect(owed).toEqual([0, -6400, 0]);
  expect(await riceOnFloor()).toBe(before - 41);
  // Eight sales and orders of 160, less 64 that were missing, 32 that came back and 40 of store credit, and 200 deposited.
  const drawer = cloud.cloud.db.number(CASH, JSON.stringify([...saleIds, ...depositIds]));
  expect(drawer).toBe(134_400);
  expect(await toldOwner()).toEqual([]);
  // By then it is told what nothing has explained. One order was packed short of goods that were in stock. And it reads by
  // how much the drawers of earlier days have grown.
  await cloud.advanceClock(4 * DAY_MS);
  expect(await toldOwner()).toEqual(['earlier_cash', 'packed_short']);
  const [{ body }] = await cloud.rows('messages', { type: 'earlier_cash' });
  const days = body.match(/^\d\d \w+ \d+(?=:)/gm);
  expect(days).toEqual([...new Set(days)]);
});

test('so does one of build 0dc897bb, with what its people did beside selling', async () => {
  const before = await riceOnFloor();
  await bringIn('0dc897bb');
  const [customer] = await cloud.rows('customers', { name: 'Adjoa Badu' });
  expect(customer).toMatchObject({ town: 'Asafo', credit_balance_cents: 6000 });
  expect(await cloud.rows('agent_visits', { customer_id: customer.id })).toMatchObject([{ status: 'ended' }]);
  expect((await cloud.row('products', demoProductId('NP-124'))).price_cents).toBe(777);
  // 24 found, one torn, eight sold and one of them returned.
  expect(await riceOnFloor()).toBe(before + 16);
  await cloud.advanceClock(4 * DAY_MS);
  expect(await toldOwner()).toEqual(['earlier_cash']);
});

test('what a manager changed of the range on a till of build 76ab844c comes in beside what the owner did meanwhile', async () => {
  const owner = await cloud.signIn('abena');
  await owner.push(operation('global_units', { name: 'Basin' }));
  await bringIn('76ab844c');
  const [gari] = await cloud.rows('products', { name: 'Gari' });
  expect(gari).toMatchObject({ price_cents: 1550, cost_cents: 1000, barcode: '6001001' });
  // 40 at first, three and a basin of ten sold, then two more.
  expect(await cloud.rows('inventory', { product_id: gari.id })).toMatchObject([{ quantity: 25 }]);
  const packs = await cloud.rows('product_uom_stacks', { product_id: gari.id, deleted_at: null });
  expect(packs.map(({ sell_price_cents }) => sell_price_cents).sort()).toEqual([14_000, 1550]);
  expect(await cloud.rows('product_price_tiers', { product_id: gari.id })).toMatchObject([{ unit_price_cents: 1400 }]);
  expect((await cloud.rows('product_categories', { name: 'Takeaway' })).length).toBe(1);
  expect(await cloud.rows('store_settings', { store_id: owner.storeId })).toMatchObject([{ auto_lock_minutes: 7 }]);
  await cloud.advanceClock(4 * DAY_MS);
  expect(await toldOwner()).not.toContain('short_prices');
  const [{ body }] = await cloud.rows('messages', { type: 'earlier_cash' });
  expect(body).not.toContain('too cheap');
});

test('what a manager did on the till of a cashier waits there for him, and then all comes in from build 27ede104', async () => {
  const before = await riceOnFloor();
  const { deviceId } = await cloud.signIn('kwabena');
  const signInThere = (person: 'akosua' | 'kwabena') => cloud.signIn(person, 'adum', deviceId);
  const { outbox_author_token } = await (await signInThere('akosua')).snapshot();
  await cloud.advanceClock(HOUR_MS);
  const [[sentAt, recorded] = ['', []]] = requestsOf('27ede104');
  await cloud.advanceClock(Date.parse(sentAt) - cloud.cloud.now());
  // He had signed in without a network, so nothing proves what is his.
  const operations: PushedOperation[] = recorded.map((row) =>
    row.outbox_author_token ? { ...row, outbox_author_token } : row,
  );
  const results = await (await signInThere('akosua')).push(...operations);
  const waiting = operations.filter((_, index) => !results[index].success);
  expect(results.filter(({ success, retriable }) => !success && !retriable)).toEqual([]);
  expect(new Set(waiting.map(({ queued_by_user_id }) => queued_by_user_id))).toEqual(new Set([DEMO_PEOPLE.kwabena.id]));
  expect((await (await signInThere('kwabena')).push(...waiting)).filter(({ success }) => !success)).toEqual([]);

  // Ten sold and one of them returned, two missing at a count, and one torn.
  expect(await riceOnFloor()).toBe(before - 12);
  expect(await cloud.rows('customers', { name: 'Akua Donkor' })).toMatchObject([{ notes: 'Pays on Fridays' }]);
  expect((await cloud.row('products', demoProductId('NP-124'))).price_cents).toBe(950);
  await cloud.advanceClock(4 * DAY_MS);
  expect(await toldOwner()).toEqual(['earlier_cash']);
});
