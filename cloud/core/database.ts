import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import { columnSql } from '#db/schema/sql.ts';
import { bookMoney, MONEY_TRIGGERS_SQL, watchMoneySql } from '#lib/trade/money/money-book.ts';
import { fillNewColumns } from './renewal.ts';
import { oncePerTable, type Row, SCHEMA_SQL, TABLE_NAMES, type TableName, tableOf } from './tables.ts';

export type Stored = string | number | null;

/** Positional values, optionally led by one record of named ones. */
export type Params = (Stored | Record<string, Stored>)[];

export type Filter<T extends TableName> = { [C in keyof Row<T>]?: Row<T>[C] | null };

const IN_MEMORY = ':memory:';

/** How many rows of a table a transaction keeps at hand: a bulk load would fill the memory. */
const MOST_KNOWN = 1000;

const WRITTEN_TABLE = /^(?:INSERT(?: OR \w+)? INTO|UPDATE|DELETE FROM) (\w+)/;

/** Of a table `t`. */
export const matchSql = (columns: string[]): string =>
  columns.map((column) => `t.${column} IS ?`).join(' AND ') || 'TRUE';

const valuesOf = (row: object, columns: string[]): Stored[] =>
  columns.map((name) => (row as Record<string, Stored>)[name] ?? null);

const placeOf = (key: Stored[]): string => (key.length === 1 ? String(key[0]) : JSON.stringify(key));

const sqlOf = oncePerTable((table) => {
  const { columns, primaryKey } = tableOf(table);
  const names = Object.keys(columns);
  return {
    names,
    byKey: `SELECT * FROM ${table} t WHERE ${matchSql(primaryKey)}`,
    insert: `INSERT INTO ${table} (${names}) VALUES (${names.map(() => '?')})`,
  };
});

export class Database {
  readonly #sqlite: DatabaseSync;
  readonly #statements = new Map<string, StatementSync>();
  /** What the running transaction has read or written, by table and key: a push asks for the same few rows again. */
  readonly #known = new Map<string, Map<string, object | undefined>>();
  #depth = 0;
  /** Each reads to its end what is still being read a piece at a time. */
  readonly #unfinished = new Set<() => void>();

  readonly #file: string;
  #afterCommit: (() => void)[] = [];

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
      fillNewColumns(this, added);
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
    const statement = this.#statements.get(sql) ?? this.#sqlite.prepare(sql);
    this.#statements.set(sql, statement);
    return statement;
  }

  all<T>(sql: string, ...params: Params): T[] {
    return this.#prepared(sql).all(...(params as SQLInputValue[])) as T[];
  }

  /** With a statement of its own, so that several callers can be at the same list. */
  iterate<T>(sql: string, ...params: Params): Iterable<T> {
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
    return this.#prepared(sql).get(...(params as SQLInputValue[])) as T | undefined;
  }

  /** The first column of every row. */
  column<T>(sql: string, ...params: Params): T[] {
    return this.all<Record<string, T>>(sql, ...params).map((row) => Object.values(row)[0] as T);
  }

  /** The single figure that a query gives; 0 for none. */
  number(sql: string, ...params: Params): number {
    return this.column<number | null>(sql, ...params)[0] ?? 0;
  }

  run(sql: string, ...params: Params): void {
    const table = WRITTEN_TABLE.exec(sql)?.[1];
    if (table) this.#known.delete(table);
    else this.#known.clear();
    this.#write(sql, params);
  }

  #write(sql: string, params: Params): void {
    for (const finish of this.#unfinished) finish();
    this.#prepared(sql).run(...(params as SQLInputValue[]));
  }

  /** The rows that match, in the order they were made. */
  where<T extends TableName>(table: T, filter: Filter<T>): Row<T>[] {
    // Sorting a few rows takes longer than finding them, so they are fetched in their order.
    const places = `SELECT rowid FROM ${table} t WHERE ${matchSql(Object.keys(filter))}`;
    const sql = `SELECT * FROM ${table} WHERE rowid IN (${places}) ORDER BY rowid`;
    return this.all(sql, ...(Object.values(filter) as Stored[]));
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
    const read = () => this.first<Row<T>>(sqlOf(table).byKey, ...key);
    if (this.#depth === 0) return read();
    const [rows, place] = [this.#knownOf(table), placeOf(key)];
    if (!rows.has(place)) rows.set(place, read());
    return rows.get(place) as Row<T> | undefined;
  }

  #knownOf(table: TableName): Map<string, object | undefined> {
    const known = this.#known.get(table);
    if (known && known.size < MOST_KNOWN) return known;
    const rows = new Map<string, object | undefined>();
    this.#known.set(table, rows);
    return rows;
  }

  /** Makes the row, or brings the one that was found `before` to its new state. */
  put(table: TableName, row: Record<string, Stored>, before?: Record<string, Stored>): void {
    const { names, insert } = sqlOf(table);
    const { primaryKey } = tableOf(table);
    const key = valuesOf(row, primaryKey);
    const changed = before && names.filter((name) => row[name] !== before[name]);
    if (!changed) this.#write(insert, valuesOf(row, names));
    else if (changed.length > 0) {
      const sql = `UPDATE ${table} AS t SET ${changed.map((name) => `${name} = ?`)} WHERE ${matchSql(primaryKey)}`;
      this.#write(sql, [...valuesOf(row, changed), ...key]);
    }
    if (this.#depth > 0) this.#knownOf(table).set(placeOf(key), row);
  }

  /** Transactions nest; an inner one that fails takes back only its own work. */
  transaction<T>(work: () => T): T {
    this.#prepared('SAVEPOINT work').run();
    this.#depth += 1;
    try {
      const result = work();
      // Nobody waits for a screen here.
      if (this.#depth === 1) while (bookMoney(this));
      return result;
    } catch (error) {
      this.#prepared('ROLLBACK TO work').run();
      this.#known.clear();
      if (this.#depth === 1) this.#afterCommit = [];
      throw error;
    } finally {
      this.#depth -= 1;
      if (this.#depth === 0) this.#known.clear();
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
