// What people are paid by for a month that is over.

import { expect, test } from 'vitest';
import { DAY_MS } from '#lib/time.ts';
import { ago, cashier, cloud, manager, pass, readBy, rep } from '#tests/adum.ts';
import { save } from '../core/rows.ts';
import { sale } from '../testing/operations.ts';

test.each([
  [
    'risen, whatever row has made it so',
    { cashier_id: 'rep' },
    /\n\nMonth to [^\n]+, Yaw Darko: ₵160.00 more sold[^\n]+$/,
  ],
  ['fallen, as by a void', { lifecycle_status: 'voided' }, null],
])('a figure that has %s after the month was read', async (_, change, told) => {
  await cashier.push(sale('sold', 5));
  const today = new Date(ago(0));
  const daysLeft = (Date.UTC(today.getUTCFullYear(), today.getUTCMonth() + 1, 2, 13) - today.getTime()) / DAY_MS;
  await pass(daysLeft * 24);
  await manager.push();
  const changes = 'cashier_id' in change ? { cashier_id: rep.userId } : change;
  cloud.cloud.write(() => save(cloud.cloud, 'sales', { id: 'sold', ...changes }));
  await pass(24);
  await manager.push();
  expect(await readBy(manager)).toEqual(told ? [expect.stringMatching(told)] : []);
});
