// Whoever voids a sale gives back what their till says, however much somebody has said of its payment.

import { expect, test } from 'vitest';
import { readBalance } from '#lib/trade/money/account-balance.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { AKUA, ledgerRow, sale } from '../../../../cloud/testing/operations.ts';
import { voidSaleWithAccount } from './void-with-account.ts';

/**
 * One device signed in as kwabena does the voiding, while the sale and its claims are pushed to
 * the cloud by another cashier.
 */
const { cloud, storeId, sync } = useSyncedDevice('kwabena');

const inDrawer = (): number =>
  cloud.cloud.db.number("SELECT total(cents) FROM money_movements WHERE place = 'drawer' AND store_id = ?", storeId);

/**
 * A payment of 50,000 cents booked on the account for this sale. Just the first case pushes such a
 * row beside its claim, so just there 3,200 + 50,000 = 53,200 comes back.
 */
const left = (cause: string) => ledgerRow('payment', -50_000, { transaction_id: 'sold', tender: 'cash', cause });

test.each([
  ['was left as store credit', { creditDeposit: 50_000 }, [left('change_kept')], 53_200],
  ['is only said to have been left as store credit', { creditDeposit: 50_000 }, [], 3200],
  ['is only said to have paid older debts', { debtCleared: 50_000 }, [], 3200],
  ['is said to be owed', { debtAmount: 50_000, newCredit: 50_000 }, [], 3200],
  ['is said to come by cheque', { cheque_details: { amount_cents: 50_000 } }, [], 3200],
])('a void gives back what the sale has brought, where money %s', async (_, said, rows, cash) => {
  const cashier = await cloud.signIn('akosua', 'adum');
  const metadata = { amountReceivedCents: 53_200, changeDueCents: 0, ...said };
  await cashier.push(sale('sold', 1, { ...AKUA, metadata }), ...rows);
  await sync();
  // Read from the cloud once the sale has arrived, so that the difference below is the void's
  // alone. The void counts there after the second sync.
  const before = inDrawer();
  const { back } = await voidSaleWithAccount('sold');
  await sync();
  const { credit_balance_cents } = await cloud.row('customers', AKUA.customer_id);
  expect([back.cash, before - inDrawer()]).toEqual([cash, cash]);
  // No case may leave store credit behind, whether it was booked or merely claimed.
  expect(readBalance(credit_balance_cents).storeCreditCents).toBe(0);
});
