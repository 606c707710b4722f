/*
 * Turns touches on a scrolling element into a pull distance and a refresh. A start point is kept
 * for a single finger that lands at the top, moves turn into `pulled`, and lifting at the full
 * distance runs `onRefresh`. Without `onRefresh`, `handlers` is falsy too.
 */
import { type TouchEvent, useRef, useState } from 'react';
import { clamp } from '#lib/values.ts';

export const PULL_TO_REFRESH_PX = 56;

/** A finger that pulls down from the very top, and lets go far enough, refreshes. */
export function usePullToRefresh(onRefresh: (() => unknown) | undefined) {
  const start = useRef<{ x: number; y: number } | null>(null);
  const [pulled, setPulled] = useState(0);
  const [refreshing, setRefreshing] = useState(false);

  function reset() {
    start.current = null;
    setPulled(0);
  }

  const handlers = onRefresh && {
    onTouchStart({ touches, target, currentTarget }: TouchEvent) {
      // A touch in a dialog opened from here arrives too.
      const atTop = currentTarget.scrollTop <= 0 && currentTarget.contains(target as Node);
      const finger = touches.length === 1 && atTop && !refreshing ? touches[0] : undefined;
      start.current = finger ? { x: finger.clientX, y: finger.clientY } : null;
    },
    onTouchMove({ touches, currentTarget }: TouchEvent) {
      const finger = touches[0];
      if (!start.current || !finger) return;
      // Half the travel counts: 80 px down gives 40, and it takes 112 px to reach 56.
      const down = finger.clientY - start.current.y;
      const sideways = Math.abs(finger.clientX - start.current.x) > Math.max(down, 10);
      if (sideways || currentTarget.scrollTop > 0) reset();
      else setPulled(clamp(down / 2, 0, PULL_TO_REFRESH_PX));
    },
    async onTouchEnd() {
      // `pulled` below is still this render's value, so clearing the state first does not lose it.
      reset();
      if (pulled < PULL_TO_REFRESH_PX) return;
      setRefreshing(true);
      try {
        await onRefresh();
      } finally {
        setRefreshing(false);
      }
    },
    onTouchCancel: reset,
  };

  return { handlers, pulled, refreshing };
}
