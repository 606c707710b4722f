// A void takes its sale off the customer's account. Its till says so by rows of their own. What these leave out the cloud
// books, or the customer would keep what was handed back in cash. It gives way to the till's rows, however late.

import { isBeyondSale, isCausedBy } from '#lib/trade/money/ledger-cause.ts';
import {
  keptFromDecisionIdForSale,
  keptFromVoidIdForSale,
  voidReversalIdForSale,
} from '#lib/trade/money/ledger-ids.ts';
import { creditRowBalanceAmount, VOID_PARTS } from '#lib/trade/money/ledger-rows.ts';
import { PAYMENT_ENTRIES } from '#lib/trade/money/payment-methods.ts';
import { inAllCents, paidOutCents, refundsOf } from '#lib/trade/money/refunds.ts';
import { undoingOf } from '#lib/trade/money/undoing.ts';
import { asRecord, type JsonRecord, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import { cloudId } from '../core/signing.ts';
import type { Row } from '../core/tables.ts';
import { entriesNaming, entryOf, type LedgerRow, rowsOfVoid, saveLedgerRow } from '../customers/ledger.ts';
import { accountHolderOf } from './account-debts.ts';
import { rowsComeBy } from './awaited-rows.ts';
import { ROUNDING_CENTS } from './lines.ts';
import { flagCharges } from './paid-twice.ts';
import { moveSharesOf } from './payment-shares.ts';
import { heardRefundCents } from './provider-refunds.ts';
import { creditSinceVoidCents } from './returns.ts';
import { returnedCents, saleMoney } from './sale-money.ts';
import type { Sale } from './sale-state.ts';

/** Voids of tills that did not note yet what they handed back tell too little. */
const notedVoid = (sale: Row<'transactions'> | undefined): JsonRecord | null =>
  undoingOf(sale) === 'void' ? asRecord(asRecord(sale?.metadata).void) : null;

/**
 * An old void takes the cash of its sale out of the drawer. It tells of no other money, so what customers have paid on the
 * account stands by itself.
 */
function freePayments(cloud: Cloud, saleId: string): void {
  for (const row of entriesNaming(cloud, saleId))
    if (PAYMENT_ENTRIES.includes(row.type)) save(cloud, 'credit_transactions', { id: row.id, transaction_id: null });
}

/** What was given beyond a sale's total paid older orders. It has gone back with the void, so these are owed again. */
export const wentBackWithVoid = (cloud: Cloud, payment: LedgerRow): boolean =>
  isBeyondSale(payment) && notedVoid(cloud.db.get('transactions', payment.transaction_id)) !== null;

/** Call with a sale as it was before a till's upload. */
export function awaitVoidOnAccount(cloud: Cloud, before: Row<'transactions'> | undefined, id: string): void {
  const after = cloud.db.get('transactions', id);
  if (before?.outcome === 'voided' || !after) return;
  if (undoingOf(after) === 'old_void') freePayments(cloud, id);
  else if (notedVoid(after)) {
    save(cloud, 'sale_tenders', { id, void_due_at: rowsComeBy(cloud) });
    for (const payment of entriesNaming(cloud, id))
      if (wentBackWithVoid(cloud, payment)) moveSharesOf(cloud, payment.id, 'reversed');
  }
}

/** Stands in the place of what the rows of a void leave out. */
const missingVoidId = (cloud: Cloud, saleId: string): string => cloudId(cloud, 'missing-void', saleId);

/**
 * What was charged for the sale and has not been taken off again is what went back beyond the money that came with it: that
 * part had been paid on the account. Above 0, the customer has got too much. Below, too little: they get that, but no more
 * than still stands there of the sale.
 */
function missingCents(cloud: Cloud, sale: Sale, noted: JsonRecord): number {
  const { brought, refundedCents: paidOutBefore } = saleMoney(cloud, sale);
  const refundedCents = paidOutBefore + creditSinceVoidCents(cloud, sale.id);
  const ways = refundsOf({ metadata: noted });
  // Where nothing at all went back, the drawer is expected to hold nothing of the sale either.
  const isNothingBack = inAllCents(ways) + refundedCents === 0;
  const atSaleCents = isNothingBack
    ? 0
    : sumBy(brought, ({ way, isLater, cents }) => (isLater || way === 'store_credit' ? 0 : cents));
  // Its till's own rows name no sale, and may do so all the same.
  const takenOff = rowsOfVoid(cloud, sale);
  const otherIds = [...takenOff.map(({ id }) => id), missingVoidId(cloud, sale.id)];
  const charged = entriesNaming(cloud, sale.id).filter(
    (row) => !PAYMENT_ENTRIES.includes(row.type) && !isCausedBy(row, 'refunded_twice') && !otherIds.includes(row.id),
  );
  // Returns that its till had not heard of are out twice: a case of their own, as far as the void has paid out money too.
  const [paidOut, heardCents] = [paidOutCents([ways]), heardRefundCents(noted, refundedCents)];
  const paidBack = heardCents + Math.max(paidOut, refundedCents - heardCents);
  const standing = sumBy([...charged, ...takenOff], creditRowBalanceAmount);
  return Math.max(paidBack - atSaleCents - standing, Math.min(0, -standing));
}

/** A wallet had paid, unheard by the till of the void, and no account has it: somebody must send it back. */
function flagUnheard(cloud: Cloud, saleId: string, noted: JsonRecord): void {
  const charges = cloud.db.where('charges', { sale_id: saleId, status: 'success' });
  const paidCents = sumBy(charges, ({ amount_cents, over_cents }) => amount_cents - over_cents);
  const backCents = inAllCents(refundsOf({ metadata: noted })) + returnedCents(cloud, saleId);
  if (paidCents - backCents > ROUNDING_CENTS) flagCharges(cloud, saleId, paidCents - backCents);
}

function evenOutVoid(cloud: Cloud, saleId: string): void {
  const [sale, noted] = [cloud.db.get('sales', saleId), notedVoid(cloud.db.get('transactions', saleId))];
  const holder = sale && accountHolderOf(cloud, sale);
  if (!noted) return;
  if (!holder) {
    flagUnheard(cloud, saleId, noted);
    return;
  }
  const entry = { id: missingVoidId(cloud, saleId), store_id: sale.store_id, type: 'adjustment' };
  const missing = missingCents(cloud, sale, noted);
  const amount_cents = Math.abs(missing) > ROUNDING_CENTS ? missing : 0;
  if (amount_cents === (entryOf(cloud, entry)?.amount_cents ?? 0)) return;
  saveLedgerRow(cloud, {
    ...entry,
    customer_id: holder.id,
    transaction_id: saleId,
    cause: 'sale_voided',
    amount_cents,
    notes: amount_cents > 0 ? 'Void: Revert debt payment' : 'Void: Revert debit increase',
    deleted_at: amount_cents === 0 ? cloud.nowIso() : null,
  });
}

/** The sale whose void has made this row. Such rows name none. */
export const saleVoidedBy = (
  cloud: Cloud,
  { id, customer_id }: Pick<LedgerRow, 'id' | 'customer_id'>,
): Row<'transactions'> | undefined =>
  cloud.db
    .where('transactions', { customer_id, outcome: 'voided' })
    .find((sale) => VOID_PARTS.some((part) => voidReversalIdForSale(sale.id, part) === id));

/** The void, or the return with a decision about its money, from whose cash this payment was kept back. */
export const keptBackFrom = (
  cloud: Cloud,
  { id, customer_id }: Pick<LedgerRow, 'id' | 'customer_id'>,
): Row<'transactions'> | undefined =>
  cloud.db
    .where('transactions', { customer_id })
    .find((row) => [keptFromVoidIdForSale(row.id), keptFromDecisionIdForSale(row.id)].includes(id));

/** Call with a new row of an account. One that comes before its void is due counts then. */
export function letRowsOfVoidCount(cloud: Cloud, row: LedgerRow): void {
  const named = cloud.db.get('transactions', row.transaction_id);
  const isOfVoid = !named && row.cause === 'sale_voided';
  const sale = isOfVoid
    ? saleVoidedBy(cloud, row)
    : (cloud.db.get('transactions', named?.payment_ref ?? null) ?? named);
  if (sale && notedVoid(sale) && !cloud.db.get('sale_tenders', sale.id)?.void_due_at) evenOutVoid(cloud, sale.id);
}

/** Call after each upload. */
export function bookMissingOfVoids(cloud: Cloud): void {
  const due = cloud.db.column<string>('SELECT id FROM sale_tenders WHERE void_due_at <= ?', cloud.nowIso());
  cloud.each(due, (id) => {
    evenOutVoid(cloud, id);
    save(cloud, 'sale_tenders', { id, void_due_at: null });
  });
}
