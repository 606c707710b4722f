import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import { columnSql } from '#db/schema/sql.ts';
import { type Row, SCHEMA_SQL, TABLE_NAMES, type TableName, tableOf } from './tables.ts';

export type Stored = string | number | null;

/** Positional values, optionally led by one record of named ones. */
export type Params = (Stored | Record<string, Stored>)[];

export type Filter<T extends TableName> = { [C in keyof Row<T>]?: Row<T>[C] | null };

const IN_MEMORY = ':memory:';

export const matchSql = (columns: string[], alias = 't'): string =>
  columns.map((column) => `${alias}.${column} IS ?`).join(' AND ') || 'TRUE';

export class Database {
  readonly #sqlite: DatabaseSync;
  readonly #statements = new Map<string, StatementSync>();
  /** Each reads to its end what is still being read a piece at a time. */
  readonly #unfinished = new Set<() => void>();

  constructor(file: string) {
    if (file !== IN_MEMORY) mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    this.#sqlite = new DatabaseSync(file, { allowUnknownNamedParameters: true });
    this.#sqlite.exec('PRAGMA journal_mode = wal; PRAGMA cache_size = -65536; PRAGMA temp_store = memory');
    this.transaction(() => {
      if (file !== IN_MEMORY) this.#addNewColumns();
      this.#sqlite.exec(SCHEMA_SQL);
    });
  }

  #addNewColumns(): void {
    for (const table of TABLE_NAMES) {
      const present = this.column<string>('SELECT name FROM pragma_table_info(?)', table);
      if (present.length === 0) continue;
      for (const [name, { spec }] of Object.entries(tableOf(table).columns)) {
        if (!present.includes(name)) this.#sqlite.exec(`ALTER TABLE ${table} ADD COLUMN ${columnSql(name, spec)}`);
      }
    }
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

  /** For long answers that are read while they are sent. All of it is from now: a write waits until the rest is read. */
  asOfNow<T>(reading: Generator<T>): Generator<T> {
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
    for (const finish of this.#unfinished) finish();
    this.#prepared(sql).run(...(params as SQLInputValue[]));
  }

  /** The rows that match, in the order they were made. */
  where<T extends TableName>(table: T, filter: Filter<T>): Row<T>[] {
    const sql = `SELECT * FROM ${table} t WHERE ${matchSql(Object.keys(filter))} ORDER BY +rowid`;
    return this.all(sql, ...(Object.values(filter) as Stored[]));
  }

  find<T extends TableName>(table: T, filter: Filter<T>): Row<T> | undefined {
    return this.where(table, filter)[0];
  }

  /** A row of a table with a single key. */
  get<T extends TableName>(table: T, id: string | null | undefined): Row<T> | undefined {
    return id ? this.first(`SELECT * FROM ${table} t WHERE ${matchSql(tableOf(table).primaryKey)}`, id) : undefined;
  }

  /** Transactions nest; an inner one that fails takes back only its own work. */
  transaction<T>(work: () => T): T {
    this.#prepared('SAVEPOINT work').run();
    try {
      return work();
    } catch (error) {
      this.#prepared('ROLLBACK TO work').run();
      throw error;
    } finally {
      this.#prepared('RELEASE work').run();
    }
  }

  get isOpen(): boolean {
    return this.#sqlite.isOpen;
  }

  close(): void {
    if (this.isOpen) this.#sqlite.close();
  }
}
