/*
 * Runs orders through several tills against one cloud and checks whom it tells afterwards, and of
 * what. The first test counts notices of goods that went out unpaid, while another business voids
 * a sale that refers to the same order. The second lets a packer's word arrive first and a
 * colleague's contradict it, and then looks for the case kept in the transaction's metadata. Order
 * matters throughout: each push builds on what the cloud has heard by then.
 */
import { expect, test } from 'vitest';
import type { JsonRecord } from '#lib/values.ts';
import { ago, cashier, cloud, giveAway, manager, pass, readBy, rep } from '#tests/adum.ts';
import { AKUA, AT_DOOR, change, LATER, ofSale, returnOf, sale, shortRefundOf, voided } from '../testing/operations.ts';

/** In a business of her own, a sale that names the order is voided twice. */
async function payTwiceElsewhere() {
  const own = { storeName: 'Akosua Provisions', countryCode: 'GH' };
  const { store } = await cashier.succeed('POST', '/stores/add-for-current-user', own);
  const sold = { store_id: store.id, payment_ref: 'order' };
  await cashier.push(sale('elsewhere', 5, sold));
  // The void pushed second is dated 3.6 seconds before the first (0.001 hours), and each pays out
  // 16,000 for the same sale.
  for (const hours of [0, 0.001])
    await cashier.push(sale('elsewhere', 5, { ...sold, outcome: 'voided', ...voided(ago(hours), { cash: 16_000 }) }));
}

async function payBackTwice() {
  await cashier.push(sale('order', 5), ofSale('order', -5));
  await manager.push(returnOf('order', 5));
  await manager.push(returnOf('order', 5, { payment_status: 'cancelled', outcome: 'refused', created_at: ago(0) }));
}

test.each([
  ['went out unpaid', [() => giveAway('order')], 1],
  ['went out unpaid, whatever another business has paid out', [() => giveAway('order'), payTwiceElsewhere], 1],
  ['was paid back at two tills, which is a case of its own', [payBackTwice], 0],
])('those who run the outlet read of an order that %s: %#', async (_, steps, count) => {
  for (const step of steps) await step();
  // The count is taken after both rounds, so a notice that was repeated in the second would fail
  // here as well.
  for (const _ of [1, 2]) {
    await pass(96);
    await cashier.push();
  }
  expect(await readBy(manager, 'unpaid_goods')).toHaveLength(count);
});

const found = (quantity: number) =>
  change('order', {
    metadata: {
      shortPick: { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: quantity }], decidedAt: ago(0) },
    },
  });

const refundOf = (quantity: number) => shortRefundOf('order', quantity, { created_at: ago(0) });

// In the first case one bag and then all ten are refunded, eleven for an order of ten.
test.each([
  ['pays for all ten bags where the packer has paid for one', false, () => [found(9), refundOf(1)], () => refundOf(10)],
  ['pays what waits for whoever may decide', true, () => [found(6), ofSale('order', -6)], () => refundOf(4)],
  [
    'has found nothing of an order that was packed whole',
    false,
    () => [found(10), ofSale('order', -10)],
    () => found(0),
  ],
])('a colleague who %s is named with that cash', async (_, isPaidAtDoor, packing, second) => {
  await cashier.push(sale('order', 10, isPaidAtDoor ? AT_DOOR : { ...LATER, ...AKUA }));
  if (isPaidAtDoor) await cashier.succeed('POST', '/payments/sales/order/settle-cash', { store_id: cashier.storeId });
  await manager.push(...packing());
  await pass(1);
  await manager.push();
  await pass(1);
  await rep.push(second());
  const rows = await cloud.rows('transactions');
  const cases = rows.flatMap(({ metadata }) => Object.values<JsonRecord>(metadata?.paidTwice ?? {}));
  // Exactly one case may exist, and it names the colleague who came second, not the manager who
  // had packed.
  expect(cases.map(({ by }) => by)).toEqual([rep.userId]);
});
