// How stock moved between two instants of the device's clock.

import { withLocalDb } from '#db/connection.ts';
import { startOfMondayWeek } from '#lib/calendar/business-dates.ts';
import { nowMs, toIso } from '#lib/time.ts';
import { withOrderNumber } from '#lib/trade/order-reference.ts';
import { CHANGE_TYPE_SQL, ONE_CHANGE_SQL } from '#lib/trade/stock-count.ts';

export interface AnalyticsQuery {
  storeId: string;
  /** ISO times; both ends count. */
  startDate?: string;
  endDate?: string;
}

type MovementQuery = AnalyticsQuery & { productId?: string; limit?: number };

/** "today", "thisWeek", "lastMonth"; anything else is this month. */
export function inventoryReportPeriod(preset: string, now = new Date(nowMs())) {
  const [year, month, day] = [now.getFullYear(), now.getMonth(), now.getDate()];
  const period = (label: string, first: Date, dayAfter = new Date(year, month, day + 1)) => ({
    label,
    startDate: toIso(new Date(first).setHours(0, 0, 0, 0)),
    endDate: toIso(dayAfter.getTime() - 1),
  });
  if (preset === 'today') return period('today', now);
  if (preset === 'thisWeek') return period('this week', startOfMondayWeek(now));
  if (preset === 'lastMonth') return period('last month', new Date(year, month - 1), new Date(year, month));
  return period('this month', new Date(year, month));
}

/** A warehouse belongs to the business, though the cloud files its rows under one of the outlets. */
const LEDGER_WHERE = `m.store_id = ? AND m.created_at BETWEEN ? AND ? AND m.product_id = COALESCE(?, m.product_id)
  AND NOT EXISTS (SELECT 1 FROM inventory_locations place WHERE place.id = m.location_id AND place.store_id IS NULL)`;

const ledgerParams = ({ storeId, startDate = '', endDate = '9999-12-31', productId }: MovementQuery) => [
  storeId,
  startDate,
  endDate,
  productId ?? null,
];

export type StockMovementSummary = Record<
  `total_${'additions' | 'removals' | 'sales' | 'corrections' | 'transfers' | 'consignments'}` | 'net_change',
  number
>;

export async function getStockMovementSummary(query: MovementQuery): Promise<StockMovementSummary> {
  const sql = `
    SELECT total(quantity_change) FILTER (WHERE quantity_change > 0) AS total_additions,
      total(-quantity_change) FILTER (WHERE quantity_change < 0 AND adjustment_type <> 'sale') AS total_removals,
      total(abs(quantity_change)) FILTER (WHERE adjustment_type = 'sale') AS total_sales,
      total(quantity_change) FILTER (WHERE adjustment_type = 'correction') AS total_corrections,
      total(quantity_change) FILTER (WHERE adjustment_type = 'transfer') AS total_transfers,
      total(quantity_change) FILTER (WHERE 'consignment' IN (adjustment_type, reference_type)) AS total_consignments,
      total(quantity_change) AS net_change
    FROM (SELECT sum(m.quantity_change) AS quantity_change, ${CHANGE_TYPE_SQL} AS adjustment_type, m.reference_type
          FROM inventory_adjustments m WHERE ${LEDGER_WHERE} GROUP BY ${ONE_CHANGE_SQL})`;
  return (await withLocalDb((db) => db.first<StockMovementSummary>(sql, ledgerParams(query)))) as StockMovementSummary;
}

export interface InventoryMovement {
  id: string;
  product_id: string;
  product_name: string;
  base_uom_id: string | null;
  location_name: string | null;
  adjustment_type: string;
  quantity_change: number;
  reason: string | null;
  created_at: string;
}

/** Newest first. */
export async function getInventoryMovements(query: MovementQuery): Promise<InventoryMovement[]> {
  const sql = `
    SELECT min(m.id) AS id, m.product_id, COALESCE(p.name, 'Product') AS product_name, p.base_uom_id, l.name AS location_name,
           ${CHANGE_TYPE_SQL} AS adjustment_type, sum(m.quantity_change) AS quantity_change, m.reason, m.created_at, m.reference_id, sale.payment_ref
    FROM inventory_adjustments m LEFT JOIN products p ON p.id = m.product_id
    LEFT JOIN transactions sale ON sale.id = m.reference_id
    LEFT JOIN inventory_locations l ON l.id = m.location_id
    WHERE ${LEDGER_WHERE} GROUP BY ${ONE_CHANGE_SQL} ORDER BY m.created_at DESC LIMIT ?`;
  type Stored = InventoryMovement & Record<'reference_id' | 'payment_ref', string | null>;
  const rows = await withLocalDb((db) => db.all<Stored>(sql, [...ledgerParams(query), query.limit ?? -1]));
  return rows.map(({ reference_id, payment_ref, reason, ...row }) => ({
    ...row,
    reason: reason && reference_id ? withOrderNumber(reason, reference_id, payment_ref) : reason,
  }));
}
