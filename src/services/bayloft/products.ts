// The outlet's products with their units, priced in cedis.
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { DEFAULT_LOW_STOCK_THRESHOLD } from '#lib/trade/goods/stock-status.ts';
import { firstText } from '#lib/values.ts';
import { pendingLocalImagePath } from '#platform/images/image-paths.ts';
import { buildInventoryListFilterClause, selectInventoryColumns } from '../catalog/stock/inventory-list.ts';
import { autoPackAmount } from '../catalog/units/unit-economics.ts';
import { FLOOR_QTY_PLAN } from '../inventory/qty-plan.ts';
import { type BayloftProduct, type BayloftUnit, byId, roundMoney } from './model.ts';

/** One statement for a large catalog would hold up every sale behind it. */
const PAGE_SIZE = 2000;
/**
 * How many products loadFirstProducts takes from the top of the list.
 */
const FIRST_SCREENS = 60;

/**
 * withUnits also reads price_cents and stock_quantity; those are not named here and come with
 * selectInventoryColumns.
 */
const COLUMNS = [
  'id',
  'name',
  'sku',
  'barcode',
  'cost_cents',
  'low_stock_threshold',
  'base_uom_id',
  'image_url',
  'image_thumbnail_url',
  'image_path',
] as const;

const selectProducts = (
  storeId: string,
  where: Parameters<typeof selectInventoryColumns>[3],
  limit?: number,
  db?: LocalDb,
) => selectInventoryColumns(COLUMNS, FLOOR_QTY_PLAN, storeId, where, limit, db);

type ProductRow = Awaited<ReturnType<typeof selectProducts>>[number];

export interface ListedProduct {
  product: BayloftProduct;
  floorQty: number;
}

type UnitName = Pick<Row<'global_units'>, 'id' | 'abbreviation' | 'name'>;
type StackedUnit = Pick<
  Row<'product_uom_stacks'>,
  'product_id' | 'uom_id' | 'display_name' | 'conversion_factor' | 'is_fractional' | 'buy_cost_cents'
>;

/**
 * The order here is the order of the packs after the base unit. For a product without a base unit
 * it also decides which pack comes first in `uoms`.
 */
const STACKS_SQL = `
  SELECT product_id, uom_id, display_name, conversion_factor, is_fractional, buy_cost_cents FROM product_uom_stacks
  WHERE deleted_at IS NULL AND product_id IN ${SQL_LIST} ORDER BY display_order, conversion_factor`;

/**
 * Only a name that is "pcs" as a whole, in upper or lower case, turns into "Unit"; a longer name
 * that contains it stays.
 */
const labelOf = (...names: (string | null | undefined)[]) => (firstText(...names) ?? 'Unit').replace(/^pcs$/i, 'Unit');
/**
 * Zero, negative and missing cents all mean an unknown cost, not a free one. 1250 becomes 12.5.
 */
const costGhs = (cents: number | null) => (cents && cents > 0 ? Math.round(cents) / 100 : null);

/** By the listed products rather than by who owns them: goods of another outlet's catalog come in cartons too. */
async function loadProductUnits(items: readonly ProductRow[], db?: LocalDb): Promise<Map<string, BayloftUnit[]>> {
  const [names, stacked] = await withLocalDb(
    (db) =>
      Promise.all([
        db.all<UnitName>('SELECT id, abbreviation, name FROM global_units'),
        db.all<StackedUnit>(STACKS_SQL, [listOf(items.map(({ id }) => id))]),
      ]),
    db,
  );
  // Serves as the list of known units too: a stack row whose unit has no entry here is skipped
  // below.
  const labels = new Map(names.map(({ id, abbreviation, name }) => [id, labelOf(abbreviation, name)]));
  const byProduct = new Map<string, BayloftUnit[]>();
  // A product's base unit comes before its stack.
  for (const { id, base_uom_id, cost_cents } of items) {
    const base = { label: labels.get(base_uom_id ?? '') ?? labelOf(), factor: 1, isFractional: false };
    // Without a base unit the list starts empty, but the entry must exist, or the product's stack
    // rows would be skipped.
    byProduct.set(id, base_uom_id ? [{ id: base_uom_id, ...base, buyCostGhs: costGhs(cost_cents) }] : []);
  }
  for (const row of stacked) {
    const [units, ownLabel] = [byProduct.get(row.product_id), labels.get(row.uom_id)];
    if (!units || !ownLabel) continue;
    const isFractional = row.is_fractional === 1;
    const buyCostGhs = costGhs(row.buy_cost_cents);
    // The stack may hold the base unit again, or a unit twice. Such a row only fills in its cost
    // and can turn part quantities on; label and factor stay, so the base keeps its factor of 1.
    const known = units.find(({ id }) => id === row.uom_id);
    if (known) {
      known.buyCostGhs = buyCostGhs ?? known.buyCostGhs;
      known.isFractional ||= isFractional;
    } else {
      const label = labelOf(row.display_name, ownLabel);
      // A factor of 0 or null becomes 1, as a pack of nothing would make each count in it worth 0.
      units.push({ id: row.uom_id, label, factor: row.conversion_factor || 1, isFractional, buyCostGhs });
    }
  }
  return byProduct;
}

/**
 * A cost of the pack's own wins. Otherwise one is worked out from the base cost and marked with
 * costIsAuto, so that it can be told from an entered one. Where none can be worked out the unit
 * stays as it is.
 */
function withAutoCost(unit: BayloftUnit, baseCostGhs: number): BayloftUnit {
  const cost = unit.buyCostGhs ? null : autoPackAmount(baseCostGhs, unit.factor);
  return cost === null ? unit : { ...unit, buyCostGhs: roundMoney(cost), costIsAuto: true };
}

async function withUnits(items: ProductRow[], db?: LocalDb): Promise<ListedProduct[]> {
  const units = await loadProductUnits(items, db);
  return items.map((row) => {
    const [first = { id: row.base_uom_id || 'unit', label: 'Unit', factor: 1 }, ...others] = units.get(row.id) ?? [];
    const unitCostGhs = (row.cost_cents ?? 0) / 100;
    // A cost on the first unit goes before the product's own cost, and the packs' automatic costs
    // follow from it.
    const baseCostGhs = first.buyCostGhs ?? unitCostGhs;
    const product: BayloftProduct = {
      id: row.id,
      name: row.name,
      sku: row.sku ?? '',
      barcode: row.barcode ?? '',
      unitCostGhs,
      unitPriceGhs: (row.price_cents ?? 0) / 100,
      reorderFloor: row.low_stock_threshold ?? DEFAULT_LOW_STOCK_THRESHOLD,
      uoms: [first, ...others.map((unit) => withAutoCost(unit, baseCostGhs))],
      imageUrl: row.image_url,
      imageThumbnailUrl: row.image_thumbnail_url,
      imagePath: pendingLocalImagePath(row.image_path),
    };
    return { product, floorQty: row.stock_quantity ?? 0 };
  });
}

/** Also of those that are no longer sold. */
export async function readProductNames(ids: readonly string[], db?: LocalDb): Promise<string[]> {
  const sql = `SELECT name FROM products WHERE id IN ${SQL_LIST} ORDER BY name`;
  return (await withLocalDb((db) => db.all<{ name: string }>(sql, [listOf(ids)]), db)).map(({ name }) => name);
}

/**
 * Two names give "A, B are no longer sold here."; with no names it reads "This product is".
 */
export const goneText = (names: readonly string[]): string =>
  `${names.join(', ') || 'This product'} ${names.length > 1 ? 'are' : 'is'} no longer sold here.`;

/** All of them, by name: a product that is left out could be neither scanned nor counted, also one that was switched off. */
export async function loadProducts(storeId: string, after?: ProductRow, db?: LocalDb): Promise<ListedProduct[]> {
  // `after` is the last row of the page before, and undefined for the first page.
  const where = buildInventoryListFilterClause(
    { storeId, activityFilter: 'all', cursor: after },
    { includeCursor: true },
  );
  const page = await selectProducts(storeId, where, PAGE_SIZE, db);
  // A short page is the last. A catalog of exactly 2000 products takes one more read, which comes
  // back empty and ends the recursion.
  const isLast = page.length < PAGE_SIZE;
  // The database reads on while this page is put together.
  const [listed, rest] = await Promise.all([withUnits(page, db), isLast ? [] : loadProducts(storeId, page.at(-1), db)]);
  // This page goes first although both were loaded side by side, so the order by name holds over
  // all pages.
  return [...listed, ...rest];
}

/** The top of the list, and after it those of `alsoIds` that are not among them. */
export async function loadFirstProducts(
  storeId: string,
  alsoIds: readonly string[],
  db?: LocalDb,
): Promise<ListedProduct[]> {
  const all = buildInventoryListFilterClause({ storeId, activityFilter: 'all' });
  const top = await selectProducts(storeId, all, FIRST_SCREENS, db);
  // Ids that the top already holds are left out, or their products would be listed twice.
  const others = listOf(alsoIds.filter((id) => !byId(top, id)));
  // The id list is the first placeholder in the clause, so its value has to come first among the
  // bound ones.
  const where = { clause: `p.id IN ${SQL_LIST} AND ${all.clause}`, bindParams: [others, ...all.bindParams] };
  return withUnits([...top, ...(await selectProducts(storeId, where, undefined, db))], db);
}
