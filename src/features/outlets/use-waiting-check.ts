import { useEffect, useEffectEvent } from 'react';
import { SECOND_MS } from '#lib/time.ts';
import { usePageActive } from '#ui/index.ts';

const CHECK_EVERY_MS = 15 * SECOND_MS;
/** An invitation is often made while the invited person stands beside the manager. */
export const INVITATION_CHECK_EVERY_MS = 5 * SECOND_MS;

/** A waiting room looks again by itself: whenever it comes into view, and for as long as it stays there. */
export function useWaitingCheck(check: () => unknown, everyMs = CHECK_EVERY_MS): void {
  const active = usePageActive();
  const look = useEffectEvent(() => void check());
  useEffect(() => {
    if (!active) return;
    look();
    const timer = setInterval(look, everyMs);
    return () => clearInterval(timer);
  }, [active, everyMs]);
}
