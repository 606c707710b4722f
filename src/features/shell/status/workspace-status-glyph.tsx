/*
 * Draws the workspace status as a coloured glyph. As a badge it is only looked at; as a button, a
 * press opens what the indicator points to and a long press opens the review of all issues. Both
 * forms take their look from the same hook.
 */
import type { CSSProperties } from 'react';
import { router } from '#platform/navigation.ts';
import { showInfoToast } from '#platform/toast.ts';
import { ATTENTION_REVIEW_ROUTE } from '#services/sync/health/attention-items.ts';
import { Icon, Tooltip, toneColor, toneInk, useLongPress } from '#ui/index.ts';
import { STOCK_ALERTS_HREF } from './indicator.ts';
import styles from './status.module.css';
import { useWorkspaceStatusIndicator } from './use-workspace-status-indicator.ts';

const LONG_PRESS_MS = 450;

interface GlyphProps {
  /** A badge sits on the corner of another icon, and only while something needs a look. */
  variant?: 'badge' | 'standalone';
  /**
   * True shows the glyph as syncing even while the sync store says that nothing runs.
   */
  extraSyncing?: boolean;
}

/**
 * Leaving `variant` out gives the button, the same as 'standalone'.
 */
export function WorkspaceStatusGlyph({ variant, extraSyncing }: GlyphProps) {
  const { kind, tone, icon, label, detailMessage, actionHref } = useWorkspaceStatusIndicator({ extraSyncing });
  const longPress = useLongPress(() => router.push(ATTENTION_REVIEW_ROUTE), LONG_PRESS_MS);
  // The cast is needed because CSSProperties does not know custom properties.
  const colours = { '--tone': toneColor(tone), '--ink': toneInk(tone) } as CSSProperties;
  const turning = kind === 'syncing';

  if (variant === 'badge') {
    if (kind === 'healthy') return null;
    return (
      <span role="img" aria-label={label} className={styles.badge} style={colours}>
        <Icon name={icon} size={8} turning={turning} />
      </span>
    );
  }
  function open(): void {
    // With no target, showOnPress makes the tooltip answer the press.
    if (!actionHref) return;
    router.push(actionHref);
    if (actionHref === STOCK_ALERTS_HREF) showInfoToast('Some products are low or out of stock.');
  }

  return (
    <Tooltip text={`${detailMessage}\nLong-press to review all issues`} showOnPress={!actionHref}>
      <button
        type="button"
        aria-label={label}
        aria-description={`${detailMessage} Long press to review all issues.`}
        className={styles.button}
        onClick={open}
        {...longPress}
      >
        <span className={styles.disc} style={colours}>
          <Icon name={icon} size={18} turning={turning} />
        </span>
      </button>
    </Tooltip>
  );
}
