// The files in which SQLite's pool keeps the database, as they lie on the origin-private file system.
import { sleep } from '#lib/async.ts';
import { nullWhenMissing } from '#platform/app-files.ts';
import { isHeldFileError } from '../errors.ts';
import { BUSY_TIMEOUT_MS } from './protocol.ts';
import type { SyncFileHandle } from './sync-file.ts';

export const POOL_DIRECTORY = 'vuno-pos';
const SET_ASIDE_DIRECTORY = 'vuno-pos-damaged';
const RETRY_MS = 20;

/** Each file begins with a page for its name, as the pool knows it. */
const HEADER_BYTES = 4096;
const NAME_BYTES = 512;

export async function storageRoot(): Promise<FileSystemDirectoryHandle> {
  try {
    return await navigator.storage.getDirectory();
  } catch (cause) {
    // Browsers name this refusal differently; the page knows it by these two words.
    throw new Error(`SecurityError in getDirectory: ${cause}`, { cause });
  }
}

async function poolFolder(): Promise<FileSystemDirectoryHandle> {
  const directory = await (await storageRoot()).getDirectoryHandle(POOL_DIRECTORY, { create: true });
  return directory.getDirectoryHandle('.opaque', { create: true });
}

interface PoolFile {
  handle: SyncFileHandle;
  name: string;
  isFilled: boolean;
}

async function readHeader(handle: SyncFileHandle): Promise<PoolFile> {
  const file = await handle.createSyncAccessHandle();
  try {
    const bytes = new Uint8Array(NAME_BYTES);
    file.read(bytes, { at: 0 });
    const name = new TextDecoder().decode(bytes).replace(/\0+$/, '');
    return { handle, name, isFilled: file.getSize() > HEADER_BYTES };
  } finally {
    file.close();
  }
}

/** A killed tab loses its lock a moment before it loses its files, and a pool that gets only some of them is broken. */
async function readHeadersOnceFree(): Promise<PoolFile[]> {
  const folder = await poolFolder();
  for (let waited = 0; ; waited += RETRY_MS) {
    try {
      const files: PoolFile[] = [];
      for await (const entry of folder.values()) files.push(await readHeader(entry as SyncFileHandle));
      return files;
    } catch (error) {
      if (!isHeldFileError(String(error)) || waited >= BUSY_TIMEOUT_MS) throw error;
      await sleep(RETRY_MS);
    }
  }
}

/** The pool empties a file whose name it can't read, and that may be the shop's data. */
export async function waitUntilFilesAreUsable(): Promise<void> {
  const files = await readHeadersOnceFree();
  if (files.some(({ name, isFilled }) => isFilled && !/^[\w./-]*$/.test(name)))
    throw new Error('file is not a database');
}

/** False when there are none. */
export async function deleteFilesSetAside(): Promise<boolean> {
  const aside = await (await storageRoot()).getDirectoryHandle(SET_ASIDE_DIRECTORY).catch(nullWhenMissing);
  const names = aside ? await Array.fromAsync(aside.keys()) : [];
  for (const name of names) await aside?.removeEntry(name);
  return names.length > 0;
}

/** Leaves the pool without files, and what was in them beside it, in place of what was set aside before. */
export async function setFilesAside(): Promise<void> {
  const files = await readHeadersOnceFree();
  await deleteFilesSetAside();
  const aside = await (await storageRoot()).getDirectoryHandle(SET_ASIDE_DIRECTORY, { create: true });
  // Cut short, this may leave a journal without its database, which the next opening deletes, but not the reverse.
  const isJournal = ({ name }: PoolFile) => Number(/-(wal|journal)$/.test(name));
  for (const { handle } of files.sort((a, b) => isJournal(a) - isJournal(b))) await handle.move(aside, handle.name);
}
