/*
 * Keeps a product's photos in display order and mirrors the first of them onto the product row.
 * Saving a photo first renumbers its neighbours if it is to lead, then writes the photo, and
 * copies to the product last, so that the copy follows the final order.
 */
import type { JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { saveEdit } from '../core/edits.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';

type Photo = Row<'product_images'>;

export const photosOf = (cloud: Cloud, productId: string): Photo[] =>
  cloud.db
    .where('product_images', { product_id: productId, deleted_at: null })
    .sort((a, b) => a.display_order - b.display_order);

/** The product's own image fields are a copy of its first photo. */
export function followMainPhoto(cloud: Cloud, productId: string): void {
  const product = cloud.db.get('products', productId);
  if (!product || product.deleted_at) return;
  // Without photos `main` is undefined, and every copied field becomes null.
  const [main] = photosOf(cloud, productId);
  saveEdit(cloud, 'products', product, {
    image_url: main?.image_url ?? null,
    image_thumbnail_url: main?.image_thumbnail_url ?? null,
    image_path: main?.image_path ?? null,
    imagekit_file_id: main?.imagekit_file_id ?? null,
    image_updated_at: main?.updated_at ?? null,
  });
}

export function savePhoto(cloud: Cloud, id: string, product_id: string, sent: JsonRecord, makePrimary = false): Photo {
  const others = makePrimary ? photosOf(cloud, product_id).filter((photo) => photo.id !== id) : [];
  // The others keep their order and move to 1, 2 and so on, which frees 0: of A0, B1, C2 with C
  // made primary come C0, A1, B2.
  others.forEach((photo, index) => {
    save(cloud, 'product_images', { id: photo.id, display_order: index + 1 });
  });
  // `id` and `product_id` stand after the spread, so values of those names in `sent` cannot
  // replace them.
  const photo = save(cloud, 'product_images', {
    ...sent,
    id,
    product_id,
    image_thumbnail_url: sent.thumbnail_url ?? sent.image_thumbnail_url,
    display_order: makePrimary ? 0 : sent.display_order,
  });
  followMainPhoto(cloud, product_id);
  return photo;
}
