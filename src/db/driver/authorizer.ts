// SQLite asks, while it compiles a statement, whether it may touch each table and column, however the statement spells them
// and also for its triggers. So it tells what a statement reads and writes, and can be told no.
import type { TableName } from '../schema/index.ts';

export const [ALLOW, DENY, READ_AS_NULL] = [0, 1, 2] as const;
export const [READ, SELECT, FUNCTION] = [20, 21, 31] as const;
const [DELETE, INSERT, UPDATE] = [9, 18, 23] as const;

export type Authorizer = (action: number, first: string, second: string, database?: string) => 0 | 1 | 2;

/** They change with every sale, so a page that shows them names them. */
const READ_BY_NAME = new Set<string>(['sync_queue', 'audit_logs'] satisfies TableName[]);

/** Those of SQLite, and those that a download fills beside the real ones. */
const INTERNAL = /^(sqlite|arriving)_/;

export interface TouchedTables {
  reads: Set<string>;
  writes: Set<string>;
}

/** What a device writes down for itself with nearly every step. No page shows it as it changes. */
const UNSEEN = new Set<string>([
  'app_state',
  'money_to_book',
  'notification_history',
  'schema_repairs',
  'sent_changes',
  'sync_dead_letters',
  'sync_metadata',
] satisfies TableName[]);

/** One for the life of a file: each time SQLite gets another, it compiles all statements anew. */
export function createAuthorizer() {
  let touched: TouchedTables | null = null;
  let guard: Authorizer | null = null;

  const authorize: Authorizer = (action, first, second, database) => {
    if (guard) return guard(action, first, second);
    if (!touched || database !== 'main' || UNSEEN.has(first) || INTERNAL.test(first)) return ALLOW;
    if (action === READ && !READ_BY_NAME.has(first)) touched.reads.add(first);
    if (action === INSERT || action === UPDATE || action === DELETE) touched.writes.add(first);
    return ALLOW;
  };

  return {
    authorize,
    /** With the tables that the statements touch which `compile` compiles. */
    compiling<T>(compile: () => T): { compiled: T; tables: TouchedTables } {
      const tables = { reads: new Set<string>(), writes: new Set<string>() };
      touched = tables;
      try {
        return { compiled: compile(), tables };
      } finally {
        touched = null;
      }
    },
    withGuard<T>(authorize: Authorizer, work: () => T): T {
      guard = authorize;
      try {
        return work();
      } finally {
        guard = null;
      }
    },
  };
}
