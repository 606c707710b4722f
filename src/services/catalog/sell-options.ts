import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { LocalDb } from '#db/types.ts';
import type { PricedHere } from '#lib/trade/money/product-prices.ts';
import { readDiscountCap } from './products/discount-cap.ts';

/** One unit in which a product is sold at an outlet. */
export interface SellOption {
  uom_id: string;
  uom_name: string | null;
  uom_abbreviation: string | null;
  display_name: string | null;
  display_order: number;
  conversion_factor: number;
  allow_selling: boolean;
  is_default_sell: boolean;
  is_default_pos: boolean;
  is_fractional: boolean;
  pos_enabled: boolean;
  marketplace_enabled: boolean;
  /** The outlet's own word on the marketplace, where it has one. */
  marketplace_override?: boolean | null;
  /** The outlet's price, else the unit's. Null: the unit has none of its own. */
  sell_price_cents: number | null;
  min_sell_quantity: number | null;
  max_sell_quantity: number | null;
  discount_price_cents: number | null;
  discount_percentage: number | null;
  discount_start_date: string | null;
  discount_end_date: string | null;
}

export interface SellOptions {
  sell_options: SellOption[];
  default_sell_option: SellOption | null;
}

export type WithSellOptions<P> = P & SellOptions & Pick<PricedHere, 'discount_cap'>;

type UnitRow = { product_id: string; is_sold_here: number } & {
  [K in keyof SellOption]-?: NonNullable<SellOption[K]> extends boolean ? number | null : SellOption[K];
};

// The base unit counts also without a stack row. The unit's name is joined loosely: a pack made a moment ago
// must sell before the unit catalog has caught up.
const UNITS_SQL = `
  WITH wanted AS (SELECT p.id, p.base_uom_id FROM products p WHERE p.id IN ${SQL_LIST}),
  units AS (
    SELECT id AS product_id, base_uom_id AS uom_id FROM wanted WHERE base_uom_id IS NOT NULL
    UNION ALL
    SELECT s.product_id, s.uom_id FROM wanted JOIN product_uom_stacks s ON s.product_id = wanted.id
    WHERE s.deleted_at IS NULL AND s.allow_selling = 1 AND s.uom_id IS NOT wanted.base_uom_id
  )
  SELECT u.product_id, u.uom_id, g.name AS uom_name, g.abbreviation AS uom_abbreviation, s.display_name,
         COALESCE(s.display_order, 0) AS display_order, COALESCE(s.conversion_factor, 1) AS conversion_factor,
         s.allow_selling, s.is_default_sell, s.is_default_pos, s.is_fractional, s.pos_enabled,
         COALESCE(o.marketplace_enabled, s.marketplace_enabled) AS marketplace_enabled,
         o.marketplace_enabled AS marketplace_override,
         COALESCE(o.sell_price_cents, s.sell_price_cents) AS sell_price_cents,
         s.min_sell_quantity, s.max_sell_quantity,
         s.discount_price_cents, s.discount_percentage, s.discount_start_date, s.discount_end_date,
         COALESCE(o.is_active, 1) AS is_sold_here
  FROM units u
  LEFT JOIN product_uom_stacks s ON s.product_id = u.product_id AND s.uom_id = u.uom_id AND s.deleted_at IS NULL
  LEFT JOIN global_units g ON g.id = u.uom_id
  LEFT JOIN store_product_sell_options o ON o.store_id = ? AND o.product_id = u.product_id AND o.uom_id = u.uom_id`;

const toSellOption = ({ product_id: _, is_sold_here, ...row }: UnitRow): SellOption => ({
  ...row,
  allow_selling: row.allow_selling !== 0 && is_sold_here === 1,
  is_default_sell: row.is_default_sell === 1,
  is_default_pos: row.is_default_pos === 1,
  is_fractional: row.is_fractional === 1,
  // Whole units are sold from one on anyway.
  min_sell_quantity: row.min_sell_quantity === 1 && row.is_fractional !== 1 ? null : row.min_sell_quantity,
  pos_enabled: row.pos_enabled !== 0,
  marketplace_enabled: row.marketplace_enabled !== 0,
  marketplace_override: row.marketplace_override === null ? null : row.marketplace_override === 1,
});

function sellOptionsOf(rows: UnitRow[] = []): SellOptions {
  const soldHere = rows.filter((row) => row.is_sold_here === 1);
  // An empty list would mean a product without units, which the till sells as it is.
  const options = (soldHere.length > 0 ? soldHere : rows)
    .map(toSellOption)
    .sort((a, b) => a.display_order - b.display_order || a.conversion_factor - b.conversion_factor);
  const atTill = options.filter((option) => option.allow_selling && option.pos_enabled);
  const preferred = atTill.find((option) => option.is_default_pos) ?? atTill.find((option) => option.is_default_sell);
  return { sell_options: options, default_sell_option: preferred ?? atTill[0] ?? null };
}

/** The products, in the same order, each with the units it is sold in at the outlet. Two queries for all. */
export async function enrichLocalSellOptions<P extends { id: string }>(
  storeId: string | null,
  products: readonly P[],
  db?: LocalDb,
): Promise<WithSellOptions<P>[]> {
  if (products.length === 0) return [];
  const ids = listOf(products.map((product) => product.id));
  return withLocalDb(async (db) => {
    const byProduct = Map.groupBy(await db.all<UnitRow>(UNITS_SQL, [ids, storeId]), (row) => row.product_id);
    const discount_cap = await readDiscountCap(storeId, db);
    return products.map((product) => ({ ...product, ...sellOptionsOf(byProduct.get(product.id)), discount_cap }));
  }, db);
}
