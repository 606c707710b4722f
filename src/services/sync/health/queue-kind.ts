/*
 * Turns the counts of the outbox into the one state that is shown to the user, and into its words.
 * The counts and the condition of the device go through `resolveSyncQueueKind`, and the kind it
 * gives then selects the headline, the detail and whether a badge appears. Headlines take the
 * counts again, because some of them name a number. The functions depend on their arguments alone
 * and keep no state.
 */
import type { SyncQueueSummary } from '#services/outbox/types.ts';

export interface QueueCounts extends Pick<SyncQueueSummary, 'pending' | 'processing' | 'failed' | 'needsReview'> {
  /** The counts say nothing: they are still being read, or can't be. */
  unknown?: 'reading' | 'unreadable';
  /** Wait for an owner or manager, and are in no other count. */
  needsManager?: number;
}

/**
 * Refused uploads are told of where somebody can decide them, and not to a cashier whose manager must. While they are
 * being counted nobody is told yet.
 */
export const isForManagerAlone = ({ needsReview, needsManager = 0, unknown }: QueueCounts): boolean =>
  needsReview === 0 && (needsManager > 0 || unknown === 'reading');

export type SyncQueueKind =
  | NonNullable<QueueCounts['unknown']>
  | 'review'
  | 'retry'
  | 'pending'
  | 'offline'
  | 'device_update'
  | 'syncing'
  | 'healthy';

/**
 * The first condition that holds wins, so the order is the priority. An offline device with 2
 * uploads for review gives `offline`; once it is online and idle, with no device update due, it
 * gives `review`. Unknown counts come first, since the zeros beside them would otherwise read as
 * `healthy`.
 */
export function resolveSyncQueueKind(state: {
  isOnline: boolean;
  isSyncing: boolean;
  deviceUpdate: boolean;
  summary: QueueCounts;
}): SyncQueueKind {
  const { pending, processing, failed, needsReview, unknown } = state.summary;
  if (unknown) return unknown;
  if (!state.isOnline) return 'offline';
  if (state.deviceUpdate) return 'device_update';
  if (state.isSyncing) return 'syncing';
  if (needsReview > 0) return 'review';
  if (failed > 0) return 'retry';
  return pending + processing > 0 ? 'pending' : 'healthy';
}

/** "1 change needs …", "2 changes need …". */
export const countChanges = (count: number, one: string, many = one): string =>
  count === 1 ? `1 change ${one}` : `${count} changes ${many}`;

/**
 * The `Record` type demands an entry for each kind, so a new kind does not compile until it has
 * its words.
 */
const WORDING: Record<SyncQueueKind, { headline(summary: QueueCounts): string; detail: string }> = {
  reading: { headline: () => 'Looking at what waits to upload…', detail: 'This takes a moment.' },
  unreadable: {
    headline: () => 'What waits to upload can’t be read on this device',
    detail: 'Repair this device. Sales that were not sent yet are safe in a copy.',
  },
  offline: {
    headline: () => "You're offline — sales still save on this device.",
    detail: 'Changes will upload when you reconnect.',
  },
  device_update: {
    headline: () => 'This device needs a refresh to keep syncing.',
    detail: 'Tap Fix device if this persists.',
  },
  syncing: { headline: () => 'Syncing now…', detail: 'You can keep selling while this runs.' },
  review: {
    headline: ({ needsReview }) => countChanges(needsReview, 'needs your choice', 'need your choice'),
    detail: 'Open review to pick which version to keep.',
  },
  retry: {
    headline: ({ failed }) => countChanges(failed, 'is still uploading', 'are still uploading'),
    detail: 'We will keep retrying. Tap Sync now to try immediately.',
  },
  pending: {
    headline: ({ pending, processing }) => countChanges(pending + processing, 'waiting to upload'),
    detail: 'Uploads usually finish in the background.',
  },
  healthy: { headline: () => 'All caught up', detail: 'Your sales and stock are up to date on this device.' },
};

export const syncQueueHeadline = (kind: SyncQueueKind, summary: QueueCounts): string => WORDING[kind].headline(summary);

export const syncQueueDetail = (kind: SyncQueueKind): string => WORDING[kind].detail;

/**
 * Takes the first count that isn't zero instead of adding them up: 2 for review, 5 failed and 1
 * pending show 2.
 */
export const syncQueueBadgeCount = ({ needsReview, failed, pending, processing }: QueueCounts): number =>
  needsReview || failed || pending + processing;

/**
 * `unreadable` is not among the exceptions, so it asks for a badge even when its counts are zero.
 */
export const syncQueueShowBadge = (kind: SyncQueueKind): boolean => !['healthy', 'syncing', 'reading'].includes(kind);

const ENTITY_LABELS: Partial<Record<string, string>> = {
  transactions: 'Sale',
  inventory: 'Stock move',
  inventory_adjustments: 'Stock move',
  agent_visits: 'Visit',
  agent_duty_sessions: 'Duty day',
  orders: 'Order',
  customers: 'Customer',
  products: 'Product',
};

/**
 * A type without a label keeps its own name with spaces: `store_settings` becomes “store
 * settings”.
 */
export const entityTypeLabel = (type: string): string => ENTITY_LABELS[type] ?? type.replaceAll('_', ' ');
