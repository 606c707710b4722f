// Old rows go wrong by a download or by a build that reads them otherwise. All sales are looked at once after each, and
// at any other time a sample of them.
import { deleteAppState, getAppState, setAppState } from '#db/app-state.ts';
import type { Reach } from '#db/slices.ts';
import type { LocalDb } from '#db/types.ts';

const keyOf = (storeId: string) => `local_integrity:checked_whole:${storeId}`;

/** Its file is named after what it holds, so each build has another one. */
const THIS_BUILD = import.meta.url;

export const reachAtStart = async (storeId: string | null, db: LocalDb): Promise<Reach> =>
  storeId && (await getAppState(keyOf(storeId), db)) === THIS_BUILD ? 'sample' : 'all';

export const noteWholeCheck = (storeId: string, db: LocalDb): Promise<void> =>
  setAppState(keyOf(storeId), THIS_BUILD, db);

export const askForWholeCheck = (storeId: string, db: LocalDb): Promise<void> => deleteAppState(keyOf(storeId), db);
