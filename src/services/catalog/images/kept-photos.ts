// A picker's object URL dies with the page. A photo that waits for its upload is kept in the database instead, where
// it outlives a power cut, and rows name it by a short reference.
import { deleteAppState, getAppState, setAppState } from '#db/app-state.ts';
import type { LocalDb } from '#db/types.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { toBase64 } from '#platform/images/image-files.ts';
import { KEPT_PHOTO_PREFIX } from '#platform/images/image-paths.ts';

export async function keepPhoto(bytes: Uint8Array, db: LocalDb): Promise<string> {
  const reference = KEPT_PHOTO_PREFIX + newSyncUuid();
  await setAppState(reference, toBase64(bytes), db);
  return reference;
}

/** As Base64; null when it is gone. A path may come from the cloud, so no other key is ever read. */
export const readKeptPhoto = async (reference: string, db?: LocalDb): Promise<string | null> =>
  reference.startsWith(KEPT_PHOTO_PREFIX) ? getAppState(reference, db) : null;

/** Something that an `<img>` can show. */
export async function keptPhotoUrl(reference: string): Promise<string | null> {
  const base64 = await readKeptPhoto(reference);
  // A browser tells the formats apart by their bytes, whatever is named here.
  return base64 && `data:image/jpeg;base64,${base64}`;
}

export const forgetKeptPhoto = (reference: string, db: LocalDb): Promise<void> => deleteAppState(reference, db);
