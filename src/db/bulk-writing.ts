// What SQLite keeps of the file in memory. A page never gets that memory back once it was used.
import { attempt } from '#lib/attempt.ts';
import { withLocalDb } from './connection.ts';
import { cacheSizeSql } from './driver/cache-size.ts';

const setSize = (sql: string) => attempt('[pageCache] Size not set', () => withLocalDb((db) => db.exec(sql)));

/** For work that needs much other memory, and mostly writes rows behind each other. */
export async function withSmallPageCache<T>(work: () => Promise<T>): Promise<T> {
  await setSize(cacheSizeSql('small'));
  try {
    return await work();
  } finally {
    await setSize(cacheSizeSql('usual'));
  }
}
