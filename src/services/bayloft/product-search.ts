import { barcodeSpellings } from '#lib/barcode.ts';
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

/** Those that hold every word; a whole code finds its product alone. */
export function searchProducts(products: readonly BayloftProduct[], query: string): BayloftProduct[] {
  const exact = productByCode(products, query);
  const words = query.toLowerCase().match(/\S+/g);
  if (exact || !words) return exact ? [exact] : [];
  return products.filter(({ name, sku, barcode }) => {
    const text = `${name} ${sku} ${barcode}`.toLowerCase();
    return words.every((word) => text.includes(word));
  });
}
