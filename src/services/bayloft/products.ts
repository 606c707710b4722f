// The outlet's products with their units, priced in cedis.
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { firstText } from '#lib/values.ts';
import { pendingLocalImagePath } from '#platform/images/image-paths.ts';
import {
  buildInventoryListFilterClause,
  type InventoryProduct,
  selectInventoryProducts,
} from '../catalog/stock/inventory-list.ts';
import { autoPackAmount } from '../catalog/units/unit-economics.ts';
import { FLOOR_QTY_PLAN } from '../inventory/qty-plan.ts';
import { type BayloftProduct, type BayloftUnit, byId, roundMoney } from './model.ts';

/** One statement for a large catalog would hold up every sale behind it. */
const PAGE_SIZE = 2000;
const FIRST_SCREENS = 60;

export interface ListedProduct {
  product: BayloftProduct;
  floorQty: number;
}

interface UnitRow {
  product_id: string;
  uom_id: string;
  display_name: string | null;
  abbreviation: string | null;
  name: string | null;
  conversion_factor: number | null;
  is_fractional: number | null;
  cost_cents: number | null;
}

/** A product's base unit comes before its stack. */
const UNITS_SQL = `
  SELECT p.id AS product_id, p.base_uom_id AS uom_id, NULL AS display_name, u.abbreviation, u.name,
    1 AS conversion_factor, 0 AS is_fractional, p.cost_cents, 0 AS is_stacked, 0 AS display_order
  FROM products p LEFT JOIN global_units u ON u.id = p.base_uom_id
  WHERE p.base_uom_id <> '' AND p.id IN ${SQL_LIST}
  UNION ALL
  SELECT s.product_id, s.uom_id, s.display_name, u.abbreviation, u.name,
    s.conversion_factor, s.is_fractional, s.buy_cost_cents, 1, s.display_order
  FROM product_uom_stacks s JOIN global_units u ON u.id = s.uom_id
  WHERE s.deleted_at IS NULL AND s.product_id IN ${SQL_LIST}
  ORDER BY is_stacked, display_order, conversion_factor`;

/** By the listed products rather than by who owns them: goods of another outlet's catalog come in cartons too. */
async function loadProductUnitsForStore(productIds: string[]): Promise<Map<string, BayloftUnit[]>> {
  const ids = listOf(productIds);
  const byProduct = new Map<string, BayloftUnit[]>();
  for (const row of await withLocalDb((db) => db.all<UnitRow>(UNITS_SQL, [ids, ids]))) {
    const units = byProduct.get(row.product_id) ?? [];
    byProduct.set(row.product_id, units);
    const isFractional = row.is_fractional === 1;
    const buyCostGhs = row.cost_cents && row.cost_cents > 0 ? Math.round(row.cost_cents) / 100 : null;
    const known = units.find(({ id }) => id === row.uom_id);
    if (known) {
      known.buyCostGhs = buyCostGhs ?? known.buyCostGhs;
      known.isFractional ||= isFractional;
    } else {
      const label = (firstText(row.display_name, row.abbreviation, row.name) ?? 'Unit').replace(/^pcs$/i, 'Unit');
      units.push({ id: row.uom_id, label, factor: row.conversion_factor || 1, isFractional, buyCostGhs });
    }
  }
  return byProduct;
}

function withAutoCost(unit: BayloftUnit, baseCostGhs: number): BayloftUnit {
  const cost = unit.buyCostGhs ? null : autoPackAmount(baseCostGhs, unit.factor);
  return cost === null ? unit : { ...unit, buyCostGhs: roundMoney(cost), costIsAuto: true };
}

async function withUnits(items: InventoryProduct[]): Promise<ListedProduct[]> {
  const units = await loadProductUnitsForStore(items.map(({ id }) => id));
  return items.map((row) => {
    const [first = { id: row.base_uom_id || 'unit', label: 'Unit', factor: 1 }, ...others] = units.get(row.id) ?? [];
    const unitCostGhs = (row.cost_cents ?? 0) / 100;
    const baseCostGhs = first.buyCostGhs ?? unitCostGhs;
    const product: BayloftProduct = {
      id: row.id,
      name: row.name,
      sku: row.sku ?? '',
      barcode: row.barcode ?? '',
      unitCostGhs,
      unitPriceGhs: (row.price_cents ?? 0) / 100,
      reorderFloor: row.low_stock_threshold ?? 10,
      uoms: [first, ...others.map((unit) => withAutoCost(unit, baseCostGhs))],
      imageUrl: row.image_url,
      imageThumbnailUrl: row.image_thumbnail_url,
      imagePath: pendingLocalImagePath(row.image_path),
    };
    return { product, floorQty: row.stock_quantity ?? 0 };
  });
}

/** All of them, by name: a product that is left out could be neither scanned nor counted. */
export async function loadProducts(storeId: string): Promise<ListedProduct[]> {
  const listed: ListedProduct[] = [];
  for (;;) {
    const where = buildInventoryListFilterClause({ storeId, cursor: listed.at(-1)?.product }, { includeCursor: true });
    const page = await selectInventoryProducts(FLOOR_QTY_PLAN, storeId, where, PAGE_SIZE);
    listed.push(...(await withUnits(page)));
    if (page.length < PAGE_SIZE) return listed;
  }
}

/** The top of the list, and after it those of `alsoIds` that are not among them. */
export async function loadFirstProducts(storeId: string, alsoIds: readonly string[]): Promise<ListedProduct[]> {
  const all = buildInventoryListFilterClause({ storeId });
  const top = await selectInventoryProducts(FLOOR_QTY_PLAN, storeId, all, FIRST_SCREENS);
  const others = listOf(alsoIds.filter((id) => !byId(top, id)));
  const where = { clause: `p.id IN ${SQL_LIST} AND ${all.clause}`, bindParams: [others, ...all.bindParams] };
  return withUnits([...top, ...(await selectInventoryProducts(FLOOR_QTY_PLAN, storeId, where))]);
}
