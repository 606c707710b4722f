import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { readPlannedStopCounts } from './plan-reads.ts';

export interface RouteCustomer {
  id: string;
  name: string;
  town: string | null;
  /** 1 when the rep owns them. */
  isOwn: number;
  /** 0 when they were switched off: no new stop, though an old one may still stand. */
  isActive: number;
}

const CUSTOMERS_SQL = `
  SELECT id, name, town, primary_owner_id IS ?2 AS isOwn, is_active IS NOT 0 AS isActive FROM customers
  WHERE store_id = ?1 AND deleted_at IS NULL AND NOT COALESCE(is_default, 0) ORDER BY isOwn DESC, name COLLATE NOCASE`;

/** Whom a rep's round can call on, their own customers first, and how many stops each weekday has. */
export const loadRouteChoices = (storeId: string, repId: string, db?: LocalDb) =>
  withLocalDb(
    async (db) => ({
      customers: await db.all<RouteCustomer>(CUSTOMERS_SQL, [storeId, repId]),
      stopCounts: (await readPlannedStopCounts(db, storeId, repId)).weekdayStopCounts,
    }),
    db,
  );
