import { getRow, insertRow, updateRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { baseUnitOf } from '#lib/trade/product-prices.ts';
import { editPayload } from '#services/outbox/edit-payload.ts';
import type { OutboxEntry } from '#services/outbox/types.ts';
import { stackRowToSyncPayload } from './sync-payloads.ts';

// These hand back their outbox entries: the caller queues them after its own, in the same transaction.

interface MainPrice {
  productId: string;
  priceCents: number;
  now: string;
  productRowWritten?: boolean;
}

/** Sets the main price and keeps the base unit's in step. The entry for the product itself is the caller's. */
export async function setUnitMainPriceLocal(db: LocalDb, price: MainPrice): Promise<OutboxEntry[]> {
  const { productId, priceCents, now } = price;
  if (!price.productRowWritten) {
    await db.run(
      'UPDATE products SET price_cents = ?, version = version + 1, updated_at = ? WHERE id = ? AND price_cents IS NOT ?',
      [priceCents, now, productId, priceCents],
    );
  }

  const product = await getRow('products', productId, db);
  if (!product?.base_uom_id) return [];
  const ofBase = { product_id: productId, uom_id: product.base_uom_id };
  const derived = { ...baseUnitOf({ price_cents: priceCents }), updated_at: now };
  const unit = await db.first<Row<'product_uom_stacks'>>(
    'SELECT * FROM product_uom_stacks WHERE product_id = ? AND uom_id = ? AND deleted_at IS NULL',
    Object.values(ofBase),
  );
  const id = unit?.id ?? newSyncUuid();
  const entry = { entityType: 'product_uom_stacks', entityId: id } as const;
  if (unit) {
    const payload = editPayload('product_uom_stacks', unit, derived);
    if (!payload) return [];
    await updateRow('product_uom_stacks', id, derived, db);
    return [{ ...entry, operation: 'update', payload }];
  }
  const defaults = { is_default_buy: 1, is_default_sell: 1, is_default_pos: 1, is_default_marketplace: 1 };
  await insertRow('product_uom_stacks', { ...defaults, ...derived, ...ofBase, id, created_at: now }, db);
  const row = await getRow('product_uom_stacks', id, db);
  return [{ ...entry, operation: 'create', payload: stackRowToSyncPayload(row ?? {}) }];
}
