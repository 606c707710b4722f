// A void as the till makes it: the sale, its stock and the customer's account in one transaction.
import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nonNegativeCents } from '#lib/money.ts';
import { CANCELLED } from '#lib/trade/called-off.ts';
import { codShortSupplyCreditIdForSale } from '#lib/trade/ledger-ids.ts';
import { isBeyondSale } from '#lib/trade/ledger-notes.ts';
import { creditSpentAtTillCents, isBookingDebit } from '#lib/trade/ledger-rows.ts';
import { PAID_LATER } from '#lib/trade/payment-methods.ts';
import { asRecord, sumBy } from '#lib/values.ts';
import { accountHolderId } from '#services/customers/account-holder.ts';
import { setAllocationsStatusForCreditTransaction } from '#services/customers/ledger/allocation-status.ts';
import { type VoidLedgerReversal, voidCustomerTransaction } from '#services/customers/ledger/purchases.ts';
import { readSaleAccount } from '../allocations/linked-ledger.ts';
import { refreshSalePaidStateForAllocations } from '../allocations/paid-state.ts';
import { creditAppliedCentsFromMetadata } from '../part-paid.ts';
import { takeStoreCreditBack } from '../returns/compensate.ts';
import { clearedDebtCents, standingReturnsOf } from '../returns/returned-so-far.ts';
import { MADE_UP_VERSION, STILL_ARRIVING } from '../transactions/stored-sale.ts';
import { voidTransaction } from '../transactions/void-sale.ts';

type Sale = Row<'transactions'>;

const ROWS_OF_SALE = `SELECT * FROM credit_transactions WHERE customer_id = ?1 AND deleted_at IS NULL
  AND (transaction_id = ?2 OR (transaction_id IS NULL AND instr(notes, ?2) > 0))`;

/** For a sale of another till whose ledger rows have not arrived here yet. */
function debtByTender(sale: Sale, creditCents: number): number {
  if (PAID_LATER.includes(sale.payment_method)) return sale.total_cents - creditCents;
  const { debtAmount, cheque_details, changeToCredit, newCredit } = asRecord(sale.metadata);
  // With `changeToCredit`, `newCredit` is change left on the account, and no debt.
  return nonNegativeCents(debtAmount ?? asRecord(cheque_details).amount_cents ?? (changeToCredit ? 0 : newCredit));
}

/**
 * `settledCents`: what returned goods have brought the customer already, as money or off the debt. A sale for 100 on
 * account, with 70 paid and goods for 40 back, still gives 60.
 */
async function reversalOf(db: LocalDb, sale: Sale, settledCents: number): Promise<VoidLedgerReversal> {
  const metadata = asRecord(sale.metadata);
  const rows = await db.all<Row<'credit_transactions'>>(ROWS_OF_SALE, [sale.customer_id, sale.id]);
  const credit = Math.max(creditAppliedCentsFromMetadata(metadata), creditSpentAtTillCents(rows));
  const debits = rows.filter(isBookingDebit);
  // Neither the ledger nor the sale tells yet how much of it went on the account.
  if (debits.length === 0 && sale.version === MADE_UP_VERSION) throw new Error(STILL_ARRIVING);
  const booked = debits.length > 0 ? sumBy(debits, (row) => row.amount_cents) : debtByTender(sale, credit);
  // Short supply, a smaller booking and returned goods have each taken their part off already.
  const adjusted = sumBy(rows, (row) => (row.type === 'adjustment' ? row.amount_cents : 0));
  const unsettled = sale.total_cents - settledCents;
  // A short supply beyond the debt has given store credit back.
  const shortCredit = -(rows.find(({ id }) => id === codShortSupplyCreditIdForSale(sale.id))?.amount_cents ?? 0);
  const creditApplied = Math.max(0, Math.min(credit - Math.max(0, shortCredit - booked), unsettled));
  return {
    saleId: sale.id,
    newCredit: Math.min(booked + adjusted, unsettled - creditApplied),
    debtCleared: nonNegativeCents(metadata.debtCleared) + nonNegativeCents(metadata.creditDeposit),
    creditApplied,
  };
}

/** What was given beyond the sale's total paid older orders. It goes back too, so these are owed again. */
async function reopenDebts(db: LocalDb, { id, store_id }: Sale): Promise<void> {
  const { rows } = await readSaleAccount(id, db);
  for (const payment of rows.filter(isBeyondSale)) {
    const saleIds = await setAllocationsStatusForCreditTransaction(payment.id, 'reversed', store_id, db);
    await refreshSalePaidStateForAllocations(store_id, saleIds, db);
  }
}

/** Answers what earlier returns have refunded already: the customer gets only the rest. */
export function voidSaleWithAccount(saleId: string): Promise<number> {
  const work = async (db: LocalDb) => {
    // The cloud gives back the money and stock of a cancelled order; a void on top would do so again.
    if (CANCELLED.includes((await getRow('sales', saleId, db))?.lifecycle_status))
      throw new Error('This order was cancelled.');
    const returns = await standingReturnsOf(saleId, db);
    const { credited = [], paidBack = [] } = Object.groupBy(returns, (row) =>
      row.payment_method === 'store_credit' ? 'credited' : 'paidBack',
    );
    const refundedCents = sumBy(paidBack, (row) => Math.abs(row.total_cents));
    await voidTransaction(saleId, undefined, db, refundedCents);
    const sale = await getRow('transactions', saleId, db);
    if (!sale?.customer_id) return refundedCents;
    // The void gives that part of the sale back itself. The cloud does the same for returns that this till has not seen.
    for (const row of credited) await takeStoreCreditBack(db, row, 'Void: Revert store credit of a return');
    const hasAccount = await accountHolderId(sale.customer_id, db);
    const reversal = hasAccount ? await reversalOf(db, sale, refundedCents + clearedDebtCents(returns)) : { saleId };
    await voidCustomerTransaction(sale.customer_id, sale.store_id, sale.total_cents, reversal, db);
    await reopenDebts(db, sale);
    return refundedCents;
  };
  return withDbTransaction(work, { label: `voidSaleWithAccount:${saleId}` });
}
