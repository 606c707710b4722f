import { useEffect } from 'react';
import { useSessionLockStore } from '#state/session-lock-store.ts';

const HOLD_MS = 3000;

const lock = () => useSessionLockStore.getState().lock();

/** Ctrl with the backquote key locks the till, and so does holding that key: anywhere, also in a field or a dialog. */
export function useLockKeys(enabled: boolean): void {
  useEffect(() => {
    if (!enabled) return;
    let hold: ReturnType<typeof setTimeout> | undefined;
    const letGo = () => clearTimeout(hold);

    function onKeyDown(event: KeyboardEvent): void {
      if (event.code !== 'Backquote') return;
      const atOnce = event.ctrlKey || event.metaKey;
      if (atOnce || event.repeat) event.preventDefault();
      if (event.repeat) return;
      letGo();
      if (atOnce) lock();
      else hold = setTimeout(lock, HOLD_MS);
    }

    const removal = new AbortController();
    const { signal } = removal;
    window.addEventListener('keydown', onKeyDown, { capture: true, signal });
    window.addEventListener('keyup', ({ code }) => code === 'Backquote' && letGo(), { capture: true, signal });
    // A key that is let go in another window is never heard of.
    window.addEventListener('blur', letGo, { signal });
    return () => {
      letGo();
      removal.abort();
    };
  }, [enabled]);
}
