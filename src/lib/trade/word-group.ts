import { statusWord } from '../values.ts';

export type WordGroup = ReturnType<typeof wordGroup>;

/** Words that mean the same to whoever asks, in code and in SQL alike. */
export function wordGroup(...words: readonly string[]) {
  const list = `('${words.join("', '")}')`;
  return {
    words,
    /** Stands after IN, where a column's index is to serve. */
    list,
    includes: (status: unknown): boolean => words.includes(statusWord(status)),
    /** True or false, also for a column that is null. */
    sql: (column: string): string => `COALESCE(${column}, '') IN ${list}`,
  };
}
