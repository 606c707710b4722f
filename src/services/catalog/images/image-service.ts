/*
 * Changes product photos locally and records each change in the outbox, from which the cloud
 * learns of it. The writers here share one path: a check that changes are allowed, then a single
 * transaction holding the rows, the upload queue's list and the outbox entries, so that these do
 * not drift apart. The exported service object gathers these writers with the row readers, the
 * upload queue's functions and the file cache, so callers need one import.
 */
import { updateRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import type { OutboxOperation } from '#services/outbox/types.ts';
import { addProductImage } from './add-image.ts';
import type { ImageUploadResult } from './cdn-upload.ts';
import * as fileCache from './file-cache.ts';
import {
  copyOntoProduct,
  getImageDisplayUrl,
  getProductImageById,
  getProductImages,
  getThumbnailUrl,
  queueImageDelete,
  removeImageRow,
  uploadedColumns,
} from './image-rows.ts';
import { dropUploads } from './upload-items.ts';
import { imageUploadQueue } from './upload-queue.ts';

/**
 * The check runs before the transaction opens, so a refused change touches nothing. The work must
 * use the db it is handed, or its statements would fall outside the transaction.
 */
async function write<T>(action: string, work: (db: LocalDb) => Promise<T>): Promise<T> {
  await assertCanMutateOffline();
  return withDbTransaction(work, { reason: `product-image:${action}` });
}

const queue = <Payload extends { id: string }>(db: LocalDb, operation: OutboxOperation, payload: Payload) =>
  enqueue({ entityType: 'product_images', entityId: payload.id, operation, payload }, db);

/** False when there is no such photo. The product's own columns follow. */
export const deleteProductImage = (imageId: string): Promise<boolean> =>
  write('delete', async (db) => {
    // Read before the row is removed, because the outbox entry below is built from it.
    const image = await getProductImageById(imageId, db);
    if (!image) return false;
    await removeImageRow(db, image);
    // Takes the kept bytes along with the entry, so a photo deleted while it waits is not sent
    // afterwards.
    await dropUploads((item) => item.imageId === imageId, db);
    await queueImageDelete(db, image);
    requestSync(db);
    return true;
  });

/** Returns how many there were. The caller clears the product's own columns. */
export const deleteAllProductImages = (productId: string, { triggerSync = true } = {}): Promise<number> =>
  write('delete-all', async (db) => {
    // Read before the DELETE below: both the outbox entries and the returned count depend on these
    // rows.
    const images = await getProductImages(productId, db);
    for (const image of images) await queueImageDelete(db, image);
    // Here the entry's id is the product's, not a photo's; delete_all tells the two apart.
    await queue(db, 'delete', { id: productId, product_id: productId, delete_all: true });
    await db.run('DELETE FROM product_images WHERE product_id = ?', [productId]);
    // Matches by product rather than by imageId, since an entry queued without a row has no
    // imageId.
    await dropUploads((item) => item.productId === productId, db);
    // removeAllPhotos passes false because it still has to clear the product's picture after this.
    if (triggerSync) requestSync(db);
    return images.length;
  });

/**
 * Takes the numbers as given, and photos left out of the list keep their old order. With second at
 * 0, first at 1 and third at 2, the second photo is copied onto the product; when no photo stands
 * at 0, the product's columns stay as they are.
 */
export const reorderProductImages = (productId: string, order: { id: string; displayOrder: number }[]): Promise<void> =>
  write('reorder', async (db) => {
    // One time for the whole batch, so the rows and their outbox entries agree.
    const now = nowIso();
    for (const { id, displayOrder } of order) {
      const sql = 'UPDATE product_images SET display_order = ?, updated_at = ? WHERE id = ? AND product_id = ?';
      await db.run(sql, [displayOrder, now, id, productId]);
      await queue(db, 'update', { id, product_id: productId, display_order: displayOrder, updated_at: now });
    }
    const primary = (await getProductImages(productId, db)).find((image) => image.display_order === 0);
    if (primary) await copyOntoProduct(db, productId, primary);
    requestSync(db);
  });

/** For a caller that has uploaded the file itself: the cloud hears of the photo through the outbox. */
export const updateImageAfterUpload = (imageId: string, upload: ImageUploadResult): Promise<void> =>
  write('uploaded', async (db) => {
    const image = await getProductImageById(imageId, db);
    // The photo may have been deleted during the upload; nothing is queued then.
    if (!image) return;
    const columns = uploadedColumns(upload, nowIso());
    await updateRow('product_images', imageId, columns, db);
    // The outbox payload calls the thumbnail thumbnail_url, while the local column is
    // image_thumbnail_url.
    const { image_thumbnail_url: thumbnail_url, ...file } = columns;
    const { id, product_id, display_order, created_at } = image;
    // A create although the row exists locally, because this is how the cloud first hears of the
    // photo.
    await queue(db, 'create', { id, product_id, ...file, thumbnail_url, display_order, created_at });
    requestSync(db);
  });

export const subscribeToUploadProgress = imageUploadQueue.addListener;
/**
 * Covers entries with the status pending only; those uploading or failed are left out.
 */
export const getPendingUploads = imageUploadQueue.getPendingForProduct;
/**
 * Does nothing unless the entry has failed; otherwise it resets the retry count to 0 and waits for
 * a pass.
 */
export const retryUpload = imageUploadQueue.retry;

export const productImageService = {
  getAll: getProductImages,
  getById: getProductImageById,
  getDisplayUrl: getImageDisplayUrl,
  getThumbnailUrl,
  add: addProductImage,
  reorder: reorderProductImages,
  delete: deleteProductImage,
  deleteAll: deleteAllProductImages,
  updateAfterUpload: updateImageAfterUpload,
  subscribeToProgress: subscribeToUploadProgress,
  getPendingUploads,
  retryUpload,
  downloadAndCache: fileCache.downloadAndCacheImage,
  ensureCached: fileCache.ensureCachedImage,
  resolveCached: fileCache.resolveCachedImageUri,
  getCachedSync: fileCache.getCachedImageUriSync,
  prefetchStoreThumbnails: fileCache.prefetchStoreProductThumbnails,
  resolveNativeDisplayUri: fileCache.resolveNativeProductImageUri,
  cleanupOrphanedFiles: fileCache.cleanupOrphanedFiles,
  enforceImageCacheLru: fileCache.enforceImageCacheLru,
};
