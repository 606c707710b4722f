import { useRef, useState } from 'react';

/** Runs `action` one at a time: a press while it is running does nothing. Its failures are the action's to show. */
export function useAction<Args extends unknown[]>(action: (...args: Args) => unknown) {
  const [busy, setBusy] = useState(false);
  // `busy` changes only with the next render, and a double tap or a scanner's Enter can arrive before that.
  const running = useRef(false);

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

  return { run, busy };
}
