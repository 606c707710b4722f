import { beforeEach } from 'vitest';
import { getLocalDb, sharedDb } from '#db/connection.ts';
import { databaseDriver, setDatabaseDriver } from '#db/driver/index.ts';
import type { DatabaseDriver } from '#db/driver/protocol.ts';
import { closeConnection } from '#db/opening.ts';
import { storageErrorOf } from '#db/storage-trouble.ts';
import type { LocalDb } from '#db/types.ts';
import { nodeDriver } from './node-driver.ts';

/** Puts another database behind the app: a second device, or a file with `nodeDriver(path)`. Opens at first use. */
export async function switchDatabase(driver: DatabaseDriver = nodeDriver()): Promise<void> {
  // First, as what still runs in the background opens the next database while this one closes.
  setDatabaseDriver(driver);
  await closeConnection();
}

/** Gives every test of the file an empty database in memory. The handle is the shared one, good in all of them. */
export function useTestDatabase(): LocalDb {
  beforeEach(async () => {
    await switchDatabase();
    await getLocalDb();
  });
  return sharedDb;
}

/** The rows of `table` can't be read any more, until a new file takes the place of this one. */
export async function damageTable(table: string): Promise<void> {
  const sound = databaseDriver();
  const unreadable = new RegExp(`(FROM|JOIN|INTO|UPDATE) ${table}\\b|quick_check`);
  let isDamaged = true;
  await switchDatabase({
    ...sound,
    async open(onLost) {
      const connection = await sound.open(onLost);
      return {
        ...connection,
        async send(request) {
          const sql = 'sql' in request && request.op !== 'exec' ? request.sql : '';
          if (isDamaged && unreadable.test(sql)) throw storageErrorOf('database disk image is malformed');
          return connection.send(request);
        },
      };
    },
    deleteFile: () => Promise.reject(new Error('A damaged file is kept')),
    async setFileAside() {
      isDamaged = false;
      await sound.setFileAside();
    },
  });
}
