/*
 * Finds products for a query: nothing for a blank one, a single product for a matching code,
 * otherwise those whose name, SKU or barcode fit its words.
 */
import { findByCode } from '#lib/barcode.ts';
import { searchByWords } from '#lib/search.ts';
import type { BayloftProduct } from './model.ts';

/** A whole code finds its product alone. */
export function searchProducts(products: readonly BayloftProduct[], query: string): BayloftProduct[] {
  if (!query.trim()) return [];
  const exact = findByCode(products, query);
  return exact ? [exact] : searchByWords(products, query, ({ name, sku, barcode }) => `${name} ${sku} ${barcode}`);
}
