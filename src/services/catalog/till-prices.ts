// What an outlet's till charges for goods today, as pages and lists show it.
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { LocalDb } from '#db/types.ts';
import { type Discount, resolvePosUnitPriceCents } from '#lib/trade/money/product-prices.ts';
import { enrichLocalSellOptions, type SellOption, type WithSellOptions } from './sell-options.ts';
import { localBaseUnitPriceSql } from './unit-price.ts';

/**
 * What the query below must select: the price rules need the discount columns as well as the base
 * price.
 */
interface Priced extends Discount {
  id: string;
  price_cents: number;
}

export interface TillPrice {
  option: SellOption;
  priceCents: number;
  /** Above the price while the unit is on offer. */
  listPriceCents: number;
}

/**
 * `filter` makes a new array, so sorting leaves the product's own options in their order. Units
 * that are not the default keep their order among themselves. A product without a sellable unit
 * gets an empty list.
 */
const pricesOf = (product: WithSellOptions<Priced>): TillPrice[] =>
  product.sell_options
    .filter((option) => option.allow_selling)
    .sort((a, b) => Number(b.is_default_sell) - Number(a.is_default_sell))
    .map((option) => {
      const { unitPriceCents, listPriceCents } = resolvePosUnitPriceCents(product, option);
      return { option, priceCents: unitPriceCents, listPriceCents };
    });

/** By product, the default unit first. */
export async function readTillPrices(
  storeId: string,
  productIds: readonly string[],
  db?: LocalDb,
): Promise<Map<string, TillPrice[]>> {
  // The placeholders are filled by position: the store id belongs to the price expression, which
  // comes before the list of product ids.
  const sql = `SELECT p.id, ${localBaseUnitPriceSql({ storeIdExpr: '?' })} AS price_cents,
            p.discount_price_cents, p.discount_percentage, p.discount_start_date, p.discount_end_date
     FROM products p WHERE p.id IN ${SQL_LIST}`;
  const products = await withLocalDb((db) => db.all<Priced>(sql, [storeId, listOf(productIds)]), db);
  const priced = await enrichLocalSellOptions(storeId, products, db);
  // An id that matches no product has no entry in the map, so callers must expect undefined.
  return new Map(priced.map((product) => [product.id, pricesOf(product)]));
}
