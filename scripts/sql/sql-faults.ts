import type { DatabaseSync } from 'node:sqlite';
import { type Examples, GAP, type MakeText, versionsOf } from './unknowns.ts';

/** The SQL of one file, as `findTexts` notes it. */
export interface NotedTexts {
  file: string;
  examples: Examples;
  texts: { line: number; make: MakeText }[];
}

const STATEMENT = /^\s*(?:WITH|SELECT|INSERT|REPLACE|UPDATE|DELETE|CREATE TEMP)\s/;

const FILLINGS = ['rowid', 'NULL', '', '=', 'AND 1', 'rowid = 1'];

/** Where only a caller knows how many rows a list may have. */
const SOME_ROWS = ['50'];

/** SQLite prepares a statement anew each time that a limit is bound, and must choose its way without knowing it. */
const BINDS_LIMIT = /\bLIMIT [?:@$]/;

/** For a text that asks the schema about a table: any will do. */
const ANY_TABLE: Examples = { table: () => 'products' };

const MOST_TRIES = 2000;

const gaps = new RegExp(GAP, 'g');

const tablesOf = (db: DatabaseSync): string[] =>
  db
    .prepare("SELECT name FROM sqlite_master WHERE type = 'table'")
    .all()
    .map(({ name }) => String(name));

/** Why the database refuses a text, whatever stands in its gaps; null where it takes it, with what `onTaken` hears of. */
function refusalOf(db: DatabaseSync, tables: string[], text: string, onTaken: (sql: string) => void): string | null {
  const refusals = new Map<string, number>();
  let tries = 0;
  const isTaken = (sql: string): boolean => {
    const gap = GAP.exec(sql);
    if (gap) {
      const before = /(\w+)\s+$/.exec(sql.slice(0, gap.index))?.[1] ?? '';
      const isTable = /^(?:FROM|JOIN|INTO|UPDATE)$/.test(before);
      return (isTable ? tables : before === 'LIMIT' ? SOME_ROWS : FILLINGS).some(
        (filling) => tries < MOST_TRIES && isTaken(sql.replaceAll(gap[0], () => filling)),
      );
    }
    tries++;
    try {
      if (sql.trimStart().startsWith('CREATE')) db.exec(sql);
      else db.prepare(sql);
      onTaken(sql);
      return true;
    } catch (error) {
      const { message } = error as Error;
      refusals.set(message, (refusals.get(message) ?? 0) + 1);
      return false;
    }
  };
  if (isTaken(text)) return null;
  const [commonest] = [...refusals].sort(([, a], [, b]) => b - a);
  return commonest?.[0] ?? 'nothing fits';
}

/** Whether all that `part` says stands in `whole` too, in that order. */
function isPartOf(whole: string, part: string): boolean {
  let at = 0;
  return part.split(gaps).every((said, i) => {
    // Every other piece is the name of a gap.
    if (i % 2 === 1) return true;
    const found = whole.indexOf(said, at);
    at = found + said.length;
    return found >= 0;
  });
}

/** What the tables don't take, each as "path:line why" and the text. `onTaken` gets the others, with their gaps filled. */
export function findSqlFaults(
  noted: NotedTexts[],
  db: DatabaseSync,
  onTaken: (file: string, sql: string) => void = () => {},
): string[] {
  const tables = tablesOf(db);
  const taken: string[] = [];
  const refused: { at: string; why: string; sql: string }[] = [];

  const tryText = (at: string, make: MakeText, examples: Examples) => {
    for (const sql of versionsOf(make, examples)) {
      if (!STATEMENT.test(sql)) continue;
      const why = BINDS_LIMIT.test(sql)
        ? 'the limit belongs into the text, as in LIMIT 50'
        : refusalOf(db, tables, sql, (filled) => onTaken(at.replace(/:\d+$/, ''), filled));
      if (why) return refused.push({ at, why, sql });
      taken.push(sql);
    }
  };
  for (const { file, examples, texts } of noted) {
    for (const { line, make } of texts) {
      const at = `${file}:${line}`;
      try {
        tryText(at, make, examples);
      } catch {
        try {
          tryText(at, make, { ...ANY_TABLE, ...examples });
        } catch (error) {
          refused.push({ at, why: `can't be made: ${(error as Error).message}`, sql: '' });
        }
      }
    }
  }
  // A subquery may name what stands around it.
  return refused
    .filter(({ sql }) => !sql || !taken.some((whole) => isPartOf(whole, sql)))
    .map(({ at, why, sql }) => `${at} ${why}\n    ${sql.replace(/\s+/g, ' ').trim().slice(0, 400)}`);
}
