// The files in which SQLite's pool keeps the database, as they lie on the origin-private file system.
import { sleep } from '#lib/async.ts';
import { nullWhenMissing } from '#platform/app-files.ts';
import { isHeldFileError } from '../errors.ts';
import { BUSY_TIMEOUT_MS } from './protocol.ts';
import type { SyncFileHandle } from './sync-file.ts';

export const POOL_DIRECTORY = 'vuno-pos';
const DAMAGED_DIRECTORY = 'vuno-pos-damaged';
const REPLACED_DIRECTORY = 'vuno-pos-replaced';
/** Held by the page that fills a new file in the place of the one that lies in `REPLACED_DIRECTORY`. */
export const REPLACING_LOCK = 'vuno-pos-replacing';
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

async function readHeadersOf(folder: FileSystemDirectoryHandle): Promise<PoolFile[]> {
  const files: PoolFile[] = [];
  for await (const entry of folder.values()) files.push(await readHeader(entry as SyncFileHandle));
  return files;
}

/** A killed tab loses its lock a moment before it loses its files, and a pool that gets only some of them is broken. */
async function readHeadersOnceFree(): Promise<PoolFile[]> {
  const folder = await poolFolder();
  for (let waited = 0; ; waited += RETRY_MS) {
    try {
      return await readHeadersOf(folder);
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

const existingFolder = async (name: string) => (await storageRoot()).getDirectoryHandle(name).catch(nullWhenMissing);

async function emptyFolder(folder: FileSystemDirectoryHandle): Promise<boolean> {
  const names = await Array.fromAsync(folder.keys());
  for (const name of names) await folder.removeEntry(name);
  return names.length > 0;
}

/** False when it holds none. */
async function deleteFolder(name: string): Promise<boolean> {
  const folder = await existingFolder(name);
  const hadFiles = folder !== null && (await emptyFolder(folder));
  if (folder) await (await storageRoot()).removeEntry(name);
  return hadFiles;
}

/** False when there are none. */
export const deleteFilesSetAside = (): Promise<boolean> => deleteFolder(DAMAGED_DIRECTORY);

export const deleteReplacedFiles = (): Promise<boolean> => deleteFolder(REPLACED_DIRECTORY);

const isJournal = ({ name }: PoolFile) => Number(/-(wal|journal)$/.test(name));

/** Leaves the pool without files, and what was in them in a folder beside it, in place of what lay there before. */
async function moveFilesTo(name: string): Promise<void> {
  const files = await readHeadersOnceFree();
  await deleteFolder(name);
  const aside = await (await storageRoot()).getDirectoryHandle(name, { create: true });
  // Cut short, this may leave a journal without its database, which the next opening deletes, but not the reverse.
  for (const { handle } of files.sort((a, b) => isJournal(a) - isJournal(b))) await handle.move(aside, handle.name);
}

export const setFilesAside = (): Promise<void> => moveFilesTo(DAMAGED_DIRECTORY);

/** For a database whose log is empty: cut short, only the file itself comes back. */
export const replaceFiles = (): Promise<void> => moveFilesTo(REPLACED_DIRECTORY);

/** Waits while another page fills a new file. */
export async function replacementIsOver(): Promise<void> {
  if (await existingFolder(REPLACED_DIRECTORY)) await navigator.locks.request(REPLACING_LOCK, () => {});
}

/** The page that was to fill a new file has died or given up: the one before takes its place again. */
export async function bringBackReplacedFile(): Promise<void> {
  const aside = await existingFolder(REPLACED_DIRECTORY);
  if (!aside) return;
  const files = await readHeadersOf(aside);
  const isDatabase = (file: PoolFile) => Number(file.isFilled && !isJournal(file));
  if (files.some(isDatabase)) {
    await readHeadersOnceFree();
    const folder = await poolFolder();
    await emptyFolder(folder);
    // The database comes last, so that all this begins anew when it is cut short. On a full disk the others are needed too.
    for (const { handle } of files.sort((a, b) => isDatabase(a) - isDatabase(b)))
      await handle.move(folder, handle.name);
  }
  await deleteReplacedFiles();
}
