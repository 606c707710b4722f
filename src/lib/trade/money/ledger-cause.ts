// Why a row stands on a customer's account, where money hangs on it and the row's type does not say.
import { statusWord } from '../../values.ts';
import { wordGroup } from '../word-group.ts';
import { isPaymentMethod } from './payment-methods.ts';

export type LedgerCause =
  /** Store credit that was spent at the till. */
  | 'credit_spent'
  /** Given beyond a sale's total, it paid older debts. */
  | 'debts_cleared'
  /** Given beyond a sale's total, it stayed on the account. */
  | 'change_kept'
  /** Paid without a debt to pay. */
  | 'added_to_credit'
  /** Older settlements from store credit. Today's write no ledger row. */
  | 'credit_used'
  | 'goods_returned'
  | 'return_refused'
  | 'sale_voided'
  /** What was paid for goods that are no longer ordered went to the account. The cash itself stays in the drawer. */
  | 'order_changed'
  /** Cash that a till handed back for missing goods, without knowing that they were off the order. */
  | 'refunded_twice'
  | 'opening_balance';

/** Why the cloud alone writes a row. Nobody else knows these facts. */
export const KNOWN_TO_CLOUD = wordGroup('order_changed', 'refunded_twice');

interface Caused {
  cause?: unknown;
}

export const isCausedBy = ({ cause }: Caused, ...causes: LedgerCause[]): boolean =>
  causes.some((known) => known === cause);

export const isStoreCreditAppliedDebit = (row: Caused & { type?: unknown }): boolean =>
  statusWord(row.type) === 'debit' && isCausedBy(row, 'credit_spent');

/** What a customer gave beyond the sale's total pays older debts, or stays theirs. It never pays the sale itself. */
export const BEYOND_SALE = wordGroup('debts_cleared', 'change_kept');

export const isBeyondSale = ({ cause }: Caused): boolean => BEYOND_SALE.includes(cause);

/** How money came onto an account. A `payment` is cash, unless its writer knows that a card paid it. */
export function tenderOfEntry(type: string): string | null {
  if (type === 'payment') return 'cash';
  return isPaymentMethod(type) ? type : null;
}
