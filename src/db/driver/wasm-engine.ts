// Statements over SQLite's C interface. The library's own wrappers cost several times as much for each value.
import type { Database, Sqlite3Static } from '@sqlite.org/sqlite-wasm';
import { sqliteError } from '../errors.ts';
import { createAuthorizer } from './authorizer.ts';
import type { BoundValue } from './bound-value.ts';
import type { Engine, PreparedStatement } from './execute.ts';
import { unpackRecords } from './packed-records.ts';
import { type PackedRows, readPackedRows } from './packed-rows.ts';
import { createTextReader } from './read-texts.ts';
import { writeText } from './write-text.ts';

const CACHED_STATEMENTS = 250;
/**
 * Counted in instructions of SQLite's virtual machine, not in rows, so a query that finds nothing
 * is still checked.
 */
const STEPS_BETWEEN_CHECKS = 10_000;

/** Bytes for the texts that are bound to one statement. What does not fit gets memory of its own. */
const SCRATCH_BYTES = 64 * 1024;

export interface WasmEngine extends Engine<PackedRows> {
  close(): void;
}

export function createWasmEngine({ capi, wasm }: Sqlite3Static, file: Database): WasmEngine {
  const c = wasm.exports;
  /** In the order of their last use. */
  const cache = new Map<string, PreparedStatement<PackedRows> & { finalize(): void }>();

  const scratch = wasm.alloc(SCRATCH_BYTES);
  // Bytes taken by the texts of the current query. SQLite reads them in place, so this goes back
  // to zero only after the bindings are cleared.
  let scratchUsed = 0;

  // The heap comes through a function because growing WebAssembly memory detaches the views taken
  // before.
  const texts = createTextReader(() => wasm.heap8u(), wasm.alloc);

  const { authorize, compiling, withGuard } = createAuthorizer();
  capi.sqlite3_set_authorizer(
    file,
    (_, action, first, second, database) => authorize(action, first || '', second || '', database || ''),
    0,
  );

  function check(code: number): void {
    if (code !== capi.SQLITE_OK) throw sqliteError(capi.sqlite3_errmsg(file), code);
  }

  // A UTF-16 unit becomes at most three bytes of UTF-8, so the check uses that upper bound. With
  // 65,000 bytes used, a text of 200 characters asks for 600, which passes 65,536, and gets its
  // own memory even if it is plain ASCII.
  function bindText(statement: number, position: number, text: string): number {
    const room = text.length * 3;
    if (scratchUsed + room <= SCRATCH_BYTES) {
      const start = scratch + scratchUsed;
      const length = writeText(text, wasm.heap8u(), start);
      scratchUsed += length;
      return c.sqlite3_bind_text(statement, position, start, length, capi.SQLITE_STATIC);
    }
    const buffer = wasm.alloc(room);
    const length = writeText(text, wasm.heap8u(), buffer);
    // SQLITE_TRANSIENT makes SQLite copy the text before the call returns, so the buffer can be
    // freed at once.
    const code = c.sqlite3_bind_text(statement, position, buffer, length, capi.SQLITE_TRANSIENT);
    wasm.dealloc(buffer);
    return code;
  }

  function bind(statement: number, position: number, value: BoundValue): number {
    if (value === null) return c.sqlite3_bind_null(statement, position);
    if (typeof value === 'string') return bindText(statement, position, value);
    // True for whole numbers of 32 bits: 5 passes, while 2147483648 turns negative under the
    // operator and goes on to the 64-bit call. Fractions and whole numbers beyond 2^53 - 1 end as
    // doubles.
    if (value === (value | 0)) return c.sqlite3_bind_int(statement, position, value);
    if (Number.isSafeInteger(value)) return c.sqlite3_bind_int64(statement, position, BigInt(value));
    return c.sqlite3_bind_double(statement, position, value);
  }

  function readColumn(statement: number, column: number, into: BoundValue[]): void {
    const type = c.sqlite3_column_type(statement, column);
    if (type === capi.SQLITE_NULL) into.push(null);
    else if (type === capi.SQLITE_INTEGER || type === capi.SQLITE_FLOAT) {
      // Integers are read as doubles too, which are exact only up to 2^53.
      into.push(c.sqlite3_column_double(statement, column));
    } else {
      // Asked for before the byte count, since this call may convert the value and the count must
      // be that of its UTF-8 form. Blobs take this path as well.
      const start = c.sqlite3_column_text(statement, column);
      texts.read(start, c.sqlite3_column_bytes(statement, column), into);
    }
  }

  const columnNames = (statement: number): string[] =>
    Array.from({ length: c.sqlite3_column_count(statement) }, (_, column) =>
      capi.sqlite3_column_name(statement, column),
    );

  function step(statement: number): boolean {
    const code = c.sqlite3_step(statement);
    if (code !== capi.SQLITE_ROW && code !== capi.SQLITE_DONE) check(code);
    return code === capi.SQLITE_ROW;
  }

  function query(statement: number, values: BoundValue[], limit = Infinity): object[] {
    let count = 0;
    let columns: [name: string, values: BoundValue[]][] | undefined;
    try {
      for (let index = 0; index < values.length; index++) check(bind(statement, index + 1, values[index] ?? null));
      while (count < limit && step(statement)) {
        columns ??= columnNames(statement).map((name) => [name, []]);
        for (let column = 0; column < columns.length; column++) {
          readColumn(statement, column, (columns[column] as [string, BoundValue[]])[1]);
        }
        count++;
      }
      texts.finish();
      // A write that returns rows is committed only here, and that can fail.
      check(c.sqlite3_reset(statement));
      // A copy has all its columns at once; an object that gains thirty one by one becomes a slow dictionary.
      const first = Object.fromEntries((columns ?? []).map(([name]) => [name, null]));
      return unpackRecords({ first, columns: columns ?? [], count });
    } finally {
      // Needed when a step failed or the limit stopped the loop early. The code is ignored, so an
      // error already on its way is the one thrown. A reset keeps the bindings, hence the separate
      // clearing.
      c.sqlite3_reset(statement);
      c.sqlite3_clear_bindings(statement);
      scratchUsed = 0;
    }
  }

  // Copies the packed bytes into SQLite's memory once and binds texts by their address there, so
  // that memory is freed only after the bindings are cleared. The result is summed over the rows:
  // inserts that change 1, 0 and 1 rows give 2.
  function runEach(statement: number, rows: PackedRows): number {
    const start = wasm.alloc(rows.bytes.length || 1);
    wasm.heap8u().set(rows.bytes, start);
    let changes = 0;
    try {
      // A value stays bound until the next takes its place.
      readPackedRows(rows, {
        value: (place, value) => check(bind(statement, place + 1, value)),
        text: (place, from, length) =>
          check(c.sqlite3_bind_text(statement, place + 1, start + from, length, capi.SQLITE_STATIC)),
        rowEnd() {
          while (step(statement));
          check(c.sqlite3_reset(statement));
          changes += c.sqlite3_changes(file.pointer);
        },
      });
      return changes;
    } finally {
      c.sqlite3_reset(statement);
      c.sqlite3_clear_bindings(statement);
      wasm.dealloc(start);
    }
  }

  function compile(sql: string) {
    const { compiled, tables } = compiling(() => file.prepare(sql));
    const statement = compiled.pointer as number;
    return {
      tables,
      run(values: BoundValue[]): number {
        query(statement, values);
        // SQLite counts the last finished write of the connection, so a statement that only reads
        // would report the count of an earlier one.
        return c.sqlite3_changes(file.pointer);
      },
      runEach: (rows: PackedRows) => runEach(statement, rows),
      first: (values: BoundValue[]) => query(statement, values, 1)[0] ?? null,
      all: (values: BoundValue[]) => query(statement, values),
      finalize: () => void compiled.finalize(),
    };
  }

  // A Map iterates in order of insertion, and prepare inserts a statement anew at each use, so the
  // first entry is the one unused for longest. Once finalized, it may not be run again.
  function evictOldest(): void {
    const [oldest] = cache;
    if (!oldest) return;
    cache.delete(oldest[0]);
    oldest[1].finalize();
  }

  return {
    exec: (sql) => compiling(() => check(capi.sqlite3_exec(file, sql, 0, 0, 0))).tables,
    inTransaction: () => !c.sqlite3_get_autocommit(file.pointer),
    prepare(sql) {
      const statement = cache.get(sql) ?? compile(sql);
      cache.delete(sql);
      cache.set(sql, statement);
      if (cache.size > CACHED_STATEMENTS) evictOldest();
      return statement;
    },
    // Compiles anew each time, outside the cache, so that the guard sees the statement. Past the
    // deadline the progress handler returns 1, SQLite interrupts the step, and the query throws;
    // rows beyond maxRows are left out without an error.
    readGuarded(sql, guard, { maxRows, timeoutMs }) {
      const deadline = performance.now() + timeoutMs;
      let compiled: ReturnType<Database['prepare']> | undefined;
      try {
        // A runaway join would hold the only connection, and with it the next sale.
        capi.sqlite3_progress_handler(file, STEPS_BETWEEN_CHECKS, () => Number(performance.now() > deadline), 0);
        return withGuard(guard, () => {
          compiled = file.prepare(sql);
          return query(compiled.pointer as number, [], maxRows);
        });
      } finally {
        compiled?.finalize();
        // The handler belongs to the connection: left in place, it would interrupt later
        // statements once the deadline has passed.
        capi.sqlite3_progress_handler(file, 0, 0 as never, 0);
      }
    },
    close() {
      // A statement that is left keeps the file open.
      while (cache.size > 0) evictOldest();
      file.close();
      wasm.dealloc(scratch);
      wasm.dealloc(texts.room);
    },
  };
}
