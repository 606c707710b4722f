// On a full disk a browser still lets files be written over, but no file may grow. So the write-ahead log keeps its place
// on the disk from one opening to the next, and the database grows ahead of its rows: sales then need no room.
import type { Database, Sqlite3Static } from '@sqlite.org/sqlite-wasm';
import { attemptSync } from '#lib/attempt.ts';
import type { RoomForSales } from './protocol.ts';
import type { WasmEngine } from './wasm-engine.ts';

export const LONGEST_LOG_BYTES = 16 * 1024 * 1024;
/** More than it holds before its pages go into the database. */
const LOG_BYTES = 12 * 1024 * 1024;
const STEP_BYTES = 1024 * 1024;
const LOG_HEADER_BYTES = 32;

/** A sale takes less than one. */
const FEWEST_FREE_PAGES = 100;
const GROW_AHEAD = `
  BEGIN IMMEDIATE;
  CREATE TABLE room_for_sales (filler);
  INSERT INTO room_for_sales VALUES (zeroblob(${4 * 1024 * 1024}));
  DROP TABLE room_for_sales;
  COMMIT;`;

type FileMethods = InstanceType<Sqlite3Static['capi']['sqlite3_io_methods']>;

let isKept = false;

/** An open file, as the file layer knows it. */
function fileAt({ capi, wasm }: Sqlite3Static, file: number) {
  const methods = new capi.sqlite3_io_methods(new capi.sqlite3_file(file).$pMethods) as FileMethods &
    Record<'$xWrite' | '$xFileSize', number>;
  const [write, readSize] = [wasm.functionEntry(methods.$xWrite), wasm.functionEntry(methods.$xFileSize)];
  return {
    size(): number {
      const answer = wasm.alloc(8);
      readSize?.(file, answer);
      const size = Number(wasm.peek(answer, 'i64'));
      wasm.dealloc(answer);
      return size;
    },
    /** False when the disk has no room for it. */
    writeZeros(length: number, at: number): boolean {
      const zeros = wasm.alloc(length);
      wasm.heap8u().fill(0, zeros, zeros + length);
      const isWritten = write?.(file, zeros, length, BigInt(at)) === capi.SQLITE_OK;
      wasm.dealloc(zeros);
      return isWritten;
    },
  };
}

function openLog(sqlite: Sqlite3Static, database: Database) {
  const { capi, wasm } = sqlite;
  const stack = wasm.pstack.pointer;
  const found = wasm.pstack.allocPtr();
  capi.sqlite3_file_control(database, 'main', capi.SQLITE_FCNTL_JOURNAL_POINTER, found);
  const log = wasm.peekPtr(found);
  wasm.pstack.restore(stack);
  return fileAt(sqlite, log);
}

/** SQLite says how large the database is about to be. Written page after page behind its end, each would cost a call. */
function growInSteps(sqlite: Sqlite3Static, database: number, needed: number): void {
  const { size, writeZeros } = fileAt(sqlite, database);
  // Where the disk lacks the room, the write that needs it is refused itself.
  while (size() < needed && writeZeros(STEP_BYTES, size()));
}

/** What SQLite asks and says of a file, for which the pool has no answer: at the close, whether the log stays. */
export function answerFileControls(sqlite: Sqlite3Static, methods: FileMethods): void {
  const { capi, wasm } = sqlite;
  methods.installMethod('xFileControl', (file: number, subject: number, value: number) => {
    if (subject === capi.SQLITE_FCNTL_PERSIST_WAL) wasm.poke32(value, Number(isKept));
    else if (subject === capi.SQLITE_FCNTL_SIZE_HINT) {
      const needed = Number(wasm.peek(value, 'i64'));
      // An error may not leave through SQLite, which does without.
      attemptSync('[DB] The file grows page by page', () => growInSteps(sqlite, file, needed));
    } else return capi.SQLITE_NOTFOUND;
    return capi.SQLITE_OK;
  });
}

function growAhead(engine: WasmEngine): boolean {
  const enough = `SELECT 1 FROM pragma_freelist_count WHERE freelist_count >= ${FEWEST_FREE_PAGES}`;
  if (engine.prepare(enough).first([])) return true;
  const hasGrown = attemptSync('[DB] No room to grow ahead', () => {
    engine.exec('PRAGMA wal_checkpoint');
    engine.exec(GROW_AHEAD);
    // Until they stand in the file, its new pages take no room there.
    engine.exec('PRAGMA wal_checkpoint');
    return true;
  });
  if (engine.inTransaction()) engine.exec('ROLLBACK');
  return hasGrown === true;
}

/** In pages. */
type LogState = Partial<Record<'log' | 'checkpointed', number>>;

export interface LogKeeper {
  /** Has the log's pages go into the database once it holds `fewest` that do not stand there. */
  empty(fewest: number): void;
  /** For when the file is about to be closed. */
  keep(): void;
  /** Has room for many sales stand in the files. False when the disk lacks it. */
  growForSales(room: RoomForSales): boolean;
}

export function createLogKeeper(sqlite: Sqlite3Static, file: Database, engine: WasmEngine): LogKeeper {
  let triedAt = 0;
  return {
    empty(fewest) {
      if (engine.inTransaction()) return;
      const { log = 0, checkpointed = 0 } = engine.prepare('PRAGMA wal_checkpoint(NOOP)').first([]) as LogState;
      // On a full disk the database may be unable to grow, and trying at every request would hold up the sales.
      if (log - checkpointed < fewest || log === triedAt) return;
      triedAt = log;
      engine.exec('PRAGMA wal_checkpoint');
    },
    keep() {
      isKept = false;
      if (engine.inTransaction()) return;
      engine.exec('PRAGMA journal_size_limit = -1');
      const { log, checkpointed } = engine.prepare('PRAGMA wal_checkpoint').first([]) as LogState;
      // Below zero there is no log: a download works without.
      if (log === undefined || log < 0 || log !== checkpointed) return;
      const logFile = openLog(sqlite, file);
      // Without its header it is empty, and costs the next opening nothing, however long it is.
      isKept = logFile.size() <= LONGEST_LOG_BYTES && (log === 0 || logFile.writeZeros(LOG_HEADER_BYTES, 0));
    },
    growForSales(room) {
      const hasGrown = room === 'log' || growAhead(engine);
      const log = openLog(sqlite, file);
      while (log.size() < LOG_BYTES) if (!log.writeZeros(STEP_BYTES, log.size())) return false;
      return hasGrown;
    },
  };
}
