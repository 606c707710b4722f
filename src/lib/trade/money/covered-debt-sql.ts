// What store credit pays of a debt as it goes onto the account. Nobody owes that, and only the customer would miss it.
import { CALLED_OFF, calledOffAtSql } from '../orders/called-off.ts';
import { movesBalanceSql } from './ledger-rows.ts';
import { PAYMENT_ENTRIES } from './payment-methods.ts';

const IS_SPENT = "entry.type = 'debit' AND entry.cause IS 'credit_spent'";

/** It was owed then, for a sale that was called off later, or of which the account heard so later. */
const WAS_UNDONE = `entry.amount_cents > 0 AND EXISTS (SELECT 1 FROM transactions undone WHERE undone.id = entry.transaction_id
  AND ${CALLED_OFF.sql('undone.payment_status')} AND (${calledOffAtSql('undone')} >= debt.created_at
    OR EXISTS (SELECT 1 FROM credit_transactions back WHERE back.transaction_id = undone.id AND back.amount_cents < 0
      AND back.created_at >= debt.created_at AND back.type NOT IN ${PAYMENT_ENTRIES.list})))`;

/**
 * What the customer had on the account when the sale was charged to it, without what the sale itself says that it spent. Debts
 * of one moment take it in turns: those that came later than the credit that has paid them are as old as that.
 */
const HELD = `0 - (SELECT COALESCE(sum(entry.amount_cents), 0) FROM credit_transactions entry
  WHERE entry.customer_id = debt.customer_id AND ${movesBalanceSql('entry')}
    AND iif(entry.transaction_id IS debt.transaction_id, ${IS_SPENT}, (entry.created_at, entry.id) < (debt.created_at, debt.id) AND NOT (${WAS_UNDONE})))`;

/** Over a debt in `credit_transactions debt`. Below zero where more was owed already. */
export const COVERED_CENTS = `min(debt.amount_cents, ${HELD})`;
