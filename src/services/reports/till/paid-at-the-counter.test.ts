/*
 * Checks where the cash of one order lies once several people have worked on it through the cloud.
 * They sign in and push straight to the cloud, while the device under test belongs to somebody
 * else and learns of the order by `sync`. It must then book its own movements with
 * `bookRemainingMoney` before `MOVED` is read.
 */
import { expect, test } from 'vitest';
import { bookRemainingMoney } from '#db/money-book.ts';
import { codCollectCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { demoCustomerId } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { AKUA, AT_DOOR, allocation, ledgerRow, operation, sale } from '../../../../cloud/testing/operations.ts';

const { db, cloud, sync } = useSyncedDevice('kwabena');

/**
 * One row per place, so cash booked in two places would show as a second row and fail the
 * comparison.
 */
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
  // The device gets the order unpaid first, so that the payment reaches it as a change to a sale
  // it already has.
  await sync();
  const paidBy = person === 'yaw' ? rep : await cloud.signIn(person);
  // Only the person who pushes this differs between the two cases, and that decides between drawer
  // and rep.
  await paidBy.push(sale('order', 5, { ...AT_DOOR, payment_status: 'completed' }));
  await sync();
  await bookRemainingMoney();
  const expected = [{ place, cents: 16_000 }];
  expect([await db.all(MOVED), cloud.cloud.db.all(MOVED).map((row) => ({ ...(row as object) }))]).toEqual([
    expected,
    expected,
  ]);
});

test.each([
  ['nothing', []],
  ["somebody's cheque", ['cheque']],
])(
  'cash for an order at the door is in the drawer on every till, where %s had stood under its id',
  async (_, before) => {
    const cashier = await cloud.signIn('akosua');
    // The cheque and the payment share this id, so the payment meets a row that is already there.
    const id = codCollectCreditIdForSale('order', 0);
    await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
    for (const type of before) {
      await cashier.push(ledgerRow(type, -100, { id, customer_id: demoCustomerId('kofi') }));
      await sync();
    }
    await cashier.push(
      ledgerRow('payment', -16_000, { id, transaction_id: 'order', cause: null }),
      allocation(id, 'order', 16_000),
    );
    await sync();
    await bookRemainingMoney();
    expect(await db.all(MOVED)).toEqual([{ place: 'drawer', cents: 16_000 }]);
  },
);
