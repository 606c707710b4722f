// What roster, open visits, ledger and Van Inventory do alike: a search, chips that count, a line that says how many.
import { holdsSearch } from '#lib/search.ts';
export const ALL = 'all';

export interface ListModel<Row> {
  /** What a search looks through. */
  searchTexts(row: Row): readonly (string | null | undefined)[];
  /** The first is `all`. */
  chips?: readonly { id: string; label: string }[];
  chipOf?(row: Row): string;
}

export const toggleChip = (current: string, pressed: string): string => (pressed === current ? ALL : pressed);

export const filterBySearch = <Row>(model: ListModel<Row>, rows: readonly Row[], search: string): Row[] =>
  rows.filter((row) => holdsSearch(search, model.searchTexts(row).filter(Boolean).join(' ')));

export const filterByChip = <Row>(model: ListModel<Row>, rows: readonly Row[], chip: string): Row[] =>
  rows.filter((row) => chip === ALL || model.chipOf?.(row) === chip);
