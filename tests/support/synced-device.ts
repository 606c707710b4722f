import { beforeEach } from 'vitest';
import { countOutboxRows } from '#services/outbox/queries.ts';
import { SQL_OPEN } from '#services/outbox/rules.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { downloadAndBootstrapStore } from '#services/sync/download/download-store.ts';
import type { Seed } from '../../cloud/demo/seed.ts';
import { wireSyncEngine } from '../../src/start/sync.ts';
import { DEMO_OUTLETS, type DemoOutletKey, type DemoPersonKey, useTestCloud } from './cloud.ts';
import { switchDatabase, useTestDatabase } from './database.ts';
import { resetDevice, type TestDevice } from './device.ts';
import { resetSession, signInAs } from './session.ts';

/** For each test: a fresh demo cloud, and a device on which `person` is signed in with the outlet downloaded. */
export function useSyncedDevice(person: DemoPersonKey = 'abena', outlet: DemoOutletKey = 'adum', seed?: Seed) {
  const [db, cloud] = [useTestDatabase(), useTestCloud({ seed })];
  let device: TestDevice;

  /** Puts a new device in the place of the present one. */
  async function newDevice(who = person, where = outlet): Promise<void> {
    await switchDatabase();
    device = resetDevice(cloud.apiUrl);
    resetSession();
    wireSyncEngine();
    await downloadAndBootstrapStore((await signInAs(who, where)).storeId);
  }
  beforeEach(() => newDevice(), 60_000);

  return {
    db,
    cloud,
    newDevice,
    storeId: DEMO_OUTLETS[outlet].id,
    setOnline: (online: boolean) => device.setOnline(online),
    /** Runs a cycle, and fails when anything stays unsent. */
    async sync(): Promise<void> {
      const result = await triggerForegroundSync();
      const unsent = await countOutboxRows(SQL_OPEN);
      if (unsent > 0 || !result.pullSuccess) throw new Error(`${unsent} unsent: ${JSON.stringify(result)}`);
    },
  };
}
