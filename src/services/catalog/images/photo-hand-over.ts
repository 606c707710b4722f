// Photos that wait for their upload, as they go from a database that is wiped to the next one.
import { setAppState } from '#db/app-state.ts';
import type { LocalDb } from '#db/types.ts';
import { placeOf } from './deliver-photo.ts';
import { readKeptPhoto } from './kept-photos.ts';
import { editUploads, type ImageUploadItem, readUploads } from './upload-items.ts';

export interface WaitingPhoto {
  item: ImageUploadItem;
  base64: string | null;
}

/** The rows that show them stay behind, so each entry takes its photo's place along. */
export async function readWaitingPhotos(db: LocalDb): Promise<WaitingPhoto[]> {
  const photos: WaitingPhoto[] = [];
  for (const item of await readUploads(db)) {
    if (item.status === 'completed') continue;
    const { order: displayOrder, isPrimary: makePrimary } = await placeOf(item, db);
    photos.push({ item: { ...item, displayOrder, makePrimary }, base64: await readKeptPhoto(item.localUri, db) });
  }
  return photos;
}

export async function putBackWaitingPhotos(photos: WaitingPhoto[], db: LocalDb): Promise<void> {
  const queued = new Set((await readUploads(db)).map(({ id }) => id));
  const missing = photos.filter(({ item }) => !queued.has(item.id));
  for (const { item, base64 } of missing) if (base64) await setAppState(item.localUri, base64, db);
  await editUploads((items) => [...missing.map(({ item }) => item), ...items], db);
}
