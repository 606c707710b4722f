import { useRef, useState, useSyncExternalStore } from 'react';
import { isAsking, onAsking } from '#platform/alerts.ts';

/**
 * Runs `action` one at a time: a press while it is running does nothing. It is not `busy` while it asks the user.
 * Its failures are the action's to show.
 */
export function useAction<Args extends unknown[]>(action: (...args: Args) => unknown) {
  const [busy, setBusy] = useState(false);
  // `busy` changes only with the next render, and a double tap or a scanner's Enter can arrive before that.
  const running = useRef(false);

  const isWaiting = useSyncExternalStore(onAsking, () => running.current && isAsking());

  async function run(...args: Args): Promise<void> {
    if (running.current) return;
    running.current = true;
    setBusy(true);
    try {
      await action(...args);
    } finally {
      running.current = false;
      setBusy(false);
    }
  }

  return { run, busy: busy && !isWaiting };
}
