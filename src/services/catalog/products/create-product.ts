/*
 * Creates a product on the device together with its listings, units and opening stock, and queues
 * it for the cloud. `createProduct` checks that changes are allowed and settles the base unit,
 * then does the writing in one transaction. The product's row comes first, because the later steps
 * use its id, price and timestamps. With `skipSyncEnqueue` the same path copies a product the
 * cloud already holds, and the product and its units are not queued.
 */
import { getRow, upsertRow } from '#db/rows.ts';
import { enteredRow } from '#db/schema/coerce.ts';
import type { Row, WordOf } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { newOutletId } from '#lib/outlet-ids.ts';
import { nowIso } from '#lib/time.ts';
import { DEFAULT_LOW_STOCK_THRESHOLD } from '#lib/trade/goods/stock-status.ts';
import { UNPRICED } from '#lib/trade/money/product-prices.ts';
import { UserError } from '#lib/user-error.ts';
import { firstNumber, firstText, type JsonRecord } from '#lib/values.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { OPENING_STOCK, recordInventoryAdjustment } from '#services/inventory/movements.ts';
import { isBalancesCanonical } from '#services/inventory/stock-authority.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { resolvePieceUnitId } from '../piece-unit.ts';
import { productRowToSyncPayload, stackRowToSyncPayload } from '../sync-payloads.ts';
import { resolveCreateIdentifiers } from './code-lookups.ts';
import { writeListing } from './listing-status.ts';
import type { ProductFields } from './product-columns.ts';
import { classificationOf, productColumns } from './product-fields.ts';

/**
 * These go under the entered row, so a flag that was given replaces the one here.
 */
const ALL_ON = {
  allow_selling: 1,
  allow_buying: 1,
  marketplace_enabled: 1,
  pos_enabled: 1,
  warehouse_enabled: 1,
  is_default_sell: 1,
  is_default_buy: 1,
  is_default_pos: 1,
  is_default_marketplace: 1,
};

export interface NewProduct extends ProductFields {
  /** Of a product that the cloud has made already. */
  id?: string | null;
  /**
   * The outlet that owns the product. It also gets a listing unless `listAtStore` is false.
   */
  storeId: string;
  merchantId?: string | null;
  catalogId?: string | null;
  name: string;
  priceCents: number;
  /** Opening stock of the floor, in base units. */
  stockQuantity?: number;
  /** Rows like those of `product_uom_stacks`. A flag that is left out is on. */
  uomStacks?: readonly JsonRecord[] | null;
  trackingType?: WordOf<'products', 'tracking_type'>;
  metadata?: JsonRecord | string | null;
  listAtStore?: boolean;
  alsoListAtStoreIds?: string[];
  /** The cloud holds the product already: only copy it to this device. */
  skipSyncEnqueue?: boolean;
}

type Product = Row<'products'>;

/**
 * A catalog chosen for the product goes before the outlet's own.
 */
export const resolveCreateCatalogId = (given: unknown, ofOutlet: unknown): string | null => firstText(given, ofOutlet);

async function writeProduct(db: LocalDb, input: NewProduct): Promise<Product> {
  const { storeId: store_id, metadata = null } = input;
  // An id that was given is kept, so that the copy and the cloud's product are the same record.
  const [id, now] = [firstText(input.id) ?? newOutletId(store_id), nowIso()];
  // The product's own id is excluded, because a copy that is already on the device would otherwise
  // hold its codes against itself.
  const codes = await resolveCreateIdentifiers({ ...input, excludeProductId: id }, db);
  const store = await getRow('stores', store_id, db);
  const catalog_id = resolveCreateCatalogId(input.catalogId, store?.catalog_id);
  // Thrown before the product's row is written.
  if (!catalog_id) throw new UserError('This product needs a catalog. Assign a catalog to the store, then save again.');

  // A pull may have brought the cloud's copy first.
  const stored = await getRow('products', id, db);
  // The resolved codes follow the columns and so replace what was typed. A stored copy keeps its
  // stock and creation time: with 12 stored and 10 entered, the stock stays 12.
  const row = {
    ...(await productColumns(input, { ...UNPRICED, store_id }, db)),
    ...classificationOf(input.subcategoryId, now),
    ...codes,
    id,
    store_id,
    tenant_id: store_id,
    merchant_id: firstText(input.merchantId, store?.merchant_id),
    catalog_id,
    stock_quantity: stored?.stock_quantity ?? input.stockQuantity ?? 0,
    low_stock_threshold: input.lowStockThreshold ?? DEFAULT_LOW_STOCK_THRESHOLD,
    tracking_type: input.trackingType ?? 'none',
    metadata: metadata === null || typeof metadata === 'string' ? metadata : JSON.stringify(metadata),
    is_active: 1,
    created_at: stored?.created_at ?? now,
    updated_at: now,
  };
  await upsertRow('products', row, db);
  // The row is read back so that the later steps and the caller work with what the table holds,
  // not with what was entered.
  return (await getRow('products', id, db)) as Product;
}

function unitRowsOf({ uomStacks, skipSyncEnqueue }: NewProduct, product: Product) {
  const unitOf = (row: JsonRecord) => firstText(row.uom_id, row.uomId);
  // Rows that name no unit are left out.
  const given = uomStacks?.filter(unitOf) ?? [];
  // Without usable rows, a new product gets one for its base unit. A copy gets none, since a row
  // invented here would not be queued and the cloud would not learn of it.
  const rows: JsonRecord[] = given.length > 0 || skipSyncEnqueue ? given : [{ uom_id: product.base_uom_id }];
  return rows.map((row) => {
    // A factor of 0 becomes 1 as well, because `||` and not `??` is used.
    const conversion_factor = firstNumber(row.conversion_factor) || 1;
    // The derived fields come last and win over the entered ones. A unit without a price gets the
    // product's price times the factor, 900 × 48 = 43200, while an entered 0 stays 0.
    return {
      ...ALL_ON,
      ...enteredRow('product_uom_stacks', row),
      id: firstText(row.id) ?? newSyncUuid(),
      product_id: product.id,
      uom_id: unitOf(row) ?? '',
      conversion_factor,
      sell_price_cents: firstNumber(row.sell_price_cents) ?? Math.round(product.price_cents * conversion_factor),
      created_at: product.updated_at,
      updated_at: product.updated_at,
    };
  });
}

async function writeUnits(db: LocalDb, input: NewProduct, product: Product): Promise<void> {
  // A row with the same id blocks the insert even when it is deleted; a row for the same unit does
  // so just while it is live.
  const sql = 'SELECT 1 FROM product_uom_stacks WHERE id = ? OR (product_id = ? AND uom_id = ? AND deleted_at IS NULL)';
  for (const unit of unitRowsOf(input, product)) {
    // Each unit is written before the next is checked, so when a unit is given twice the first one
    // stays.
    if (await db.first(sql, [unit.id, product.id, unit.uom_id])) continue;
    await upsertRow('product_uom_stacks', unit, db);
    if (input.skipSyncEnqueue) continue;
    const payload = stackRowToSyncPayload(unit);
    await enqueue({ entityType: 'product_uom_stacks', entityId: unit.id, operation: 'create', payload }, db);
  }
}

/** Where stock is kept as balances it opens with a movement; elsewhere the cloud takes it from the product's row. */
async function openStock(db: LocalDb, input: NewProduct, productId: string): Promise<void> {
  const { storeId, stockQuantity = 0 } = input;
  // A copy gets no movement, since its stock is not new, and neither does a product that opens
  // with nothing.
  const byMovement = !input.skipSyncEnqueue && stockQuantity > 0 && (await isBalancesCanonical(storeId, db));
  // An existing stock row is left as it is. Where a movement follows, the row opens at 0: starting
  // at 20 and then adding a movement of 20 would count the stock twice.
  await db.run('INSERT OR IGNORE INTO inventory (product_id, store_id, tenant_id, quantity) VALUES (?1, ?2, ?2, ?3)', [
    productId,
    storeId,
    byMovement ? 0 : stockQuantity,
  ]);
  if (!byMovement) return;
  await recordInventoryAdjustment({ storeId, productId, delta: stockQuantity, ...OPENING_STOCK }, { db });
}

/** The product with its units, listings, stock and outbox rows, all or none. It sells at once, also offline. */
export async function createProduct(input: NewProduct, db?: LocalDb): Promise<Product> {
  // Runs before the unit lookup and the transaction, so a refusal leaves nothing behind.
  await assertCanMutateOffline(db);
  const { storeId, alsoListAtStoreIds = [] } = input;
  // `||` lets an empty id fall back to the piece unit too. The id has to be known here, because
  // both the product's row and its default unit row are built from it.
  const baseUomId = input.baseUomId || (await resolvePieceUnitId(db));
  const further = alsoListAtStoreIds.filter((id) => id && id !== storeId);
  // The set keeps an outlet from being listed twice. For `adum` with further outlets tafo, adum
  // and tafo, it holds adum and tafo, or just tafo when `listAtStore` is false.
  const outlets = new Set(input.listAtStore === false ? further : [storeId, ...further]);

  // Inside, `db` is the transaction's own handle and hides the parameter. Each step must be given
  // this one to be undone with the rest.
  return withDbTransaction(
    async (db) => {
      const product = await writeProduct(db, { ...input, baseUomId });
      for (const outlet of outlets) await writeListing(db, outlet, product.id, true);
      if (!input.skipSyncEnqueue) {
        const payload = productRowToSyncPayload(product, alsoListAtStoreIds);
        // The product is queued before its units, because their entries refer to its id.
        await enqueue({ entityType: 'products', entityId: product.id, operation: 'create', payload }, db);
        requestSync(db);
      }
      // Called for copies as well: their units are written here, and `writeUnits` itself leaves
      // out the queueing.
      await writeUnits(db, input, product);
      await openStock(db, input, product.id);
      return product;
    },
    { db, reason: 'product:create' },
  );
}
