// All tickets of a period, for the totals above a list that stops before its end.
import { withLocalDb } from '#db/connection.ts';
import { queryInChunks } from '#db/in-chunks.ts';
import type { LocalDb } from '#db/types.ts';
import { type StoreDateRange, storeInstantMillis } from '#lib/calendar/index.ts';
import { openCents } from '#lib/trade/orders/open-orders.ts';
import { loadSaleLinkedLedgerBySale, SALES_AT_ONCE } from '#services/sales/allocations/linked-ledger.ts';
import { readOpenOrders } from '#services/sales/allocations/open-orders.ts';
import { sumSalesBetween } from '../commercial-sales.ts';
import { loadStoreTimezone } from '../store-timezone.ts';
import { type AnySale, isVoided } from '../till/day-close.ts';
import type { MoneyTicket } from './ticket-money.ts';
import type { OrderTicket, TicketScope } from './tickets.ts';

/** One ticket, or many that were paid in full on the same day. */
export type TicketSum = MoneyTicket &
  Pick<OrderTicket, 'valueCents' | 'orderDate'> & {
    tickets?: number;
  };

/** Of all time: from the first ticket to the last. */
export async function spanOf(
  storeId: string,
  { startDate, endDate }: StoreDateRange,
  db?: LocalDb,
): Promise<[number, number]> {
  const ends = `SELECT (SELECT min(created_at) FROM transactions WHERE store_id = ?1) AS first,
    (SELECT max(created_at) FROM transactions WHERE store_id = ?1) AS last`;
  const stored = await withLocalDb((db) => db.first<Record<'first' | 'last', string | null>>(ends, [storeId]), db);
  return [startDate ?? stored?.first, endDate ?? stored?.last].map((at) => storeInstantMillis(at) || 0) as [
    number,
    number,
  ];
}

/** What has come in for each of them, and what is still owed. */
export async function readMoneyOf(sales: readonly AnySale[], db?: LocalDb) {
  // What was added up is paid, and no account knows of it.
  const ids = sales.flatMap((sale) => (sale.tickets ? [] : sale.ticket.id));
  const ledgers = await loadSaleLinkedLedgerBySale(ids, db);
  const readDues = async (part: string[]) => {
    const openOf = await readOpenOrders(part, db);
    return part.map((id) => [id, openCents(openOf(id))] as const);
  };
  const dueOf = new Map(await queryInChunks(ids, readDues, SALES_AT_ONCE));
  const moneyOf = (sale: AnySale): Omit<TicketSum, 'orderDate'> => ({
    ...sale.ticket,
    valueCents: sale.isReturn ? 0 - sale.returnCents : sale.totalCents,
    dueCents: sale.isReturn || isVoided(sale) ? 0 : (dueOf.get(sale.ticket.id) ?? 0),
    ...(isVoided(sale) && { displayStatusKey: 'cancelled' }),
    ...(sale.tickets && { tickets: sale.tickets }),
  });
  return { moneyOf, ledgers };
}

export async function sumTickets({ storeId, cashierId }: TicketScope, range: StoreDateRange, db?: LocalDb) {
  const [from, to] = await spanOf(storeId, range, db);
  const all = await sumSalesBetween(storeId, from, to + 1, await loadStoreTimezone(storeId, db), db);
  const sales = all.filter((sale) => !cashierId || sale.soldById === cashierId);
  const { moneyOf, ledgers } = await readMoneyOf(sales, db);
  const tickets = sales.map((sale): TicketSum => ({ ...moneyOf(sale), orderDate: sale.placedAt }));
  return { tickets, ledgers };
}
