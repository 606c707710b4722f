/** What needs a look comes first. */
const STATUS_ORDER = [
  'Failed',
  'Needs review',
  'Disputed',
  'Held back',
  'Status unknown',
  'Held',
  'Processing',
  'Queued',
  'Paid in',
  'Paid',
  'Paid out',
  'Reversed',
];

export function statusPlace(label: string): number {
  // The exact match has to come first, since by substring "Paid out" would already stop at "Paid",
  // one place too early.
  if (STATUS_ORDER.includes(label)) return STATUS_ORDER.indexOf(label);
  // Other labels take the first known name they contain, whatever the case: "Payment failed" gets
  // place 0. No match gives 12, after all the known ones.
  const place = STATUS_ORDER.findIndex((known) => label.toLowerCase().includes(known.toLowerCase()));
  return place < 0 ? STATUS_ORDER.length : place;
}

/**
 * A blank label is titled here, and `statusPlace` puts it last.
 */
export const statusTitle = (label: string): string => label.trim() || 'Unknown';

type Header = { type: 'header'; key: string; title: string; count: number; sumCents: number };

export type StatusGroupEntry<Item> = Header | { type: 'row'; key: string; item: Item };

export function groupItemsByStatus<Item>(
  items: readonly Item[],
  labelOf: (item: Item) => string,
  keyOf: (item: Item) => string,
  centsOf: (item: Item) => number,
): StatusGroupEntry<Item>[] {
  // `map` makes a new array, so the sort leaves the caller's items in their order.
  const sorted = items
    .map((item) => ({ item, key: keyOf(item), place: statusPlace(labelOf(item)), title: statusTitle(labelOf(item)) }))
    .sort((a, b) => a.place - b.place || a.key.localeCompare(b.key));
  const entries: StatusGroupEntry<Item>[] = [];
  let header: Header | undefined;
  for (const { item, key, title } of sorted) {
    if (header?.title !== title) {
      header = { type: 'header', key: `header:${title}`, title, count: 0, sumCents: 0 };
      entries.push(header);
    }
    // The header already lies in `entries`; its totals grow through the same object as its rows
    // follow.
    header.count += 1;
    header.sumCents += centsOf(item);
    entries.push({ type: 'row', key, item });
  }
  return entries;
}
