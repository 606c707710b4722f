/*
 * Builds the rows of a price grid, one for each sellable unit of a product. `pricesOf` reads a
 * book's live prices; `gridOf` indexes them once by product and unit and returns a function, so
 * callers can run it over many products without reading the book again. A unit with no saved price
 * still gets a row, with null for its book price and row id.
 */
import { listPriceOf } from '#lib/trade/money/product-prices.ts';
import { sellableUnits } from '../catalog/listing-records.ts';
import { priceAtOutlet } from '../catalog/outlet-prices.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';

export const pricesOf = (cloud: Cloud, price_book_id: string) =>
  cloud.db.where('price_book_sell_options', { price_book_id, deleted_at: null });

/** Gives a product's rows of this book's grid. The book is the business's, the outlet's price the asking outlet's. */
export function gridOf(cloud: Cloud, bookId: string, storeId: string) {
  const saved = new Map(pricesOf(cloud, bookId).map((row) => [`${row.product_id}:${row.uom_id}`, row]));
  return (product: Row<'products'>) => {
    const { id: product_id, name, sku, barcode, cost_cents } = product;
    return sellableUnits(cloud, product_id).map((unit) => {
      const { uom_id } = unit;
      const row = saved.get(`${product_id}:${uom_id}`);
      // An unknown cost stays null and is not taken for 0. Otherwise 125 cents at a factor of 2.5
      // makes 312.5, rounded to 313.
      const costOfContents = cost_cents === null ? null : Math.round(cost_cents * unit.conversion_factor);
      return {
        product_id,
        name,
        sku,
        barcode,
        uom_id,
        unit_label: unit.display_name ?? cloud.db.get('global_units', uom_id)?.name ?? 'Unit',
        is_default_sell: Boolean(unit.is_default_sell),
        public_price_cents: listPriceOf(product, unit),
        outlet_price_cents: priceAtOutlet(cloud, storeId, product, unit),
        cost_cents: unit.buy_cost_cents ?? costOfContents,
        book_price_cents: row?.sell_price_cents ?? null,
        book_row_id: row?.id ?? null,
      };
    });
  };
}
