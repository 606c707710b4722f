import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import { columnSql } from '#db/schema/sql.ts';
import { type BookedMovement, bookMoney, MONEY_TRIGGERS_SQL, watchMoneySql } from '#lib/trade/money/money-book.ts';
import { KnownRows, valuesOf } from './known-rows.ts';
import { renewData } from './renewal.ts';
import { oncePerTable, type Row, SCHEMA_SQL, TABLE_NAMES, type TableName, tableOf } from './tables.ts';

export type Stored = string | number | null;

/** Positional values, optionally led by one record of named ones. */
export type Params = (Stored | Record<string, Stored>)[];

export type Filter<T extends TableName> = { [C in keyof Row<T>]?: Row<T>[C] | null };

const IN_MEMORY = ':memory:';

const WRITTEN_TABLE = /^(?:INSERT(?: OR \w+)? INTO|UPDATE(?: OR \w+)?|DELETE FROM) (\w+)/;

/** Of a table `t`. */
export const matchSql = (columns: string[]): string =>
  columns.map((column) => `t.${column} IS ?`).join(' AND ') || 'TRUE';

export type StoredRow = Record<string, Stored>;

const sqlOf = oncePerTable((table) => {
  const { columns, primaryKey } = tableOf(table);
  const names = Object.keys(columns);
  return {
    names,
    byKey: `SELECT rowid, ${names} FROM ${table} t WHERE ${matchSql(primaryKey)}`,
    insert: `INSERT INTO ${table} (${names}) VALUES (${names.map(() => '?')})`,
    /** By the columns that they name: putting a statement together takes longer than running it. */
    select: new Map<string, string>(),
    update: new Map<string, string>(),
    ahead: new Map<string, string>(),
  };
});

/** Parsed, because a record that is filled name by name becomes one that takes a hundred times as long to copy. */
const blankRow = oncePerTable(
  (table): StoredRow => JSON.parse(JSON.stringify(Object.fromEntries(sqlOf(table).names.map((name) => [name, null])))),
);

/** A row of the table with a value for each column, in their order. */
export function makeRow(table: TableName, values: readonly Stored[], from = 0): StoredRow {
  const row = { ...blankRow(table) };
  let at = from;
  for (const name of sqlOf(table).names) row[name] = values[at++] ?? null;
  return row;
}

function namedRow(names: readonly string[], values: readonly Stored[]): StoredRow {
  const row: StoredRow = {};
  for (let at = 0; at < names.length; at++) row[names[at] as string] = values[at] as Stored;
  return row;
}

function textFor(texts: Map<string, string>, columns: string[], make: () => string): string {
  const name = String(columns);
  const known = texts.get(name);
  if (known) return known;
  const text = make();
  texts.set(name, text);
  return text;
}

const writtenTables = new Map<string, string | undefined>();

/** Undefined where the text doesn't begin with it. */
function writtenTableOf(sql: string): string | undefined {
  if (!writtenTables.has(sql)) writtenTables.set(sql, WRITTEN_TABLE.exec(sql)?.[1]);
  return writtenTables.get(sql);
}

interface Reader {
  statement: StatementSync;
  /** Of its columns. */
  names: string[];
}

export class Database {
  readonly #sqlite: DatabaseSync;
  readonly #statements = new Map<string, StatementSync>();
  /** Those whose rows are read. */
  readonly #readers = new Map<string, Reader>();
  /** What the running transaction has read or written, by table and key: a push asks for the same few rows again. */
  readonly #known = new Map<string, KnownRows>();
  /** How often each table was written to, and how often work was taken back. */
  readonly #writes = new Map<string, number>();
  #takenBack = 0;
  #depth = 0;
  /** The newest row of each table, while no statement has asked for it: the same request often changes it once more. */
  readonly #unwritten = new Map<TableName, StoredRow>();
  /** Each reads to its end what is still being read a piece at a time. */
  readonly #unfinished = new Set<() => void>();

  readonly #file: string;
  #afterCommit: (() => void)[] = [];

  /** By sale, what the money book held before the running transaction has worked it out anew. */
  readonly earlierMoney = new Map<string, BookedMovement[]>();
  /** Called once that is done, within the transaction. Without it, nothing is kept. */
  whenMoneyChanged: (() => void) | null = null;

  constructor(file: string) {
    this.#file = file;
    if (file !== IN_MEMORY) mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    this.#sqlite = new DatabaseSync(file, { allowUnknownNamedParameters: true });
    this.#sqlite.exec('PRAGMA journal_mode = wal; PRAGMA cache_size = -65536; PRAGMA temp_store = memory');
    this.transaction(() => {
      const added = file === IN_MEMORY ? [] : this.#renewColumns();
      this.#sqlite.exec(SCHEMA_SQL);
      if (this.number("SELECT count(*) FROM pragma_table_info('change_log') WHERE name = 'mark'") === 0)
        this.#sqlite.exec('ALTER TABLE change_log ADD COLUMN mark TEXT');
      if (file !== IN_MEMORY) renewData(this, added);
      const triggers = this.column<string>(MONEY_TRIGGERS_SQL);
      this.#sqlite.exec(watchMoneySql(triggers) ?? '');
    });
  }

  /** Adds what a file of an earlier version lacks, and drops what it demands of each row and nobody fills any more. */
  #renewColumns(): string[] {
    const added: string[] = [];
    for (const table of TABLE_NAMES) {
      const { columns } = tableOf(table);
      const present = this.all<{ name: string; isDemanded: number }>(
        'SELECT name, "notnull" AND dflt_value IS NULL AS isDemanded FROM pragma_table_info(?)',
        table,
      );
      if (present.length === 0) continue;
      for (const [name, { spec }] of Object.entries(columns)) {
        if (present.some((column) => column.name === name)) continue;
        this.#sqlite.exec(`ALTER TABLE ${table} ADD COLUMN ${columnSql(name, spec)}`);
        added.push(`${table}.${name}`);
      }
      for (const { name, isDemanded } of present) {
        if (isDemanded && !(name in columns)) this.#sqlite.exec(`ALTER TABLE ${table} DROP COLUMN ${name}`);
      }
    }
    return added;
  }

  #prepared(sql: string): StatementSync {
    const known = this.#statements.get(sql);
    if (known) return known;
    const statement = this.#sqlite.prepare(sql);
    this.#statements.set(sql, statement);
    return statement;
  }

  /** Its rows come as lists: an object that SQLite makes takes three times as long, and far longer to copy. */
  #reader(sql: string): Reader {
    const known = this.#readers.get(sql);
    if (known) return known;
    const statement = this.#sqlite.prepare(sql);
    statement.setReturnArrays(true);
    const reader = { statement, names: statement.columns().map(({ name }) => name) };
    this.#readers.set(sql, reader);
    return reader;
  }

  all<T>(sql: string, ...params: Params): T[] {
    this.#writeNewest();
    const { statement, names } = this.#reader(sql);
    const found = statement.all(...(params as SQLInputValue[])) as unknown as Stored[][];
    return found.map((values) => namedRow(names, values) as T);
  }

  /** With a statement of its own, so that several callers can be at the same list. */
  iterate<T>(sql: string, ...params: Params): Iterable<T> {
    this.#writeNewest();
    return this.#sqlite.prepare(sql).iterate(...(params as SQLInputValue[])) as Iterable<T>;
  }

  /**
   * For long answers that are read while they are sent: all of it is as the running transaction leaves it. A connection
   * of its own sees no later write. Call `return` when the answer is broken off.
   */
  asOfNow<T>(read: (db: Pick<Database, 'iterate'>) => Generator<T>): Pick<Generator<T>, 'next' | 'return'> {
    if (this.#file === IN_MEMORY) return this.#aheadOfWrites(read(this));
    const reader = new DatabaseSync(this.#file, { readOnly: true, allowUnknownNamedParameters: true, open: false });
    const begin = () => {
      reader.open();
      reader.exec('BEGIN; SELECT 1 FROM sqlite_schema');
    };
    if (this.#depth > 0) this.#afterCommit.push(begin);
    else begin();
    const iterate = <R>(sql: string, ...params: Params) =>
      reader.prepare(sql).iterate(...(params as SQLInputValue[])) as Iterable<R>;
    const pieces = (function* () {
      try {
        yield* read({ iterate });
      } finally {
        reader.close();
      }
    })();
    return {
      next: () => pieces.next(),
      return(value) {
        const end = pieces.return(value);
        // A generator that was never asked has nothing to end.
        if (reader.isOpen) reader.close();
        return end;
      },
    };
  }

  /** Memory has this connection alone: a write waits until the rest is read. */
  #aheadOfWrites<T>(reading: Generator<T>): Generator<T> {
    this.#writeNewest();
    const unfinished = this.#unfinished;
    const rest: T[] = [];
    const finish = () => {
      unfinished.delete(finish);
      for (const piece of reading) rest.push(piece);
    };
    unfinished.add(finish);
    return (function* () {
      try {
        while (unfinished.has(finish)) {
          const { value, done } = reading.next();
          if (done) return;
          yield value;
        }
        yield* rest;
      } finally {
        unfinished.delete(finish);
        reading.return(undefined);
      }
    })();
  }

  first<T>(sql: string, ...params: Params): T | undefined {
    this.#writeNewest();
    const { statement, names } = this.#reader(sql);
    const values = statement.get(...(params as SQLInputValue[])) as unknown as Stored[] | undefined;
    return values && (namedRow(names, values) as T);
  }

  /** The first column of every row. */
  column<T>(sql: string, ...params: Params): T[] {
    this.#writeNewest();
    const found = this.#reader(sql).statement.all(...(params as SQLInputValue[])) as unknown as T[][];
    return found.map(([value]) => value as T);
  }

  /** The single figure that a query gives; 0 for none. */
  number(sql: string, ...params: Params): number {
    return this.column<number | null>(sql, ...params)[0] ?? 0;
  }

  run(sql: string, ...params: Params): void {
    this.#noteStatement(sql);
    this.#write(sql, params);
  }

  dropMovements(sql: string, bound: string, saleIds: readonly string[]): void {
    if (!this.whenMoneyChanged) {
      this.run(sql, bound);
      return;
    }
    this.#noteStatement(sql);
    this.#finishReading();
    const gone = this.#prepared(`${sql} RETURNING *`).all(bound) as unknown as BookedMovement[];
    const rowsOf = Map.groupBy(gone, ({ sale_id }) => sale_id);
    // What is worked out in parts may be so twice.
    for (const id of saleIds) if (!this.earlierMoney.has(id)) this.earlierMoney.set(id, rowsOf.get(id) ?? []);
  }

  #noteStatement(sql: string): void {
    this.#writeNewest();
    const table = writtenTableOf(sql);
    if (table) {
      this.#known.delete(table);
      this.#noteWrite(table);
    } else this.#forgetAll();
  }

  #noteWrite(table: string): void {
    this.#writes.set(table, (this.#writes.get(table) ?? 0) + 1);
  }

  #forgetAll(): void {
    this.#known.clear();
    this.#takenBack += 1;
  }

  /** Another one as soon as a row of these tables may have changed, also back to what it was. */
  stateOf(...tables: TableName[]): string {
    return [this.#takenBack, ...tables.map((table) => this.#writes.get(table) ?? 0)].join();
  }

  #writeNewest(): void {
    if (this.#unwritten.size > 0) for (const table of this.#unwritten.keys()) this.#writeNewestOf(table);
  }

  #writeNewestOf(table: TableName): void {
    const row = this.#unwritten.get(table);
    if (!row) return;
    const { names, insert } = sqlOf(table);
    this.#write(insert, valuesOf(row, names));
    this.#unwritten.delete(table);
  }

  #finishReading(): void {
    for (const finish of this.#unfinished) finish();
  }

  #write(sql: string, params: Params): void {
    this.#finishReading();
    this.#prepared(sql).run(...(params as SQLInputValue[]));
  }

  /** The rows that match, in the order they were made. */
  where<T extends TableName>(table: T, filter: Filter<T>): Row<T>[] {
    const [columns, values] = [Object.keys(filter), Object.values(filter) as Stored[]];
    const read = () => this.#find(table, columns, values);
    if (this.#depth === 0) return read() as Row<T>[];
    const known = this.#knownOf(table);
    return (known.isEmpty ? [] : known.list(columns, values, read)) as Row<T>[];
  }

  #find(table: TableName, columns: string[], values: Stored[]): StoredRow[] {
    const { names, select } = sqlOf(table);
    const sql = () => `SELECT rowid, ${names} FROM ${table} t WHERE ${matchSql(columns)}`;
    return this.#rows(table, textFor(select, columns, sql), values);
  }

  /** The statement gives the place of each row, and then its columns. */
  #rows(table: TableName, sql: string, values: Stored[]): StoredRow[] {
    this.#writeNewestOf(table);
    if (this.#depth > 0 && this.#isEmpty(table)) return [];
    const found = this.#reader(sql).statement.all(...values) as unknown as [place: number, ...Stored[]][];
    // For a sorted answer SQLite makes a table of its own, which takes far longer than to find a few rows.
    if (found.length > 1) found.sort(([a], [b]) => a - b);
    return found.map((row) => makeRow(table, row as Stored[], 1));
  }

  /**
   * Each of these values is asked for soon, be it with others beside it. Together they take a fraction of the time, above all where
   * hardly any is there. `storeId`: of which outlet the rows are asked for, if their key names it.
   */
  lookAhead(table: TableName, column: string, values: readonly string[], storeId?: string): void {
    if (this.#depth === 0 || values.length === 0 || this.#isEmpty(table)) return;
    const { names, ahead } = sqlOf(table);
    const ofStore = storeId ? ' AND t.store_id = ?' : '';
    const sql = () =>
      `SELECT rowid, ${names} FROM ${table} t WHERE t.${column} IN (SELECT value FROM json_each(?))${ofStore}`;
    const asked = [JSON.stringify(values), storeId ?? []].flat();
    const rows = this.#rows(table, textFor(ahead, [column, ofStore], sql), asked);
    const known = this.#knownOf(table);
    const { primaryKey } = tableOf(table);
    const keyed = rows.map((row): [Stored[], StoredRow] => [valuesOf(row, primaryKey), row]);
    if (storeId) {
      known.keepOfStore(storeId, values, keyed);
      return;
    }
    for (const [key, row] of keyed) known.keep(key, row);
    const found = Map.groupBy(rows, (row) => row[column]);
    const isKey = String(primaryKey) === column;
    for (const value of values) {
      if (!isKey) known.keepList(column, value, found.get(value) ?? []);
      else if (!found.has(value)) known.keep([value], null);
    }
  }

  #isEmpty(table: TableName): boolean {
    const known = this.#knownOf(table);
    known.isEmpty ??= this.#prepared(`SELECT 1 FROM ${table} LIMIT 1`).get() === undefined;
    return known.isEmpty;
  }

  find<T extends TableName>(table: T, filter: Filter<T>): Row<T> | undefined {
    const { primaryKey } = tableOf(table);
    const isKey = Object.keys(filter).length === primaryKey.length && primaryKey.every((column) => column in filter);
    return isKey ? this.byKey(table, valuesOf(filter, primaryKey)) : this.where(table, filter)[0];
  }

  /** A row of a table with a single key. */
  get<T extends TableName>(table: T, id: string | null | undefined): Row<T> | undefined {
    return id ? this.byKey(table, [id]) : undefined;
  }

  /** The values of the key stand in the order of its columns. */
  byKey<T extends TableName>(table: T, key: Stored[]): Row<T> | undefined {
    const known = this.#depth > 0 ? this.#knownOf(table) : undefined;
    if (known?.isEmpty) return undefined;
    let row = known?.row(key);
    if (row === undefined) {
      row = this.#rows(table, sqlOf(table).byKey, key)[0] ?? null;
      known?.keep(key, row);
    }
    return (row ?? undefined) as Row<T> | undefined;
  }

  #knownOf(table: TableName): KnownRows {
    const known = this.#known.get(table);
    if (known) return known;
    const fresh = new KnownRows();
    this.#known.set(table, fresh);
    return fresh;
  }

  /** Makes the row, or brings the one that was found `before` to its new state. */
  put(table: TableName, row: Record<string, Stored>, before?: Record<string, Stored>): void {
    const { names, update } = sqlOf(table);
    const { primaryKey } = tableOf(table);
    const key = valuesOf(row, primaryKey);
    const isUnwritten = before !== undefined && before === this.#unwritten.get(table);
    if (!isUnwritten) this.#writeNewestOf(table);
    if (!before || isUnwritten) {
      this.#finishReading();
      this.#unwritten.set(table, row);
    } else {
      const changed = names.filter((name) => row[name] !== before[name]);
      const assignments = () => changed.map((name) => `${name} = ?`);
      const sql = () => `UPDATE ${table} AS t SET ${assignments()} WHERE ${matchSql(primaryKey)}`;
      if (changed.length > 0) this.#write(textFor(update, changed, sql), [...valuesOf(row, changed), ...key]);
    }
    this.#noteWrite(table);
    if (this.#depth > 0) this.#knownOf(table).note(key, row, before);
    else this.#writeNewest();
  }

  /** Transactions nest; an inner one that fails takes back only its own work. */
  transaction<T>(work: () => T): T {
    this.#writeNewest();
    this.#prepared('SAVEPOINT work').run();
    this.#depth += 1;
    try {
      const result = work();
      this.#writeNewest();
      // Nobody waits for a screen here.
      if (this.#depth === 1) {
        while (bookMoney(this));
        if (this.earlierMoney.size > 0) this.whenMoneyChanged?.();
      }
      return result;
    } catch (error) {
      this.#unwritten.clear();
      this.#prepared('ROLLBACK TO work').run();
      this.#forgetAll();
      if (this.#depth === 1) this.#afterCommit = [];
      throw error;
    } finally {
      this.#depth -= 1;
      if (this.#depth === 0) {
        this.#known.clear();
        this.earlierMoney.clear();
      }
      this.#prepared('RELEASE work').run();
      if (this.#depth === 0) for (const next of this.#afterCommit.splice(0)) next();
    }
  }

  get isOpen(): boolean {
    return this.#sqlite.isOpen;
  }

  close(): void {
    if (this.isOpen) this.#sqlite.close();
  }
}
