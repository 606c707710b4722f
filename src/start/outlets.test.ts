/*
 * Runs the outlet wiring against a synced test device and watches how one fixed moment is
 * formatted while the outlet's time zone changes.
 */
import { expect, onTestFinished, test } from 'vitest';
import { localDataEvents } from '#db/events.ts';
import { updateRow } from '#db/rows.ts';
import { formatStoreTime } from '#lib/calendar/index.ts';
import { setOpenOutletTimezone } from '#lib/time-zone.ts';
import { setCurrentStore, setSelectedStore } from '#state/auth-store.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { wireOutlets } from './outlets.ts';

const { storeId } = useSyncedDevice('abena');

test('times follow the clock of the outlet that is open, also when the outlet moves to another zone', async () => {
  // The zone outlives this test unless it is put back.
  onTestFinished(() => setOpenOutletTimezone(null));
  const shown = () => formatStoreTime('2026-12-27T21:05:00Z');
  wireOutlets();
  await updateRow('store_settings', storeId, { timezone: 'Africa/Nairobi' });
  setSelectedStore(null);
  setCurrentStore(storeId);
  // Nairobi is three hours ahead of UTC, so 21:05 becomes 00:05 the next day. Polling is needed
  // because the zone is read asynchronously.
  await expect.poll(shown).toBe('00:05');
  await updateRow('store_settings', storeId, { timezone: 'Africa/Lagos' });
  localDataEvents.emit({ tables: ['store_settings'], source: 'background-sync', reason: 'test' });
  await expect.poll(shown).toBe('22:05');
});
