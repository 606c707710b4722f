// The upload queue's list. It stands in the database, so that a photo, its row and its entry are saved together.
import { getAppState, setAppState } from '#db/app-state.ts';
import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { afterCommit, withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { asRecords, parseJson } from '#lib/values.ts';
import type { ImageUploadResult } from './cdn-upload.ts';
import { forgetKeptPhoto } from './kept-photos.ts';

const QUEUE_KEY = '@pos/image-upload-queue';

export interface ImageUploadItem {
  id: string;
  /** The reference of the kept photo, which `ProductImage` shows as a `localPath`. */
  localUri: string;
  productId: string;
  storeId: string;
  fileName?: string;
  displayOrder: number;
  makePrimary: boolean;
  status: 'pending' | 'uploading' | 'completed' | 'failed';
  retryCount: number;
  createdAt: string;
  lastAttemptAt?: string;
  error?: string;
  errorCode?: string;
  errorStatusCode?: number;
  /** Whose session, at which outlet, may not add photos. Anybody else's may. */
  refusedTo?: string;
  /** The last attempt lacked a line or a session, so a sync that succeeds is a reason to try again. */
  isStranded?: boolean;
  /** The row that shows the photo meanwhile, if it has one. */
  imageId?: string;
  /** Kept, so that a failed registration does not send the file again. */
  upload?: ImageUploadResult;
}

type Edit = (items: ImageUploadItem[]) => ImageUploadItem[];

let known: ImageUploadItem[] = [];

/** The list as it was last read or saved. */
export const knownUploads = (): readonly ImageUploadItem[] => known;

export const readUploads = async (db?: LocalDb) =>
  asRecords(parseJson(await getAppState(QUEUE_KEY, db))) as unknown as ImageUploadItem[];

export function editUploads(edit: Edit, db?: LocalDb): Promise<void> {
  return withDbTransaction(
    async (db) => {
      const before = await readUploads(db);
      const [after, stored] = [edit(before), JSON.stringify(before)];
      if (JSON.stringify(after) !== stored) await setAppState(QUEUE_KEY, JSON.stringify(after), db);
      afterCommit(db, () => {
        known = after;
      });
    },
    { db, label: 'image-upload-queue' },
  );
}

/** For a change of status, which must hold for this page even when it cannot be saved. */
export async function patchUpload(id: string, changes: Partial<ImageUploadItem>): Promise<void> {
  const patch: Edit = (items) => items.map((item) => (item.id === id ? { ...item, ...changes } : item));
  known = patch(known);
  await attempt('[ImageUploadQueue] Failed to save queue:', () => editUploads(patch));
}

/** Takes the entries out together with their photos. */
export async function dropUploads(matches: (item: ImageUploadItem) => boolean, db: LocalDb): Promise<void> {
  for (const { localUri } of (await readUploads(db)).filter(matches)) await forgetKeptPhoto(localUri, db);
  await editUploads((items) => items.filter((item) => !matches(item)), db);
}

/** By product, what it shows of a primary photo that the cloud does not have yet. */
export async function readWaitingPictures(db: LocalDb): Promise<Map<string, Partial<Row<'products'>>>> {
  const pictures = new Map<string, Partial<Row<'products'>>>();
  for (const { status, imageId, productId } of await readUploads(db)) {
    const photo = status !== 'completed' && imageId ? await getRow('product_images', imageId, db) : null;
    if (photo?.display_order !== 0) continue;
    const { image_path, image_url, image_thumbnail_url, imagekit_file_id } = photo;
    // Until the file is up, the product keeps the address of its last picture too.
    pictures.set(
      productId,
      image_url ? { image_path, image_url, image_thumbnail_url, imagekit_file_id } : { image_path },
    );
  }
  return pictures;
}
