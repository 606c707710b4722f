// Payment methods that were stored as they came in, before they had one spelling.
import { normalizePaymentMethod } from '#lib/trade/money/payment-methods.ts';
import { TABLE_NAMES, tableOf } from '../schema/index.ts';
import type { LocalDb } from '../types.ts';

/**
 * Goes by the kind that the schema gives a column, so a column declared as `method` later is
 * respelled too, with no list to keep up here.
 */
const METHOD_COLUMNS = TABLE_NAMES.flatMap((table) =>
  Object.entries(tableOf(table).columns).flatMap(([column, { spec }]) =>
    spec.kind === 'method' ? { table, column } : [],
  ),
);

export async function respellPaymentMethods(db: LocalDb): Promise<void> {
  for (const { table, column } of METHOD_COLUMNS) {
    const stored = await db.all<{ word: string }>(
      `SELECT DISTINCT ${column} AS word FROM ${table} WHERE ${column} IS NOT NULL`,
    );
    for (const { word } of stored) {
      const method = normalizePaymentMethod(word);
      // Matches on the old word, so one statement changes all the rows that hold it.
      if (method !== word) await db.run(`UPDATE ${table} SET ${column} = ? WHERE ${column} = ?`, [method, word]);
    }
  }
}
