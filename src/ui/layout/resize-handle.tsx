/*
 * Draws the divider between list and detail and turns drags and keys into a new share of the
 * width. While it moves, only `onShareChange` hears of it; the settled share goes to
 * `onShareCommit` too, both clamped to the current width.
 */
import styles from './resize-handle.module.css';
import { clampMasterShare, DEFAULT_MASTER_SHARE, usableWidth } from './split-share.ts';
import { useResizeDrag } from './use-resize-drag.ts';

interface ResizeHandleProps {
  share: number;
  splitWidth: number;
  onShareChange: (share: number) => void;
  onShareCommit?: (share: number) => void;
}

export function MasterDetailResizeHandle({ share, splitWidth, onShareChange, onShareCommit }: ResizeHandleProps) {
  function settleOn(next: number) {
    const limited = clampMasterShare(next, splitWidth);
    onShareChange(limited);
    onShareCommit?.(limited);
  }

  // One pixel is worth its part of the room beside the divider: at 1016 px, 1000 are left, so
  // 0.001.
  const drag = useResizeDrag({
    value: share,
    initial: DEFAULT_MASTER_SHARE,
    perPixel: 1 / usableWidth(splitWidth),
    perKey: 0.02,
    onMove: (next) => onShareChange(clampMasterShare(next, splitWidth)),
    onSettle: settleOn,
  });

  return (
    <hr
      tabIndex={0}
      aria-orientation="vertical"
      aria-label="Resize list and detail"
      aria-description="Drag to set the list and detail widths. Double-click to reset to half and half."
      aria-valuemin={25}
      aria-valuemax={75}
      aria-valuenow={Math.round(share * 100)}
      className={styles.handle}
      {...drag}
    />
  );
}
