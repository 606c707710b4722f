import { shortestSpelling } from '#lib/barcode.ts';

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

/** The texts of the goods by their places: a look-up for each of 20,000 takes longer than the search itself. */
let searched: { products: readonly Searchable[]; texts: readonly string[] } = { products: [], texts: [] };
/** The places that the last search of those found. */
let found: { words: string[]; places: readonly number[] } | undefined;

/** A sale puts new products in the places of a few old ones; the other texts are taken over. */
export function prepareSearch(products: readonly Searchable[]): readonly string[] {
  const before = searched;
  if (before.products !== products) {
    const texts = products.map((product, place) =>
      product === before.products[place] ? (before.texts[place] ?? '') : searchTextOf(product),
    );
    searched = { products, texts };
    found = undefined;
  }
  return searched.texts;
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
  const codeInText = `${plain(code)} `;
  const opening = ` ${words.join(' ')}`;
  const wordStarts = words.map((word) => ` ${word}`);
  const texts = prepareSearch(products);
  // With another letter only what was found before can match.
  const goesOn = found?.words.every((before) => words.some((word) => word.includes(before)));
  const before = goesOn ? found?.places : undefined;
  const places: number[] = [];
  const [first, second, rest]: [P[], P[], P[]] = [[], [], []];
  for (let at = 0; at < (before ?? texts).length; at++) {
    const place = before?.[at] ?? at;
    const text = texts[place] ?? '';
    if (!holdsAll(text, words)) continue;
    places.push(place);
    const product = products[place] as P;
    // Half the goods may match the first letter, and to look into each product takes longer than the search.
    const isCode = text.includes(codeInText) && (product.barcode === code || product.sku === code);
    if (isCode) first.unshift(product);
    else if (text.startsWith(opening)) first.push(product);
    else (holdsAll(text, wordStarts) ? second : rest).push(product);
  }
  found = { words, places };
  return first.concat(second, rest);
}

export const shelvesOf = (products: readonly Searchable[]): string[] =>
  [...new Set(products.map((product) => product.shelf_label_name))]
    .filter((name) => name !== null)
    .sort((a, b) => a.localeCompare(b));
