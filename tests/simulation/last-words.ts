// What people typed into a record that several tills edit, as the books remember it.
import type { Reckoning, Row } from './room.ts';

export class LastWords {
  /** For each edited field, the values that nobody has knowingly replaced. One of them must be the last word. */
  readonly #words = new Map<string, Set<string>>();

  edit(record: string, field: string, seen: string | null, written: string): void {
    const key = `${field} of ${record}`;
    const values = this.#words.get(key) ?? new Set();
    if (seen) values.delete(seen);
    this.#words.set(key, values.add(written));
  }

  compare(record: string, row: Row | undefined, fields: readonly string[], compare: Reckoning['compare']): void {
    for (const field of fields) {
      const words = this.#words.get(`${field} of ${record}`);
      const found = String(row?.[field]);
      if (words && !words.has(found)) compare(`the ${field} of ${record} as`, found, [...words].join(' or '));
    }
  }
}
