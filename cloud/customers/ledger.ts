import { formatCurrency, nonNegativeCents } from '#lib/money.ts';
import { IS_UNKNOWN_CARD_PAYMENT } from '#lib/trade/money/facts-from-notes.ts';
import { isCausedBy, type LedgerCause, tenderOfEntry } from '#lib/trade/money/ledger-cause.ts';
import { voidReversalIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { movesBalanceSql, VOID_PARTS } from '#lib/trade/money/ledger-rows.ts';
import { PAYMENT_ENTRIES } from '#lib/trade/money/payment-methods.ts';
import { asRecord, firstText, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { moveAside, remove, save, survivorId } from '../core/rows.ts';
import type { Patch, Row } from '../core/tables.ts';
import { displayName } from '../members/members.ts';
import { renameNews } from '../messages/gathered.ts';
import { tellOfMadeUp, tellOfMadeUpId } from '../messages/made-up.ts';

export type LedgerRow = Row<'credit_transactions'>;

export const balanceOf = (cloud: Cloud, customerId: string): number =>
  cloud.db.number(
    `SELECT sum(amount_cents) FROM credit_transactions t WHERE customer_id = ? AND ${movesBalanceSql('t')}`,
    customerId,
  );

/** All that stands on accounts for a sale, whoever's they are. */
export const entriesNaming = (cloud: Cloud, saleId: string): LedgerRow[] =>
  cloud.db.where('credit_transactions', { transaction_id: saleId, deleted_at: null });

/** By how much an order was cut. Whoever was paid for it may not have heard of that. */
export const cutCents = (cloud: Cloud, saleId: string): number =>
  sumBy(entriesNaming(cloud, saleId), (row) =>
    isCausedBy(row, 'order_changed') ? nonNegativeCents(0 - row.amount_cents) : 0,
  );

/** The row under this id tells of something else than the entry that is to stand there. It may be another outlet's. */
export const isOtherEntry = (
  known: LedgerRow,
  { type, transaction_id, store_id }: Patch<'credit_transactions'>,
): boolean =>
  (store_id !== undefined && known.store_id !== store_id) ||
  (type !== undefined &&
    (known.type !== type || (type !== 'adjustment' && known.transaction_id !== (transaction_id ?? null))));

/** The row of a fact whose id is worked out. Whoever can do that too may have put something else there, which is none. */
export function entryOf(cloud: Cloud, fact: Patch<'credit_transactions'> & { id: string; store_id: string }) {
  const known = cloud.db.get('credit_transactions', fact.id);
  return known && !isOtherEntry(known, fact) ? known : undefined;
}

/** What a void's till has put on the account of its customer. Such rows name no other sale. */
export function rowsOfVoid(
  cloud: Cloud,
  sale: { id: string; store_id: string; customer_id: string | null },
): LedgerRow[] {
  const { id: saleId, store_id } = sale;
  const holderOf = ({ customer_id }: { customer_id: string | null }) => survivorId(cloud, 'customers', customer_id);
  return VOID_PARTS.flatMap((part) => {
    const row = entryOf(cloud, { id: voidReversalIdForSale(saleId, part), store_id, type: 'adjustment' });
    return row && [null, saleId].includes(row.transaction_id) && holderOf(row) === holderOf(sale) ? [row] : [];
  });
}

const entryText = (cloud: Cloud, { type, amount_cents, store_id }: LedgerRow): string =>
  `${type} of ${formatCurrency(Math.abs(amount_cents), cloud.db.get('stores', store_id)?.currency_code ?? '')}`;

/** Call as its id is needed for what that belongs to. */
export function giveIdBack(cloud: Cloud, row: LedgerRow, store_id: string): void {
  const line = `${entryText(cloud, row)}, under the id of another record`;
  tellOfMadeUpId(cloud, 'credit_transactions', { id: row.id, store_id, by: row.recorded_by, line });
  moveEntryAside(cloud, row);
}

/** With what it pays, and what is still to be told of it. */
export function moveEntryAside(cloud: Cloud, row: LedgerRow): void {
  const id = moveAside(cloud, 'credit_transactions', row);
  for (const table of ['payment_allocations', 'payment_balance_allocations'] as const)
    for (const share of cloud.db.where(table, { credit_transaction_id: row.id }))
      save(cloud, table, { id: share.id, credit_transaction_id: id });
  renameNews(cloud, ['given_credit', 'earlier_credit'], row.id, id);
  const awaited = cloud.db.find('awaited_visits', { id: row.id, is_payment: 1 });
  if (awaited) {
    remove(cloud, 'awaited_visits', { id: row.id });
    save(cloud, 'awaited_visits', { ...awaited, id });
  }
}

/**
 * The customer's row follows each ledger row, also when the balance stays the same. `isNew`: whatever stands under this id
 * is something else.
 */
export function saveLedgerRow(cloud: Cloud, patch: Patch<'credit_transactions'>, { isNew = false } = {}): LedgerRow {
  const tender = patch.type ? tenderOfEntry(String(patch.type)) : undefined;
  const known = patch.type ? cloud.db.get('credit_transactions', firstText(patch.id)) : undefined;
  if (known && (isNew || isOtherEntry(known, patch)))
    giveIdBack(cloud, known, firstText(patch.store_id) ?? known.store_id);
  const row = save(cloud, 'credit_transactions', { tender, ...patch });
  if (cloud.db.get('customers', row.customer_id)) {
    save(
      cloud,
      'customers',
      { id: row.customer_id, credit_balance_cents: balanceOf(cloud, row.customer_id) },
      { touch: true },
    );
  }
  return row;
}

/**
 * Call where a sale or a return has this id, which its device has chosen. Money that names no sale is booked under its own id,
 * and would count as that of this one.
 */
export function freeSaleId(cloud: Cloud, saleId: string): void {
  const row = cloud.db.get('credit_transactions', saleId);
  if (!row || row.deleted_at || row.transaction_id === saleId || !PAYMENT_ENTRIES.includes(row.type)) return;
  // Either may have been sent under the id of the other.
  const line = `${entryText(cloud, row)} by ${displayName(cloud, row.recorded_by)}, and a sale by ${displayName(cloud, cloud.workerId)}: both have one id`;
  tellOfMadeUp(cloud, { store_id: row.store_id, by: null, line });
  moveEntryAside(cloud, row);
  save(cloud, 'credit_transactions', { ...row, deleted_at: cloud.nowIso() });
}

const hasPaidFor = ({ db }: Cloud, credit_transaction_id: string): boolean =>
  db
    .where('payment_allocations', { credit_transaction_id, deleted_at: null })
    .some(({ status }) => status !== 'reversed');

/**
 * Call as a sale comes. What somebody else is said to have paid or to owe for it stays theirs, and is none of it. Nor is money whose shares
 * have paid for others by now.
 */
export function freeOthersEntries(cloud: Cloud, saleId: string, customerId: string | null): void {
  const holderId = survivorId(cloud, 'customers', customerId);
  for (const { id, type, customer_id } of cloud.db.where('credit_transactions', { transaction_id: saleId })) {
    const isPayment = PAYMENT_ENTRIES.includes(type);
    const isOthers = survivorId(cloud, 'customers', customer_id) !== holderId;
    if ((isOthers && (isPayment || type === 'debit')) || (isPayment && hasPaidFor(cloud, id)))
      saveLedgerRow(cloud, { id, transaction_id: null });
  }
}

/**
 * What was given beyond a sale's total counts as its payments tell. A till hands that back with a void, also where it has only
 * the sale so far.
 */
export function noteGivenBeyond(cloud: Cloud, saleId: string | null): void {
  const sale = cloud.db.get('transactions', saleId);
  if (!sale) return;
  const rows = entriesNaming(cloud, sale.id);
  const centsOf = (cause: LedgerCause) =>
    sumBy(rows, (row) => (isCausedBy(row, cause) ? nonNegativeCents(0 - row.amount_cents) : 0)) || undefined;
  const given = { debtCleared: centsOf('debts_cleared'), creditDeposit: centsOf('change_kept') };
  save(cloud, 'transactions', { id: sale.id, metadata: { ...asRecord(sale.metadata), ...given } });
}

/** Their sale comes after the payment that it tells of. Answers those that are known only now. */
export function confirmCardPayments(cloud: Cloud, saleId: string): LedgerRow[] {
  const ids = cloud.db.column<string>(
    `SELECT id FROM credit_transactions payment WHERE ${IS_UNKNOWN_CARD_PAYMENT}
       AND id IN (SELECT credit_transaction_id FROM payment_allocations WHERE sale_id = ?)`,
    saleId,
  );
  return ids.map((id) => save(cloud, 'credit_transactions', { id, tender: 'card' }));
}
