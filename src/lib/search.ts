import { shortestSpelling } from './barcode.ts';

/** Whether one of the texts holds what was typed, in any case. Of goods, pass the barcode too: people scan into a search. */
export function holdsSearch(search: string, ...texts: (string | null | undefined)[]): boolean {
  const query = shortestSpelling(search.trim().toLowerCase());
  return !query || texts.some((text) => text?.toLowerCase().includes(query));
}

/**
 * Those whose text, which starts with their name, holds every word of the query. First come names that begin with
 * it, then whole words: "oil" finds palm oil before toilet rolls.
 */
export function searchByWords<Item>(items: readonly Item[], query: string, textOf: (item: Item) => string): Item[] {
  const typed = query.trim().toLowerCase();
  if (!typed) return [...items];
  const words = typed.split(/\s+/);
  const found: [Item[], Item[], Item[]] = [[], [], []];
  for (const item of items) {
    const text = ` ${textOf(item).toLowerCase()}`;
    if (!words.every((word) => text.includes(word))) continue;
    if (text.startsWith(` ${typed}`)) found[0].push(item);
    else found[words.every((word) => text.includes(` ${word}`)) ? 1 : 2].push(item);
  }
  return found.flat();
}
