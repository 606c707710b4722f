// Two small controls that say how fresh the data on a screen is, and fetch it now.
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { useSyncAttentionStore } from '#state/sync-attention-store.ts';
import { Button, cx, IconButton, Row, Text, toneColor, useAction } from '#ui/index.ts';
import styles from './sync.module.css';
import { timeText } from './time-text.ts';

interface FreshnessProps {
  /** In place of the freshness text. */
  message?: string | null;
  /**
   * Called after a sync that went through, for instance to let the caller read its data again.
   */
  onSynced?(): void;
}

/**
 * Shared by both controls: it joins the state of the attention store with an action that syncs.
 * The tag serves only to tell in the log which control was pressed.
 */
function useFreshness(tag: string, { message, onSynced }: FreshnessProps) {
  const isStale = useSyncAttentionStore((state) => state.hasPendingPull);
  const lastSyncAt = useSyncAttentionStore((state) => state.lastSyncAt);
  const sync = useAction(async () => {
    try {
      await triggerForegroundSync();
      // Runs only when the sync before it did not throw.
      onSynced?.();
    } catch (error) {
      // The error ends here, so useAction sees a finished action and the user gets no message from
      // it.
      console.error(`[${tag}] Sync failed`, error);
    }
  });
  // An empty message counts as none and gives way to the freshness text.
  const text =
    message || (isStale ? 'Sync needed — data may be stale.' : `Synced. Last checked: ${timeText(lastSyncAt)}`);
  return { ...sync, isStale, text };
}

/**
 * Takes showSyncAction out of the props, so the hook gets only what concerns freshness. Without
 * the button the bar still shows its dot and text.
 */
export function SyncStatusBar({ showSyncAction = true, ...props }: FreshnessProps & { showSyncAction?: boolean }) {
  const { run, busy, isStale, text } = useFreshness('SyncStatusBar', props);
  return (
    <Row wrap justify="end">
      <span className={styles.dot} style={{ background: toneColor(isStale ? 'warning' : 'primary') }} />
      <Text role="status" variant="sm" tone="muted" className={styles.grow}>
        {text}
      </Text>
      {showSyncAction && (
        <Button
          size="sm"
          variant="ghost"
          icon="sync-outline"
          title="Sync now"
          needsNetwork
          loading={busy}
          onPress={run}
        />
      )}
    </Row>
  );
}

/**
 * An icon has no room for the text, so the text goes into the label. Unlike in the bar, a message
 * of the caller's turns the dot to warning even when the data is fresh.
 */
export function HeaderSyncButton(props: FreshnessProps) {
  const { run, busy, isStale, text } = useFreshness('HeaderSyncButton', props);
  return (
    <IconButton
      icon="sync-outline"
      variant="framed"
      label={`Sync. ${text}`}
      aria-description="Runs a foreground sync"
      className={styles.square}
      loading={busy}
      onPress={run}
    >
      <span
        className={cx(styles.dot, styles.corner)}
        style={{ background: toneColor(props.message || isStale ? 'warning' : 'success') }}
      />
    </IconButton>
  );
}
