import type { LocalDb } from '#db/types.ts';
// Whether an outlet is saved on this device, and how old that copy is.

import { getAppState } from '#db/app-state.ts';
import { withLocalDb } from '#db/connection.ts';
import { isDbBusyError } from '#db/errors.ts';
import { getRow } from '#db/rows.ts';
import { MINUTE_MS, msSince, parseTimeMs } from '#lib/time.ts';
import { type BootstrapMetadata, getBootstrapMetadata, lastBootstrapKey } from '#services/cloud/bootstrap-metadata.ts';

const DEFAULT_INTERVAL_MINUTES = 60;
const MIN_INTERVAL_MINUTES = 15;

export interface LocalStoreStatus {
  available: boolean;
  metadata: BootstrapMetadata | null;
}

/** Whether the outlet can be opened offline. A store row alone may be the stub that a sign-in left. */
export const isSavedHere = ({ available, metadata }: LocalStoreStatus): boolean => available && metadata !== null;

export async function getLocalStoreStatus(
  storeId: string,
  { throwOnBusy = false } = {},
  db?: LocalDb,
): Promise<LocalStoreStatus> {
  try {
    return {
      available: (await getRow('stores', storeId, db)) !== null,
      metadata: await getBootstrapMetadata(storeId, db),
    };
  } catch (error) {
    console.warn('[StoreService] Failed to read local store status', storeId, error);
    if (throwOnBusy && isDbBusyError(error)) throw error;
    return { available: false, metadata: null };
  }
}

/** Whoever works in them: a shared till may hold outlets that the present user can't open. */
export async function listOutletsSavedHere(): Promise<{ id: string; name: string }[]> {
  const stores = await withLocalDb((db) => db.all<{ id: string; name: string }>('SELECT id, name FROM stores'));
  const marks = await Promise.all(stores.map(({ id }) => getBootstrapMetadata(id)));
  return stores.filter((_, index) => marks[index]);
}

export const getLastBootstrapTime = async (storeId: string): Promise<number | null> =>
  parseTimeMs(await getAppState(lastBootstrapKey(storeId)));

/** In minutes. */
export async function getBootstrapInterval(storeId: string): Promise<number> {
  const settings = await getRow('store_settings', storeId);
  return Math.max(MIN_INTERVAL_MINUTES, settings?.bootstrap_interval_minutes ?? DEFAULT_INTERVAL_MINUTES);
}

export async function isBootstrapFresh(storeId: string, force = false): Promise<boolean> {
  // A damaged database, which a forced download replaces, can't be asked.
  if (force) return false;
  return msSince(await getLastBootstrapTime(storeId)) < (await getBootstrapInterval(storeId)) * MINUTE_MS;
}
