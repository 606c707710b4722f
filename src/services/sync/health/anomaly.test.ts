/*
 * Checks how the health code turns sync trouble into what the user sees: the banner with its grace
 * and snooze, the heartbeat counts and the attention list. The tests work on the real stores and a
 * test database, and `beforeEach` resets the device and enters outlet 's' before each of them. The
 * banner tests pass the time in by hand, so no test has to sit through a grace. Where the code
 * under test finishes its work later, the test polls until the result is there.
 */
import { beforeEach, expect, test } from 'vitest';
import { nowMs } from '#lib/time.ts';
import { outletEntered } from '#services/auth/hooks.ts';
import { skippedResult } from '#services/outbox/cycle-result.ts';
import { useAttentionStore } from '#state/attention-store.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { queueChange } from '#tests/outbox.ts';
import { setLastPullServerCounts } from '../healers/server-counts.ts';
import { verifyAfterSyncCycle } from './anomaly-detection.ts';
import { ANOMALY_PROMPT_GRACE_MS as GRACE, getAnomalyBannerMessage } from './anomaly-rules.ts';
import { readAnomalySnooze } from './anomaly-snooze.ts';
import { useSyncAnomalyStore } from './anomaly-store.ts';
import { buildAttentionItems, groupAttentionItems } from './attention-items.ts';
import { buildSyncHealthHeartbeat } from './heartbeat.ts';

useTestDatabase();

/**
 * Holds the getter and not its result, so each `state()` reads the store as the latest update left
 * it.
 */
const state = useSyncAnomalyStore.getState;
const stock = { storeId: 's', inventoryMismatch: true };

/**
 * Reports the anomaly at the given time and reads the sheet at once. Each call builds on what the
 * earlier ones left in the store, so the times in a test have to go forward.
 */
function showsAt(time: number, details: object = stock) {
  state().triggerAnomaly(details, time);
  return state().isResolutionSheetVisible;
}

beforeEach(() => {
  resetDevice();
  outletEntered.emit('s');
});

test('the banner waits out the grace, which starts again with other kinds; until then the glyph tells', () => {
  const more = { ...stock, ordersMismatch: true };
  // The calls run from left to right. The first starts the wait, the second is one millisecond
  // short, and the third would be due but brings the orders kind, which starts a new wait at
  // GRACE.
  expect([showsAt(0), showsAt(GRACE - 1), showsAt(GRACE, more)]).toEqual([false, false, false]);
  expect(useAttentionStore.getState().anomaly).toBe('stock');
  // The second wait began at GRACE, so this is exactly one grace later: the limit itself already
  // counts as over.
  expect(showsAt(2 * GRACE, more)).toBe(true);
  expect(useAttentionStore.getState().anomaly).toBeNull();
  // An empty `remainingKinds` takes the sheet away even though the mismatch flags in the details
  // are still set.
  expect(showsAt(3 * GRACE, { ...more, reconcilerOutcome: { remainingKinds: [] } })).toBe(false);
});

test('a dismissal outlives a change of outlet or cashier, for four hours', async () => {
  const now = nowMs();
  showsAt(now);
  state().hideResolutionSheet();
  // `hideResolutionSheet` is not awaited, so the test waits for the stored snooze before it enters
  // the outlet again. Otherwise there might be nothing to read back yet.
  await expect.poll(() => readAnomalySnooze('s')).not.toBeNull();
  outletEntered.emit('s');
  showsAt(now);
  // The snooze has to be back in the store first, or the next line would test a banner that
  // nothing holds back.
  await expect.poll(() => state().snoozedUntilMs).not.toBeNull();
  // The grace is over at both times, so only the snooze can hide the first. Five hours lie past
  // its four.
  expect([showsAt(now + GRACE), showsAt(now + 5 * 3_600_000)]).toEqual([false, true]);
});

test.each([
  [{}, 'Some data on this till is still catching up.'],
  [{ ...stock, ordersMismatch: 1 }, 'Stock and online orders on this till are still catching up.'],
  [
    { ...stock, priceTiersMismatch: 1, settingsMismatch: 1 },
    'Products, stock, and more on this till are still catching up.',
  ],
  [{ ...stock, pendingErrorsCount: 2 }, 'Some uploads on this till need attention.'],
])('the banner for %j', (details, message) => expect(getAnomalyBannerMessage(details)).toBe(message));

test('a difference from the cloud is watched until the figures agree', async () => {
  // The order matters: the differing count makes the anomaly active, and only then can the
  // agreeing count show that it is cleared.
  for (const [products, isAnomalyActive] of [
    [3, true],
    [0, false],
  ] as const) {
    setLastPullServerCounts({ products }, 's');
    await verifyAfterSyncCycle({ pullSuccess: true, storeId: 's' });
    expect(state()).toMatchObject({ isAnomalyActive });
  }
});

test('the heartbeat tells waiting from parked, and a failed pull is no push', async () => {
  await queueChange('customers', 'a');
  await queueChange('customers', 'b', {}, { sync_status: 'failed' });
  await queueChange('customers', 'c', {}, { sync_status: 'failed', retry_policy_reason: 'needs_review' });
  // The change that needs review counts as failed but not as waiting: 1 pending + 2 failed − 1 for
  // review = 2 waiting.
  expect(
    await buildSyncHealthHeartbeat(skippedResult('manual', 'Pull failed: 500', { status: 'partial' })),
  ).toMatchObject({
    pending_count: 1,
    failed_count: 2,
    waiting_count: 2,
    needs_review_count: 1,
    last_push_at: null,
    divergence_kinds: null,
  });
});

test('attention items come by priority, and only those that the job allows', () => {
  const task = (id: string, priority: number) => ({
    id,
    priority,
    label: id,
    description: '',
    route: '/store' as const,
  });
  const input = {
    isOnline: true,
    isSyncing: false,
    deviceUpdate: false,
    deviceUpdateMessage: null,
    queue: { pending: 1, processing: 0, failed: 0, needsReview: 0 },
    anomalyNeedsAttention: true,
    anomalyHasPendingErrors: false,
    setupTasks: [task('a', 0), task('b', 5)],
    newOrderCount: 1,
    lowStockCount: 1,
    outOfStockCount: 2,
    unreadMessages: 0,
    unreadNotifications: 0,
  };
  const gates = {
    canSeeSetupTasks: true,
    canReadOrders: false,
    canReadInventory: true,
    canReadInbox: true,
    isFieldWorkspace: false,
  };
  const items = buildAttentionItems(input, gates);
  // The priorities are 75, 70, 70, 55 and 50. At the tie, the anomaly stays ahead of 'setup-a'
  // because sync items are built before setup items. The new order is left out because
  // `canReadOrders` is false.
  expect(items.map(({ id }) => id)).toEqual(['setup-b', 'sync-anomaly', 'setup-a', 'sync-pending', 'stock-alerts']);
  expect(items.at(-1)).toMatchObject({ count: 3, description: '2 empty · 1 low' });
  // With nothing pending or failed, only the anomaly item could bring in the sync category, so
  // this tests the rule that drops it when the queue is for a manager alone.
  for (const forManager of [{ needsManager: 1 }, { unknown: 'reading' as const }]) {
    const queue = { ...input.queue, pending: 0, ...forManager };
    const told = buildAttentionItems({ ...input, queue, anomalyHasPendingErrors: true }, gates);
    expect(told.map(({ category }) => category)).not.toContain('sync');
  }
  expect(groupAttentionItems(items).map(({ label }) => label)).toEqual(['Setup', 'Sync', 'Setup', 'Sync', 'Stock']);
});
