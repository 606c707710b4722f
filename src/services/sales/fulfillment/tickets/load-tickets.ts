/*
 * Reads open orders from the local database and turns them into tickets, as a queue or one at a
 * time. Both ways end in the same helper, which adds the order row, the open money and who paid to
 * each sale. Details are matched to records by position, so the two lists must stay in step.
 */
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { LocalDb } from '#db/types.ts';
import { readOpenOrders } from '../../allocations/open-orders.ts';
import { readPaidBy } from '../../money-back/paid-by.ts';
import { salesService } from '../../records/sales-service.ts';
import type { SalesDetail, SalesRecord } from '../../records/types.ts';
import { isOrderCalledOff } from '../orders/order-desk.ts';
import { buildTicket, type TicketOrderRow } from './build-ticket.ts';
import type { FulfilmentTicket, TicketViewer } from './types.ts';

async function ticketsOf(records: SalesRecord[], details: (SalesDetail | null)[], viewer: TicketViewer, db?: LocalDb) {
  const ids = records.map(({ id }) => id);
  // One query for the whole batch, with the ids bound as a single list parameter.
  const sql = `SELECT id, shipping_cents, expected_delivery_at FROM orders WHERE id IN ${SQL_LIST}`;
  const orders = await withLocalDb((db) => db.all<TicketOrderRow>(sql, [listOf(ids)]), db);
  const openOf = await readOpenOrders(ids, db);
  const paidBy = await Promise.all(records.map((record) => readPaidBy(record, openOf(record.id), db)));
  return records.map((record, index) =>
    buildTicket({
      record,
      detail: details[index] ?? null,
      localOrderRow: orders.find(({ id }) => id === record.id),
      viewer,
      order: openOf(record.id),
      paidBy: paidBy[index],
    }),
  );
}

export async function loadFulfilmentQueue(
  query: {
    storeId: string;
    viewer: TicketViewer;
    excludeSettled?: boolean;
    onlyMine?: boolean;
    includeUnassigned?: boolean;
    limit?: number;
  },
  db?: LocalDb,
): Promise<FulfilmentTicket[]> {
  // The limit of 80 counts only when settled orders are included.
  const { storeId, viewer, excludeSettled = true, includeUnassigned = true, limit = 80 } = query;
  const records = await salesService.getSalesRecords(
    {
      storeId,
      // It would drop the order that has waited longest.
      limit: excludeSettled ? undefined : limit,
      fulfilmentQueueOnly: true,
      excludeSettledClean: excludeSettled,
      excludeCancelled: true,
      ...(query.onlyMine && { cashierId: viewer.userId, includeUnassigned }),
    },
    db,
  );
  if (records.length === 0) return [];
  // A sale whose detail cannot be read keeps its place with null, so its ticket appears without
  // lines and the rest of the queue still loads.
  const details = await Promise.allSettled(records.map(({ id }) => salesService.getSaleDetail(storeId, id, db)));
  const tickets = await ticketsOf(
    records,
    details.map((detail) => (detail.status === 'fulfilled' ? detail.value : null)),
    viewer,
    db,
  );
  // Orders with no next step are dropped here, because the step is known only once the ticket is
  // built.
  return excludeSettled ? tickets.filter(({ next }) => next) : tickets;
}

/** Null for a sale that is not here, cancelled or voided. */
export async function loadFulfilmentTicket(
  query: { storeId: string; saleId: string; viewer: TicketViewer },
  db?: LocalDb,
) {
  const detail = await salesService.getSaleDetail(query.storeId, query.saleId, db);
  if (!detail || isOrderCalledOff(detail)) return null;
  // The detail serves as the record too.
  return (await ticketsOf([detail], [detail], query.viewer, db))[0] ?? null;
}
