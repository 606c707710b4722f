// A file gives the room of deleted rows back only when all of it is written anew. A large shop's takes ten seconds, in which
// nobody could sell.
import { deleteAppState, getAppState, setAppState } from '#db/app-state.ts';
import { compactDatabase } from '#db/compact.ts';
import { sharedDb } from '#db/connection.ts';
import { MINUTE_MS, msSince } from '#lib/time.ts';
import { getLastMeaningfulActivityMs } from '#services/auth/session/activity.ts';
import { useCartStore } from '#state/cart-store.ts';

const KEY = 'device_storage:to_pack';

/** So long nothing was sold, counted or received. */
const QUIET_MS = 10 * MINUTE_MS;

const isAnybodySelling = (): boolean =>
  useCartStore.getState().items.length > 0 || msSince(getLastMeaningfulActivityMs() ?? 0) < QUIET_MS;

export const packFileLater = (): Promise<void> => setAppState(KEY, '1');

export async function packFileIfAsked(): Promise<void> {
  if (isAnybodySelling() || !(await getAppState(KEY))) return;
  await deleteAppState(KEY);
  await compactDatabase(sharedDb);
}
