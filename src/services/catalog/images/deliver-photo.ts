// One attempt at a queued photo: the file to the CDN, then its address to the cloud, then the cloud's id to the row.
import * as v from 'valibot';
import { updateRow, upsertRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso, nowMs } from '#lib/time.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { checked, orNull } from '#services/cloud/reply.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { ImageUploadError, type ImageUploadResult, uploadToCdn } from './cdn-upload.ts';
import {
  copyOntoProduct,
  getProductImageById,
  makeRoomForPrimary,
  queueImageDelete,
  uploadedColumns,
} from './image-rows.ts';
import { forgetKeptPhoto, readKeptPhoto } from './kept-photos.ts';
import { editUploads, type ImageUploadItem, patchUpload, readUploads } from './upload-items.ts';

/**
 * An empty answer is accepted too; `register` then falls back on an id it already has.
 */
const Registered = orNull(v.object({ image: v.object({ id: v.string() }) }));

const WRITE = { reason: 'product-image:uploaded' };

/** Where the photo stands now: it may have been moved while it waited. */
export async function placeOf(item: ImageUploadItem, db?: LocalDb) {
  // The row outranks the queue entry. A photo queued as primary whose row now has order 2 is no
  // longer primary; the entry's own values count only when there is no row.
  const row = item.imageId ? await getProductImageById(item.imageId, db) : null;
  const order = row?.display_order ?? (item.makePrimary ? 0 : item.displayOrder);
  return { row, order, isPrimary: row ? order === 0 : item.makePrimary };
}

/**
 * Deleting a photo takes its entry out of the queue, so a missing entry means that it is no longer
 * wanted.
 */
const isStillQueued = async (item: ImageUploadItem, db?: LocalDb) =>
  (await readUploads(db)).some(({ id }) => id === item.id);

async function sendFile(item: ImageUploadItem, source: string): Promise<ImageUploadResult> {
  const file = await readKeptPhoto(item.localUri);
  if (!file) throw new ImageUploadError('Local file no longer exists', 'LOCAL_IMAGE_READ_FAILED');
  const tags = [`product:${item.productId}`, `store:${item.storeId}`, `source:${source}`];
  const upload = await uploadToCdn(file, { fileName: item.fileName || `product-${nowMs()}.jpg`, tags });
  // Kept before the next steps, so that if one of them fails, the next attempt finds the address
  // and does not send the file again.
  await patchUpload(item.id, { upload });
  // The row gets its address before the cloud has registered the photo. The place is read inside
  // the transaction, since the upload may have taken long enough for the photo to be moved or
  // removed.
  await withDbTransaction(async (db) => {
    const { row, isPrimary } = await placeOf(item, db);
    const columns = uploadedColumns(upload, nowIso());
    if (row) await updateRow('product_images', row.id, columns, db);
    if (row && isPrimary) await copyOntoProduct(db, item.productId, columns);
  }, WRITE);
  return upload;
}

/** Returns the cloud's id for the photo. The same file again is the same photo there. */
async function register(item: ImageUploadItem, upload: ImageUploadResult): Promise<string> {
  const { order: display_order, isPrimary: make_primary } = await placeOf(item);
  const { image_path, imagekit_file_id, image_url, image_thumbnail_url } = uploadedColumns(upload, nowIso());
  const file = { image_path, imagekit_file_id, image_url, thumbnail_url: image_thumbnail_url };
  const body = { ...file, display_order, make_primary };
  // Whoever is signed in by now may not be the one who added it, and need not hear of it.
  const sent = apiClient.post(apiPath`/products/${item.productId}/images`, body, undefined, {
    suppressPermissionDenied: true,
  });
  // Without an id from the cloud the row keeps its own, and failing that goes by the file's id.
  return (await checked(Registered, sent))?.image.id ?? item.imageId ?? upload.fileId;
}

async function settle(db: LocalDb, item: ImageUploadItem, upload: ImageUploadResult, id: string): Promise<void> {
  const product_id = item.productId;
  // Asked again inside the transaction, because the entry may have gone during the request. The
  // cloud has the photo by now, so a delete must follow it there.
  if (!(await isStillQueued(item, db))) {
    // It was deleted here while the cloud was taking it in.
    await queueImageDelete(db, { id, product_id, imagekit_file_id: upload.fileId });
    return requestSync(db);
  }
  const { row, order: display_order, isPrimary } = await placeOf(item, db);
  const columns = uploadedColumns(upload, nowIso());
  // The row is written anew under the cloud's id. The old one must go before room is made: still
  // at order 0 under another id, it would look like a rival primary and push photos at 1 and 2 to
  // 2 and 3 for nothing.
  if (row) await db.run('DELETE FROM product_images WHERE id = ?', [row.id]);
  if (isPrimary) await makeRoomForPrimary(db, product_id, id);
  await upsertRow('product_images', { ...columns, id, product_id, display_order, created_at: row?.created_at }, db);
  if (isPrimary) await copyOntoProduct(db, product_id, columns);
  await forgetKeptPhoto(item.localUri, db);
  const done = { status: 'completed', imageId: id } as const;
  // The entry stays, with the new id, which is how `addProductImage` finds the row after its first
  // id is gone.
  await editUploads((items) => items.map((each) => (each.id === item.id ? { ...each, ...done } : each)), db);
}

export async function deliverPhoto(item: ImageUploadItem, source: string): Promise<void> {
  if (!(await secureStorage.getAuthToken())) {
    throw new ImageUploadError('Please sign in again before retrying this upload.', 'AUTH_REQUIRED', 401);
  }
  // An entry that already has its upload goes straight on to registering.
  const upload = item.upload ?? (await sendFile(item, source));
  // Deleted while the file was going up: the cloud has not heard of the photo, so there is nothing
  // to register or to delete there.
  if (!(await isStillQueued(item))) return;
  const id = await register(item, upload);
  // Opened only after the cloud has answered, so that no transaction is held open during the
  // request.
  await withDbTransaction((db) => settle(db, item, upload, id), WRITE);
}
