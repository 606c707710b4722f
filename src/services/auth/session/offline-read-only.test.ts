/*
 * Checks when a device turns view-only and which message it then gives. Sync times are written as
 * hours before now, or the clock is moved, and the guard is then run inside a transaction. A table
 * covers the limits; two longer tests follow accepted uploads and a corrected clock.
 */
import { expect, onTestFinished, test } from 'vitest';
import { setAppState } from '#db/app-state.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { HOUR_MS, nowMs, setClock, toIso } from '#lib/time.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { noteCloudTime, questionNow } from '#services/cloud/clock.ts';
import { writeLastSuccessfulSyncAt } from '#services/sync/pull/pull-cursor.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { assertCanMutateOffline, noteAcceptedUpload } from './offline-read-only.ts';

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
    // The guard resolves to undefined when writing is allowed, hence the fallback to null, which
    // the table uses for no refusal.
    const refused = await withDbTransaction(assertCanMutateOffline).catch((error) => error.message);
    expect(refused ?? null).toBe(refusal);
  },
);

/**
 * Opens a new transaction for each question, as a pass once given holds until its transaction
 * ends.
 */
const isRefused = () => withDbTransaction(assertCanMutateOffline).catch((error) => error.message);

test('a till whose sales go up sells on without a whole sync; one that was away for a day does not', async () => {
  onTestFinished(() => setClock());
  resetDevice();
  await secureStorage.setCurrentStoreId('s1');
  const start = nowMs();
  await setAppState('sync:last_successful_sync_at:s1', toIso(start));
  // Each gap is 20 hours, under the cap of 24, so each upload is noted and moves the limit on.
  for (const hours of [20, 40, 60]) {
    setClock(() => start + hours * HOUR_MS);
    await noteAcceptedUpload();
  }
  expect(await isRefused()).toBeUndefined();

  // 84 - 60 = 24 hours, which already counts as blocked, so the upload below is not noted and
  // cannot lift the block.
  setClock(() => start + 84 * HOUR_MS);
  await noteAcceptedUpload();
  expect(await isRefused()).toBe('Welcome back — your device is catching up.');
  // Six minutes after the first refusal, past the three after which the message escalates.
  setClock(() => start + 84.1 * HOUR_MS);
  expect(await isRefused()).toBe('Still catching up — view only until sync finishes.');
});

test('whose clock is put right while the line is away sells on', async () => {
  onTestFinished(() => setClock());
  resetDevice().setOnline(false);
  await secureStorage.setCurrentStoreId('s1');
  setClock(() => Date.now() - 48 * HOUR_MS);
  // The device clock is 48 hours slow here. A sync stored by that clock alone would look two days
  // old once it is put right.
  noteCloudTime(toIso(Date.now()), questionNow());
  await writeLastSuccessfulSyncAt('s1');
  setClock();
  expect(await isRefused()).toBeUndefined();
  setClock(() => Date.now() + 24 * HOUR_MS);
  expect(await isRefused()).toBe(OFFLINE);
});
