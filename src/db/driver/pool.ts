// SQLite's pooled layer on the origin-private file system.
import initSqlite, { type Database, type SAHPoolUtil, type Sqlite3Static } from '@sqlite.org/sqlite-wasm';
import { sleep } from '#lib/async.ts';
import { BUSY_TIMEOUT_MS } from './protocol.ts';

const DIRECTORY = 'vuno-pos';
const RETRY_MS = 20;

let loading: Promise<Sqlite3Static> | undefined;
let pool: SAHPoolUtil | undefined;
let playsJournalsBack = false;

export function loadSqlite(): Promise<Sqlite3Static> {
  Object.assign(globalThis, { sqlite3ApiConfig: { disable: { vfs: { kvvfs: true, opfs: true, 'opfs-wl': true } } } });
  loading ??= initSqlite();
  return loading;
}

/** A pool that fails to start removes its whole directory, the shop's data included. In this worker nothing can. */
function forbidRemovingDirectories(): void {
  const { removeEntry } = FileSystemDirectoryHandle.prototype;
  FileSystemDirectoryHandle.prototype.removeEntry = function (name) {
    return removeEntry.call(this, name, { recursive: false });
  };
}

export async function storageRoot(): Promise<FileSystemDirectoryHandle> {
  try {
    return await navigator.storage.getDirectory();
  } catch (cause) {
    // Browsers name this refusal differently; the page knows it by these two words.
    throw new Error(`SecurityError in getDirectory: ${cause}`, { cause });
  }
}

type SyncFileHandle = FileSystemFileHandle & { createSyncAccessHandle(): Promise<{ close(): void }> };

async function touchEveryFile(directory: FileSystemDirectoryHandle): Promise<void> {
  for await (const entry of directory.values()) {
    if (entry.kind === 'directory') await touchEveryFile(entry as FileSystemDirectoryHandle);
    else (await (entry as SyncFileHandle).createSyncAccessHandle()).close();
  }
}

/** A killed tab loses its lock a moment before it loses its files, and a pool that gets only some of them is broken. */
async function waitUntilFilesAreFree(): Promise<void> {
  const directory = await (await storageRoot()).getDirectoryHandle(DIRECTORY, { create: true });
  for (let waited = 0; ; waited += RETRY_MS) {
    try {
      return await touchEveryFile(directory);
    } catch (error) {
      const isHeld = error instanceof DOMException && error.name === 'NoModificationAllowedError';
      if (!isHeld || waited >= BUSY_TIMEOUT_MS) throw error;
      await sleep(RETRY_MS);
    }
  }
}

/** The caller holds the file's lock, and pauses the pool before it lets go. */
export async function resumePool(): Promise<SAHPoolUtil> {
  await waitUntilFilesAreFree();
  if (pool) {
    await pool.unpauseVfs();
    return pool;
  }
  forbidRemovingDirectories();
  pool = await (await loadSqlite()).installOpfsSAHPoolVfs({ directory: DIRECTORY, initialCapacity: 4 });
  return pool;
}

/**
 * The pool claims of every file that somebody else is writing to it. SQLite then takes the journal that a killed tab
 * left for a living one's, and half a download stays in the file. Who opens a file here has its lock, so nobody else is.
 */
function denyOtherWriters({ capi, wasm }: Sqlite3Static, file: Database): void {
  const stack = wasm.pstack.pointer;
  const found = wasm.pstack.allocPtr();
  capi.sqlite3_file_control(file, 'main', capi.SQLITE_FCNTL_FILE_POINTER, found);
  const { $pMethods } = new capi.sqlite3_file(wasm.peekPtr(found));
  wasm.pstack.restore(stack);
  new capi.sqlite3_io_methods($pMethods).installMethod('xCheckReservedLock', (_file: number, answer: number) => {
    wasm.poke32(answer, 0);
    return capi.SQLITE_OK;
  });
}

export async function openFile(pool: SAHPoolUtil, name: string): Promise<Database> {
  const sqlite = await loadSqlite();
  const file = new pool.OpfsSAHPoolDb(name);
  // All files share their methods.
  if (!playsJournalsBack) denyOtherWriters(sqlite, file);
  playsJournalsBack = true;
  return file;
}
