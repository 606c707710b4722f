/*
 * Shows the state of sync as one icon and leads to the place where it can be dealt with. The
 * indicator hook supplies the kind, and that kind picks the icon, the tone, the badge colour and
 * the target of a press.
 */
import { router } from '#platform/navigation.ts';
import type { SyncQueueKind } from '#services/sync/health/queue-kind.ts';
import { openQuickFixAssistant } from '#state/quick-fix-store.ts';
import { cx, Icon, type IconName, Pressable, type Tone, toneColor } from '#ui/index.ts';
import styles from './sync.module.css';
import { useSyncQueueIndicator } from './use-sync-queue-indicator.ts';

/**
 * A Record over every kind, so a new kind fails type checking until it has a look here.
 */
const LOOKS: Record<SyncQueueKind, [IconName, Tone]> = {
  reading: ['cloud-outline', 'neutral'],
  unreadable: ['alert-circle-outline', 'danger'],
  offline: ['cloud-offline-outline', 'danger'],
  device_update: ['refresh-outline', 'warning'],
  review: ['git-compare-outline', 'warning'],
  retry: ['cloud-upload-outline', 'warning'],
  pending: ['cloud-upload-outline', 'primary'],
  syncing: ['cloud-upload-outline', 'primary'],
  healthy: ['cloud-outline', 'neutral'],
};

/** For a page's header: how sync stands, and the way to it. */
export function SyncStatusIcon({ size = 22 }: { size?: number }) {
  const { kind, badgeCount, showBadge, isSpinning, accessibilityLabel, deviceUpdateMessage } = useSyncQueueIndicator();
  const [icon, tone] = LOOKS[kind];

  function open() {
    // Storage that can't be read goes to the assistant, not to the sync screen. For a device
    // update the message decides: with "update" in it the app is to be updated, and otherwise, or
    // without a message, the device repaired.
    if (kind === 'unreadable') openQuickFixAssistant('storage_failed');
    else if (kind !== 'device_update') router.push('/sync');
    else openQuickFixAssistant(deviceUpdateMessage?.includes('update') ? 'update_app' : 'repair_device');
  }

  // A badge for 1 is a bare dot, 2 to 9 show the number, and 10 or more show "9+".
  return (
    <Pressable
      className={styles.square}
      style={{ color: toneColor(tone) }}
      aria-label={accessibilityLabel}
      aria-description="Opens sync status"
      onPress={open}
    >
      <Icon name={icon} size={size} turning={isSpinning} />
      {showBadge && (
        <b
          className={cx(styles.dot, styles.corner)}
          style={{ background: kind === 'review' || kind === 'retry' ? 'var(--warning-fill)' : 'var(--danger-fill)' }}
        >
          {badgeCount > 1 && (badgeCount > 9 ? '9+' : badgeCount)}
        </b>
      )}
    </Pressable>
  );
}
