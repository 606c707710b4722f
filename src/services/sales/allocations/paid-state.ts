// A sale is paid once its shares cover it, and falls back when one stops counting. Nothing here is uploaded: the
// cloud works the same state out from the same shares.
import { deleteRow, getRow, updateRow, upsertRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nonNegativeCents, wholeCents } from '#lib/money.ts';
import { nowIso, parseTimeMs } from '#lib/time.ts';
import { isSaleCalledOff } from '#lib/trade/orders/called-off.ts';
import { DELIVERED } from '#lib/trade/orders/fulfillment-stage.ts';
import { centsWithStatus, countsAsPaid, openByOwnMoney, openCents } from '#lib/trade/orders/open-orders.ts';
import { asRecord, statusWord } from '#lib/values.ts';
import { creditAppliedCentsFromMetadata } from '../part-paid.ts';
import { isEarlierBalanceLineId } from './lines.ts';
import { distinctIds, readSaleAccounts, type SaleAccount } from './linked-ledger.ts';
import { loadSettlementSale, type SettlementSale } from './settlement-sale.ts';

/**
 * Keyed by sale id, a row here keeps the figures a sale had before `markPaid` wrote over them, for
 * `restore` to put back.
 */
const MARKS = 'sale_allocation_paid_marks';

type Mark = Row<typeof MARKS>;

/** Of a sale whose goods have come back, lists go on saying that. */
const paidWord = (buyerStatus: string | null, paid: string): string =>
  statusWord(buyerStatus).endsWith('refunded') ? statusWord(buyerStatus) : paid;

/** Once anything else has written to the sale, its earlier state can no longer be put back. */
function markHolds(mark: Mark, sale: Row<'sales'>): boolean {
  // `markPaid` gives the mark and the sale the same time, so equal times must still hold. A time
  // that cannot be read does not speak against the mark.
  const [updatedMs, markedMs] = [parseTimeMs(sale.updated_at), parseTimeMs(mark.marked_at)];
  return (
    statusWord(sale.buyer_payment_status) === paidWord(mark.prior_buyer_payment_status, 'paid') &&
    // Store credit pays a sale without counting as money received for it.
    [sale.total_cents, mark.prior_amount_paid_cents].includes(wholeCents(sale.amount_paid_cents)) &&
    (!mark.marked_payment_method || mark.marked_payment_method === sale.payment_method) &&
    (updatedMs === null || markedMs === null || updatedMs <= markedMs)
  );
}

/**
 * After `markPaid` the amount paid may be the sale's own total rather than money received. A sale
 * of 1000 with 0 received then reads 1000, so the 0 kept in the mark is used instead.
 */
function dueCents(sale: Row<'sales'>, mark: Mark | null, account: SaleAccount): number {
  const amount_paid_cents = mark ? mark.prior_amount_paid_cents : sale.amount_paid_cents;
  return openCents(openByOwnMoney({ ...sale, amount_paid_cents }, account));
}

/** `creditApplied` holds the credit spent at the till too, so only the settled part of it is replaced. */
async function noteSettledCredit(sale: Row<'sales'>, settled: number, db: LocalDb): Promise<void> {
  // With 50 noted, 20 of it settled before, and 35 settled now, 30 was spent at the till and the
  // new figure is 30 + 35 = 65.
  const source = asRecord(sale.source);
  const credit = creditAppliedCentsFromMetadata(source);
  const settledBefore = nonNegativeCents(source.useCreditSettledCents);
  const creditApplied = Math.max(0, credit - settledBefore) + settled;
  // Besides sparing a write, this leaves `updated_at` alone, which `markHolds` compares with the
  // time of the mark.
  if (creditApplied === credit && settledBefore === settled) return;
  const noted = JSON.stringify({ ...source, creditApplied, useCreditSettledCents: settled });
  await updateRow('sales', sale.id, { source: noted, updated_at: nowIso() }, db);
}

/**
 * A sale and its transaction share one id. Both are written in one transaction with the same time,
 * so their statuses cannot part.
 */
function writeState(id: string, sale: Partial<Row<'sales'>>, payment_status: string, now: string, db: LocalDb) {
  const write = async (db: LocalDb) => {
    await updateRow('sales', id, { ...sale, updated_at: now }, db);
    await updateRow('transactions', id, { payment_status, updated_at: now }, db);
  };
  return withDbTransaction(write, { db, changed: ['sales', 'transactions'], reason: 'allocation-paid-state' });
}

/**
 * Takes the sale as it was loaded, since the mark must hold the figures from before `writeState`
 * replaces them. Times of payment that are already there are kept.
 */
async function markPaid(storeId: string, sale: SettlementSale, account: SaleAccount, db: LocalDb): Promise<void> {
  const now = nowIso();
  const paid = { buyer_payment_status: paidWord(sale.buyer_payment_status, 'paid') };
  const payment = paidWord(sale.buyer_payment_status, 'completed');
  const received = {
    ...paid,
    store_funds_status: 'received',
    buyer_paid_at: sale.buyer_paid_at ?? now,
    store_funds_received_at: sale.store_funds_received_at ?? now,
    ...(DELIVERED.includes(sale.fulfillment_status) && { lifecycle_status: 'completed' }),
  };
  // `marked_at` must be the same `now` that `writeState` gives the sale: with an earlier one,
  // `markHolds` would take this very write for somebody else's.
  const mark: Mark = {
    sale_id: sale.id,
    store_id: storeId,
    prior_amount_paid_cents: nonNegativeCents(sale.amount_paid_cents),
    prior_buyer_payment_status: sale.buyer_payment_status,
    prior_store_funds_status: sale.store_funds_status,
    prior_payment_status: sale.payment_status,
    prior_lifecycle_status: sale.lifecycle_status,
    marked_at: now,
    marked_payment_method: sale.payment_method || null,
  };
  await upsertRow(MARKS, mark, db);
  // Without applied credit, the whole total counts as received. With applied credit and an applied
  // share of a payment, funds are received but the amount paid stays as it was. With credit alone
  // only the buyer's status changes, because no money came in: 1000 paid by 1000 of credit leaves
  // the amount paid at 0.
  const byCredit = centsWithStatus(account.shares, 'applied') > 0 ? received : paid;
  const state =
    centsWithStatus(account.credits, 'applied') > 0 ? byCredit : { ...received, amount_paid_cents: sale.total_cents };
  await writeState(sale.id, state, payment, now, db);
}

/**
 * The opposite of `markPaid`. The mark goes in the same transaction: left behind, it would make
 * `dueCents` go on using the old amount paid, even after new money has been noted on the sale.
 */
async function restore(mark: Mark, db: LocalDb): Promise<void> {
  const prior = {
    buyer_payment_status: mark.prior_buyer_payment_status || 'unpaid',
    amount_paid_cents: mark.prior_amount_paid_cents,
    store_funds_status: mark.prior_store_funds_status || 'not_received',
    buyer_paid_at: null,
    store_funds_received_at: null,
    lifecycle_status: mark.prior_lifecycle_status || undefined,
  };
  await writeState(mark.sale_id, prior, mark.prior_payment_status || 'pending', nowIso(), db);
  await deleteRow(MARKS, mark.sale_id, db);
}

/**
 * Compares the state of the sale with what is due on it and moves it one way or the other. A sale
 * that is gone or called off is left as it is.
 */
async function refreshSale(storeId: string, saleId: string, account: SaleAccount, db: LocalDb): Promise<void> {
  const sale = await loadSettlementSale(saleId, db);
  if (!sale || isSaleCalledOff(sale)) return;
  const mark = await getRow(MARKS, saleId, db);
  const isPaid = countsAsPaid(sale);
  // Paid without a mark that holds means that something other than `markPaid` had the last word.
  // The state stays, and a stale mark is dropped so that `restore` can never use it.
  if (isPaid && !(mark && markHolds(mark, sale))) {
    await deleteRow(MARKS, saleId, db);
    return;
  }
  const settled = centsWithStatus(account.credits, 'applied');
  await noteSettledCredit(sale, settled, db);
  const due = dueCents(sale, mark, account);
  // `isPaid` was read before either write, so at most one of these two runs. A paid sale with
  // nothing due, or an open one with something due, keeps its state.
  if (!isPaid && due <= 0) await markPaid(storeId, sale, account, db);
  if (isPaid && mark && due > 0) await restore(mark, db);
}

/** Pass the `db` of the transaction that changed the shares, so that no crash can come between the two. */
export async function refreshSalePaidStateForAllocations(
  storeId: string,
  saleIds: Iterable<string | null | undefined>,
  db?: LocalDb,
): Promise<void> {
  // A line for the earlier balance names no sale, so there is no state to work out for it.
  const ids = distinctIds(saleIds).filter((id) => !isEarlierBalanceLineId(id));
  if (ids.length === 0) return;
  // The accounts are read inside the transaction and through its `db`, so they include shares the
  // caller has written but not yet committed.
  const write = async (db: LocalDb) => {
    const accountOf = await readSaleAccounts(ids, db);
    for (const id of ids) await refreshSale(storeId, id, accountOf(id), db);
  };
  await withDbTransaction(write, { db, label: `refreshSalePaidStateForAllocations:${ids.length}` });
}
