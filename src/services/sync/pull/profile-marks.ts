// How far an outlet's copy of the customer profiles has come.
import { deleteAppState, setAppState } from '#db/app-state.ts';
import type { LocalDb } from '#db/types.ts';

export const markerKey = (storeId: string) => `sync:customer_profiles_hydrated:${storeId}`;
export const cursorKey = (storeId: string) => `sync:customer_profiles_snapshot_after:${storeId}`;

/** For a snapshot that brought all the profiles, and for the last page. */
export async function markCustomerProfilesComplete(db: LocalDb, storeId: string): Promise<void> {
  await deleteAppState(cursorKey(storeId), db);
  await setAppState(markerKey(storeId), '1', db);
}
