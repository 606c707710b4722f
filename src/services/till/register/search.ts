import { barcodeSpellings, shortestSpelling } from '#lib/barcode.ts';

export interface Searchable {
  name: string;
  sku: string | null;
  barcode: string | null;
  shelf_label_name: string | null;
}

/** A till's keyboard has no accents, nor the open vowels of Twi, Ga and Ewe. */
const plain = (text: string): string =>
  text.toLowerCase().normalize('NFD').replace(/\p{M}/gu, '').replaceAll('ɛ', 'e').replaceAll('ɔ', 'o');

const searchTexts = new WeakMap<Searchable, string>();

export function searchTextOf(product: Searchable): string {
  let text = searchTexts.get(product);
  if (text === undefined) {
    text = plain(` ${product.name} ${product.sku ?? ''} ${product.barcode ?? ''} `);
    searchTexts.set(product, text);
  }
  return text;
}

/** The product for a scanned code. */
export function findByCode<P extends Searchable>(products: readonly P[], code: string): P | undefined {
  // Caps Lock also inverts the case of a scanner's letters.
  const upper = code.toUpperCase();
  const spellings = barcodeSpellings(upper);
  return (
    products.find(({ barcode }) => barcode === code) ??
    products.find(({ sku }) => sku === code) ??
    products.find(
      ({ barcode, sku }) => (barcode && spellings.includes(barcode.toUpperCase())) || sku?.toUpperCase() === upper,
    )
  );
}

function holdsAll(text: string, parts: string[]): boolean {
  for (const part of parts) if (!text.includes(part)) return false;
  return true;
}

/** Products that match every word: names that start with the search first, then matches at the start of words. */
export function searchCatalog<P extends Searchable>(products: readonly P[], query: string): readonly P[] {
  const words = plain(query).split(/\s+/).filter(Boolean).map(shortestSpelling);
  if (words.length === 0) return products;
  const code = query.trim();
  const opening = ` ${words.join(' ')}`;
  const wordStarts = words.map((word) => ` ${word}`);
  const [first, second, rest]: [P[], P[], P[]] = [[], [], []];
  for (const product of products) {
    const text = searchTextOf(product);
    if (!holdsAll(text, words)) continue;
    const isItsCode = product.barcode === code || product.sku === code;
    if (isItsCode) first.unshift(product);
    else if (text.startsWith(opening)) first.push(product);
    else (holdsAll(text, wordStarts) ? second : rest).push(product);
  }
  return first.concat(second, rest);
}

export const shelvesOf = (products: readonly Searchable[]): string[] =>
  [...new Set(products.map((product) => product.shelf_label_name))]
    .filter((name) => name !== null)
    .sort((a, b) => a.localeCompare(b));
