/*
 * Passes the network status on to a component, holding back bad news for a moment while good news
 * goes through at once.
 */
import { useEffect, useState } from 'react';
import { getCachedNetworkStatus, type NetworkStatus, subscribeToNetworkStatus } from './network.ts';

export const OFFLINE_CHROME_HOLD_MS = 400;

/** The network status for screens: a brief drop is never shown, so that no banner flickers. */
export function useNetworkStatus(): NetworkStatus {
  const [shown, show] = useState(getCachedNetworkStatus);
  useEffect(() => {
    let hold: ReturnType<typeof setTimeout> | undefined;
    function apply(status: NetworkStatus) {
      if (status.isOnline) {
        clearTimeout(hold);
        // Without this reset, `??=` below would see the old timer and never start another.
        hold = undefined;
        show(status);
      } else {
        // Further offline reports do not prolong a running wait. When it ends, the status is read
        // afresh.
        hold ??= setTimeout(() => show(getCachedNetworkStatus()), OFFLINE_CHROME_HOLD_MS);
      }
    }
    // Catches a change that came between the first render and this effect.
    apply(getCachedNetworkStatus());
    const unsubscribe = subscribeToNetworkStatus(apply);
    return () => {
      clearTimeout(hold);
      unsubscribe();
    };
  }, []);
  return shown;
}
