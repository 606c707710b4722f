import { useEffect, useEffectEvent } from 'react';
import { SECOND_MS } from '#lib/time.ts';
import { usePageActive } from '#ui/index.ts';

const CHECK_EVERY_MS = 15 * SECOND_MS;

/** A waiting room looks again by itself: whenever it comes into view, and for as long as it stays there. */
export function useWaitingCheck(check: () => unknown): void {
  const active = usePageActive();
  const look = useEffectEvent(() => void check());
  useEffect(() => {
    if (!active) return;
    look();
    const timer = setInterval(look, CHECK_EVERY_MS);
    return () => clearInterval(timer);
  }, [active]);
}
