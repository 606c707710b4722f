/*
 * Guards the voiding and the reminders of one sale against the debt of an unrelated customer, even
 * where that debt's ledger row already has the id that the void would give to its own new credit.
 */
import { expect, test } from 'vitest';
import { voidReversalIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { ago, cashier, giveAway, manager, owed, pass, readBy } from '#tests/adum.ts';
import { demoCustomerId } from '#tests/cloud.ts';
import { AKUA, ledgerRow, sale, voided } from '../testing/operations.ts';

const KOFI = { customer_id: demoCustomerId('kofi') };

/** Kofi buys on account, which has nothing to do with any other sale. */
const owedByKofi = (id: string) => [
  sale('owed', 5, { ...KOFI, payment_method: 'on_account', payment_status: 'pending' }),
  ledgerRow('debit', 16_000, { ...KOFI, id, transaction_id: 'owed' }),
];

const DEBTS = [
  ['an id of its own', 'debt'],
  ['the id of a row that the void would have', voidReversalIdForSale('sold', 'newCredit')],
];

test.each(DEBTS)('a void gives its customer no store credit for what somebody else owes under %s', async (_, id) => {
  const before = [await owed(), await owed(KOFI.customer_id)];
  await cashier.push(...owedByKofi(id), sale('sold', 1, AKUA));
  // The void hands back all 3200 in cash, so nothing is left to turn into store credit and the
  // buyer's balance must end where it began.
  await manager.push(sale('sold', 1, { ...AKUA, outcome: 'voided', ...voided(ago(0), { cash: 3200 }) }));
  await pass(1);
  await manager.push();
  expect([await owed(), await owed(KOFI.customer_id)]).toEqual([before[0], Number(before[1]) + 16_000]);
});

test.each(DEBTS)('an order that went out unpaid is read about whatever somebody else owes under %s', async (_, id) => {
  await cashier.push(...owedByKofi(id));
  await giveAway('sold');
  // Goes round twice, so that a repeated notice would show up as a second row.
  for (const _ of [1, 2]) {
    await pass(96);
    await cashier.push();
  }
  expect(await readBy(manager, 'unpaid_goods')).toHaveLength(1);
});
