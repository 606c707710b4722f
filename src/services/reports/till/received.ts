import type { LocalDb } from '#db/types.ts';
import { loadSaleLinkedLedgerBySale } from '#services/sales/allocations/linked-ledger.ts';
import { salesHeldHeaderCents, salesReceivedHeaderCents } from '../orders/ticket-money.ts';
import { type AnySale, countedSales, type DayClose } from './day-close.ts';

/** Money that a provider has taken for the shop, and still holds. */
export const NOT_PAID_OUT = 'Not paid out to you yet';

export interface Received {
  /** What the buyers have paid, less refunds, as the sales history has it. */
  paidCents: number;
  /** Of that, what a provider has not paid out yet. */
  heldCents: number;
}

/** Of the sales and returns that the day close counts. */
export async function loadReceived(sales: readonly AnySale[], close: DayClose, db?: LocalDb): Promise<Received> {
  const tickets = countedSales(sales, close.timezone, close.businessDates).map(({ ticket }) => ticket);
  const ledgers = await loadSaleLinkedLedgerBySale(
    tickets.map(({ id }) => id),
    db,
  );
  return { paidCents: salesReceivedHeaderCents(tickets, ledgers), heldCents: salesHeldHeaderCents(tickets, ledgers) };
}
