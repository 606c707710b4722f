import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { parseStoreInstant, type StoreTimestamp } from '#lib/calendar/index.ts';
import { DAY_MS, nowMs } from '#lib/time.ts';
import { distinctIds } from '#services/sales/allocations/linked-ledger.ts';
import { ORDER_REPORT_DEFAULT_MAX_ROWS, ORDER_REPORT_MAX_WINDOW_DAYS } from '../limits.ts';
import { countPendingSync } from '../pending-sync.ts';
import { endOfDay, startOfDay } from './date-presets.ts';
import { type OrderReportRow, toOrderReportRow } from './order-row.ts';
import { ORDER_REPORT_STATUS_OPTIONS, type OrderReportStatusKey } from './statuses.ts';
import { type EscrowScope, readEscrowOrders, readOrderItems, readStoredOrders } from './stored-rows.ts';

export interface OrderReportQuery {
  storeId: string;
  startDate?: StoreTimestamp;
  endDate?: StoreTimestamp;
  unbounded?: boolean;
  maxRows?: number;
  /** Listed whatever the window, the institution and the statuses. */
  includeSaleIds?: readonly (string | null | undefined)[];
  institutionName?: string | null;
  statuses?: readonly OrderReportStatusKey[];
  /** For somebody who may see only their own sales. */
  cashierId?: string | null;
  /** Leaves out what has nothing more to collect, and reads the rest without a cap. */
  owingOnly?: boolean;
  /** Leaves out what was handed over at the till. Within a window it reads the rest without a cap. */
  ordersOnly?: boolean;
  /** Reads the outlet's escrow sales, in place of the window, the cap and the cashier. */
  escrow?: EscrowScope;
}

export interface OrderReportSnapshot {
  /** Newest first. A return is a row of its own, with a negative total. */
  orders: OrderReportRow[];
  institutions: string[];
  pendingSyncCount: number;
  lastUpdatedAt: string | null;
  statusCounts: Record<OrderReportStatusKey, number>;
  /** The window holds more rows than were read, so sums of `orders` are too low. */
  isCapped: boolean;
}

const MAX_WINDOW_MS = ORDER_REPORT_MAX_WINDOW_DAYS * DAY_MS;

function windowOf(query: OrderReportQuery): { startDate?: Date; endDate?: Date } {
  if (query.unbounded) return {};
  const start = parseStoreInstant(query.startDate);
  const latest = Math.min(nowMs(), start ? start.getTime() + MAX_WINDOW_MS : Infinity);
  const end = parseStoreInstant(query.endDate);
  const endDate = end ?? endOfDay(latest);
  const earliest = endDate.getTime() - MAX_WINDOW_MS;
  const keepsStart = start && (!end || start.getTime() >= earliest);
  return { startDate: keepsStart ? start : startOfDay(earliest), endDate };
}

/** Few sales are a debt or an order, and who works through these needs each. */
const mostRowsOf = ({ owingOnly, ordersOnly, unbounded }: OrderReportQuery): number =>
  owingOnly || (ordersOnly && !unbounded) ? Number.MAX_SAFE_INTEGER - 1 : ORDER_REPORT_DEFAULT_MAX_ROWS;

export function matchesOrderFilters(
  order: OrderReportRow,
  { institutionName, statuses = [] }: Pick<OrderReportQuery, 'institutionName' | 'statuses'>,
): boolean {
  if (institutionName && order.institutionName !== institutionName) return false;
  return statuses.length === 0 || statuses.includes(order.displayStatusKey) || statuses.includes(order.statusKey);
}

const countByStatus = (orders: readonly OrderReportRow[]) =>
  Object.fromEntries(
    ORDER_REPORT_STATUS_OPTIONS.map(({ key }) => [key, orders.filter((row) => row.displayStatusKey === key).length]),
  ) as OrderReportSnapshot['statusCounts'];

export const orderReportsService = {
  getSnapshot: (query: OrderReportQuery, db?: LocalDb): Promise<OrderReportSnapshot> =>
    withLocalDb(async (db) => {
      const includedIds = distinctIds(query.includeSaleIds ?? []);
      const { rows, isCapped } = query.escrow
        ? await readEscrowOrders(db, query.storeId, query.escrow, includedIds)
        : await readStoredOrders(db, {
            ...windowOf(query),
            storeId: query.storeId,
            cashierId: query.cashierId ?? undefined,
            maxRows: Math.max(1, Math.floor(query.maxRows ?? mostRowsOf(query))),
            includedIds,
            only: (query.owingOnly && 'owing') || (query.ordersOnly && 'orders') || undefined,
          });
      const ids = rows.map((row) => row.id);
      const itemsOf = await readOrderItems(db, ids);
      const orders = rows
        .map((row) => toOrderReportRow(row, itemsOf(row.id)))
        .filter((order) => matchesOrderFilters(order, query) || includedIds.includes(order.id));
      const institutions = new Set(orders.flatMap((order) => order.institutionName ?? []));
      const updates = orders.map((order) => order.updatedAt);
      return {
        orders,
        institutions: [...institutions].sort((a, b) => a.localeCompare(b)),
        pendingSyncCount: await countPendingSync(query.storeId, db),
        lastUpdatedAt: updates.sort().at(-1) ?? null,
        statusCounts: countByStatus(orders),
        isCapped,
      };
    }, db),
};
