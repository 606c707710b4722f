/**
 * Reads a size, a packaging word and search words out of a product's name, for scoring categories
 * and filling spec fields; "Water 1.5 L" gives the size "1.5L".
 */
const SIZE = /(\d+(?:\.\d+)?)\s*(ml|g|kg|l|cl|mg|oz|lb)/i;
const PACKAGING = ['Tin', 'Can', 'Bottle', 'Sachet', 'Pack', 'Carton', 'Crate', 'Bag', 'Jar', 'Box'];

export interface ProductNameHints {
  /** "500ml" */
  sizeText: string | null;
  packagingHint: string | null;
  tokens: string[];
}

/**
 * Single characters are dropped, so "1.5 L" yields no words.
 */
export const wordsOf = (text: string): string[] => text.toLowerCase().match(/[a-z0-9]{2,}/g) ?? [];

export const parseProductNameHints = (name: string): ProductNameHints => ({
  sizeText: SIZE.exec(name)?.slice(1).join('') ?? null,
  packagingHint: PACKAGING.find((label) => name.toLowerCase().includes(label.toLowerCase())) ?? null,
  tokens: wordsOf(name),
});
