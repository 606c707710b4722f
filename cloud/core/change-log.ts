import { randomHex } from '#lib/ids.ts';
import type { JsonRecord } from '#lib/values.ts';
import { audienceFinder } from './audiences.ts';
import type { Database, StoredRow } from './database.ts';
import { oncePerTable, type TableName, tableOf } from './tables.ts';
import { keyOf, wireText } from './wire.ts';

export type Operation = 'create' | 'update' | 'delete';

export interface RowChange {
  table: TableName;
  operation: Operation;
  row: JsonRecord;
  before?: JsonRecord;
  /** Who made it. */
  by?: string | null;
  /** Who had made what it came with, by the word of a device. */
  workerId?: string | null;
  /** Whose session has brought it. */
  sentBy?: string | null;
}

export interface LoggedChange extends RowChange {
  audiences: string[];
  /** The whole row as JSON. */
  data: string;
}

export interface LogEntry {
  position: number;
  at_ms: number;
  audience: string;
  table_name: TableName;
  operation: Operation;
  entity_id: string;
  data: string;
}

/** The outlet leads, as in the ids that devices send. */
const idColumns = oncePerTable((table) =>
  tableOf(table).primaryKey.toSorted((a, b) => Number(b === 'store_id') - Number(a === 'store_id')),
);

export const entityIdOf = (table: TableName, row: JsonRecord): string =>
  idColumns(table)
    .map((column) => row[column])
    .join(':');

/** Every change that devices must learn of, in order. Positions and times both only grow. */
export class ChangeLog {
  readonly #db: Database;
  readonly #audiencesOf: ReturnType<typeof audienceFinder>;
  #lastMs: number;
  /** Of all entries until the cloud is started anew, as after it was set back. */
  #mark = randomHex(8);

  constructor(db: Database) {
    this.#db = db;
    this.#audiencesOf = audienceFinder(db);
    this.#lastMs = db.number('SELECT max(at_ms) FROM change_log');
  }

  /** As when the cloud starts: from here on its entries are told from those that it had before. */
  beginAnew(): void {
    this.#mark = randomHex(8);
  }

  get head(): number {
    return this.#db.number("SELECT seq FROM sqlite_sequence WHERE name = 'change_log'");
  }

  /**
   * By its mark an entry is told from the one that took its place after the cloud was set back to a backup, also once the
   * entry itself is forgotten.
   */
  markAt(position: number): string | null {
    const sql = 'SELECT mark FROM change_log WHERE position >= ? ORDER BY position LIMIT 1';
    return this.#db.column<string | null>(sql, position)[0] ?? null;
  }

  /** Cursors below it have missed entries that are gone. */
  get floor(): number {
    return Number(this.#db.get('cloud_state', 'log_floor')?.value ?? 0);
  }

  /** What is older is forgotten. */
  get floorMs(): number {
    return this.#db.number('SELECT at_ms FROM change_log WHERE position = ?', this.floor);
  }

  /** A time that lies after every entry so far and before every later one. */
  mark(nowMs: number): number {
    this.#lastMs = Math.max(nowMs, this.#lastMs);
    return this.#lastMs;
  }

  append(entry: Omit<LogEntry, 'position' | 'at_ms'>, nowMs: number): void {
    this.#db.run(
      'INSERT INTO change_log (at_ms, audience, table_name, operation, entity_id, data, mark) VALUES (?, ?, ?, ?, ?, ?, ?)',
      this.mark(Math.max(nowMs, this.#lastMs + 1)),
      entry.audience,
      entry.table_name,
      entry.operation,
      entry.entity_id,
      entry.data,
      this.#mark,
    );
  }

  record(change: RowChange, nowMs: number): LoggedChange {
    const { table, operation, row } = change;
    const stored = this.#db.byKey(table, keyOf(table, row)) as StoredRow | undefined;
    if (!stored) throw new Error(`A changed row of ${table} is gone before it was logged`);
    const audiences = this.#audiencesOf(table, stored);
    const text = wireText(this.#db, table, stored);
    const data = operation === 'delete' ? JSON.stringify({ ...JSON.parse(text), deleted_at: row.deleted_at }) : text;
    for (const audience of audiences) {
      this.append({ audience, table_name: table, operation, entity_id: entityIdOf(table, row), data }, nowMs);
    }
    return { ...change, audiences, data };
  }

  forgetUpTo(position: number): void {
    if (position <= this.floor) return;
    // The entry at the floor stays, so that its time still names it, and the last one of each mark.
    this.#db.run(
      `DELETE FROM change_log WHERE position < ? AND mark IS
         (SELECT later.mark FROM change_log later WHERE later.position > change_log.position ORDER BY position LIMIT 1)`,
      position,
    );
    this.#db.run("INSERT OR REPLACE INTO cloud_state (id, value) VALUES ('log_floor', ?)", String(position));
  }

  /** After rows were written past the log: no cursor handed out so far is good any more. */
  expireAllCursors(nowMs: number): void {
    this.append({ audience: '', table_name: 'cloud_state', operation: 'update', entity_id: '', data: '{}' }, nowMs);
    this.forgetUpTo(this.head);
  }

  clear(restartPositions: boolean): void {
    this.#db.run('DELETE FROM change_log');
    this.beginAnew();
    if (!restartPositions) return;
    this.#db.run("DELETE FROM sqlite_sequence WHERE name = 'change_log'");
    this.#lastMs = 0;
  }
}
