// The local copy of an outlet's device list. The server holds the truth, so nothing here ever fails a caller.
import { withLocalDb } from '#db/connection.ts';
import { upsertRows } from '#db/rows.ts';
import { sqliteOrderableTimestampSql } from '#db/timestamps.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import type { JsonRecord } from '#lib/values.ts';
import { normalizeStoreDevice, type StoreDevice, UNKNOWN_DEVICE } from './store-device.ts';

/**
 * `failure` completes the log text. The work runs in one transaction inside `attempt`, so an error
 * undoes its statements and is then reported without reaching the caller.
 */
async function write(failure: string, work: (db: LocalDb) => Promise<unknown>): Promise<void> {
  await attempt(`[DeviceService] Failed to ${failure}`, () => withDbTransaction(work));
}

export function saveLocalSnapshot(storeId: string, devices: StoreDevice[]): Promise<void> {
  // `created_at` and `updated_at` are filled from the registration and last-seen times.
  const rows = devices.map((device) => ({
    id: device.id,
    store_id: storeId,
    device_id: device.deviceId,
    fingerprint: device.fingerprint,
    label: device.label,
    platform_id: device.platformId,
    device_name: device.deviceName,
    platform: device.platform,
    status: device.status,
    registered_at: device.registeredAt,
    last_seen_at: device.lastSeenAt,
    created_at: device.registeredAt,
    updated_at: device.lastSeenAt,
  }));
  return write('persist device snapshot', async (db) => {
    // Deleting first drops devices that the server no longer lists. Since the insert shares the
    // transaction, a failure there brings the old list back. An empty list clears the outlet's
    // rows.
    await db.run('DELETE FROM store_devices WHERE store_id = ?', [storeId]);
    await upsertRows('store_devices', rows, db);
  });
}

/**
 * Both columns are needed because the same device can be registered at several outlets. The two
 * placeholders come last in each statement, so the outlet and device ids must end the parameter
 * list in that order.
 */
const ONE_DEVICE = 'store_id = ? AND device_id = ?';

export const updateCachedDeviceStatus = (storeId: string, deviceId: string, status: string): Promise<void> =>
  write('update cached device status', (db) =>
    db.run(`UPDATE store_devices SET status = ?, updated_at = ? WHERE ${ONE_DEVICE}`, [
      status,
      nowIso(),
      storeId,
      deviceId,
    ]),
  );

export const updateCachedDeviceName = (storeId: string, deviceId: string, name: string): Promise<void> =>
  write('update cached device name', (db) =>
    db.run(`UPDATE store_devices SET device_name = ?, updated_at = ? WHERE ${ONE_DEVICE}`, [
      name,
      nowIso(),
      storeId,
      deviceId,
    ]),
  );

export const removeCachedDevice = (storeId: string, deviceId: string): Promise<void> =>
  write('remove cached device', (db) => db.run(`DELETE FROM store_devices WHERE ${ONE_DEVICE}`, [storeId, deviceId]));

/** Oldest first. */
export async function listCachedDevices(storeId: string | null | undefined): Promise<StoreDevice[]> {
  // `hardwareLabel` is the device name unless that is null or the `UNKNOWN_DEVICE` text, in which
  // case it is the label: a device named 'Front counter' shows that, an unnamed one labelled
  // 'FRONT' shows 'FRONT'. Sorting falls back on `created_at` where no registration time is known.
  const sql = `
    SELECT id, device_id AS deviceId, fingerprint, label, platform_id AS platformId, device_name AS deviceName, platform,
           status, registered_at AS registeredAt, last_seen_at AS lastSeenAt, created_at AS createdAt, updated_at AS updatedAt,
           COALESCE(NULLIF(device_name, '${UNKNOWN_DEVICE}'), label) AS hardwareLabel
    FROM store_devices WHERE store_id = ? AND deleted_at IS NULL
    ORDER BY ${sqliteOrderableTimestampSql('COALESCE(registered_at, created_at)')}`;
  // A missing outlet id is bound as null, and `store_id = NULL` matches no row, so the result is
  // empty.
  const rows = await attempt('[DeviceService] Failed to read cached devices', () =>
    withLocalDb((db) => db.all<JsonRecord>(sql, [storeId ?? null])),
  );
  // A failed read gives an empty list, which callers cannot tell from an outlet without devices.
  return (rows ?? []).map(normalizeStoreDevice);
}
