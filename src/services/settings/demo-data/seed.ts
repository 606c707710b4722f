/*
 * Writes the sample customer, shelves, products and stock of a store into the local database and
 * marks the store as seeded. The customer is also queued for upload. Each call makes new ids and
 * checks for no earlier samples, so a second call adds a second set; the caller supplies the
 * transaction.
 */
import { getRow, insertRow, updateRow } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { SAMPLE_SHELVES } from '#lib/trade/goods/sample-goods.ts';
import { DEFAULT_LOW_STOCK_THRESHOLD } from '#lib/trade/goods/stock-status.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { requestSync } from '#services/outbox/triggers.ts';

/** Only the customer goes up: the goods stay on this device. */
export async function insertSamples(store_id: string, db: LocalDb): Promise<void> {
  const now = nowIso();
  const stamped = { store_id, created_at: now, updated_at: now };
  const sample = { ...stamped, is_demo: 1, is_active: 1 } as const;

  const totals = { total_purchases_cents: 0, credit_balance_cents: 0, total_visits: 0 };
  const customer = { ...sample, ...totals, id: `cust_${newSyncUuid()}`, name: 'Walk-in Customer' };
  await insertRow('customers', { ...customer, is_default: 1 }, db);
  // The local row holds its flags as 0 or 1, while the upload carries them as booleans.
  const payload = { ...customer, is_default: true, is_demo: true, is_active: true };
  await enqueue({ entityType: 'customers', entityId: customer.id, operation: 'create', payload }, db);

  for (const [sort_order, [name, description, samples]] of SAMPLE_SHELVES.entries()) {
    const shelf_label_id = `cat_${newSyncUuid()}`;
    await insertRow('product_categories', { ...sample, id: shelf_label_id, name, description, sort_order }, db);
    for (const [name, price_cents, quantity, sku] of samples) {
      const product = { id: `prod_${newSyncUuid()}`, name, sku, price_cents, shelf_label_id };
      const stock = { stock_quantity: quantity, low_stock_threshold: DEFAULT_LOW_STOCK_THRESHOLD };
      await insertRow('products', { ...sample, ...product, ...stock }, db);
      // The stock row has no is_demo mark, so clearing finds it through its product id. The
      // quantity must equal the product's stock_quantity above.
      await insertRow('inventory', { ...stamped, product_id: product.id, quantity }, db);
    }
  }

  // Seeding resets the cleared flag, or the clear button would stay hidden after a second round.
  const seeded = { demo_data_seeded_at: now, demo_data_cleared: 0, updated_at: now } as const;
  if (await getRow('store_settings', store_id, db)) await updateRow('store_settings', store_id, seeded, db);
  else await insertRow('store_settings', { ...stamped, ...seeded }, db);
  requestSync(db);
}
