// The photo actions of the product screen, each of which leaves the product's own picture right.
import { getRow, upsertRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { nowMs } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, firstNumber, firstText } from '#lib/values.ts';
import { pendingLocalImagePath } from '#platform/images/image-paths.ts';
import { optimiseImageAsset } from '#platform/images/prepare-image.ts';
import { attachMediaToProduct, type MediaAsset } from '../media-library.ts';
import { updateProduct } from '../products/update-product.ts';
import { copyOntoProduct, getProductImages, type ProductImageRow } from './image-rows.ts';
import { productImageService as images } from './image-service.ts';
import type { ImageUploadItem } from './upload-items.ts';
import { imageUploadQueue } from './upload-queue.ts';

type Product = Row<'products'>;

/** Whether the product shows this photo as its own. One that waits for its upload has only a path. */
export function isPrimaryPhoto(product: Product, photo: ProductImageRow): boolean {
  const waiting = pendingLocalImagePath(product.image_path);
  if (waiting) return photo.image_path === waiting;
  return Boolean(product.image_url) && [photo.image_url, photo.image_thumbnail_url].includes(product.image_url);
}

/** Resolves to the queue's entry while the photo has not reached the cloud. Fails only when nothing was saved. */
export async function uploadImageForProduct(
  product: Product,
  pickedUri: string,
  source: 'camera' | 'gallery',
): Promise<ImageUploadItem | undefined> {
  const { uri } = await optimiseImageAsset(pickedUri, { source });
  const row = await images.add({
    productId: product.id,
    storeId: product.store_id ?? '',
    localUri: uri,
    fileName: `${product.sku ?? product.id}-${nowMs()}.jpg`,
    makePrimary: !(await getProductImages(product.id)).some((photo) => isPrimaryPhoto(product, photo)),
    source: 'detail-screen',
  });
  return imageUploadQueue.getUploadsForProduct(product.id).find(({ imageId }) => imageId === row.id);
}

/** The cloud has made the change, so the row is only copied here and nothing is queued. */
export async function addGalleryPhoto(productId: string, asset: MediaAsset, confirmReuse: boolean): Promise<void> {
  const photos = await getProductImages(productId);
  if (photos.some(({ media_asset_id }) => media_asset_id === asset.id)) return;
  const makePrimary = photos.length === 0;
  const answer = asRecord(await attachMediaToProduct(productId, asset.id, { confirmReuse, makePrimary }));
  const photo = {
    id: firstText(answer.id) ?? asset.id,
    product_id: productId,
    image_url: firstText(answer.image_url, asset.image_url),
    image_thumbnail_url: firstText(answer.thumbnail_url, asset.thumbnail_url, asset.image_url),
    image_path: firstText(answer.image_path, asset.image_path),
    imagekit_file_id: firstText(answer.imagekit_file_id),
    display_order: firstNumber(answer.display_order) ?? photos.length,
    media_asset_id: firstText(answer.media_asset_id) ?? asset.id,
  };
  await withDbTransaction(
    async (db) => {
      await upsertRow('product_images', photo, db);
      if (makePrimary) await copyOntoProduct(db, productId, photo);
    },
    { reason: 'product-image:attach' },
  );
}

/** Without a photo the product is left with no picture; its photos stay. */
async function setProductPicture(id: string, photo?: ProductImageRow): Promise<void> {
  const updated = await updateProduct({
    id,
    imageUrl: photo?.image_url ?? null,
    imageThumbnailUrl: photo?.image_thumbnail_url ?? null,
    imagePath: photo?.image_path ?? null,
    imagekitFileId: photo?.imagekit_file_id ?? null,
  });
  if (!updated) throw new UserError('Product not found');
}

export async function makePhotoPrimary(photo: ProductImageRow): Promise<void> {
  const others = (await getProductImages(photo.product_id)).filter(({ id }) => id !== photo.id);
  await images.reorder(
    photo.product_id,
    [photo, ...others].map(({ id }, displayOrder) => ({ id, displayOrder })),
  );
}

/** False when the photo is gone already. The product loses its picture only when no other is left. */
export async function removePhoto(photo: ProductImageRow): Promise<boolean> {
  if (!(await images.delete(photo.id))) return false;
  const product = await getRow('products', photo.product_id);
  if (product && isPrimaryPhoto(product, photo)) {
    await setProductPicture(product.id, (await getProductImages(product.id))[0]);
  }
  return true;
}

/** The next photo follows. A picture without a photo of its own is just taken off. */
export async function removePrimaryPhoto(product: Product): Promise<void> {
  const primary = (await getProductImages(product.id)).find((photo) => isPrimaryPhoto(product, photo));
  if (primary) await removePhoto(primary);
  else await setProductPicture(product.id);
}

/** Returns how many there were. */
export async function removeAllPhotos(productId: string): Promise<number> {
  const count = await images.deleteAll(productId, { triggerSync: false });
  await setProductPicture(productId);
  return count;
}
