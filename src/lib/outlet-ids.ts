// Whoever works on a shared till can read the ids of what waits there. These say whose they are, so that nobody can use
// them elsewhere first. Apart from `ids.ts`, because the sign-in makes none.
import { isSyncUuid, newSyncUuid, randomHex, sha256Hex, uuidFromHex } from './ids.ts';

let last = { storeId: '', mark: '' };

/** Asked for each row of an upload, most of them of one outlet. */
function markOf(storeId: string): string {
  if (last.storeId !== storeId) last = { storeId, mark: sha256Hex(storeId).slice(0, 8) };
  return last.mark;
}

/** The id of a new record that belongs to this outlet alone: a version-8 UUID that ends in the outlet's mark. */
export const newOutletId = (storeId: string | null | undefined): string =>
  storeId ? uuidFromHex(randomHex(12) + markOf(storeId), 8) : newSyncUuid();

/** Earlier tills have made ids that say nothing. */
export const saysWhose = (id: unknown): id is string => isSyncUuid(id) && id.charAt(14) === '8';

export const isOutletsId = (id: string, storeId: string): boolean => !saysWhose(id) || id.endsWith(markOf(storeId));
