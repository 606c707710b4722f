// What people typed into a record that several tills edit, as the books remember it.
import { SECOND_MS } from '#lib/time.ts';
import type { Reckoning, Row } from './room.ts';

type Value = string | number | null;

/** Of two words so close together either may stand: a deed takes its time, and so does a request that tells the clock. */
export const AT_ONCE_MS = 2 * SECOND_MS;

export class LastWords {
  /** For each edited field, the values that nobody has knowingly replaced, and when they were typed. */
  readonly #words = new Map<string, Map<string, number>>();
  /** May stand or not. */
  readonly #spare = new Set<string>();

  /** `isSpare`: the record may turn out to be another one's twin, which keeps what it has. */
  edit(record: string, field: string, seen: Value, written: Value, at: number, isSpare = false): void {
    if (isSpare) this.#spare.add(String(written));
    const key = `${field} of ${record}`;
    const values = this.#words.get(key) ?? new Map();
    values.delete(String(seen));
    this.#words.set(key, values.set(String(written), at));
  }

  /** The last of them must stand. */
  compare(record: string, row: Row | undefined, fields: readonly string[], compare: Reckoning['compare']): void {
    for (const field of fields) {
      const words = this.#words.get(`${field} of ${record}`) ?? new Map<string, number>();
      const lastAt = Math.max(...[...words].map(([word, at]) => (this.#spare.has(word) ? 0 : at)));
      const last = [...words.keys()].filter((word) => (words.get(word) ?? 0) >= lastAt - AT_ONCE_MS);
      const found = String(row?.[field]);
      if (last.length > 0 && !last.includes(found)) compare(`the ${field} of ${record} as`, found, last.join(' or '));
    }
  }
}
