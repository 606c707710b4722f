// The most urgent thing to know about this device and its outlet, as one colour and one glyph.
import type { Path } from '#platform/navigation.ts';
import {
  isForManagerAlone,
  type QueueCounts,
  resolveSyncQueueKind,
  syncQueueHeadline,
} from '#services/sync/health/queue-kind.ts';
import type { Attention } from '#state/attention-store.ts';
import {
  getPendingPullUserMessage,
  isDeviceUpdateAttention,
  type SyncAttentionReason,
} from '#state/sync-attention-store.ts';
import type { IconName, Tone } from '#ui/index.ts';

/**
 * Everything the choice rests on is handed in, so a test can set up a state with a plain object.
 */
export interface IndicatorInput
  extends Pick<Attention, 'stockAlerts' | 'unreadMessages' | 'unreadNotifications' | 'setupTasks' | 'anomaly'> {
  isOnline: boolean;
  isSyncing: boolean;
  /** Signed in on this device alone: nothing syncs until the passcode is given. */
  needsPasscode?: boolean;
  /**
   * Together with the reason 'offline' this raises no concern in syncConcern; with a null reason
   * it still does.
   */
  hasPendingPull: boolean;
  reason: SyncAttentionReason | null;
  upgradeMessage: string | null;
  summary: QueueCounts;
}

/**
 * The keys are the kinds: Indicator takes its `kind` from them, so a new kind needs its look here
 * first. `as const` keeps each tone and icon a literal, which lets them fit Tone and IconName.
 */
const LOOKS = {
  storage: { tone: 'danger', icon: 'alert-circle', label: 'This device needs a repair' },
  syncing: { tone: 'warning', icon: 'sync', label: 'Syncing in progress' },
  offline: { tone: 'danger', icon: 'cloud-offline', label: "You're offline" },
  update: { tone: 'warning', icon: 'refresh', label: 'Reload needed to keep syncing' },
  sync: { tone: 'warning', icon: 'sync', label: 'Sync needed' },
  alerts: { tone: 'danger', icon: 'notifications', label: 'Attention needed' },
  tasks: { tone: 'primary', icon: 'sparkles', label: 'Setup tasks remaining' },
  multiple: { tone: 'danger', icon: 'alert-circle', label: 'Multiple items need attention' },
  healthy: { tone: 'success', icon: 'sync', label: 'Connected' },
} as const;

export interface Indicator {
  kind: keyof typeof LOOKS;
  tone: Tone;
  icon: IconName;
  label: string;
  detailMessage: string;
  /** What a press opens. */
  actionHref: Path | null;
}

/**
 * Without an href a press leads nowhere, and the glyph shows its tooltip on the press instead.
 */
const indicator = (kind: Indicator['kind'], detailMessage: string, actionHref: Path | null = null): Indicator => ({
  kind,
  ...LOOKS[kind],
  detailMessage,
  actionHref,
});

/** Where low stock leads. Nothing there says by itself why a press on the bell went to it. */
export const STOCK_ALERTS_HREF = '/(tabs)/inventory';

const SYNC_NEEDED = 'Sync needed. Tap Sync in the workspace menu.';

/**
 * Keeps the keys with a truthy value, in the order written: { 'stock alerts': 2, messages: 0,
 * notifications: 1 } gives 'stock alerts' and 'notifications'.
 */
const namesOf = (flags: Record<string, unknown>) => Object.keys(flags).filter((name) => flags[name]);

/** Why sync needs attention; null when it doesn't. */
function syncConcern(input: IndicatorInput): string | null {
  // A device update has already had its own indicator by the time this runs, so it is left out
  // here.
  const kind = resolveSyncQueueKind({ ...input, deviceUpdate: false });
  if (kind !== 'healthy' && kind !== 'reading')
    return `${syncQueueHeadline(kind, input.summary)}. Open Sync for details.`;
  // Uploads that wait for a manager alone are nothing this user can settle, so they raise no
  // concern.
  if (input.anomaly === 'uploads' && !isForManagerAlone(input.summary))
    return 'Uploads need attention. Open Sync for details.';
  if (input.anomaly === 'stock') return 'Location stock is still catching up. Open Sync for details.';
  // Stands before the pending pull, so that a missing passcode is told even when no pull is
  // waiting.
  if (input.needsPasscode) return SYNC_NEEDED;
  if (!input.hasPendingPull || input.reason === 'offline') return null;
  return getPendingPullUserMessage(input.reason, input.upgradeMessage) ?? SYNC_NEEDED;
}

/**
 * A missing passage of text falls back to a general one, and 'client_upgrade_required' changes the
 * label alone.
 */
function updateIndicator({ reason, upgradeMessage }: IndicatorInput): Indicator {
  const update = indicator(
    'update',
    getPendingPullUserMessage(reason, upgradeMessage) ?? 'This app needs a refresh to keep syncing.',
  );
  return reason === 'client_upgrade_required' ? { ...update, label: 'Reload needed to update the app' } : update;
}

export function resolveIndicator(input: IndicatorInput): Indicator {
  // The first four checks each end the choice, so their order is their urgency. This one must stay
  // ahead of syncing and offline, which would otherwise hide it.
  if (input.summary.unknown === 'unreadable')
    return indicator('storage', `${syncQueueHeadline('unreadable', input.summary)}.`, '/sync');
  if (input.isSyncing) return indicator('syncing', 'Syncing store updates…');
  if (!input.isOnline)
    return indicator('offline', "You're offline. Cash sales still work and will sync when you're back online.");
  if (input.hasPendingPull && isDeviceUpdateAttention(input.reason)) return updateIndicator(input);

  const { stockAlerts, unreadMessages: messages, unreadNotifications: notifications } = input;
  // Undefined when the list is empty, which namesOf then drops. Further tasks are not mentioned.
  const [task] = input.setupTasks;
  const sync = syncConcern(input);
  // The three counts make one group. Stock 2 and messages 1 give 'stock alerts & messages', which
  // is still a single concern, and all zeros give an empty string.
  const alerts = namesOf({ 'stock alerts': stockAlerts, messages, notifications }).join(' & ');
  const alertsHref = messages || notifications ? '/(tabs)/notifications' : STOCK_ALERTS_HREF;
  const concerns = namesOf({ 'setup tasks': task, alerts, sync });
  // Two concerns out of three must include a task or an alert, so one of these two routes fits.
  // With an alert and a sync concern there is no task, and alertsHref is taken.
  if (concerns.length > 1) {
    return indicator('multiple', `Needs attention: ${concerns.join(', ')}.`, task?.route ?? alertsHref);
  }
  if (task) return indicator('tasks', `Setup still needed: ${task.label}.`, task.route);
  if (alerts) return indicator('alerts', `${alerts} need attention.`, alertsHref);
  return sync ? indicator('sync', sync, '/sync') : indicator('healthy', 'Connected — store sync is healthy.');
}
