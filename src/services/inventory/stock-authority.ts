/*
 * Reads and stores which stock authority applies to an outlet, on the caller's database if one is
 * given; a failed read is answered as legacy, while a failed write reaches the caller.
 */
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import {
  applyIncomingStockAuthority,
  BALANCES_STOCK_AUTHORITY,
  LEGACY_STOCK_AUTHORITY,
  readStockAuthority,
  type StockAuthority,
} from './floor-stock.ts';

export async function getLocalStockAuthority(storeId: string, db?: LocalDb): Promise<StockAuthority> {
  try {
    return await withLocalDb((db) => readStockAuthority(db, storeId), db);
  } catch (error) {
    console.warn('[floorStock] Could not read the stock authority:', error);
    // So `isBalancesCanonical` answers false instead of throwing when the database can't be read.
    return LEGACY_STOCK_AUTHORITY;
  }
}

export const persistServerStockAuthority = (
  storeId: string,
  incoming: unknown,
  db?: LocalDb,
): Promise<StockAuthority> => withLocalDb((db) => applyIncomingStockAuthority(db, storeId, incoming), db);

export const isBalancesCanonical = async (storeId: string, db?: LocalDb): Promise<boolean> =>
  (await getLocalStockAuthority(storeId, db)) === BALANCES_STOCK_AUTHORITY;
