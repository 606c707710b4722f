import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { getRow, insertRow, updateRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { baseUnitOf, PRICED_BY_UNIT } from '#lib/trade/money/product-prices.ts';
import { asRecord, omit } from '#lib/values.ts';
import { editPayload, LOADED, LOCAL_BEFORE } from '#services/outbox/edit-payload.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import type { OutboxEntry } from '#services/outbox/types.ts';
import { stackRowToSyncPayload } from './sync-payloads.ts';

interface MainPrice {
  productId: string;
  priceCents: number;
  now: string;
  productRowWritten?: boolean;
}

/**
 * Sets the main price and keeps the base unit's in step. The entry for the product itself is the caller's, and those
 * that are handed back follow it in the same transaction.
 */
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

/** The base unit repeats its product's price, whichever of the two rows was written last. */
export async function followInBaseUnits(productIds: readonly string[], db: LocalDb): Promise<void> {
  const behind = await db.all<{ id: string; price_cents: number }>(
    `SELECT s.id, p.price_cents FROM product_uom_stacks s
     JOIN products p ON p.id = s.product_id AND p.base_uom_id = s.uom_id
     WHERE s.product_id IN ${SQL_LIST} AND s.deleted_at IS NULL
       AND (s.sell_price_cents IS NOT p.price_cents OR s.conversion_factor <> 1)`,
    [listOf(productIds)],
  );
  for (const { id, ...product } of behind) await updateRow('product_uom_stacks', id, baseUnitOf(product), db);
}

/** The cloud does the same when it hears of the new units. */
export async function passToNewBaseUnit(
  db: LocalDb,
  { product_id: id, from, to }: { product_id: string; from: string; to: string },
): Promise<void> {
  for (const table of PRICED_BY_UNIT) {
    await db.run(`DELETE FROM ${table} WHERE product_id = ? AND uom_id = ?`, [id, to]);
    await db.run(`UPDATE ${table} SET uom_id = ? WHERE product_id = ? AND uom_id = ?`, [to, id, from]);
  }
}

/** The outlet's own price for the base unit, which hides the product's main price there. */
export function findOutletBasePriceOverride(
  db: LocalDb,
  { storeId, productId }: { storeId: string; productId: string },
) {
  return db.first<{ uom_id: string; is_active: number }>(
    `SELECT spo.uom_id, spo.is_active
     FROM store_product_sell_options spo JOIN products p ON p.id = spo.product_id AND p.base_uom_id = spo.uom_id
     WHERE spo.store_id = ? AND spo.product_id = ? AND spo.sell_price_cents IS NOT NULL`,
    [storeId, productId],
  );
}

interface OutletUnitPrice {
  storeId: string;
  productId: string;
  uomId: string;
  priceCents: number | null;
  isActive?: boolean;
  now: string;
  /** What the form showed when it was opened. */
  shownCents?: number | null;
}

export async function setOutletUnitPriceLocal(db: LocalDb, price: OutletUnitPrice): Promise<OutboxEntry> {
  const { storeId, productId, uomId, priceCents, isActive = true, now, shownCents } = price;
  const key = { store_id: storeId, product_id: productId, uom_id: uomId };
  const before = await getRow('store_product_sell_options', key, db);
  await db.run(
    `UPDATE store_product_sell_options SET sell_price_cents = ?, version = COALESCE(version, 0) + 1, updated_at = ?
     WHERE store_id = ? AND product_id = ? AND uom_id = ?`,
    [priceCents, now, storeId, productId, uomId],
  );
  return {
    entityType: 'store_product_sell_options',
    entityId: `${storeId}:${productId}:${uomId}`,
    operation: 'update',
    payload: {
      ...key,
      is_active: isActive,
      sell_price_cents: priceCents,
      updated_at: now,
      ...(before && { [LOCAL_BEFORE]: { sell_price_cents: before.sell_price_cents } }),
      ...(before && shownCents != null && { [LOADED]: { sell_price_cents: shownCents } }),
    },
  };
}

/** Changes the outlet's own price for the base unit. False where it has none. */
export async function changeOutletPrice(
  db: LocalDb,
  given: Pick<OutletUnitPrice, 'storeId' | 'productId' | 'priceCents' | 'shownCents'>,
): Promise<boolean> {
  const own = await findOutletBasePriceOverride(db, given);
  if (!own) return false;
  const price = { ...given, uomId: own.uom_id, isActive: own.is_active === 1, now: nowIso() };
  const entry = await setOutletUnitPriceLocal(db, price);
  // Somebody else may have switched the unit on or off by the time this arrives.
  await enqueue({ ...entry, payload: omit(asRecord(entry.payload), ['is_active']) }, db);
  return true;
}
