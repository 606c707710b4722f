// The comments of the tables' declarations, which say what a table and its columns mean.

import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

const ROOT = join(import.meta.dirname, '../..');
/** What others spread comes first. */
const FILES = ['src/db/schema/lines.ts', 'src/db/schema/*.ts', 'cloud/core/own-tables.ts'];

interface Notes {
  about?: string;
  columns: Record<string, string>;
}

const joined = (lines: string[]): string | undefined => lines.join(' ').trim() || undefined;

/** By the name of the constant. */
function readNotes(): Map<string, Notes> {
  // The files that match one pattern are sorted, but the patterns keep their order, so lines.ts is
  // read first. The wildcard matches it again, which only replaces its notes with equal ones.
  const files = FILES.flatMap((pattern) => globSync(pattern, { cwd: ROOT }).sort());
  const lines = files.flatMap((path) => readFileSync(join(ROOT, path), 'utf8').split('\n'));
  const notes = new Map<string, Notes>();
  let current: Notes | undefined;
  let comment: string[] = [];
  for (const line of lines) {
    const [, remark] = line.match(/^\s*(?:\/\*\*|\*(?!\/)|\/\/) ?(.*?)(?: \*\/)?$/) ?? [];
    const [, declared] = line.match(/^export const (\w+) = .*\{$/) ?? [];
    const [, spread] = line.match(/^ {2}\.\.\.(\w+),/) ?? [];
    const [, column, beside] = line.match(/^ {2}(\w+): .*?(?:\/\/ (.*))?$/) ?? [];
    if (remark !== undefined) {
      comment.push(remark);
      continue;
    }
    if (declared) {
      current = { about: joined(comment), columns: {} };
      // A spread copies the notes gathered so far, and copies nothing if its constant is not known
      // yet. A later column with a note of its own replaces the copied one.
      notes.set(declared, current);
    } else if (current && spread) Object.assign(current.columns, notes.get(spread)?.columns);
    else if (current && column) {
      const note = joined([...comment, beside ?? '']);
      if (note) current.columns[column] = note;
    }
    if (line.trim() !== '*/') comment = [];
  }
  return notes;
}

/**
 * Filled by the first call and kept as long as the process runs, so later edits to the files are
 * not seen.
 */
let known: Map<string, Notes> | undefined;

export function notesOf(table: string): Notes {
  known ??= readNotes();
  return known.get(table) ?? { columns: {} };
}
