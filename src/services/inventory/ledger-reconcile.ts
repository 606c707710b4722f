// Where a stock row and its newest movement disagree, the movement is the record of what was left.
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { SQL_OPEN } from '#services/outbox/rules.ts';
import { floorLocationMatchSql, LEGACY_STOCK_AUTHORITY, readStockAuthority } from './floor-stock.ts';
import { isWithdrawnSql, type LocatedFigure, type StockFigure, writeBalances, writeOutletStock } from './stock-rows.ts';

interface Healing {
  scanned: number;
  healed: number;
}

/** A sale made between the reading and the writing would be put back on the shelf. */
const inOneStep = (db: LocalDb, heal: (db: LocalDb) => Promise<Healing>) =>
  withDbTransaction(heal, { db, label: 'stock-from-ledger' });

interface NewestMovement extends StockFigure {
  stored: number | null;
  /** The device's own word then stands. */
  hasUnsentMovement: number;
}

/** A floor movement names no location, or the floor's own, also at a legacy outlet. */
const NEWEST_MOVEMENTS_SQL = `
  SELECT m.store_id AS storeId, m.product_id AS productId, m.quantity_after AS quantity, m.created_at AS timestamp,
         i.quantity AS stored,
         EXISTS (SELECT 1 FROM sync_queue WHERE entity_type = 'inventory' AND ${SQL_OPEN}
                 AND entity_id = m.store_id || ':' || m.product_id) AS hasUnsentMovement
  FROM (SELECT store_id, product_id, quantity_after, created_at,
               row_number() OVER (PARTITION BY store_id, product_id ORDER BY julianday(created_at) DESC, rowid DESC) AS age
        FROM inventory_adjustments
        WHERE (location_id IS NULL
               OR location_id IN (SELECT l.id FROM inventory_locations l WHERE ${floorLocationMatchSql('l')}))
          AND applies_balance IS NOT 0 AND store_id = COALESCE(?, store_id) AND store_id <> '' AND rowid > ?) m
  LEFT JOIN inventory i ON i.product_id = m.product_id AND i.store_id = m.store_id
  WHERE m.age = 1 AND NOT ${isWithdrawnSql('m.product_id')}`;

/** For one outlet, or all. Those that keep their stock by location are left alone. Movements up to `afterRowid` don't count. */
export function reconcileAllFloorInventoryFromLedger(
  db: LocalDb,
  storeId?: string | null,
  afterRowid = 0,
): Promise<Healing> {
  return inOneStep(db, async (db) => {
    const newest = await db.all<NewestMovement>(NEWEST_MOVEMENTS_SQL, [storeId, afterRowid]);
    const drifted = newest.filter(
      (row) => !row.hasUnsentMovement && row.quantity !== null && row.quantity !== row.stored,
    );
    let healed = 0;
    for (const [outlet, figures] of Map.groupBy(drifted, (row) => row.storeId)) {
      if ((await readStockAuthority(db, outlet)) !== LEGACY_STOCK_AUTHORITY) continue;
      await writeOutletStock(db, figures, 'mirror');
      healed += figures.length;
    }
    const result = { scanned: newest.length, healed };
    if (healed > 0)
      console.log('[inventoryReconcile] Healed floor inventory from ledger', { storeId: storeId ?? 'all', ...result });
    return result;
  });
}

/** Products without a stock row are not counted. */
export async function countLedgerInventoryMismatch(db: LocalDb, storeId: string, afterRowid = 0): Promise<number> {
  // As a condition, it would have SQLite begin with every stock row.
  const sql = `SELECT total(stored <> quantity) AS count FROM (${NEWEST_MOVEMENTS_SQL})`;
  return (await db.first<{ count: number }>(sql, [storeId, afterRowid]))?.count ?? 0;
}

/** A balance that was written after the movement, by the cloud for instance, wins. */
const NEWEST_AT_LOCATIONS_SQL = `
  SELECT m.store_id AS storeId, m.product_id AS productId, m.location_id AS locationId, m.quantity_after AS quantity,
         m.created_at AS timestamp,
         m.quantity_after <> COALESCE(b.quantity_base, 0)
           AND (julianday(b.updated_at) > julianday(m.created_at)) IS NOT 1
           AND NOT EXISTS (SELECT 1 FROM sync_queue WHERE entity_type = 'inventory' AND ${SQL_OPEN}
                           AND entity_id = m.store_id || ':' || m.product_id) AS hasDrifted
  FROM (SELECT store_id, product_id, location_id, quantity_after, created_at,
               row_number() OVER (PARTITION BY product_id, location_id ORDER BY julianday(created_at) DESC, rowid DESC) AS age
        FROM inventory_adjustments
        WHERE location_id IS NOT NULL AND applies_balance IS NOT 0 AND store_id = COALESCE(?, store_id) AND rowid > ?) m
  LEFT JOIN inventory_balances b ON b.product_id = m.product_id AND b.location_id = m.location_id
  WHERE m.age = 1 AND NOT ${isWithdrawnSql('m.product_id')}`;

/** The caller has made sure that the outlet keeps its stock by location. */
export function reconcileLocationBalancesFromLedger(
  db: LocalDb,
  storeId?: string | null,
  afterRowid = 0,
): Promise<Healing> {
  return inOneStep(db, async (db) => {
    type Newest = LocatedFigure & { hasDrifted: number };
    const newest = await db.all<Newest>(NEWEST_AT_LOCATIONS_SQL, [storeId, afterRowid]);
    const drifted = newest.filter((row) => row.hasDrifted);
    if (drifted.length > 0) await writeBalances(db, drifted, 'device');
    return { scanned: newest.length, healed: drifted.length };
  });
}
