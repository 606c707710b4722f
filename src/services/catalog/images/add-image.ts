import { insertRow, updateRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { withTimeoutOr } from '#lib/async.ts';
import { newSyncUuid, randomBase36 } from '#lib/ids.ts';
import { nowIso, nowMs, SECOND_MS } from '#lib/time.ts';
import { isOnline } from '#platform/network.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { triggerThrottledSync } from '#services/outbox/triggers.ts';
import { readUploadableImage } from './cdn-upload.ts';
import { getProductImageById, getProductImages, makeRoomForPrimary, type ProductImageRow } from './image-rows.ts';
import { type ImageUploadRequest, imageUploadQueue, isProductUnsent, queuePhoto } from './upload-queue.ts';

/** How long somebody is kept waiting. After that the photo goes up behind their back. */
const PATIENCE_MS = 8 * SECOND_MS;

type NewPhoto = ImageUploadRequest & { source?: string };

async function writePhoto(db: LocalDb, bytes: Uint8Array, photo: NewPhoto) {
  const { productId, source = 'web' } = photo;
  const [imageId, now, others] = [newSyncUuid(), nowIso(), await getProductImages(productId, db)];
  const makePrimary = others.length === 0 || Boolean(photo.makePrimary);
  // Deleting leaves gaps, so the number of photos may be an order that is taken.
  const displayOrder = makePrimary ? 0 : photo.displayOrder || (others.at(-1)?.display_order ?? 0) + 1;
  const fileName = photo.fileName || `${productId}-${nowMs()}-${randomBase36(6)}.jpg`;
  const item = await queuePhoto(db, bytes, { ...photo, imageId, fileName, displayOrder, makePrimary, source });

  const shown = { image_path: item.localUri, updated_at: now };
  if (makePrimary) {
    await makeRoomForPrimary(db, productId, imageId);
    await updateRow('products', productId, { ...shown, image_updated_at: now }, db);
  }
  const row = { ...shown, id: imageId, product_id: productId, display_order: displayOrder, created_at: now };
  await insertRow('product_images', row, db);
  return { uploadId: item.id, row: (await getProductImageById(imageId, db)) as ProductImageRow };
}

async function sendNow(productId: string): Promise<void> {
  if (await isProductUnsent(productId)) await triggerThrottledSync(0);
  await imageUploadQueue.processQueue();
}

/**
 * Saves the photo on the device, then tries to send it. It fails only when nothing was saved. While the photo is
 * still in the queue, as the entry whose `imageId` is the row's id, it goes up by itself.
 */
export async function addProductImage(photo: NewPhoto): Promise<ProductImageRow> {
  await assertCanMutateOffline();
  const bytes = await readUploadableImage(photo.localUri);
  const { uploadId, row } = await withDbTransaction((db) => writePhoto(db, bytes, photo), {
    reason: 'product-image:add',
  });
  if (await isOnline()) await withTimeoutOr(sendNow(photo.productId), PATIENCE_MS, undefined);

  const item = imageUploadQueue.getUploadStatus(uploadId);
  if (item?.upload && item.error) {
    console.warn('[product-image-service] POST /products/:id/images failed; enqueueing', item.error);
  }
  return (await getProductImageById(item?.imageId ?? row.id)) ?? row;
}
