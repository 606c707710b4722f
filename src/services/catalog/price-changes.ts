import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { newSyncUuid } from '#lib/ids.ts';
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

  const newId = newSyncUuid();
  const stack = await db.first<Row<'product_uom_stacks'>>(
    `INSERT INTO product_uom_stacks (id, product_id, uom_id, sell_price_cents, created_at, updated_at,
                                     is_default_buy, is_default_sell, is_default_pos, is_default_marketplace)
     SELECT ?, id, base_uom_id, ?, ?, ?, 1, 1, 1, 1 FROM products WHERE id = ? AND base_uom_id IS NOT NULL
     ON CONFLICT (product_id, uom_id) WHERE deleted_at IS NULL DO UPDATE
       SET sell_price_cents = excluded.sell_price_cents, updated_at = excluded.updated_at
       WHERE sell_price_cents IS NOT excluded.sell_price_cents
     RETURNING *`,
    [newId, priceCents, now, now, productId],
  );
  if (!stack) return [];
  const operation = stack.id === newId ? 'create' : 'update';
  return [{ entityType: 'product_uom_stacks', entityId: stack.id, operation, payload: stackRowToSyncPayload(stack) }];
}
