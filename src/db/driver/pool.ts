// SQLite's pooled layer on the origin-private file system.
import initSqlite, { type Database, type SAHPoolUtil, type Sqlite3Static } from '@sqlite.org/sqlite-wasm';
import { attempt } from '#lib/attempt.ts';
import { createWriteGatherer } from './gathered-writes.ts';
import { answerFileControls } from './log-file.ts';
import { POOL_DIRECTORY, waitUntilFilesAreUsable } from './pool-files.ts';
import type { SyncFileHandle } from './sync-file.ts';

/** For the database, its log, its journal, and one more. */
const FILES = 4;

let loading: Promise<Sqlite3Static> | undefined;
let pool: SAHPoolUtil | undefined;
let isAdapted = false;
const writes = createWriteGatherer();

export const { hasLostWrites } = writes;

export function loadSqlite(): Promise<Sqlite3Static> {
  Object.assign(globalThis, { sqlite3ApiConfig: { disable: { vfs: { kvvfs: true, opfs: true, 'opfs-wl': true } } } });
  loading ??= initSqlite();
  return loading;
}

/**
 * The file with which the pool tries out whether the browser closes files at once. The name is the library's own: CONTRIBUTING
 * says what to try after an update.
 */
const PROBE = '.opfs-sahpool-sync-check-';

/**
 * A pool that fails to start removes its whole directory, the shop's data included: in this worker nothing can. And on
 * a full disk it would fail for want of room for its probe, whose answer is known.
 */
function tameFileSystem(): void {
  const folder = FileSystemDirectoryHandle.prototype;
  const { getFileHandle, removeEntry } = folder;
  const probe = { createSyncAccessHandle: async () => ({ close() {} }) } as unknown as FileSystemFileHandle;
  folder.getFileHandle = async function (name, options) {
    return name.startsWith(PROBE) ? probe : getFileHandle.call(this, name, options);
  };
  folder.removeEntry = async function (name) {
    if (!name.startsWith(PROBE)) await removeEntry.call(this, name, { recursive: false });
  };
}

function gatherWrites(): void {
  const file = FileSystemFileHandle.prototype as SyncFileHandle;
  const { createSyncAccessHandle } = file;
  file.createSyncAccessHandle = async function (this: SyncFileHandle) {
    return writes.wrap(await createSyncAccessHandle.call(this));
  };
}

async function startPool(): Promise<SAHPoolUtil> {
  const sqlite = await loadSqlite();
  tameFileSystem();
  gatherWrites();
  return sqlite.installOpfsSAHPoolVfs({ directory: POOL_DIRECTORY, initialCapacity: FILES });
}

/** The caller holds the file's lock, and pauses the pool before it lets go. */
export async function resumePool(): Promise<SAHPoolUtil> {
  await waitUntilFilesAreUsable();
  await pool?.unpauseVfs();
  pool ??= await startPool();
  // A page that was closed while it made them has left fewer, and the pool is content with one.
  await attempt('[DB] The pool lacks files', () => pool?.reserveMinimumCapacity(FILES));
  return pool;
}

/** The library's types leave out where each method stands. */
type FileMethods = InstanceType<Sqlite3Static['capi']['sqlite3_io_methods']> & Record<'$xWrite' | '$xSync', number>;

/** All files share them. */
function methodsOf({ capi, wasm }: Sqlite3Static, file: Database): FileMethods {
  const stack = wasm.pstack.pointer;
  const found = wasm.pstack.allocPtr();
  capi.sqlite3_file_control(file, 'main', capi.SQLITE_FCNTL_FILE_POINTER, found);
  const { $pMethods } = new capi.sqlite3_file(wasm.peekPtr(found));
  wasm.pstack.restore(stack);
  return new capi.sqlite3_io_methods($pMethods) as FileMethods;
}

/**
 * The pool claims of every file that somebody else is writing to it. SQLite then takes the journal that a killed tab
 * left for a living one's, and half a download stays in the file. Who opens a file here has its lock, so nobody else is.
 */
function denyOtherWriters({ capi, wasm }: Sqlite3Static, methods: FileMethods): void {
  methods.installMethod('xCheckReservedLock', (_file: number, answer: number) => {
    wasm.poke32(answer, 0);
    return capi.SQLITE_OK;
  });
}

/** The pool calls a full disk a faulty one. */
function tellFullDisk({ capi, wasm }: Sqlite3Static, methods: FileMethods): void {
  const write = wasm.functionEntry(methods.$xWrite) as (...call: unknown[]) => number;
  const sync = wasm.functionEntry(methods.$xSync) as typeof write;
  const nameFailure = (code: number) => (code === capi.SQLITE_OK ? capi.SQLITE_OK : capi.SQLITE_FULL);
  methods.installMethod('xWrite', (file: number, bytes: number, length: number, at: bigint) =>
    nameFailure(write(file, bytes, length, at)),
  );
  methods.installMethod('xSync', (file: number, flags: number) => nameFailure(sync(file, flags)));
}

export async function openFile(pool: SAHPoolUtil, name: string): Promise<Database> {
  const sqlite = await loadSqlite();
  const file = new pool.OpfsSAHPoolDb(name);
  if (!isAdapted) {
    const methods = methodsOf(sqlite, file);
    denyOtherWriters(sqlite, methods);
    tellFullDisk(sqlite, methods);
    answerFileControls(sqlite, methods);
  }
  isAdapted = true;
  return file;
}
