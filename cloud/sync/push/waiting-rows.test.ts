// Whoever works on a shared till can read what waits there for the network, with all ids, and be ahead of it.

import { beforeEach, expect, test } from 'vitest';
import { newSyncUuid } from '#lib/ids.ts';
import { listedStockId } from '#lib/trade/goods/movement-ids.ts';
import { ago, areTaken, cashier, cloud, manager, pass, readBy, signInKeeper, stock } from '#tests/adum.ts';
import { DEMO_BUSINESS, type TestTill } from '#tests/cloud.ts';
import { ledgerRow, movement, operation, RICE, sale } from '../../testing/operations.ts';

let owner: TestTill;
let keeper: TestTill;
// Both tills are signed in anew for each test, abena before the keeper, since array elements are
// awaited in order.
beforeEach(async () => {
  [owner, keeper] = [await cloud.signIn('abena'), await signInKeeper()];
});

/**
 * `more` is spread last, so a test can replace the type and reason or add an `adjustment_id`.
 */
const received = (quantity: number, more = {}) =>
  movement(quantity, { adjustment_type: 'received', reason: 'restock', ...more });

/** As tills send a movement: it has no id but that of its own. */
function underId(
  id: string,
  retry_count: number,
  { payload: { id: _, ...payload }, ...row }: ReturnType<typeof movement>,
) {
  // The payload's own id is dropped and `entity_id` names just store and product, so two uploads
  // built with the same `id` differ in sender, content and `retry_count`.
  return { ...row, payload, id, entity_id: `${manager.storeId}:${RICE}`, retry_count };
}

test('goods count though a colleague has sent others under the id of their movement', async () => {
  const before = await stock();
  const { outbox_author_token } = await manager.succeed('POST', '/sync/schema-handshake', {});
  // One `adjustment_id` goes into both movements, yet both must count: 5 from the keeper and 50
  // from the manager make 55.
  const ofBoth = { adjustment_id: newSyncUuid() };
  const waiting = received(50, ofBoth);
  await keeper.push(received(5, ofBoth));
  await manager.push(waiting);
  expect(await stock()).toBe(before + 55);
  // Its answer was lost, and it comes again with the colleague who works there by now.
  const there = await cloud.signIn('akosua', 'adum', manager.deviceId);
  // The upload id is new, so the repeat can't be known by that. The payload still has the same
  // `adjustment_id`, and the token fetched in the manager's session goes along although akosua is
  // signed in now. Counting it again would give 105.
  await there.push({ ...waiting, id: newSyncUuid(), outbox_author_token });
  expect(await stock()).toBe(before + 55);
});

test('goods and counts are taken though a colleague has used the id of their upload', async () => {
  const before = await stock();
  const [id, countId] = [newSyncUuid(), newSyncUuid()];
  // The keeper's 1000 tries must not make the manager's first retry under the same id look
  // outdated: 1 + 50 = 51.
  await keeper.push(underId(id, 1000, received(1)));
  await manager.push(underId(id, 1, received(50)));
  expect(await stock()).toBe(before + 51);
  // The count finds 40 above the start, which is 11 less than the 51 reached so far. It is a
  // function so that `counted_at` is read when each upload is built, after the keeper's push.
  const count = (reason: string) =>
    movement(-11, {
      reason,
      adjustment_type: 'recount',
      reference_type: 'count',
      metadata: { counted_quantity: before + 40, counted_at: ago(0) },
    });
  await keeper.push(underId(countId, 1000, received(1)));
  expect(await areTaken(manager, underId(countId, 1, count('Counted')))).toEqual([true]);
  // An earlier try that was held up on its way.
  expect(await areTaken(manager, underId(countId, 0, count('')))).toEqual([true]);
  expect(await stock()).toBe(before + 40);
});

test('a cheque bounces though a colleague has used the id of that upload', async () => {
  const cheque = ledgerRow('cheque', -16_000).payload;
  // `id` replaces the upload's id, while the payload keeps the cheque's, so both edits aim at the
  // same ledger row.
  const edit = (id: string, status: string, retry_count: number) => ({
    ...operation('credit_transactions', { ...cheque, cheque_details: { status } }, 'update'),
    id,
    retry_count,
  });
  const id = newSyncUuid();
  await cashier.push(operation('credit_transactions', cheque));
  await cashier.push(edit(id, 'pending', 1000));
  // Zero tries against the cashier's 1000: the bounce must still win, as the two uploads share an
  // id but not a sender.
  await manager.push(edit(id, 'bounced', 0));
  expect((await cloud.row('credit_transactions', cheque.id)).cheque_details.status).toBe('bounced');
});

test('a listed product has its first stock once, and from whoever may list it', async () => {
  const { catalog_id } = await cloud.row('stores', manager.storeId);
  const list = (id: string) =>
    manager.succeed('POST', `/merchants/${DEMO_BUSINESS.id}/catalogs/${catalog_id}/products`, {
      id,
      name: id,
      price_cents: 1000,
      stock_quantity: 50,
      origin_store_id: manager.storeId,
    });
  // The movement's id is derived from the product, so separate imports of one product arrive at
  // the same id.
  const first = (product_id: string, quantity: number) =>
    received(quantity, { adjustment_id: listedStockId(product_id), product_id });
  const inStock = async (product_id: string) =>
    (await cloud.rows('inventory', { store_id: manager.storeId, product_id }))[0].quantity;

  // Two people import the same list, and one of them sends it twice.
  await list('pepper');
  // Pushed one after another. The owner's differing 45 adds nothing either, so stock stays at 50.
  for (const [who, quantity] of [
    [manager, 50],
    [owner, 45],
    [manager, 50],
  ] as const)
    await who.push(first('pepper', quantity));
  expect(await inStock('pepper')).toBe(50);

  // Its id follows from its line in the list.
  await keeper.push(first('ginger', 5));
  // The keeper's 5 came before the product was listed. They count as goods but must not use up the
  // first stock: 5 + 50 = 55.
  await list('ginger');
  await manager.push(first('ginger', 50));
  expect(await inStock('ginger')).toBe(55);
});

test('nobody is said to have done what a cashier sold who had signed in without a network, and sends herself an hour later', async () => {
  await pass(3);
  // The times are fixed here, once, so the sale keeps them however far the clock moves before it
  // is sent.
  const made = { queued_at: ago(0), client_timestamp: ago(0), clock_ahead_ms: 0, queued_by_user_id: cashier.userId };
  const sold = { ...sale('hers'), ...made };
  await pass(1);
  // From the same device, the sale is refused in esi's session and later taken in akosua's.
  expect(await areTaken(await cloud.signIn('esi', 'adum', cashier.deviceId), sold)).toEqual([false]);
  await pass(1);
  expect(await areTaken(await cloud.signIn('akosua', 'adum', cashier.deviceId), sold)).toEqual([true]);
  await pass(24);
  // This push carries no operations, so anything abena could read afterwards would stem from the
  // earlier refusal.
  await manager.push();
  expect(await readBy(await cloud.signIn('abena'))).toEqual([]);
});
