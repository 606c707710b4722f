// The sales that a short download leaves out. Their device asks for them page by page while people sell on it.
import { DAY_MS, toIso } from '#lib/time.ts';
import { firstText, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import type { TableName } from '../core/tables.ts';
import { queryWire } from '../core/wire.ts';
import type { Reader } from './feed.ts';

export const SALE_DAYS = 180;
export const MOVEMENT_DAYS = 90;

/** What a till needs before its first sale: this month's, for returns, the day close and last month's comparison. */
export const RECENT_DAYS = 31;

/** A sale may be dated up to a day apart from its receipt, which decides here. */
const OVERLAP_MS = DAY_MS;

const IS_LISTED = 'IN (SELECT value FROM json_each(@ids))';

/** Of a sale. The receipt comes first. */
const PARTS: [table: TableName, condition: string][] = [
  ['transactions', `t.id ${IS_LISTED}`],
  ['sales', `t.id ${IS_LISTED}`],
  ['payment_allocations', `t.sale_id ${IS_LISTED} AND t.deleted_at IS NULL`],
  ['use_credit_allocations', `t.sale_id ${IS_LISTED} AND t.deleted_at IS NULL`],
  ['inventory_adjustments', `t.reference_id ${IS_LISTED} AND t.created_at >= @movementsSince`],
];

/** The newest sales before a place, or before those that the short download had. */
export function salesBefore(cloud: Cloud, { store }: Reader, place: JsonRecord): JsonRecord {
  const daysAgo = (days: number) => cloud.now() - days * DAY_MS;
  // Each comes with rows of its own, and a page should not hold up a sale.
  const pageSize = Math.ceil(cloud.settings.page_size / 2);
  const found = cloud.db.all<{ id: string; created_at: string }>(
    `SELECT id, created_at FROM transactions
     WHERE store_id = ? AND deleted_at IS NULL AND created_at >= ? AND (created_at, id) < (?, ?)
     ORDER BY created_at DESC, id DESC LIMIT CAST(? AS INTEGER)`,
    store.id,
    toIso(daysAgo(SALE_DAYS)),
    firstText(place.created_at) ?? toIso(daysAgo(RECENT_DAYS) + OVERLAP_MS),
    firstText(place.id) ?? '',
    pageSize + 1,
  );
  const sales = found.slice(0, pageSize);
  const params = { ids: JSON.stringify(sales.map(({ id }) => id)), movementsSince: toIso(daysAgo(MOVEMENT_DAYS)) };
  const server_timestamp = cloud.nowIso();
  const changes = PARTS.flatMap(([table, condition]) =>
    queryWire(cloud.db, table, condition, params).map((data) => ({
      table,
      operation: 'update',
      entity_id: data.id,
      data,
      version: data.version ?? null,
      server_timestamp,
    })),
  );
  return { older_sales: { changes, next: found.length > pageSize ? sales.at(-1) : null } };
}
