// Runs in the till's page, beside the app: a day of selling without a network, faster than any hand could.
import { sharedDb } from '#db/connection.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { listLocalSellableProducts } from '#services/catalog/product-list.ts';
import { recordLocalSale } from '#services/sales/transactions/record-sale.ts';
import type { LocalSaleInput } from '#services/sales/transactions/types.ts';

/** Cash sales of one to three lines. */
export async function sellMany(
  count: number,
  storeId: string,
  cashierId: string,
  more: Partial<LocalSaleInput> = {},
): Promise<void> {
  const goods = (await listLocalSellableProducts(storeId)).filter((product) => product.stock_quantity > 10);
  for (let n = 0; n < count; n++) {
    const first = (n * 7) % (goods.length - 3);
    const items = goods.slice(first, first + 1 + (n % 3)).map((product) => ({
      productId: product.id,
      productName: product.name,
      quantity: 1,
      unitPriceCents: product.price_cents,
      subtotalCents: product.price_cents,
    }));
    const totalCents = items.reduce((sum, item) => sum + item.subtotalCents, 0);
    const money = { subtotalCents: totalCents, taxCents: 0, totalCents };
    await recordLocalSale({
      transactionId: newSyncUuid(),
      storeId,
      cashierId,
      items,
      ...money,
      paymentMethod: 'cash',
      paymentStatus: 'completed',
      createdAt: nowIso(),
      updatedAt: nowIso(),
      ...more,
    });
  }
}

/** Ten past movements for every product, as if they had come from the cloud: in the order in which they happened. */
export async function fillLedger(storeId: string, floorId: string): Promise<void> {
  await sharedDb.run(
    `INSERT INTO inventory_adjustments (id, product_id, store_id, location_id, adjustment_type, quantity_before,
       quantity_after, quantity_change, reference_type, reference_id, created_at)
     SELECT p.id || n.value, p.id, ?, ?, 'sale', 501, 500, -1, 'transaction', 'past-' || (p.rowid / 3) || n.value,
       strftime('%Y-%m-%dT%H:%M:%fZ', 'now', '-1 day', '-' || (n.value * 20000 + p.rowid) || ' seconds')
     FROM products p, json_each('[0,1,2,3,4,5,6,7,8,9]') n ORDER BY created_at`,
    [storeId, floorId],
  );
}
