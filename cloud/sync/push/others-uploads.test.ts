// Whatever one device sends, all others can go on sending.

import { expect, test } from 'vitest';
import { newSyncUuid } from '#lib/ids.ts';
import { ago, areTaken, cashier, cloud, inDrawer, manager, pass, rep } from '#tests/adum.ts';
import { AKUA, AT_DOOR, ledgerRow, operation, sale, saleOnAccount, voided } from '../../testing/operations.ts';

test.each(['sale', newSyncUuid()])(
  'after a payment with the id "%s", for a sale whose customer never comes',
  async (id) => {
    // This customer is never pushed, so the sale and its payment name somebody the cloud does not
    // know.
    const customer = { customer_id: newSyncUuid() };
    const payment = ledgerRow('payment', -1, { ...customer, id, transaction_id: 'sold' });
    await cashier.push(saleOnAccount('sold', 5, customer), payment);
    await pass(80);
    expect(await areTaken(manager, sale('other', 1))).toEqual([true]);
  },
);

test('after a payment that is named like the money of a void', async () => {
  await cashier.push(sale('sold', 5, AKUA), ledgerRow('payment', -1, { id: 'void cash', transaction_id: 'sold' }));
  // The void gives back the whole price, 5 times 3200. Its own money row has to find a place
  // although "void cash" is taken by the payment above.
  expect(await areTaken(manager, sale('sold', 5, voided(ago(0), { cash: 16_000 })))).toEqual([true]);
  expect(inDrawer('sold')).toBe(1);
});

test('after a sale that says to have been changed billions of times', async () => {
  await cashier.push(saleOnAccount('sold', 5, { customer_id: newSyncUuid() }), sale('order', 5, AT_DOOR));
  for (const id of ['sold', 'order']) await cashier.push(sale(id, 5, { version: 9_999_999_999_999, notes: 'Again' }));
  await cashier.succeed('POST', '/payments/sales/order/settle-cash', {});
  await pass(80);
  expect(await areTaken(manager, sale('other', 1))).toEqual([true]);
  // A device may well be ahead by a few of its own.
  await cashier.push(sale('other', 1, { version: 7, notes: 'Again' }));
  // The device claimed version 7 for a row it had sent once. The cloud has to go past that number,
  // or the device would take its own copy for the newer one.
  expect((await cloud.row('transactions', 'other')).version).toBeGreaterThan(7);
});

test("a manager's waiting change counts, though a colleague has sent the same field from that till since", async () => {
  await rep.push(sale('order', 5, { ...AT_DOOR, ...AKUA, cashier_id: rep.userId }));
  await pass(1);
  // Both edits start from this version, so the version cannot decide between them.
  const { version: base_version } = await cloud.row('sales', 'order');
  const give = (cashier_id: string) => ({
    ...operation('sales', { id: 'order', cashier_id, base_version }, 'update'),
    queued_at: ago(0),
    client_timestamp: ago(0),
  });
  // Built before the clock moves on, so it bears an earlier queue time than the colleague's edit,
  // which goes out first. It must win all the same.
  const waiting = give(manager.userId);
  await pass(0.05);
  await (await cloud.signIn('yaw', 'adum', cashier.deviceId)).push(give(rep.userId));
  const shared = await cloud.signIn('kwabena', 'adum', cashier.deviceId);
  expect(await areTaken(shared, waiting)).toEqual([true]);
  expect((await cloud.row('sales', 'order')).cashier_id).toBe(manager.userId);
});
