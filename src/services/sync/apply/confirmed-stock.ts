// Movements carry the clocks of their tills, so the newest one need not be the last that the cloud counted. Stock is
// therefore rebuilt only from those made here since the cloud last sent one, or agreed with this device's figures.
import { getAppState, setAppState } from '#db/app-state.ts';
import type { LocalDb } from '#db/types.ts';

const keyOf = (storeId: string) => `local_integrity:stock_confirmed:${storeId}`;

/** The rowid of the last movement that the cloud has vouched for. */
export const lastConfirmedMovement = async (db: LocalDb, storeId: string): Promise<number> =>
  Number(await getAppState(keyOf(storeId), db)) || 0;

export async function confirmStock(db: LocalDb, storeId: string): Promise<void> {
  const last = (await db.first<{ id: number | null }>('SELECT max(rowid) AS id FROM inventory_adjustments'))?.id ?? 0;
  if (last !== (await lastConfirmedMovement(db, storeId))) await setAppState(keyOf(storeId), String(last), db);
}
