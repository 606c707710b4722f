import { setAppState } from '#db/app-state.ts';
import type { LocalDb } from '#db/types.ts';

// What "stock" means. Every list, count and report reads the floor through these fragments, so that all agree.

export const BALANCES_STOCK_AUTHORITY = 'balances_v1';
export const LEGACY_STOCK_AUTHORITY = 'legacy';
export type StockAuthority = typeof BALANCES_STOCK_AUTHORITY | typeof LEGACY_STOCK_AUTHORITY;

export const FLOOR_LOCATION_CODE = 'floor';

export const stockAuthorityStateKey = (storeId: string): string => `stock_authority:${storeId}`;

export const floorLocationMatchSql = (alias: string): string =>
  `${alias}.code = '${FLOOR_LOCATION_CODE}' AND ${alias}.deleted_at IS NULL`;

/** One row at most: a second floor would double every product list. */
export const floorLocationIdSql = (storeIdExpr: string): string =>
  `SELECT l.id FROM inventory_locations l WHERE l.store_id = ${storeIdExpr} AND ${floorLocationMatchSql('l')} LIMIT 1`;

export const balancesCanonicalSql = (storeIdExpr: string, settingsAlias = 'ss'): string =>
  `(${settingsAlias}.stock_authority IS '${BALANCES_STOCK_AUTHORITY}' OR EXISTS (
     SELECT 1 FROM app_state
     WHERE key = '${stockAuthorityStateKey('')}' || ${storeIdExpr} AND value = '${BALANCES_STOCK_AUTHORITY}'))`;

/**
 * Expects products as `p`. The store expression stands four times: a "?" is bound four times. A parameter is quickest,
 * since the outlet's floor is then looked up once and not for each product.
 */
export const floorStockJoinsSql = (storeIdExpr = 'p.store_id'): string => `
  LEFT JOIN store_settings ss ON ss.store_id = ${storeIdExpr}
  LEFT JOIN inventory i ON i.product_id = iif(ss.stock_authority IS '${BALANCES_STOCK_AUTHORITY}', NULL, p.id)
   AND i.store_id = ${storeIdExpr}
  LEFT JOIN inventory_locations floor_location ON floor_location.id = (${floorLocationIdSql(storeIdExpr)})
  LEFT JOIN inventory_balances floor_balance
    ON floor_balance.product_id = p.id AND floor_balance.store_id = ${storeIdExpr}
   AND floor_balance.location_id = floor_location.id`;

const SHOWN_OUTLET = 'COALESCE(ss.store_id, floor_location.store_id, i.store_id, p.store_id)';

/** The quantity on the product itself is that of the outlet which made it: no other has those goods. */
export const CANONICAL_FLOOR_STOCK_EXPR = `
  CASE WHEN ${balancesCanonicalSql(SHOWN_OUTLET)}
    THEN COALESCE(floor_balance.quantity_base, 0)
    ELSE COALESCE(i.quantity, iif(p.store_id IS ${SHOWN_OUTLET}, p.stock_quantity, 0), 0)
  END`;

export async function findFloorLocationId(db: LocalDb, storeId: string): Promise<string | null> {
  if (!storeId) return null;
  return (await db.first<{ id: string }>(floorLocationIdSql('?'), [storeId]))?.id ?? null;
}

export async function isFloorLocation(db: LocalDb, storeId: string, locationId?: string | null): Promise<boolean> {
  return Boolean(locationId) && (await findFloorLocationId(db, storeId)) === locationId;
}

export async function readStockAuthority(db: LocalDb, storeId: string): Promise<StockAuthority> {
  if (!storeId) return LEGACY_STOCK_AUTHORITY;
  const row = await db.first<{ canonical: number }>(
    `SELECT ${balancesCanonicalSql('s.id')} AS canonical
     FROM (SELECT ? AS id) s LEFT JOIN store_settings ss ON ss.store_id = s.id`,
    [storeId],
  );
  return row?.canonical ? BALANCES_STOCK_AUTHORITY : LEGACY_STOCK_AUTHORITY;
}

export const resolveIncomingStockAuthority = (current: StockAuthority, incoming: unknown): StockAuthority =>
  incoming === BALANCES_STOCK_AUTHORITY || incoming === LEGACY_STOCK_AUTHORITY ? incoming : current;

export async function writeStockAuthority(db: LocalDb, storeId: string, authority: StockAuthority): Promise<void> {
  if (!storeId) return;
  await setAppState(stockAuthorityStateKey(storeId), authority, db);
  try {
    await db.run(
      `INSERT INTO store_settings (store_id, stock_authority) VALUES (?, ?)
       ON CONFLICT (store_id) DO UPDATE SET stock_authority = excluded.stock_authority`,
      [storeId, authority],
    );
  } catch (error) {
    console.warn('[floorStock] store_settings authority upsert failed:', error);
  }
}

/** Adopts the cloud's word; anything that is no authority leaves the stored one. */
export async function applyIncomingStockAuthority(
  db: LocalDb,
  storeId: string,
  incoming: unknown,
): Promise<StockAuthority> {
  if (!storeId) return LEGACY_STOCK_AUTHORITY;
  const authority = resolveIncomingStockAuthority(await readStockAuthority(db, storeId), incoming);
  await writeStockAuthority(db, storeId, authority);
  return authority;
}
