// What a settlement must cover, what a driver may collect, and what still blocks a delivery.
import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { nonNegativeCents } from '#lib/money.ts';
import { isSaleCalledOff } from '#lib/trade/called-off.ts';
import { normalizeTransactionPaymentStatus } from '#lib/trade/payment-status.ts';
import { statusWord } from '#lib/values.ts';
import {
  centsWithStatus,
  creditSpentAtTillCents,
  distinctIds,
  isBookingDebit,
  linkedLedgerBalanceCentsFromRows,
  linkedLedgerOf,
  readSaleAccount,
  rowsWithoutShares,
  type SaleAccount,
} from './linked-ledger.ts';
import { planShortSupply } from './short-supply-credit.ts';
import { followUpDueCents, goodsDueWithLedger } from './ticket-due.ts';

/** `payment_status` is its transaction's. */
export type SettlementSale = Row<'sales'> & { payment_status: string | null };

/**
 * A sale shares its id with its transaction. The left join keeps a sale that has none, with a null
 * `payment_status`.
 */
export function loadSettlementSale(saleId: string, db?: LocalDb): Promise<SettlementSale | null> {
  const sql = 'SELECT s.*, t.payment_status FROM sales s LEFT JOIN transactions t ON t.id = s.id WHERE s.id = ?';
  return withLocalDb((db) => db.first<SettlementSale>(sql, [saleId]), db);
}

/**
 * Either record is enough: the sale's own status or a completed transaction. Refunded sales count
 * as settled too, so no more money is asked for them.
 */
export const isSaleSettled = (sale: { buyer_payment_status?: string | null; payment_status?: string | null }) =>
  ['paid', 'refunded', 'partially_refunded'].includes(statusWord(sale.buyer_payment_status)) ||
  normalizeTransactionPaymentStatus(sale.payment_status) === 'completed';

export const ticketOf = (sale: Row<'sales'>) => ({
  totalCents: sale.total_cents,
  amountPaidCents: sale.amount_paid_cents,
  paymentMethod: sale.payment_method,
});

const lessShortSupply = (cents: number, sale: Row<'sales'>): number =>
  Math.max(
    0,
    cents - nonNegativeCents(sale.short_supply_goods_cents) - nonNegativeCents(sale.short_supply_shipping_cents),
  );

/**
 * What is left of the debt that the sale put on the account. Null when it put none there. 50 booked, and a cheque for
 * 20 that has not cleared: 50, or 30 with `includePending`.
 */
export function bookingDebtCents(sale: Row<'sales'> | null, account: SaleAccount, includePending: boolean) {
  const { rows, shares, credits } = account;
  // Null and 0 differ: null sends codDeliveryRemainingCents back to the ticket's own figures,
  // while 0 means that the booked debt is covered.
  if (!rows.some(isBookingDebit)) return null;
  // Payments that have shares are left out here, because their shares are taken off below.
  // Counting both would lower the debt twice.
  const booked = linkedLedgerBalanceCentsFromRows(rowsWithoutShares(account)) - creditSpentAtTillCents(rows);
  const applied = centsWithStatus([...shares, ...credits], 'applied');
  const promised = includePending ? centsWithStatus(shares, 'pending') : 0;
  return Math.max(0, booked - applied - promised - (planShortSupply(sale, account)?.unbookedCents ?? 0));
}

const readBookingDebt = async (saleId: string, includePending: boolean, db?: LocalDb) =>
  bookingDebtCents(await getRow('sales', saleId, db), await readSaleAccount(saleId, db), includePending);

/**
 * Turns null into 0, so a caller cannot tell a sale that booked no debt from one whose debt is
 * covered.
 */
export const openLinkedBookingDebtCents = async (
  saleId: string,
  { includePending = true } = {},
  db?: LocalDb,
): Promise<number> => (await readBookingDebt(saleId, includePending, db)) ?? 0;

/**
 * Reads the sales one after another, each id once. A sale that reads as null is absent from the
 * map, whereas one that owes nothing is there with 0.
 */
async function bySale(saleIds: Iterable<string>, read: (saleId: string) => Promise<number | null>) {
  const amounts = new Map<string, number>();
  for (const saleId of distinctIds(saleIds)) {
    const cents = await read(saleId);
    if (cents !== null) amounts.set(saleId, cents);
  }
  return amounts;
}

/** A cheque that has not cleared lowers the cap: that money must not be asked for again. */
export const codCollectCapCentsBySale = (saleIds: Iterable<string>, db?: LocalDb): Promise<Map<string, number>> =>
  bySale(saleIds, (saleId) => readBookingDebt(saleId, true, db));

/** A cheque that has not cleared still blocks the delivery. Null for what is no standing cash-on-delivery order. */
export async function codDeliveryRemainingCents(saleId: string, db?: LocalDb): Promise<number | null> {
  const sale = await loadSettlementSale(saleId, db);
  // A sale that does not exist has no payment method and so ends here as well.
  if (sale?.payment_method !== 'cod' || isSaleCalledOff(sale)) return null;
  // The account's figure wins when the sale booked a debt there, and it has the short supply taken
  // off already. Only the fallback from the ticket still needs lessShortSupply.
  return (
    bookingDebtCents(sale, await readSaleAccount(saleId, db), false) ??
    lessShortSupply(followUpDueCents({ ...ticketOf(sale), storeFundsReceived: isSaleSettled(sale) }), sale)
  );
}

export const codDeliveryRemainingCentsBySale = (saleIds: Iterable<string>, db?: LocalDb) =>
  bySale(saleIds, (saleId) => codDeliveryRemainingCents(saleId, db));

export async function getOutstandingSalePaymentCents(saleId: string, db?: LocalDb): Promise<number> {
  const sale = await loadSettlementSale(saleId, db);
  // Settled and called-off sales end here, before their account is read.
  if (!sale || isSaleSettled(sale) || isSaleCalledOff(sale)) return 0;
  const account = await readSaleAccount(saleId, db);
  if (sale.payment_method === 'on_account') return goodsDueWithLedger(ticketOf(sale), linkedLedgerOf(account));
  const due = lessShortSupply(goodsDueWithLedger(ticketOf(sale)), sale);
  // The smaller of ticket and account counts. Pending cheques are included, unlike in
  // codDeliveryRemainingCents: with 50 due on the ticket, 50 booked and a cheque for 20 not yet
  // cleared, the result is 30. Without a booked debt the ticket's figure stands.
  return sale.payment_method === 'cod' ? Math.min(due, bookingDebtCents(sale, account, true) ?? due) : due;
}
