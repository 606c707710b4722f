import { asRecord, type JsonRecord } from '#lib/values.ts';
import type { Stored, StoredRow } from './database.ts';

/** How many rows or lists are kept: a bulk load would fill the memory. */
const MOST_KNOWN = 1000;
const LONGEST_LIST = 20;

export const valuesOf = (row: object, columns: readonly string[]): Stored[] =>
  columns.map((name) => (row as StoredRow)[name] ?? null);

const parsed = new WeakMap<object, Record<string, JsonRecord>>();

/** What stands in a structured column, parsed once for as long as a request works with the row. Never change it. */
export function recordIn<Column extends string>(
  row: { readonly [C in Column]: unknown } | undefined,
  column: Column,
): JsonRecord {
  if (!row) return {};
  const known = parsed.get(row) ?? {};
  parsed.set(row, known);
  known[column] ??= asRecord(row[column]);
  return known[column];
}

const placeOf = (key: readonly Stored[]): string => (key.length === 1 ? String(key[0]) : JSON.stringify(key));

/** As SQLite compares: the number 5 is the text "5" in a column of texts. */
const listPlaceOf = (values: readonly Stored[]): string =>
  JSON.stringify(values.map((value) => (typeof value === 'number' ? String(value) : value)));

/** What a transaction has read or written of one table. Every write has to be noted here. */
export class KnownRows {
  /** Undefined until somebody has asked. Of much that a sale might meet, there is none at all. */
  isEmpty: boolean | undefined;
  /** Null for a row that isn't there. */
  readonly #rows = new Map<string, StoredRow | null>();
  /** By the columns that were asked for, and then by their values. */
  readonly #lists = new Map<string, { columns: readonly string[]; byValues: Map<string, StoredRow[]> }>();

  /** Values that no row has, by column. */
  readonly #missing = new Map<string, Set<unknown>>();

  /** Of one outlet, values of a key of which every row is among those that are kept. */
  #ofStore: { id: string; values: ReadonlySet<unknown> } | undefined;

  /** Null for a row that isn't there, undefined where nobody has asked yet. */
  row(key: readonly Stored[]): StoredRow | null | undefined {
    const row = this.#rows.get(placeOf(key));
    if (row !== undefined || !this.#ofStore) return row;
    const { id, values } = this.#ofStore;
    return key.includes(id) && key.some((value) => values.has(value)) ? null : undefined;
  }

  /** Call with all rows of the outlet that have one of these values in their key. */
  keepOfStore(id: string, values: readonly string[], rows: readonly [key: Stored[], row: StoredRow][]): void {
    if (rows.length >= MOST_KNOWN) return;
    // None of them may give way to the next, or it would count as missing.
    if (this.#rows.size + rows.length > MOST_KNOWN) this.#rows.clear();
    for (const [key, row] of rows) this.keep(key, row);
    this.#ofStore = { id, values: new Set(values) };
  }

  keep(key: readonly Stored[], row: StoredRow | null): void {
    if (this.#rows.size >= MOST_KNOWN) {
      this.#rows.clear();
      this.#ofStore = undefined;
    }
    this.#rows.set(placeOf(key), row);
  }

  #listsOf(columns: readonly string[]) {
    const name = String(columns);
    const lists = this.#lists.get(name) ?? { columns, byValues: new Map<string, StoredRow[]>() };
    this.#lists.set(name, lists);
    return lists;
  }

  /** All that have the value. */
  keepList(column: string, value: string, rows: StoredRow[]): void {
    const { byValues } = this.#listsOf([column]);
    if (byValues.size >= MOST_KNOWN) byValues.clear();
    if (rows.length <= LONGEST_LIST) byValues.set(listPlaceOf([value]), rows);
    if (rows.length > 0) return;
    const missing = this.#missing.get(column) ?? new Set();
    this.#missing.set(column, missing.add(value));
  }

  /** The rows with these values, in the order in which they were made. */
  list(columns: readonly string[], values: readonly Stored[], read: () => StoredRow[]): StoredRow[] {
    const { byValues } = this.#listsOf(columns);
    const place = listPlaceOf(values);
    const known = byValues.get(place);
    if (known) return [...known];
    const isMissing =
      this.#missing.size > 0 && columns.some((column, at) => this.#missing.get(column)?.has(values[at]));
    const rows = isMissing ? [] : read();
    if (byValues.size >= MOST_KNOWN) byValues.clear();
    if (rows.length <= LONGEST_LIST) byValues.set(place, rows);
    return [...rows];
  }

  /** A row was written; `before` is what stood there. */
  note(key: readonly Stored[], row: StoredRow, before: StoredRow | undefined): void {
    this.isEmpty = false;
    this.keep(key, row);
    for (const [column, missing] of this.#missing) missing.delete(row[column]);
    for (const { columns, byValues } of this.#lists.values()) {
      const place = listPlaceOf(valuesOf(row, columns));
      // A new row is the last of its list.
      if (!before) byValues.get(place)?.push(row);
      else for (const changed of [place, listPlaceOf(valuesOf(before, columns))]) byValues.delete(changed);
    }
  }
}
