// Keeps the table of money movements in step with the rows that cause them, on a device and in the cloud. Triggers notice
// every write of such a row, whoever makes it, and the transaction that wrote it works its movements out before it ends.
// Which money has paid which sale is kept in the same way, account by account. That is asked more seldom than people sell,
// so a transaction to come does it, or whoever asks.
import { asRecord } from '../../values.ts';
import { ACCOUNT_PARTS, ACCOUNT_RULES, bookAccounts } from './account-book.ts';
import { type EntryFacts, type Movement, movementsOf, type TradeFacts } from './movements.ts';
import { PAYMENT_METHODS } from './payment-methods.ts';
import { WAYS_IN_PLACE } from './refunds.ts';

type Value = string | number | null;

/** An open file. */
export interface Book {
  all<T>(sql: string, ...params: Value[]): T[];
  run(sql: string, ...params: Value[]): void;
  /** Runs the statement that deletes what was worked out before, where somebody compares the two. */
  dropMovements?(sql: string, bound: string, saleIds: readonly string[]): void;
}

/**
 * With other rules every file works out its movements anew: raise the first number with whatever changes them. A new way of
 * paying does so by itself, for a file may have sales and returns by it from a later build, which it took for something else.
 */
const RULES = `13_${Object.keys(PAYMENT_METHODS).length + WAYS_IN_PLACE.length}`;

const CAUSES = {
  transactions: {
    cause: (row: string) => `${row}.id`,
    columns: `id store_id customer_id visit_id cashier_id total_cents payment_method payment_status outcome payment_ref
      metadata created_at deleted_at`.split(/\s+/),
  },
  credit_transactions: {
    cause: (row: string) => `COALESCE(${row}.transaction_id, ${row}.id)`,
    columns: `id store_id customer_id visit_id recorded_by transaction_id amount_cents type tender cause cheque_details
      created_at deleted_at`.split(/\s+/),
  },
};

type CauseTable = keyof typeof CAUSES;

export interface Watched {
  /** Over a row of the table: what has to be worked out. */
  cause(row: string): string;
  columns: readonly string[];
  /** Over a row of the table: it has a part in that. */
  matters?(row: string): string;
}

function triggersOf(turn: Turn, name: string, table: string, { cause, columns, matters = () => 'TRUE' }: Watched) {
  const values = (row: string) => `(${columns.map((column) => `${row}.${column}`).join(', ')})`;
  // The statement that wrote the row may bring a conflict rule of its own, so this one leaves nothing to conflict.
  const isFresh = (row: string) =>
    `${matters(row)} AND NOT EXISTS (SELECT 1 FROM money_to_book WHERE turn = '${turn}' AND cause_id = ${cause(row)})`;
  const note = (row: string) =>
    `INSERT INTO money_to_book (turn, cause_id) SELECT '${turn}', ${cause(row)} WHERE ${isFresh(row)};`;
  return {
    [`${name}_new`]: `AFTER INSERT ON ${table} WHEN ${isFresh('NEW')}
      BEGIN INSERT INTO money_to_book (turn, cause_id) VALUES ('${turn}', ${cause('NEW')}); END`,
    [`${name}_changed`]: `AFTER UPDATE OF ${columns.join(', ')} ON ${table} WHEN ${values('OLD')} IS NOT ${values('NEW')}
      BEGIN ${note('OLD')} ${note('NEW')} END`,
    [`${name}_gone`]: `AFTER DELETE ON ${table} BEGIN ${note('OLD')} END`,
  };
}

/** `all` is what a file has to work out that lacks one of the triggers. */
const watch = (turn: Turn, rules: string, parts: Record<string, Watched>, ...all: string[]) => ({
  triggers: Object.assign(
    {},
    ...Object.entries(parts).map(([table, part]) => triggersOf(turn, `money_${rules}_${table}`, table, part)),
  ) as Record<string, string>,
  all: all.map((causes) => `INSERT OR IGNORE INTO money_to_book (turn, cause_id) ${causes};`),
});

const WATCHES = [
  watch(
    'now',
    RULES,
    CAUSES,
    `SELECT 'later', id FROM transactions`,
    `SELECT iif(visit_id IS NULL, 'later', 'soon'), COALESCE(transaction_id, id) FROM credit_transactions`,
  ),
  // Also those that have had money from the road.
  watch(
    'account',
    `account_${ACCOUNT_RULES}`,
    ACCOUNT_PARTS,
    `SELECT 'account', customer_id FROM credit_transactions WHERE visit_id IS NOT NULL
      UNION SELECT 'account', party_id FROM paid_sales`,
  ),
];

/** The triggers of this or an earlier build that a file has. */
export const MONEY_TRIGGERS_SQL = `SELECT name FROM sqlite_master WHERE type = 'trigger' AND name GLOB 'money_*'`;

/**
 * What a file needs that has the triggers `found`. One that lacks some has rows that nobody has noticed: it is new to this,
 * or a whole table was put in another's place. They are worked out in parts, with the transactions to come.
 */
export function watchMoneySql(found: readonly string[]): string | null {
  const old = found.filter((name) => !WATCHES.some(({ triggers }) => Object.hasOwn(triggers, name)));
  const steps = WATCHES.flatMap(({ triggers, all }) => {
    const missing = Object.entries(triggers).filter(([name]) => !found.includes(name));
    return missing.length > 0 ? [...missing.map(([name, sql]) => `CREATE TRIGGER ${name} ${sql};`), ...all] : [];
  });
  return steps.length > 0 ? [...old.map((name) => `DROP TRIGGER ${name};`), ...steps].join('\n') : null;
}

/** What one transaction works out. A download writes more at once, and leaves it to those that follow. */
const MOST_NOW = 500;

/** So few of what is left that nobody waits for them. */
const MOST_LATER = 100;

/** Each is gone through from its beginning. */
const MOST_ACCOUNTS = 5;

/** What a Sales Rep has collected is soon asked for: on a phone, the first page shows it. */
const LATER_TURNS = ['soon', 'account', 'later'] as const;

export type Turn = 'now' | (typeof LATER_TURNS)[number];

interface Due {
  cause_id: string;
  /** The sale that a return belongs to. */
  root_id: string;
}

/** The limit stands in the text, for SQLite prepares a statement anew each time that one is bound. */
const dueSql = (most: number) => `SELECT cause_id, COALESCE((SELECT iif(total_cents < 0, payment_ref, NULL)
    FROM transactions WHERE id = cause_id), cause_id) AS root_id
  FROM money_to_book WHERE turn = ? LIMIT ${most}`;

const columnsOf = (table: CauseTable): string => CAUSES[table].columns.join(', ');

const statementsOn = (among: (column: string) => string) => ({
  trades: `SELECT ${columnsOf('transactions')} FROM transactions WHERE ${among('id')}
    UNION ALL SELECT ${columnsOf('transactions')} FROM transactions WHERE ${among('payment_ref')}`,
  // The plus keeps SQLite from going through all payments that name no sale.
  entries: `SELECT ${columnsOf('credit_transactions')} FROM credit_transactions WHERE ${among('transaction_id')}
    UNION ALL SELECT ${columnsOf('credit_transactions')} FROM credit_transactions
    WHERE ${among('id')} AND +transaction_id IS NULL`,
  dropMovements: `DELETE FROM money_movements WHERE ${among('sale_id')}`,
  dropCauses: `DELETE FROM money_to_book WHERE turn = ? AND ${among('cause_id')}`,
});

const ON_ONE = statementsOn((column) => `${column} = ?`);
const ON_SOME = statementsOn((column) => `${column} IN (SELECT value FROM json_each(?))`);

/** A till writes one sale at a time, and for any list SQLite makes a table of its own. */
const on = (ids: readonly string[]) =>
  ids.length === 1 ? { ...ON_ONE, ids: String(ids[0]) } : { ...ON_SOME, ids: JSON.stringify(ids) };

type Trade = TradeFacts & { store_id: string; payment_ref: string | null };
type Entry = EntryFacts & { store_id: string; transaction_id: string | null };

const COLUMNS = [
  'sale_id',
  'store_id',
  'part',
  'kind',
  'place',
  'tender',
  'cents',
  'at',
  'visit_id',
  'party_id',
  'made_by',
  'entry_id',
] as const;

const INSERT = `INSERT INTO money_movements (${COLUMNS.join(', ')}) VALUES (${COLUMNS.map(() => '?').join(', ')})`;

export type BookedMovement = Movement & { sale_id: string; store_id: string };

function readMovements(book: Book, rootIds: readonly string[]): BookedMovement[] {
  const roots = on(rootIds);
  const stored = book.all<Trade>(roots.trades, roots.ids, roots.ids);
  // Nearly every movement asks for them.
  const trades = stored.map((row) => ({ ...row, metadata: asRecord(row.metadata) }));
  const rootOf = new Map(rootIds.map((id) => [id, id]));
  // By their ids, so that every file makes the same movements of them.
  const returns = trades
    .filter(({ id, payment_ref, total_cents }) => !rootOf.has(id) && total_cents < 0 && payment_ref)
    .sort((a, b) => (a.id < b.id ? -1 : 1));
  for (const { id, payment_ref } of returns) rootOf.set(id, String(payment_ref));
  const all = on([...rootOf.keys()]);
  const entries = book.all<Entry>(all.entries, all.ids, all.ids);
  const returnsOf = Map.groupBy(returns, ({ id }) => rootOf.get(id));
  const entriesOf = Map.groupBy(entries, (row) => rootOf.get(row.transaction_id ?? row.id));
  const sales = new Map(trades.map((row) => [row.id, row]));
  return rootIds.flatMap((sale_id) => {
    const sale = sales.get(sale_id) ?? null;
    const returned = returnsOf.get(sale_id) ?? [];
    const entries = entriesOf.get(sale_id) ?? [];
    const store_id = [sale, ...returned, ...entries].find((row) => row !== null)?.store_id;
    if (!store_id) return [];
    // A payment may bear the id of a sale that it does not name. What names one that another outlet has made is none of it.
    const isHere = (row: Trade | Entry) => row.store_id === store_id;
    const isOfSale = (row: Entry) => row.transaction_id !== null && isHere(row);
    const [here, elsewhere] = [returned.filter(isHere), returned.filter((row) => !isHere(row))];
    const ofNone = entries.filter((row) => !isOfSale(row));
    const apart = [
      ...elsewhere.map((row) => ({ store_id: row.store_id, returns: [row], entries: [] })),
      ...ofNone.map((row) => ({ store_id: row.store_id, returns: [], entries: [row] })),
    ];
    return [{ store_id, sale, returns: here, entries: entries.filter(isOfSale) }, ...apart].flatMap(
      ({ store_id, ...facts }) => movementsOf({ sale: null, ...facts }).map((row) => ({ ...row, sale_id, store_id })),
    );
  });
}

export const hasUnbookedMoney = (book: Pick<Book, 'all'>): boolean =>
  book.all("SELECT 1 FROM money_to_book WHERE turn = 'now' LIMIT 1").length > 0;

const PUT_OFF = `INSERT OR IGNORE INTO money_to_book (turn, cause_id) SELECT iif(EXISTS (
    SELECT 1 FROM credit_transactions WHERE transaction_id = cause_id AND visit_id IS NOT NULL
    UNION ALL SELECT 1 FROM credit_transactions WHERE id = cause_id AND visit_id IS NOT NULL), 'soon', 'later'), cause_id
  FROM money_to_book WHERE turn = 'now'`;

function bookMovements(file: Book, causes: readonly string[], roots: readonly string[]): void {
  const saleIds = [...new Set([...causes, ...roots])];
  const { dropMovements, ids } = on(saleIds);
  if (file.dropMovements) file.dropMovements(dropMovements, ids, saleIds);
  else file.run(dropMovements, ids);
  for (const row of readMovements(file, roots)) file.run(INSERT, ...COLUMNS.map((column) => row[column]));
}

function book(file: Book, turn: Turn, due: readonly Due[]): void {
  const causes = due.map(({ cause_id }) => cause_id);
  if (turn === 'account') bookAccounts(file, causes);
  else bookMovements(file, causes, [...new Set(due.map(({ root_id }) => root_id))]);
  const { dropCauses, ids } = on(causes);
  file.run(dropCauses, turn, ids);
}

/**
 * Works out the movements of what was written. The last thing in a transaction. Where that has written none, it takes some
 * of what was put off; false when nothing is left.
 */
export function bookMoney(file: Book): boolean {
  const dueIn = (turn: Turn, most: number) => file.all<Due>(dueSql(most), turn);
  const fresh = dueIn('now', MOST_NOW + 1);
  if (fresh.length > MOST_NOW) {
    file.run(PUT_OFF);
    file.run("DELETE FROM money_to_book WHERE turn = 'now'");
  } else if (fresh.length > 0) book(file, 'now', fresh);
  else {
    // As after nearly every transaction.
    if (file.all('SELECT 1 FROM money_to_book LIMIT 1').length === 0) return false;
    const turn = LATER_TURNS.find((turn) => dueIn(turn, 1).length > 0);
    if (!turn) return false;
    book(file, turn, dueIn(turn, turn === 'account' ? MOST_ACCOUNTS : MOST_LATER));
  }
  return true;
}
