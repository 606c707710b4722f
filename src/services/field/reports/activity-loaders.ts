/*
 * Reads one type of activity for a range of dates from the local database and turns it into report
 * lines or photo tiles. Every loader ends up in readActivities, which runs the query and shapes
 * the rows; the payloads are opened afterwards by the helpers of activity-rows. The loaders of a
 * rep's own work demand a user id first, because the query takes a null rep as all reps.
 */
import type { LocalDb } from '#db/types.ts';
// The merchandising and the stock counts that were recorded at visits, newest first.

import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { attempt } from '#lib/attempt.ts';
import { parseTimeMs } from '#lib/time.ts';
import { wallClock } from '#lib/time-zone.ts';
import { localDateKeyFromIso } from '#lib/trade/field/calendar.ts';
import type { PersonNames } from '#lib/trade/people/person-name.ts';
import { firstText } from '#lib/values.ts';
import { ownerDisplayName } from '#services/customers/books/labels.ts';
import { requireOwnReportAgent } from './access.ts';
import {
  expandMerchandisingPhotos,
  expandMerchandisingRow,
  expandStockCountRows,
  type FieldActivityRow,
  filterMerchandisingPhotos,
  merchandisingProductIds,
  type ShelfPhotoFilters,
} from './activity-rows.ts';
import { type OwnReportRange, type ReportRange, rangeBounds } from './range.ts';

interface StoredActivity extends PersonNames {
  id: string;
  agent_user_id: string;
  payload: string;
  created_at: string;
  customer_id: string | null;
  customer_name: string | null;
}

/**
 * The visit is an inner join, so activities of a deleted visit disappear with it, while a missing
 * customer or user merely leaves the names null. The range includes its start and excludes its
 * end.
 */
const ACTIVITIES_SQL = `
  SELECT a.id, a.agent_user_id, a.payload, a.created_at, v.customer_id, c.name AS customer_name,
    u.first_name, u.last_name, u.username
  FROM agent_visit_activities a JOIN agent_visits v ON v.id = a.visit_id AND v.deleted_at IS NULL
    LEFT JOIN customers c ON c.id = v.customer_id LEFT JOIN users u ON u.id = a.agent_user_id
  WHERE a.store_id = ?1 AND a.activity_type = ?2 AND a.deleted_at IS NULL AND a.created_at >= ?3 AND a.created_at < ?4
    AND (?5 IS NULL OR a.agent_user_id = ?5) AND (?6 IS NULL OR v.customer_id = ?6)
  ORDER BY a.created_at DESC`;

function localMinute(stored: string): string {
  const ms = parseTimeMs(stored);
  // Text that is no readable time is cut down to the same shape: '2026-03-31T14:05:00' would give
  // '2026-03-31 14:05'.
  if (ms === null) return stored.slice(0, 16).replace('T', ' ');
  const { date, time } = wallClock(ms);
  return `${date} ${time.slice(0, 5)}`;
}

type ActivityType = FieldActivityRow['activityType'];

/**
 * Of the filters, the rep and the customer alone narrow the query. The others have to be applied
 * by the caller.
 */
async function readActivities(range: ReportRange, activityType: ActivityType, only: ShelfPhotoFilters, db?: LocalDb) {
  const { storeId } = range;
  // The order matters, since these two follow the bounds as ?5 and ?6. A null switches its
  // condition off.
  const narrowed = [firstText(only.agentId), firstText(only.customerId)];
  const rows = await withLocalDb(
    async (db) =>
      db.all<StoredActivity>(ACTIVITIES_SQL, [storeId, activityType, ...(await rangeBounds(range, db)), ...narrowed]),
    db,
  );
  return rows.map(
    (row): FieldActivityRow => ({
      id: row.id,
      agentUserId: row.agent_user_id,
      agentName: ownerDisplayName(row),
      customerId: row.customer_id,
      customerName: firstText(row.customer_name) ?? 'Stop',
      storeId,
      recordedAt: localMinute(row.created_at),
      businessDate: localDateKeyFromIso(row.created_at) ?? range.fromDate,
      activityType,
      payload: row.payload,
    }),
  );
}

/**
 * A missing user id throws before anything is read.
 */
async function readOwnActivities(range: OwnReportRange, type: ActivityType, db?: LocalDb): Promise<FieldActivityRow[]> {
  const rows = await readActivities(range, type, { agentId: requireOwnReportAgent(range.userId) }, db);
  return rows.map((row) => ({ ...row, agentName: 'You' }));
}

export async function loadOwnMerchandisingReport(range: OwnReportRange, db?: LocalDb) {
  const rows = await readOwnActivities(range, 'merchandising', db);
  const ids = rows.flatMap((row) => merchandisingProductIds(row.payload));
  const sql = `SELECT id, TRIM(name) AS name FROM products WHERE id IN ${SQL_LIST}`;
  // Names are an extra here: if reading them fails, the report is still made.
  const products = await attempt('[FieldReports] Product names could not be read:', () =>
    withLocalDb((db) => db.all<{ id: string; name: string }>(sql, [listOf(ids)]), db),
  );
  // Without products the map is empty, and expandMerchandisingRow then shows the ids.
  const names = new Map(products?.map(({ id, name }) => [id, name]));
  return rows.map((row) => expandMerchandisingRow(row, names));
}

export const loadOwnStockCountReport = async (range: OwnReportRange, db?: LocalDb) =>
  (await readOwnActivities(range, 'stock_count', db)).flatMap(expandStockCountRows);

export async function loadStoreMerchandisingPhotos(range: ReportRange & { filters?: ShelfPhotoFilters }, db?: LocalDb) {
  const { storeId, filters = {} } = range;
  const rows = await readActivities(range, 'merchandising', filters, db);
  // The store of the range is spread last, so it replaces a storeId given in the filters. This
  // second pass also applies the filters' dates, which the query does not know.
  return filterMerchandisingPhotos(rows.flatMap(expandMerchandisingPhotos), { ...filters, storeId });
}

/**
 * Goes through the store loader narrowed to one rep, so the tiles keep the rep's real name where
 * the other own reports say 'You'.
 */
export const loadOwnMerchandisingPhotos = async (
  range: OwnReportRange & { customerId?: string | null },
  db?: LocalDb,
) =>
  loadStoreMerchandisingPhotos(
    {
      ...range,
      filters: { agentId: requireOwnReportAgent(range.userId), customerId: range.customerId },
    },
    db,
  );
