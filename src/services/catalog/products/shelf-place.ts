import { getRow } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { editRow } from '#services/outbox/enqueue.ts';
import { updateProduct } from './update-product.ts';

export interface ShelfPlace {
  storeId: string;
  /** Null for none. */
  shelfLabelId: string | null;
}

/** Puts the product under a label at this outlet alone. */
export async function placeOnShelf(
  db: LocalDb,
  { storeId, productId, shelfLabelId }: ShelfPlace & { productId: string },
): Promise<void> {
  const listing = await getRow('store_products', { store_id: storeId, product_id: productId }, db);
  if (listing)
    await editRow('store_products', listing, { shelf_label_id: shelfLabelId ?? '', updated_at: nowIso() }, db);
  // An outlet that has no listings shares its products with nobody.
  else await updateProduct({ id: productId, shelfLabelId }, db);
}
