/*
 * Reads and saves the units of a product, working on the device first and turning to the cloud
 * when that yields nothing or fails. Rows from both sources pass through one schema. A save lays
 * the editor's changes over the rows that stand now and checks the discount at the new price. One
 * transaction then updates the product, its unit rows and the outbox together. Units are matched
 * by uom_id throughout, so a stack should hold each unit once.
 */
import * as v from 'valibot';
import { withLocalDb } from '#db/connection.ts';
import { queryInChunks } from '#db/in-chunks.ts';
import { getRow, updateRow, upsertRow } from '#db/rows.ts';
import { enteredRow } from '#db/schema/coerce.ts';
import type { EnteredColumn, Row } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { rebase } from '#lib/rebase.ts';
import { nowIso } from '#lib/time.ts';
import { baseUnitOf, discountAfter, wasBaseUnit } from '#lib/trade/money/product-prices.ts';
import { UserError } from '#lib/user-error.ts';
import { activeStoreId } from '#state/auth-store.ts';
import { assertCanMutateOffline } from '../auth/session/offline-read-only.ts';
import { passToNewBaseUnit } from '../catalog/price-changes.ts';
import { checkDiscountAtNewPrice } from '../catalog/products/discount-cap.ts';
import { ifOfProduct } from '../catalog/products/product-details.ts';
import { queueProductEdit, stackRowToSyncPayload } from '../catalog/sync-payloads.ts';
import { apiClient } from '../cloud/api-client.ts';
import { apiPath } from '../cloud/api-request.ts';
import { checked, flag, listOf, numeric, numericOrNull, textOrNull } from '../cloud/reply.ts';
import { editRow, enqueue } from '../outbox/enqueue.ts';
import { requestSync } from '../outbox/triggers.ts';

const TAG = '[warehouseService]';

/**
 * The table holds these as 0 or 1, as LEFT_OUT shows, while parsed rows carry booleans.
 */
const FLAGS = [
  'allow_buying',
  'allow_selling',
  'is_default_buy',
  'is_default_sell',
  'is_default_pos',
  'is_default_marketplace',
  'is_fractional',
  'marketplace_enabled',
  'pos_enabled',
  'warehouse_enabled',
] as const;
/**
 * Null survives parsing because it differs from 0 here: a sold pack with a null price follows the
 * base price, while one with 0 has a price of its own.
 */
const AMOUNTS = ['buy_cost_cents', 'sell_price_cents', 'min_sell_quantity', 'max_sell_quantity'] as const;

/** Reads the device's rows and the cloud's alike. */
const UomStackRow = v.looseObject({
  id: v.string(),
  product_id: v.nullish(v.string(), ''),
  uom_id: v.string(),
  /** Base units in one of this unit. */
  conversion_factor: v.nullish(numeric, 1),
  display_order: v.nullish(numeric, 0),
  ...v.entriesFromList(FLAGS, flag),
  ...v.entriesFromList(AMOUNTS, numericOrNull),
  ...v.entriesFromList(['display_name', 'uom_name', 'uom_abbr', 'created_at', 'updated_at', 'deleted_at'], textOrNull),
});

export type UomStackRow = v.InferOutput<typeof UomStackRow>;

export type UomStackEntry = { uom_id: string } & {
  [Field in EnteredColumn<'product_uom_stacks'>]?: UomStackRow[Field] | null;
};

// A left join: a pack whose unit has not arrived yet must still be read, or the next save would delete it.
function readStacks(productIds: string[], db?: LocalDb): Promise<UomStackRow[]> {
  return queryInChunks(productIds, async (ids, placeholders) => {
    // Units with the same display_order are sorted by size and then by age, so that their order
    // stays the same from one read to the next.
    const sql = `SELECT s.*, u.name AS uom_name, u.abbreviation AS uom_abbr
      FROM product_uom_stacks s LEFT JOIN global_units u ON u.id = s.uom_id
      WHERE s.product_id IN (${placeholders}) AND s.deleted_at IS NULL
      ORDER BY s.product_id, s.display_order, s.conversion_factor, s.created_at`;
    return v.parse(v.array(UomStackRow), await withLocalDb((db) => db.all(sql, ids), db));
  });
}

const stackPath = (productId: string) => apiPath`/products/${productId}/uom-stack`;

export function getProductUomStackFromApi(productId: string): Promise<UomStackRow[]> {
  // A reply that is not a list counts as no units; the rows of a list are still checked against
  // the schema.
  const reply = apiClient.get(stackPath(productId)).then((rows) => (Array.isArray(rows) ? rows : []));
  return checked(listOf(UomStackRow), reply);
}

/** The cloud is asked only when the device has no row. */
export async function getProductUomStack(productId: string, db?: LocalDb): Promise<UomStackRow[]> {
  const local = await attempt(`${TAG} Local getProductUomStack failed, falling back to API:`, () =>
    readStacks([productId], db),
  );
  // A failed read and an empty one are treated alike, so a product without units on the device
  // asks the cloud each time.
  return local?.length ? local : getProductUomStackFromApi(productId);
}

export async function getProductUomStacksLocal(
  productIds: readonly string[],
  db?: LocalDb,
): Promise<Map<string, UomStackRow[]>> {
  // Repeated ids are removed because the same id in two chunks would bring its rows twice.
  const ids = [...new Set(productIds.map((id) => id.trim()).filter(Boolean))];
  const rows = await attempt(`${TAG} getProductUomStacksLocal failed:`, () => readStacks(ids, db));
  // A failed read gives an empty map, so callers cannot tell it from products without units.
  return Map.groupBy(rows ?? [], (row) => row.product_id);
}

/** A pack without a price of its own. */
export const isPricedByContents = (row: Pick<UomStackRow, 'allow_selling' | 'sell_price_cents'>): boolean =>
  row.allow_selling && row.sell_price_cents === null;

/** How a field is stored that an entry leaves out. */
const LEFT_OUT: Pick<Row<'product_uom_stacks'>, EnteredColumn<'product_uom_stacks'>> = {
  conversion_factor: 1,
  display_name: null,
  display_order: 0,
  allow_buying: 0,
  allow_selling: 0,
  is_fractional: 0,
  is_default_buy: 0,
  is_default_sell: 0,
  is_default_pos: 0,
  is_default_marketplace: 0,
  marketplace_enabled: 1,
  pos_enabled: 1,
  warehouse_enabled: 1,
  buy_cost_cents: null,
  sell_price_cents: null,
  min_sell_quantity: null,
  max_sell_quantity: null,
};

/**
 * The result describes the whole row: a field that the entry lacks comes out as its LEFT_OUT
 * value, such as 1 for pos_enabled, and not as what is stored.
 */
const columnsOf = (entry: UomStackEntry): Partial<Row<'product_uom_stacks'>> => ({
  ...LEFT_OUT,
  ...enteredRow('product_uom_stacks', entry),
  uom_id: entry.uom_id,
});

/** A product's units as an editor holds them. */
export interface UnitStack {
  stack: readonly UomStackEntry[];
  baseUomId?: string | null;
}

/** What was changed since `opened`, on top of what stands now. */
function changedSince(opened: UnitStack | undefined, wanted: UnitStack, stands: UnitStack): UnitStack {
  if (!opened) return wanted;
  // If the editor left the base unit alone, the one that stands now wins. Opened with A and saved
  // with A while the product has moved to B, the result is B; a base chosen in the editor is kept.
  const isSameBase = wanted.baseUomId && opened.baseUomId === wanted.baseUomId;
  const baseUomId = (isSameBase && stands.baseUomId) || wanted.baseUomId;
  const stack = rebase(opened.stack, wanted.stack, stands.stack);
  const isBase = ({ uom_id }: UomStackEntry) => uom_id === baseUomId;
  // Nobody removes the base unit, so one that is missing was never stored.
  return { baseUomId, stack: stack.some(isBase) ? stack : [...wanted.stack.filter(isBase), ...stack] };
}

async function writeStack(db: LocalDb, product_id: string, wanted: UnitStack, opened?: UnitStack) {
  const now = nowIso();
  // Read again inside the transaction, since the rows may have changed after saveProductUomStack
  // looked at them. The raw rows serve the edits below, and a parsed copy serves the merge.
  const live = await db.all<Row<'product_uom_stacks'>>(
    'SELECT * FROM product_uom_stacks WHERE product_id = ? AND deleted_at IS NULL',
    [product_id],
  );
  const stored = await getRow('products', product_id, db);
  const stands = { stack: v.parse(v.array(UomStackRow), live), baseUomId: stored?.base_uom_id };
  const { stack, baseUomId } = changedSince(opened, wanted, stands);
  const openedUnit = (uomId: string) => {
    const unit = opened?.stack.find(({ uom_id }) => uom_id === uomId);
    return unit && enteredRow('product_uom_stacks', unit);
  };
  let ofBase: Partial<Row<'product_uom_stacks'>> = {};
  if (baseUomId) {
    if (!stored) throw new UserError('The product is not on this device.');
    const base = stack.find(({ uom_id }) => uom_id === baseUomId);
    // The cost on the old base unit's row, to tell a typed cost from one that merely came along.
    // With 100 on the product and 120 on the row, 120 coming back leaves the product at 100, while
    // 130 becomes its cost.
    const costBefore = live.find(({ uom_id }) => uom_id === stored.base_uom_id)?.buy_cost_cents ?? null;
    // A base without a price keeps the product's price; 0 counts as a price.
    const price_cents = base?.sell_price_cents ?? stored.price_cents;
    const changes = {
      price_cents,
      ...(price_cents !== stored.price_cents && discountAfter(stored, { price_cents })),
      // A delivery sets the unit's cost alone, so only one that was typed anew becomes the product's.
      cost_cents:
        base?.buy_cost_cents === undefined || base.buy_cost_cents === costBefore
          ? stored.cost_cents
          : base.buy_cost_cents,
      base_uom_id: baseUomId,
      updated_at: now,
    };
    await updateRow('products', product_id, changes, db);
    await queueProductEdit(stored, changes, db, { price_cents: openedUnit(baseUomId)?.sell_price_cents });
    // Taken from the product as it is after the changes, so the base row written below agrees with
    // it. Hence the product must be handled before the units.
    ofBase = baseUnitOf({ ...stored, ...changes });
  }

  for (const known of live) {
    if (stack.some(({ uom_id }) => uom_id === known.uom_id)) continue;
    // The row is marked rather than erased, and reads pass over it through deleted_at.
    await editRow('product_uom_stacks', known, { deleted_at: now, updated_at: now }, db);
    if (baseUomId && wasBaseUnit(known, baseUomId))
      await passToNewBaseUnit(db, { product_id, from: known.uom_id, to: baseUomId });
  }
  for (const entry of stack) {
    // Only live rows are searched, so a unit that was removed earlier and is added again gets a
    // new row with a new id.
    const known = live.find(({ uom_id }) => uom_id === entry.uom_id);
    const repeated = entry.uom_id === baseUomId ? ofBase : {};
    const columns = { ...columnsOf(entry), ...repeated, updated_at: now };
    if (known) {
      // What it repeats of its product goes up with that.
      await updateRow('product_uom_stacks', known.id, repeated, db);
      // The row is handed over with the repeated fields already in it, so that these do not count
      // as changes of the unit.
      await editRow('product_uom_stacks', { ...known, ...repeated }, columns, db, openedUnit(entry.uom_id));
      continue;
    }
    const row = { ...columns, id: newSyncUuid(), product_id, created_at: now };
    await upsertRow('product_uom_stacks', row, db);
    const payload = stackRowToSyncPayload(row);
    await enqueue({ entityType: 'product_uom_stacks', entityId: row.id, operation: 'create', payload }, db);
  }
  requestSync(db);
}

const Saved = v.looseObject({ success: flag, base_uom_id: v.nullish(v.string()) });

/**
 * Replaces the product's units; with those that the editor was `opened` with, only what was changed there. One transaction,
 * so that the fallback never doubles rows that are queued already.
 */
export async function saveProductUomStack(
  productId: string,
  stack: UomStackEntry[],
  baseUomId?: string | null,
  opened?: UnitStack,
): Promise<v.InferOutput<typeof Saved>> {
  await assertCanMutateOffline();
  const base = baseUomId ? { base_uom_id: baseUomId } : {};
  const product = await getRow('products', productId);
  const wanted = { stack, baseUomId };
  const stands = { stack: await readStacks([productId]), baseUomId: product?.base_uom_id };
  // This merge only finds the price to check; writeStack merges again from its own read.
  const merged = changedSince(opened, wanted, stands);
  const price = merged.stack.find(({ uom_id }) => uom_id === merged.baseUomId)?.sell_price_cents;
  // The check stands outside the try, so a refusal reaches the caller instead of sending the stack
  // to the cloud. Without a price, or at 0, it is skipped.
  if (product && price) {
    const openStoreId = await ifOfProduct(product, activeStoreId());
    await checkDiscountAtNewPrice(product, price, openStoreId ?? product.store_id);
  }
  try {
    // Anything thrown inside leads to the fallback, also the error for a product that is not on
    // this device, which can then still be saved through the cloud.
    await withDbTransaction((db) => writeStack(db, productId, wanted, opened), {
      reason: 'unit-stack-save',
    });
    return { success: true, ...base };
  } catch (error) {
    console.warn(`${TAG} Local saveProductUomStack failed, falling back to API:`, error);
    // The changes are laid over the cloud's rows this time. Without an opened stack there is
    // nothing to compare, and the given stack is posted whole.
    const online = opened && changedSince(opened, wanted, { stack: await getProductUomStackFromApi(productId) });
    return checked(Saved, apiClient.post(stackPath(productId), { stack: online?.stack ?? stack, ...base }));
  }
}
