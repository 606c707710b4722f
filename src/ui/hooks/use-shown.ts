// Screens stay mounted behind `Activity`, which ends their effects when it hides them and starts them anew after.

import { type EffectCallback, useEffect, useEffectEvent, useRef, useState } from 'react';

/** Runs each time the screen is shown, the first time too. What it returns runs when the screen is hidden. */
export function useOnShown(effect: EffectCallback): void {
  const run = useEffectEvent(effect);
  useEffect(() => run(), []);
}

/** Runs each time one comes back to the screen, but not when it is first shown. */
export function useOnShownAgain(callback: () => void): void {
  const wasHidden = useRef(false);
  useOnShown(() => {
    if (wasHidden.current) callback();
    // Strict mode ends and restarts effects within one task; that is no visit.
    let settled = false;
    queueMicrotask(() => {
      settled = true;
    });
    return () => {
      wasHidden.current = settled;
    };
  });
}

/** True while this screen is the one shown and its window is in view: the time to poll or to animate. */
export function usePageActive(): boolean {
  const [active, setActive] = useState(false);
  useEffect(() => {
    const update = () => setActive(document.visibilityState === 'visible');
    update();
    document.addEventListener('visibilitychange', update);
    return () => {
      document.removeEventListener('visibilitychange', update);
      setActive(false);
    };
  }, []);
  return active;
}
