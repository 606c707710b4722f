import { type KeyboardEvent, type PointerEvent, useRef } from 'react';
import styles from './resize-handle.module.css';
import { clampMasterShare, DEFAULT_MASTER_SHARE, usableWidth } from './split-share.ts';

const CLICK_DRIFT_PX = 4;
const DOUBLE_CLICK_MS = 350;
const KEY_STEPS: Record<string, number> = { ArrowLeft: -0.02, ArrowRight: 0.02 };

interface ResizeHandleProps {
  share: number;
  splitWidth: number;
  onShareChange: (share: number) => void;
  onShareCommit?: (share: number) => void;
}

export function MasterDetailResizeHandle({ share, splitWidth, onShareChange, onShareCommit }: ResizeHandleProps) {
  const drag = useRef<{ x: number; share: number } | null>(null);
  const lastRelease = useRef(-Infinity);

  function settleOn(next: number) {
    const limited = clampMasterShare(next, splitWidth);
    onShareChange(limited);
    onShareCommit?.(limited);
  }

  function press(event: PointerEvent) {
    if (event.button !== 0) return;
    // Or the drag would select the text that it passes over.
    event.preventDefault();
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { x: event.pageX, share };
  }

  function move({ pageX }: PointerEvent) {
    if (!drag.current) return;
    const next = drag.current.share + (pageX - drag.current.x) / usableWidth(splitWidth);
    onShareChange(clampMasterShare(next, splitWidth));
  }

  function release({ pageX, timeStamp }: PointerEvent) {
    if (!drag.current) return;
    const travel = pageX - drag.current.x;
    const reset = Math.abs(travel) < CLICK_DRIFT_PX && timeStamp - lastRelease.current < DOUBLE_CLICK_MS;
    settleOn(reset ? DEFAULT_MASTER_SHARE : drag.current.share + travel / usableWidth(splitWidth));
    lastRelease.current = reset ? -Infinity : timeStamp;
    drag.current = null;
  }

  function cancel() {
    drag.current = null;
    onShareCommit?.(share);
  }

  function step({ key }: KeyboardEvent) {
    const by = KEY_STEPS[key];
    if (by) settleOn(share + by);
    else if (key === 'Enter') settleOn(DEFAULT_MASTER_SHARE);
  }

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
      onPointerDown={press}
      onPointerMove={move}
      onPointerUp={release}
      onPointerCancel={cancel}
      onKeyDown={step}
    />
  );
}
