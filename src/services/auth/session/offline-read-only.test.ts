import { expect, test } from 'vitest';
import { setAppState } from '#db/app-state.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { HOUR_MS, nowMs, toIso } from '#lib/time.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { assertCanMutateOffline } from './offline-read-only.ts';

useTestDatabase();

const OFFLINE = 'Been offline a while — view only. Reconnect to sync and resume.';

test.each([
  { online: false, outlet: 23.9, device: null, refusal: null },
  { online: false, outlet: 24, device: null, refusal: OFFLINE },
  { online: true, outlet: 24, device: null, refusal: 'Welcome back — your device is catching up.' },
  { online: false, outlet: 30, device: 1, refusal: null },
  { online: true, outlet: null, device: null, refusal: null },
  { online: false, outlet: null, device: null, refusal: OFFLINE },
])(
  'online $online, outlet synced $outlet and device $device hours ago',
  async ({ online, outlet, device, refusal }) => {
    resetDevice().setOnline(online);
    await secureStorage.setCurrentStoreId('s1');
    if (outlet) await setAppState('sync:last_successful_sync_at:s1', toIso(nowMs() - outlet * HOUR_MS));
    if (device) await setAppState('sync:last_successful_sync_at', toIso(nowMs() - device * HOUR_MS));
    const refused = await withDbTransaction(assertCanMutateOffline).catch((error) => error.message);
    expect(refused ?? null).toBe(refusal);
  },
);
