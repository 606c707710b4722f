// The photo at order 0 is the primary. The product's row holds a copy of it, so that lists need no join.
import { withLocalDb } from '#db/connection.ts';
import { deleteRow, getRow, updateRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { isSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import type { ImageUploadResult } from './cdn-upload.ts';

export type ProductImageRow = Row<'product_images'>;

export function getProductImages(productId: string, db?: LocalDb): Promise<ProductImageRow[]> {
  const sql =
    'SELECT * FROM product_images WHERE product_id = ? AND deleted_at IS NULL ORDER BY display_order, created_at';
  return withLocalDb((db) => db.all<ProductImageRow>(sql, [productId]), db);
}

export const getProductImageById = (id: string, db?: LocalDb) => getRow('product_images', id, db);

type Shown = Partial<Pick<ProductImageRow, 'image_path' | 'image_url' | 'image_thumbnail_url'>>;

export const getImageDisplayUrl = (image: Shown): string | null => image.image_path || image.image_url || null;

export const getThumbnailUrl = (image: Shown): string | null => image.image_thumbnail_url || getImageDisplayUrl(image);

export const uploadedColumns = (upload: ImageUploadResult, now: string) => ({
  image_path: upload.path,
  image_url: upload.url,
  image_thumbnail_url: upload.thumbnailUrl || upload.url,
  imagekit_file_id: upload.fileId,
  uploaded_at: now,
  updated_at: now,
});

/** Without an image the product's columns are cleared. */
export async function copyOntoProduct(db: LocalDb, productId: string, image?: Partial<ProductImageRow>): Promise<void> {
  const { image_path = null, image_url = null, image_thumbnail_url = null, imagekit_file_id = null } = image ?? {};
  const copy = { image_path, image_url, image_thumbnail_url, imagekit_file_id };
  await updateRow('products', productId, { ...copy, image_updated_at: nowIso(), updated_at: nowIso() }, db);
}

/** Frees order 0 for the photo `id`. */
export async function makeRoomForPrimary(db: LocalDb, productId: string, id: string): Promise<void> {
  if (!(await getProductImages(productId, db)).some((other) => other.id !== id && other.display_order === 0)) return;
  const sql = 'UPDATE product_images SET display_order = display_order + 1 WHERE product_id = ? AND id <> ?';
  await db.run(sql, [productId, id]);
}

/** The next photo takes the place of a primary; the others keep their numbers. */
export async function removeImageRow(db: LocalDb, image: ProductImageRow): Promise<void> {
  await deleteRow('product_images', image.id, db);
  if (image.display_order !== 0) return;
  const [next] = await getProductImages(image.product_id, db);
  if (next) await updateRow('product_images', next.id, { display_order: 0, updated_at: nowIso() }, db);
  await copyOntoProduct(db, image.product_id, next);
}

export async function queueImageDelete(
  db: LocalDb,
  { id, product_id, imagekit_file_id }: Pick<ProductImageRow, 'id' | 'product_id' | 'imagekit_file_id'>,
): Promise<void> {
  // The cloud takes only UUIDs as entity ids, and a photo may go by its file's id.
  const entityId = [id, product_id].find(isSyncUuid) ?? id;
  const payload = { id, product_id, imagekit_file_id };
  await enqueue({ entityType: 'product_images', entityId, operation: 'delete', payload }, db);
}
