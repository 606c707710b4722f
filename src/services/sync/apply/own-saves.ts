// When the cloud last saved something of a record from here. While the feed lags behind, it brings states from before.
import type { LocalDb } from '#db/types.ts';
import { parseTimeMs } from '#lib/time.ts';
import { IS_STANDING_RETURN } from '#services/sales/transactions/returns-sql.ts';

/** By record: a sale's rows are one, and so are the stock figures of a product. */
export type OwnSaves = ReadonlyMap<string, number>;

/**
 * The keys must match the prefixes that the query below builds, 'sale ' and 'stock ' with the
 * space, or a look-up finds nothing.
 */
export const saleRecord = (saleId: string): string => `sale ${saleId}`;
export const stockRecord = (productId: string): string => `stock ${productId}`;
export const recordOf = (entityType: string, entityId: string): string => `${entityType} ${entityId}`;

/**
 * Cuts off everything up to the first colon: 's1:t9' gives 't9'. Without a colon instr is 0, so
 * substr starts at 1 and keeps the whole id.
 */
const WITHOUT_OUTLET = `substr(q.entity_id, instr(q.entity_id, ':') + 1)`;

const IS_SAVED = `q.sync_status = 'synced' AND q.server_timestamp IS NOT NULL`;

/**
 * A share is queued under its own id, so the join has to find the sale it belongs to.
 */
const savedShares = (table: 'payment_allocations' | 'use_credit_allocations') =>
  `SELECT 'sale ' || share.sale_id, q.server_timestamp FROM sync_queue q JOIN ${table} share ON share.id = q.entity_id
   WHERE q.entity_type = '${table}' AND ${IS_SAVED}`;

/**
 * A standing return counts for its own record and again for the sale in payment_ref. A null
 * reference makes the joined text null, which the outer WHERE drops.
 */
const OWN_SAVES_SQL = `SELECT record, max(at) AS at FROM (
  SELECT CASE WHEN q.entity_type IN ('transactions', 'sales', 'orders', 'order_cancellations') THEN 'sale ' || ${WITHOUT_OUTLET}
    WHEN q.entity_type = 'inventory' THEN 'stock ' || ${WITHOUT_OUTLET}
    ELSE q.entity_type || ' ' || q.entity_id END AS record, q.server_timestamp AS at
  FROM sync_queue q WHERE ${IS_SAVED}
  UNION ALL SELECT 'sale ' || t.payment_ref, q.server_timestamp FROM sync_queue q JOIN transactions t ON t.id = ${WITHOUT_OUTLET}
    WHERE q.entity_type = 'transactions' AND ${IS_SAVED} AND ${IS_STANDING_RETURN}
  UNION ALL ${savedShares('payment_allocations')}
  UNION ALL ${savedShares('use_credit_allocations')}
) WHERE record IS NOT NULL GROUP BY record`;

export async function readOwnSaves(db: LocalDb): Promise<OwnSaves> {
  const saves = await db.all<{ record: string; at: string }>(OWN_SAVES_SQL);
  // An unreadable time becomes 0: the record stays in the map, but counts as saved long ago.
  return new Map(saves.map(({ record, at }) => [record, parseTimeMs(at) ?? 0]));
}
