import { expect, test } from 'vitest';
import { bookRemainingMoney } from '#db/money-book.ts';
import { demoCustomerId } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { AT_DOOR, operation, sale } from '../../../../cloud/testing/operations.ts';

const { db, cloud, sync } = useSyncedDevice('kwabena');

const MOVED = "SELECT place, sum(cents) AS cents FROM money_movements WHERE sale_id = 'order' GROUP BY place";

test.each([
  ['the cashier at the counter', 'akosua', 'drawer'],
  // The honest neighbour: he is at the customer, and has the money.
  ['the Sales Rep on that visit', 'yaw', 'rep'],
] as const)("cash for a Sales Rep's order that %s was paid is with them on every till", async (_, person, place) => {
  const rep = await cloud.signIn('yaw');
  const visit = { id: 'visit', agent_user_id: rep.userId, customer_id: demoCustomerId('akua') };
  const started = { ...visit, started_at: cloud.cloud.nowIso(), status: 'active' };
  await rep.push(operation('agent_visits', started), sale('order', 5, { ...AT_DOOR, visit_id: 'visit' }));
  await sync();
  const paidBy = person === 'yaw' ? rep : await cloud.signIn(person);
  await paidBy.push(sale('order', 5, { ...AT_DOOR, payment_status: 'completed' }));
  await sync();
  await bookRemainingMoney();
  const expected = [{ place, cents: 16_000 }];
  expect([await db.all(MOVED), cloud.cloud.db.all(MOVED).map((row) => ({ ...(row as object) }))]).toEqual([
    expected,
    expected,
  ]);
});
