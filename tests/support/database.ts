import { beforeEach } from 'vitest';
import { getLocalDb, sharedDb } from '#db/connection.ts';
import { setDatabaseDriver } from '#db/driver/index.ts';
import type { DatabaseDriver } from '#db/driver/protocol.ts';
import { closeConnection } from '#db/opening.ts';
import type { LocalDb } from '#db/types.ts';
import { nodeDriver } from './node-driver.ts';

/** Puts another database behind the app: a second device, or a file with `nodeDriver(path)`. Opens at first use. */
export async function switchDatabase(driver: DatabaseDriver = nodeDriver()): Promise<void> {
  await closeConnection();
  setDatabaseDriver(driver);
}

/** Gives every test of the file an empty database in memory. The handle is the shared one, good in all of them. */
export function useTestDatabase(): LocalDb {
  beforeEach(async () => {
    await switchDatabase();
    await getLocalDb();
  });
  return sharedDb;
}
