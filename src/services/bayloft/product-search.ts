import { barcodeSpellings } from '#lib/barcode.ts';
import { searchByWords } from '#lib/search.ts';
import type { BayloftProduct } from './model.ts';

/** By its whole barcode or SKU, as a scanner types it. */
export function productByCode(products: readonly BayloftProduct[], code: string): BayloftProduct | undefined {
  const typed = code.trim();
  if (!typed) return undefined;
  const spellings = barcodeSpellings(typed);
  return (
    products.find(({ barcode }) => spellings.includes(barcode)) ??
    products.find(({ sku }) => sku.toLowerCase() === typed.toLowerCase())
  );
}

/** A whole code finds its product alone. */
export function searchProducts(products: readonly BayloftProduct[], query: string): BayloftProduct[] {
  if (!query.trim()) return [];
  const exact = productByCode(products, query);
  return exact ? [exact] : searchByWords(products, query, ({ name, sku, barcode }) => `${name} ${sku} ${barcode}`);
}
