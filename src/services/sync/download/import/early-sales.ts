// A busy outlet's sales are nine tenths of its snapshot. On a device that has none yet they are written while they still
// arrive, beside the real tables, whose place they take together with all the rest.
import type { SideTables } from '#db/side-tables.ts';
import { inOneGo } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { asRecords, type JsonRecord } from '#lib/values.ts';
import { textOf } from '../../apply/stored-rows.ts';
import { applySyncedTransactionRows, upsertSalesFromSync } from '../../apply/tables/sales.ts';
import { type EarlyWriting, earlyTables } from '../receiving/early-writing.ts';
import type { RowTaker } from '../receiving/receive-json.ts';
import { canBeStored, type Rows } from './import-run.ts';
import { LINES, type SaleTable } from './sales.ts';

type Write = (db: LocalDb) => Promise<unknown>;

const WRITERS = { transactions: applySyncedTransactionRows, sales: upsertSalesFromSync };

/** Packed. Each transaction writes much of an index again, since ids fall anywhere in it, and waits for the disk. */
const BYTES_A_TRANSACTION = 8 * 1024 * 1024;

/** The line is read no further until they are written. */
const MOST_BYTES = 3 * BYTES_A_TRANSACTION;

/** The others may lack a product's name, or lines that come in a list of their own. */
const isWhole = (table: SaleTable, row: JsonRecord): boolean =>
  textOf(row.id) !== '' &&
  textOf(row.store_id) !== '' &&
  canBeStored(table, row) &&
  asRecords(row.items).every((line) => line.product_name);

export class EarlySales implements RowTaker {
  readonly takers = {
    transactions: (rows: Rows) => this.#take('transactions', rows),
    sales: (rows: Rows) => this.#take('sales', rows),
  };
  readonly #tables: SideTables;
  readonly #way: EarlyWriting;
  readonly #now = nowIso();
  #table: SaleTable | null = null;
  #prepared: Promise<unknown> = Promise.resolve();
  #writes: Write[] = [];
  /** Of the rows in those writes. */
  #bytes = 0;
  #writing: Promise<void> | null = null;

  constructor(way: EarlyWriting) {
    this.#tables = earlyTables(way.name);
    this.#way = way;
  }

  async hasRoom(): Promise<void> {
    await this.#prepared;
    if (this.#bytes >= MOST_BYTES) await this.#writing;
    if (this.#bytes >= BYTES_A_TRANSACTION && !this.#writing) void this.#write();
  }

  /** Resolves when all that was taken stands in the file. */
  async end(): Promise<void> {
    await this.#prepared;
    this.#finishTable();
    await this.#writing;
    if (this.#writes.length > 0) await this.#write();
  }

  /** In the transaction that saves the rest. */
  async takePlace(db: LocalDb): Promise<void> {
    if (this.#table) await this.#tables.takePlace(db);
  }

  /** False for rows that can't be written before the rest of the snapshot is there. */
  #take(table: SaleTable, rows: Rows): boolean {
    const carryLines = rows.some((row) => asRecords(row.items).length > 0);
    if (!carryLines || !rows.every((row) => isWhole(table, row))) return false;
    if (!this.#table) this.#writes.push((db) => this.#tables.create(db));
    if (this.#table !== table) this.#finishTable();
    this.#table = table;
    this.#prepared = Promise.all([this.#prepared, WRITERS[table](this.#later, rows, this.#now)]);
    return true;
  }

  #finishTable(): void {
    const table = this.#table;
    if (!table) return;
    for (const name of [table, LINES[table].table]) this.#writes.push((db) => this.#tables.buildIndexes(db, name));
  }

  /** Keeps the writes, packed as they will travel. What is read is not there: the tables are new. */
  readonly #later: LocalDb = {
    exec: async (sql) => void this.#writes.push((db) => db.exec(this.#tables.aside(sql))),
    run: async (sql, params) => {
      this.#writes.push((db) => db.run(this.#tables.aside(sql), params));
      return { changes: 0 };
    },
    runMany: async (sql, rows) => {
      const { bytes, write } = this.#way.runManyLater(this.#tables.aside(sql), rows);
      this.#bytes += bytes;
      this.#writes.push(write);
      return { changes: 0 };
    },
    first: async () => null,
    all: async () => [],
  };

  #write(): Promise<void> {
    const writing = this.#way.transact(async (db) => {
      while (this.#writes.length > 0) {
        const writes = this.#writes;
        [this.#writes, this.#bytes] = [[], 0];
        await inOneGo(...writes.map((write) => write(db)));
      }
    });
    this.#writing = writing;
    // A failure stays, and is met by whoever waits next.
    writing.then(
      () => {
        this.#writing = null;
      },
      () => {},
    );
    return writing;
  }
}
