// A query that support dictates. The checks on its text give plain refusals; what it may read, SQLite decides.
import { inspectLocalDb } from '#db/connection.ts';
import { reportOf } from '#lib/attempt.ts';
import { SECOND_MS } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import type { PermissionCheck } from '#services/auth/permissions/role-table.ts';

/**
 * Applied twice: statementOf compares the names in the text with tables, which must therefore be
 * in lower case, and inspectLocalDb gets the whole object for the statement that runs.
 */
const LIMITS = {
  tables: [
    'app_state',
    'customers',
    'global_units',
    'inventory',
    'product_categories',
    'product_uom_stacks',
    'products',
    'store_settings',
    'sync_health',
    'sync_queue',
    'transactions',
  ],
  hiddenColumns: ['sync_queue.outbox_author_token'],
  maxRows: 100,
  timeoutMs: 5 * SECOND_MS,
};

const PREFIX = /^VUNO-SUPPORT:\s*/i;
/**
 * The word boundaries let created_at pass, since a d follows create there, but a quoted 'drop' is
 * refused too, because strings are not told apart.
 */
const WRITING_WORD =
  /\b(insert|update|delete|alter|drop|create|truncate|replace|pragma|attach|detach|vacuum|reindex)\b/i;
const NAME = '[a-z_]\\w*';
const TABLE = `${NAME}(?:\\s+(?:as\\s+)?${NAME})?`;
/**
 * The names stand in lookaheads, so a match uses up just the keyword. In 'from customers join
 * stores' the alias part reads join as an alias of customers; were it consumed, stores would be
 * missed.
 */
const NAMED_TABLES = new RegExp(`\\bfrom\\s+(?=(${TABLE}(?:\\s*,\\s*${TABLE})*))|\\bjoin\\s+(?=(${NAME}))`, 'g');

/** The device holds every outlet that was opened on it, so this is for whoever may change the business's settings. */
export const canRunSupportQueries = (can: PermissionCheck): boolean => can('settings', 'update');

function refuseTables(names: string[]): void {
  if (names.length > 0) throw new UserError(`Query blocked: table not allowed (${names.join(', ')}).`);
}

/**
 * Aliases are dropped: 'from users u, customers' gives users and customers.
 */
const tablesNamedIn = (statement: string): string[] =>
  [...statement.toLowerCase().matchAll(NAMED_TABLES)].flatMap(([, list, joined]) =>
    (list ?? joined ?? '').split(',').map((table) => table.trim().split(/\s/)[0] ?? ''),
  );

function statementOf(text: string): string {
  if (!text) throw new UserError('Paste a support query first.');
  if (!PREFIX.test(text)) throw new UserError('Support queries must start with VUNO-SUPPORT:.');
  // Trailing semicolons go first, so that a LIMIT can be added and a semicolon still left means a
  // second statement.
  const statement = text.replace(PREFIX, '').replace(/[;\s]+$/, '');
  if (!/^select\b/i.test(statement)) throw new UserError('Only read-only SELECT support queries are allowed.');
  if (WRITING_WORD.test(statement)) throw new UserError('Query blocked: only read-only SELECT statements are allowed.');
  refuseTables(tablesNamedIn(statement).filter((table) => !LIMITS.tables.includes(table)));
  if (statement.includes(';')) throw new UserError('Multiple statements are not allowed.');
  // SQLite does not ask its authorizer about the columns that such joins compare.
  if (/\b(natural|using)\b/i.test(statement)) throw new UserError('Query blocked: write joins with ON.');

  // Without a limit in the text this is undefined, which Number turns into NaN; the comparison is
  // then false and LIMIT 100 is added.
  const limit = /\blimit\s+(\d+)/i.exec(statement)?.[1];
  if (Number(limit) > LIMITS.maxRows) throw new UserError('Support queries are capped at LIMIT 100.');
  return limit ? statement : `${statement} LIMIT ${LIMITS.maxRows}`;
}

/** The result as JSON text, or why there is none. */
export async function runSupportQuery(text: string, can: PermissionCheck): Promise<{ output: string; error?: string }> {
  try {
    if (!canRunSupportQueries(can)) throw new UserError('You do not have permission to run support queries.');
    const query = statementOf(text.trim());
    const { rows, refusedTables } = await inspectLocalDb(query, LIMITS);
    // Names that the pattern missed are refused here, before the rows reach the output.
    refuseTables(refusedTables);
    return { output: JSON.stringify({ rowCount: rows.length, query, rows }, null, 2) };
  } catch (error) {
    // SQLite reports a stopped statement as interrupted, which gets plainer words here.
    const message = reportOf(error) || 'Failed to execute query.';
    return { output: '', error: message === 'interrupted' ? 'The query took too long and was stopped.' : message };
  }
}
