// What people are paid by for a month that is over.

import { expect, test } from 'vitest';
import { DAY_MS } from '#lib/time.ts';
import { ago, cashier, cloud, manager, pass, readBy, rep, visit } from '#tests/adum.ts';
import { save } from '../core/rows.ts';
import { AKUA, LATER, ledgerRow, sale } from '../testing/operations.ts';

const changeSale = (change: () => object) => () => save(cloud.cloud, 'sales', { id: 'sold', ...change() });

test.each<[string, () => unknown, RegExp | null]>([
  [
    'gone from one person to another',
    changeSale(() => ({ cashier_id: rep.userId })),
    /, Yaw Darko: ₵160.00 more in sales by cashier\n.*, Akosua Mensah: ₵160.00 less in sales by cashier$/,
  ],
  ['fallen, as by a void', changeSale(() => ({ lifecycle_status: 'voided' })), null],
  [
    'fallen, and counts for another month then',
    () => save(cloud.cloud, 'credit_transactions', { id: 'paid', visit_id: null }),
    /, Yaw Darko: ₵5.00 less in "Van \+ collected"$/,
  ],
  [
    'risen, as by an order that is said to have been delivered then',
    () => {
      const deliveredAt = cloud.cloud.db.get('sales', 'order')?.placed_at;
      save(cloud.cloud, 'sales', { id: 'order', fulfillment_status: 'delivered', source: { deliveredAt } });
    },
    /, Akosua Mensah: ₵64.00 more in orders delivered$/,
  ],
])('a figure that has %s after the month was read, by whatever row', async (_, change, told) => {
  await cashier.push(sale('sold', 5), sale('order', 2, { ...AKUA, ...LATER }));
  await rep.push(visit('visit'), ledgerRow('payment', -500, { id: 'paid', visit_id: 'visit' }));
  const today = new Date(ago(0));
  const daysLeft = (Date.UTC(today.getUTCFullYear(), today.getUTCMonth() + 1, 2, 13) - today.getTime()) / DAY_MS;
  await pass(daysLeft * 24);
  await manager.push();
  cloud.cloud.write(change);
  await pass(24);
  await manager.push();
  expect(await readBy(manager)).toEqual(told ? [expect.stringMatching(told)] : []);
});

test('what a till without a network brings of a month that was read, by one request after the other, stands on one line', async () => {
  const created_at = ago(0);
  await cashier.push(sale('sold', 5));
  const today = new Date(created_at);
  const daysLeft = (Date.UTC(today.getUTCFullYear(), today.getUTCMonth() + 1, 2, 13) - today.getTime()) / DAY_MS;
  await pass(daysLeft * 24);
  await manager.push();
  await pass(24);
  for (const id of ['first', 'second']) await cashier.push(sale(id, 5, { created_at }));
  await pass(24);
  await manager.push();
  const lines = (await readBy(manager)).join().match(/Reports of .*/g);
  expect(lines).toEqual([expect.stringMatching(/, Akosua Mensah: ₵320.00 more in sales by cashier$/)]);
});
