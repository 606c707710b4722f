// A statement over a large table holds up every sale behind it. Checks read such a table a slice at a time.
import type { TableName } from './schema/index.ts';
import type { LocalDb } from './types.ts';

const ROWS_PER_SLICE = 1000;

/** The first and the last rowid, for `rowid BETWEEN ? AND ?`. */
export type Slice = [first: number, last: number];

/** "sample" is the newest slice, and one of the others, a different one each time. */
export type Reach = 'all' | 'sample';

async function slicesOf(db: LocalDb, table: TableName): Promise<Slice[]> {
  const ends = await db.first<{ first: number | null; last: number | null }>(
    `SELECT (SELECT min(rowid) FROM ${table}) AS first, (SELECT max(rowid) FROM ${table}) AS last`,
  );
  const slices: Slice[] = [];
  for (let last = ends?.last ?? 0; last >= (ends?.first ?? 1); last -= ROWS_PER_SLICE) {
    slices.unshift([last - ROWS_PER_SLICE + 1, last]);
  }
  return slices;
}

/**
 * Makes a check that sums what `heal` reports for the slices of a table, oldest first. A sample that finds something
 * goes on to the whole table, since faults seldom come alone.
 */
export function createSlicedCheck(table: TableName) {
  let turn = 0;
  return async (db: LocalDb, reach: Reach, heal: (slice: Slice) => Promise<number>): Promise<number> => {
    const slices = await slicesOf(db, table);
    const sample = reach === 'sample' ? [slices[turn++ % slices.length], slices.at(-1)] : [];
    let healed = 0;
    for (const slice of slices.filter((slice) => sample.includes(slice))) healed += await heal(slice);
    if (reach === 'sample' && healed === 0) return 0;
    for (const slice of slices.filter((slice) => !sample.includes(slice))) healed += await heal(slice);
    return healed;
  };
}
