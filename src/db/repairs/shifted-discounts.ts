// Products whose six discount and unit values were stored shifted by two places.
import { wordsOf } from '#db/schema/index.ts';
import { nowIso } from '#lib/time.ts';
import type { Row } from '../schema/index.ts';
import type { LocalDb } from '../types.ts';

type Product = Row<'products'>;

const UNIT_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

const PAYLOAD_COLUMNS = `id, store_id, merchant_id, catalog_id, name, description, shelf_label_id, taxonomy_leaf_id,
  spec_schema_version, spec_values, sku, barcode, price_cents, cost_cents, stock_quantity, low_stock_threshold,
  is_active, image_url, image_thumbnail_url, image_path, imagekit_file_id, metadata, base_uom_id, tracking_type,
  discount_price_cents, discount_percentage, discount_start_date, discount_end_date, created_at, updated_at, version`;

const isUnitId = (value: unknown): boolean => typeof value === 'string' && UNIT_ID.test(value);
const isTrackingType = (value: unknown): boolean => wordsOf('products', 'tracking_type').some((word) => word === value);
/**
 * Tests only the start, so a full timestamp passes unchanged, while a unit id or a word like
 * 'batch' becomes null.
 */
const dateOrNull = (value: string | null): string | null => (/^\d{4}-\d\d-\d\d/.test(value ?? '') ? value : null);

/**
 * Cuts off a fraction in a number but refuses one in text: 12.9 gives 12, '12.5' gives null, as
 * does an empty text.
 */
function toInteger(value: unknown): number | null {
  if (typeof value === 'number') return Number.isFinite(value) ? Math.trunc(value) : null;
  // A whole number that was bound as a real stands in a text column as "1500.0".
  return typeof value === 'string' && /^-?\d+(\.0)?$/.test(value.trim()) ? Number(value) : null;
}

/**
 * A unit id in the price column is proof alone. A tracking word in the percentage column needs a
 * second sign: a unit that is no unit id, or a tracking type that is no known word. A healed row
 * has numbers or null in both columns, so it is not taken again.
 */
function isShifted(product: Product): boolean {
  if (isUnitId(product.discount_price_cents)) return true;
  const hasStrangeUnit = !!product.base_uom_id && !isUnitId(product.base_uom_id);
  return isTrackingType(product.discount_percentage) && (hasStrangeUnit || !isTrackingType(product.tracking_type));
}

/**
 * Stored unit '2026-03-01', tracking '2026-03-31', price a unit id, percentage 'batch', start
 * '450' and end '10' become that unit id, 'batch', 450, 10 and the two dates.
 */
function shiftedBack(product: Product) {
  return {
    base_uom_id: isUnitId(product.discount_price_cents) ? product.discount_price_cents : product.base_uom_id,
    tracking_type: [product.discount_percentage, product.tracking_type].find(isTrackingType) ?? 'none',
    discount_price_cents: toInteger(product.discount_start_date),
    discount_percentage: toInteger(product.discount_end_date),
    discount_start_date: dateOrNull(product.base_uom_id),
    discount_end_date: dateOrNull(product.tracking_type),
  };
}

function outboxPayload(product: Product) {
  // The healed values must follow the stored row, or the shifted ones would win.
  return {
    ...product,
    ...shiftedBack(product),
    tenant_id: product.store_id,
    spec_schema_version: toInteger(product.spec_schema_version) ?? 1,
    spec_values: product.spec_values ?? '{}',
    price_cents: toInteger(product.price_cents) ?? 0,
    cost_cents: toInteger(product.cost_cents),
    stock_quantity: product.stock_quantity ?? 0,
    low_stock_threshold: toInteger(product.low_stock_threshold),
    version: toInteger(product.version) ?? 1,
  };
}

export async function repairShiftedDiscounts(db: LocalDb): Promise<void> {
  // Text in either number column only makes a suspect; `isShifted` decides.
  const suspects = await db.all<Product>(
    `SELECT ${PAYLOAD_COLUMNS} FROM products WHERE 'text' IN (typeof(discount_price_cents), typeof(discount_percentage))`,
  );
  const shifted = suspects.filter(isShifted);
  for (const product of shifted) {
    const values = { ...shiftedBack(product), updated_at: nowIso() };
    const assignments = Object.keys(values).map((column) => `${column} = ?`);
    // Keys and values come from one object, so each placeholder meets its own value; the id is
    // bound last.
    await db.run(`UPDATE products SET ${assignments.join(', ')} WHERE id = ?`, [...Object.values(values), product.id]);
    // Changes still in the queue get the whole healed row as payload and start over with their
    // counts at 0. Rows in another status stay as they are.
    await db.run(
      `UPDATE sync_queue SET payload = ?, sync_status = 'pending', last_error = NULL, retry_count = 0, push_attempts = 0
       WHERE entity_type = 'products' AND entity_id = ? AND sync_status IN ('failed', 'pending', 'processing')`,
      [JSON.stringify(outboxPayload(product)), product.id],
    );
  }
  console.log('[LocalDbMigration] Healed discount↔uom param-swap products', shifted.length);
}
