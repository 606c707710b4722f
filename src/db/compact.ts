import { isStorageTrouble } from './storage-trouble.ts';
import type { LocalDb } from './types.ts';

/** Fewer bytes than this are soon in use again. */
export const WORTH_IT_BYTES = 8 * 1024 * 1024;

export async function readSize(db: LocalDb): Promise<{ bytes: number; freeBytes: number }> {
  const sql = `SELECT page_count * page_size AS bytes, freelist_count * page_size AS freeBytes
    FROM pragma_page_count, pragma_freelist_count, pragma_page_size`;
  return (await db.first(sql)) ?? { bytes: 0, freeBytes: 0 };
}

/**
 * Gives back the room that deleted rows have left in the file, and answers how much that was. It writes the rest anew
 * first: on a disk without room for that the file stays as large as it is, and new rows take the free places.
 */
export async function compactDatabase(db: LocalDb): Promise<number> {
  const before = await readSize(db);
  if (before.freeBytes < WORTH_IT_BYTES) return 0;
  try {
    // In memory, a large shop would not fit.
    await db.exec('PRAGMA temp_store = FILE');
    await db.exec('VACUUM');
    // Until the log's pages stand in the file, it keeps its length.
    await db.exec('PRAGMA wal_checkpoint');
  } catch (error) {
    if (!isStorageTrouble(error, 'full')) throw error;
  } finally {
    await db.exec('PRAGMA temp_store = MEMORY');
  }
  return before.bytes - (await readSize(db)).bytes;
}
