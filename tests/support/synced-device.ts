import { beforeEach } from 'vitest';
import type { DatabaseDriver } from '#db/driver/protocol.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { countOutboxRows } from '#services/outbox/queries.ts';
import { SQL_OPEN } from '#services/outbox/rules.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { downloadAndBootstrapStore } from '#services/sync/download/store/download-store.ts';
import { fetchOlderSales } from '#services/sync/pull/older-sales.ts';
import { useAuthStore } from '#state/auth-store.ts';
import type { Seed } from '../../cloud/demo/seed.ts';
import { wireSyncEngine } from '../../src/start/sync.ts';
import { DEMO_OUTLETS, type DemoOutletKey, type DemoPersonKey, useTestCloud } from './cloud.ts';
import { switchDatabase, useTestDatabase } from './database.ts';
import { resetDevice, type TestDevice } from './device.ts';
import { nodeDriver } from './node-driver.ts';
import { resetSession, signInAs } from './session.ts';

/** For each test: a fresh demo cloud, and a device on which `person` is signed in with the outlet downloaded. */
export function useSyncedDevice(person: DemoPersonKey = 'abena', outlet: DemoOutletKey = 'adum', seed?: Seed) {
  const [db, cloud] = [useTestDatabase(), useTestCloud({ seed })];
  let device: TestDevice;
  let database: DatabaseDriver;

  async function startPage(driver: DatabaseDriver): Promise<void> {
    database = driver;
    await switchDatabase(driver);
    device = resetDevice(cloud.apiUrl);
    resetSession();
    wireSyncEngine();
  }

  /** Puts a new device in the place of the present one. */
  async function newDevice(who = person, where = outlet): Promise<void> {
    await startPage(nodeDriver());
    await downloadAndBootstrapStore((await signInAs(who, where)).storeId);
  }
  beforeEach(() => newDevice(), 60_000);

  /** Lays the present device aside. Call what it answers to take it up again, online, as it was left. */
  function layAside(): () => Promise<void> {
    const stored = keyValueStorage.keys().map((key) => [key, keyValueStorage.getItem(key) ?? ''] as const);
    const [kept, session] = [database, useAuthStore.getState()];
    return async () => {
      await startPage(kept);
      for (const [key, value] of stored) keyValueStorage.setItem(key, value);
      useAuthStore.setState(session);
    };
  }

  return {
    db,
    cloud,
    newDevice,
    layAside,
    storeId: DEMO_OUTLETS[outlet].id,
    setOnline: (online: boolean) => device.setOnline(online),
    /** Runs a cycle, and fails when anything stays unsent. */
    async sync(): Promise<void> {
      const result = await triggerForegroundSync();
      // They follow by themselves, and would arrive at whatever device is taken up next.
      await fetchOlderSales();
      const unsent = await countOutboxRows(SQL_OPEN);
      if (unsent > 0 || !result.pullSuccess) throw new Error(`${unsent} unsent: ${JSON.stringify(result)}`);
    },
  };
}
