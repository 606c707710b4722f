import type { DatabaseDriver } from './protocol.ts';
import { workerDriver } from './worker-driver.ts';

let driver = workerDriver;

export const databaseDriver = (): DatabaseDriver => driver;

/** Replaces what stands behind the next connection, for tests. */
export function setDatabaseDriver(next: DatabaseDriver): void {
  driver = next;
}
