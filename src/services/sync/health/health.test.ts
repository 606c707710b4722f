/*
 * Checks how uploads and sync cycles are put into words, listed and remembered. The first two
 * tables of cases call the wording functions directly with plain objects; most later tests queue
 * rows or log cycles first and then read them back through the list, the share text or the audit.
 * The last two work on shared state, the sync events and two stores, so there the order of the
 * calls is what is tested. Several tests expect exact lists, so rows left over from an earlier
 * test would break them.
 */
import { beforeEach, expect, test } from 'vitest';
import { insertRow } from '#db/rows.ts';
import { nowIso, toIso } from '#lib/time.ts';
import { type SyncStatus, skippedResult } from '#services/outbox/cycle-result.ts';
import { publishQueueSummaryToEvents } from '#services/outbox/summary.ts';
import { syncEvents } from '#services/outbox/sync-events.ts';
import { useQuickFixStore } from '#state/quick-fix-store.ts';
import { useSyncAttentionStore } from '#state/sync-attention-store.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { insertUnsentSale, queueChange } from '#tests/outbox.ts';
import { listRecentSyncActivity, logSyncAudit } from './audit.ts';
import { summarizeQueuedChange } from './change-summary.ts';
import { getDiagnosticsSnapshot } from './diagnostics.ts';
import { buildOwnerSyncShareText } from './share-text.ts';
import { getOwnerSyncStatusSnapshot, listOutboundStatusItems } from './status.ts';
import { blockedUploadCopy, explainStoppedUpload } from './stopped-uploads.ts';

useTestDatabase();
// `void` keeps the hook from returning anything: vitest would await a promise and run a returned
// function as teardown.
beforeEach(() => void resetDevice());

/**
 * The second name looks like an id, and the first case expects it to be passed over. Of the other
 * four, three are named and one is left for “and 1 more”.
 */
const items = ['Rice', 'deadbeef01', 'Oil', 'Soap', 'Tea'].map((name) => ({ name, quantity: 1.5 }));

// Each case gives the entity type, the payload, and the title and detail expected. 1250 cents
// become 12.50, 3.2504 is shortened to 3.25, `not_required` gives way to “Open”, and an id behind
// a reason is cut off. A null detail means that there is nothing to add, as for a paid sale.
test.each([
  [
    'transactions',
    { transaction: { total_cents: 1250, payment_method: 'Mobile-Money', payment_status: 'pending' }, items },
    '₵12.50 · Mobile Money',
    'Waiting for payment · Rice ×1.5, Oil ×1.5, Soap ×1.5, and 1 more',
  ],
  ['sales', { payment_status: 'paid' }, 'Sale', null],
  [
    'inventory',
    { quantity_before: 5, quantity_after: 3.2504, reason: 'damaged_goods' },
    'Stock change',
    '5 → 3.25 · Damaged Goods',
  ],
  ['orders', { fulfillment_status: 'not_required', status: 'open' }, 'Order', 'Open'],
  ['customers', { is_active: 0 }, 'Customer', 'Removed on this device. The name was not kept with this upload.'],
  ['inventory', { reason: 'Sale 013429ae-3fe0-4861-b4df-68dd0ea75d5a' }, 'Stock change', 'Sale'],
  ['store_settings', {}, 'Settings of the outlet', null],
  [
    'product_categories',
    { name: 'Grains', deleted_at: '2026-01-01' },
    'Shelf label “Grains”',
    'Removed on this device',
  ],
])('a waiting change of %s in words', (entityType, payload, title, detail) => {
  expect(summarizeQueuedChange(entityType, 'update', payload)).toEqual({ title, detail });
});

// Each state names only what differs from the row built below. The labels must come in the order
// in which the actions are offered.
test.each([
  [
    { entityType: 'customers', operation: 'delete', retryPolicyReason: 'server_fault' },
    /could not process this customer/,
    ['Stop waiting'],
  ],
  [
    { retryPolicyReason: 'non_retriable', lastError: 'OFF_CATALOG_LISTING' },
    /not on this outlet’s catalog/,
    ['Leave it on this phone'],
  ],
  [
    { retryPolicyReason: 'version_conflict' },
    /already saved a newer version/,
    ['Don’t send again', 'Try sending again'],
  ],
  [{ lastError: 'no such table: x' }, /no such table/, ['Update this phone']],
  [
    { lastError: 'TypeError: x is null' },
    /could not accept this change/,
    ['Try sending again', 'Leave it on this phone'],
  ],
])('a stopped upload %j is explained', (state, paragraph, actions) => {
  const row = { entityType: 'products', operation: 'update', willUpload: false, ...state };
  expect(blockedUploadCopy(row)).toMatch(paragraph);
  expect(explainStoppedUpload(row)?.actions.map((action) => action.label)).toEqual(actions);
});

test('the list of uploads shows failures first, named from local rows or from earlier uploads', async () => {
  // No row is put in customers for `gone`, so the name “Ama” can only come from the outbox.
  await insertUnsentSale('t1', { total_cents: 900, payment_method: 'cash', customer_id: 'gone' });
  await insertRow('transaction_items', {
    id: 'l',
    transaction_id: 't1',
    product_name: 'Rice',
    quantity: 2,
    created_at: nowIso(),
  });
  // Already synced, and therefore not listed, yet it still serves as the source of the name.
  await queueChange('customers', 'gone', { name: 'Ama' }, { sync_status: 'synced' });
  await queueChange('transactions', 'store-1:t1');
  // This newer upload carries no name. The search goes from new to old and passes over it, so it
  // reaches “Ama” in the older row.
  await queueChange(
    'customers',
    'gone',
    {},
    { operation: 'delete', sync_status: 'failed', push_attempts: 6, outbox_author_token: 'secret' },
  );
  // The third open upload, one more than the limit of 2 below, so the list has to report that it
  // was cut.
  await queueChange('products', 'p1');
  await insertRow('stores', { id: 'store-1', name: 'Lagos', currency_code: 'NGN' });
  // The removal was queued after the sale but comes first, because failed rows sort ahead of
  // pending ones.
  expect(await listOutboundStatusItems(2)).toMatchObject({
    truncated: true,
    items: [
      { entityLabel: 'Ama', willUpload: false, customerRemoval: true },
      { entityLabel: '₦9.00 · Cash', detail: 'Ama · Rice ×2', willUpload: true, hold: null },
    ],
  });
  // An update id of `embedded` is not printed, so the app line ends after 1.2. The two pending
  // uploads are the sale and the product.
  const text = buildOwnerSyncShareText(await getOwnerSyncStatusSnapshot(), { appVersion: '1.2', updateId: 'embedded' });
  expect(text).toContain('Device: —\nApp: 1.2\n\nSummary\n- Pending upload: 2\n');
  expect(text).toContain('- [pending] create transactions ₦9.00 · Cash — Ama · Rice ×2 id=store-1:t1 created=');
  // The token sits in the queue row itself and must not reach a text that the owner sends away.
  expect(text).not.toContain('secret');
});

// Only a create with no sign of an online copy may be called local to the phone. A server copy in
// the conflict hint, an error that speaks of another device, or an update each point to a record
// that is online already.
test.each([
  ['create', {}, 'Busy', 'This change is still only on this phone.'],
  ['create', { conflict_hint: { server: { id: 'k1' } } }, 'Busy', 'Online already has a saved copy.'],
  ['create', {}, 'Needs review: another device already recorded a collection.', 'Online already has a saved copy.'],
  ['update', {}, 'Busy', 'Online already has a saved copy.'],
] as const)('a parked payment is said to be online only when it is (%#)', async (operation, payload, error, where) => {
  const parked = { sync_status: 'failed', retry_policy_reason: 'needs_review', push_attempts: 6 } as const;
  await queueChange('credit_transactions', 'k1', payload, { ...parked, operation, last_error: error });
  expect((await listOutboundStatusItems()).items[0]?.hold?.where).toBe(where);
});

test('the audit keeps the newest 500 cycles, and a failure leaves the time of the last good one', async () => {
  // 501 cycles are one more than the audit keeps, and only the last one fails. The index serves as
  // the time.
  for (let at = 1; at <= 501; at += 1) {
    await logSyncAudit(
      skippedResult('manual', undefined, { status: at > 500 ? 'failed' : 'success', timestamp: toIso(at) }),
    );
  }
  // Asking for 999 shows that 500 is the limit of what is stored, not of the request. The newest
  // comes first, and the oldest left is 2, since 1 was dropped.
  const activity = await listRecentSyncActivity(999);
  expect([activity.length, activity[0]?.outcome, activity.at(-1)?.timestamp]).toEqual([500, 'failed', toIso(2)]);
  // Cycle 501 failed, so the last push stays at 500. It carried no message, hence the general
  // “Sync failed”.
  expect(await getDiagnosticsSnapshot()).toMatchObject({ lastPushAt: toIso(500), lastFailureMessage: 'Sync failed' });
});

test('the list of cycles tells why one failed in words for the till', async () => {
  const message = 'Pull failed: API rate limit cooldown active (~30s). Skipping request.';
  const fault = { uploads: false, downloads: true, cause: 'it is busy and asks this till to wait' };
  await logSyncAudit(skippedResult('manual', message, { status: 'partial', fault }));
  const reason = 'Nothing new arrived from online: it is busy and asks this till to wait.';
  expect(await listRecentSyncActivity()).toMatchObject([{ errorMessage: message, reason }]);
});

test('a day offline leaves the cycles before it in the audit', async () => {
  const log = (at: number, status: SyncStatus, message?: string) =>
    logSyncAudit(skippedResult('manual', message, { status, timestamp: toIso(at) }));
  await log(1, 'success');
  await log(2, 'skipped', 'Throttled');
  // The 27 offline skips, 3 to 29, must shrink to the newest one, while the throttled skip at 2 is
  // kept.
  for (let at = 3; at < 30; at += 1) await log(at, 'skipped', 'Device is offline');
  const activity = await listRecentSyncActivity();
  expect(activity.map(({ timestamp }) => timestamp)).toEqual([29, 2, 1].map((at) => toIso(at)));
});

test('health outlives a restart, and recovers once the outbox is clean', async () => {
  syncEvents.emit(true);
  for (let failure = 0; failure < 6; failure += 1) syncEvents.recordSyncFailure();
  // Stands for the restart: the error has to survive it, but the syncing flag must not.
  syncEvents.init();
  expect(syncEvents.getState()).toMatchObject({ status: 'error', isSyncing: false });
  await publishQueueSummaryToEvents();
  expect(syncEvents.getState().status).toBe('healthy');
});

test('a repair that the user has sent away stays away until the trouble is over', () => {
  const attention = useSyncAttentionStore.getState();
  const opens = () => {
    attention.markPendingPull('schema_drift');
    return useQuickFixStore.getState().visible;
  };
  expect(opens()).toBe(true);
  // After a dismissal the same report must not bring the repair back; clearing the pending pull
  // lets the next report open it again.
  useQuickFixStore.getState().dismiss();
  expect(opens()).toBe(false);
  attention.clearPendingPull();
  expect(opens()).toBe(true);
});
