/*
 * Checks which state wins in resolveIndicator. Each row lays a few overrides over a calm device
 * and expects one kind, a fragment of the detail message and the target of a press. Rows with two
 * conditions at once pin the order, such as an unreadable queue shown ahead of being offline.
 */
import { expect, test } from 'vitest';
import { type IndicatorInput, resolveIndicator } from './indicator.ts';

/**
 * Every count is zero, so a row spells out just the counts it is about.
 */
const NONE = { pending: 0, processing: 0, failed: 0, needsReview: 0 };
/**
 * Nothing in this input asks for attention, so what a row changes is what decides its result.
 */
const CALM: IndicatorInput = {
  isOnline: true,
  isSyncing: false,
  hasPendingPull: false,
  reason: null,
  upgradeMessage: null,
  summary: NONE,
  stockAlerts: 0,
  unreadMessages: 0,
  unreadNotifications: 0,
  setupTasks: [],
  anomaly: null,
};
const setupTasks = [{ label: 'Add products', description: '', route: '/products' as const }];

test.each<[Partial<IndicatorInput>, string, string, string | null]>([
  [
    { isOnline: false, summary: { ...NONE, unknown: 'unreadable' } },
    'storage',
    'can’t be read on this device',
    '/sync',
  ],
  [{ isSyncing: true, isOnline: false }, 'syncing', 'Syncing', null],
  [{ isOnline: false, summary: { ...NONE, pending: 4 } }, 'offline', 'Cash sales still work', null],
  [{ hasPendingPull: true, reason: 'schema_drift', setupTasks }, 'update', 'repair this device', null],
  [{ hasPendingPull: true, reason: 'offline' }, 'healthy', 'Connected', null],
  [{ hasPendingPull: true, reason: 'unknown' }, 'sync', 'Tap Sync in the workspace menu', '/sync'],
  [{ needsPasscode: true }, 'sync', 'Tap Sync in the workspace menu', '/sync'],
  [{ summary: { ...NONE, failed: 1 } }, 'sync', '1 change is still uploading. Open Sync', '/sync'],
  [{ summary: { ...NONE, failed: 3, needsReview: 2 } }, 'sync', '2 changes need your choice', '/sync'],
  [{ anomaly: 'uploads' }, 'sync', 'Uploads need attention', '/sync'],
  [{ anomaly: 'uploads', summary: { ...NONE, needsManager: 1 } }, 'healthy', 'Connected', null],
  [{ stockAlerts: 2 }, 'alerts', 'stock alerts need attention.', '/(tabs)/inventory'],
  [{ stockAlerts: 2, unreadMessages: 1 }, 'alerts', 'stock alerts & messages need', '/(tabs)/notifications'],
  [{ setupTasks }, 'tasks', 'Setup still needed: Add products.', '/products'],
  [{ setupTasks, unreadNotifications: 3 }, 'multiple', 'setup tasks, alerts.', '/products'],
  [{ stockAlerts: 1, anomaly: 'stock' }, 'multiple', 'alerts, sync.', '/(tabs)/inventory'],
])('%j shows as %s', (state, kind, detail, actionHref) => {
  // stringContaining lets a row hold just the telling part of a message. toMatchObject compares
  // the listed fields alone, so tone, icon and label can change without failing a row.
  expect(resolveIndicator({ ...CALM, ...state })).toMatchObject({
    kind,
    detailMessage: expect.stringContaining(detail),
    actionHref,
  });
});
