// Finds the statements that read a whole table of those that grow with the trade, as SQLite would with a device's own
// statistics. A till that is some years old would wait for them.
import type { DatabaseSync } from 'node:sqlite';

const GROWING = [
  'transactions',
  'transaction_items',
  'sales',
  'sale_items',
  'credit_transactions',
  'payment_allocations',
  'inventory_adjustments',
  'money_movements',
  'paid_sales',
];

const ONCE = 'once for a file, when an update or a download brings it';
const IN_TROUBLE = 'only when the cloud was set back';
const CHEQUES = 'cheques alone, of which there are few';
const FIRST_ROWS = 'stops at the first row, or reads the newest alone';
const COUNT = 'counts them all, for which SQLite reads no row';
const CALLER = 'the period is the caller’s, who reads it in parts';

/** Where other statements of the file run at each sale. */
interface OnlyHere {
  why: string;
  in: RegExp;
}

const FILLS_BOOK: OnlyHere = { why: ONCE, in: /'(?:later|account)'/ };

/** Files and tables, and why that may be. */
const ALLOWED: Record<string, Record<string, string | OnlyHere>> = {
  'src/db/repairs/facts-from-notes.ts': { credit_transactions: ONCE },
  'src/db/repairs/payment-methods.ts': { sales: ONCE, transactions: ONCE, credit_transactions: ONCE },
  'src/lib/trade/money/facts-from-notes.ts': { credit_transactions: ONCE },
  'src/lib/trade/money/money-book.ts': {
    transactions: FILLS_BOOK,
    credit_transactions: FILLS_BOOK,
    paid_sales: FILLS_BOOK,
  },
  'src/services/sync/download/import/sales.ts': { transactions: ONCE, sales: ONCE },
  'src/services/sales/transactions/cloud-made.ts': { transactions: IN_TROUBLE, credit_transactions: IN_TROUBLE },
  'src/services/sync/recovery/set-back.ts': { inventory_adjustments: IN_TROUBLE },
  'src/lib/trade/field/dated-money-sql.ts': { sales: CALLER },
  'src/lib/trade/field/takings-sql.ts': { sales: CALLER, credit_transactions: CALLER, paid_sales: CALLER },
  'src/services/customers/cheques/photo.ts': { credit_transactions: CHEQUES },
  'src/services/customers/cheques/queue.ts': { credit_transactions: CHEQUES },
  'src/services/reports/orders/stored-rows.ts': {
    credit_transactions: CHEQUES,
    transactions: 'what it is part of names the sales',
  },
  'src/services/bayloft/documents.ts': { inventory_adjustments: FIRST_ROWS },
  'src/services/reports/orders/ticket-sums.ts': { transactions: FIRST_ROWS },
  'src/services/sync/download/receiving/early-writing.ts': {
    transactions: FIRST_ROWS,
    transaction_items: FIRST_ROWS,
    sales: FIRST_ROWS,
    sale_items: FIRST_ROWS,
  },
  'src/services/reports/commercial-book.ts': { sales: CALLER, transactions: CALLER },
  'src/services/sales/records/sales-service.ts': { sales: CALLER, transactions: CALLER },
  'src/services/support/device-storage.ts': { sales: COUNT, transactions: COUNT },
  'src/services/support/free-space.ts': { transactions: 'somebody has asked for room' },
};

/** More than this part of a table is nearly all of it. */
const MUCH = 0.1;

const STEP =
  /^(?:SCAN|SEARCH) (\w+)(?: EXISTS)?(?: USING (?:(?:COVERING )?INDEX (\w+)|[A-Z ]+?(?= \(|$)))?(?: \((.+)\))?/;

/** The first or the last of them, or whether there is any. */
const READS_ONE = /^\s*SELECT (?:1|(?:min|max)\(\w+\)(?: AS \w+)?) FROM \w+(?: WHERE store_id = \?)?(?: LIMIT 1)?\s*$/;

/** What a statement's aliases may stand for. */
function tablesIn(sql: string): (alias: string) => string | undefined {
  const named = [...sql.matchAll(/\b(?:FROM|JOIN|UPDATE|INTO)\s+(\w+)(?=(?:\s+(?:AS\s+)?(\w+))?)/g)];
  return (alias) =>
    GROWING.find((table) => named.some(([, name, other]) => name === table && (alias === table || alias === other)));
}

/** Finds the tables that a statement reads whole, or nearly so, by the statistics in `db`. */
export function wideReadsIn(db: DatabaseSync): (sql: string) => string[] {
  const stats = new Map(
    db
      .prepare('SELECT idx, stat FROM sqlite_stat1')
      .all()
      .map(({ idx, stat }) => [String(idx), String(stat).split(' ').map(Number)]),
  );
  /** Nearly every row may have no value there, which the statistics don't say: they count how often a value stands in it. */
  const isNullIn = (sql: string, alias: string, condition: string) =>
    new RegExp(`(?<![+.\\w])(?:${alias}\\.)?${condition.split('=')[0]} IS NULL`).test(sql);

  const isWide = (sql: string, table: string, alias: string, index?: string, conditions?: string): boolean => {
    const [stat, all = 0] = [index && stats.get(index), stats.get(`sqlite_autoindex_${table}_1`)?.[0]];
    // By the rowid.
    if (!stat) return conditions === undefined;
    const asked = conditions?.split(' AND ') ?? [];
    if (asked.some((condition) => /[<>]/.test(condition))) return false;
    const found = stat[asked.length] ?? 0;
    const nullAt = found > 1 ? asked.findIndex((condition) => isNullIn(sql, alias, condition)) : -1;
    return (nullAt < 0 ? found : (stat[nullAt] ?? 0)) > all * MUCH;
  };
  return (sql) => {
    if (sql.trimStart().startsWith('CREATE') || READS_ONE.test(sql)) return [];
    const tableOf = tablesIn(sql);
    const found = db
      .prepare(`EXPLAIN QUERY PLAN ${sql}`)
      .all()
      .flatMap(({ detail }) => {
        const [, alias = '', index, conditions] = STEP.exec(String(detail)) ?? [];
        const table = tableOf(alias);
        // An index for this one statement is made of the whole table.
        const isMade = String(detail).includes(' AUTOMATIC ');
        return table && (isMade || isWide(sql, table, alias, index, conditions)) ? [table] : [];
      });
    return [...new Set(found)];
  };
}

function isAllowed(file: string, table: string, sql: string): boolean {
  const reason = ALLOWED[file]?.[table];
  return reason !== undefined && (typeof reason === 'string' || reason.in.test(sql));
}

/** Notes statements, and answers those that read a table whole without a reason. */
export function wideReadCheck(db: DatabaseSync) {
  const readsOf = wideReadsIn(db);
  const found = new Map<string, string>();
  return {
    note(file: string, sql: string): void {
      for (const table of readsOf(sql)) if (!isAllowed(file, table, sql)) found.set(`${file} ${table}`, sql);
    },
    faults: (): string[] =>
      [...found].map(([place, sql]) => `${place} is read whole\n    ${sql.replace(/\s+/g, ' ').trim().slice(0, 400)}`),
  };
}
