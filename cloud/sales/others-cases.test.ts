import { expect, test } from 'vitest';
import { ago, cashier, giveAway, manager, pass, readBy } from '#tests/adum.ts';
import { ofSale, returnOf, sale, voided } from '../testing/operations.ts';

/** In a business of her own, a sale that names the order is voided twice. */
async function payTwiceElsewhere() {
  const own = { storeName: 'Akosua Provisions', countryCode: 'GH' };
  const { store } = await cashier.succeed('POST', '/stores/add-for-current-user', own);
  const sold = { store_id: store.id, payment_ref: 'order' };
  await cashier.push(sale('elsewhere', 5, sold));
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
  for (const _ of [1, 2]) {
    await pass(96);
    await cashier.push();
  }
  expect(await readBy(manager, 'unpaid_goods')).toHaveLength(count);
});
