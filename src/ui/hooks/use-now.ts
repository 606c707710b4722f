import { useEffect, useState } from 'react';
import { nowMs } from '#lib/time.ts';

/** The time, and a redraw with each new one. In a component of its own it leaves the page around it alone. */
export function useNow(everyMs: number): number {
  const [now, setNow] = useState(nowMs);
  useEffect(() => {
    const tick = () => setNow(nowMs());
    const timer = setInterval(tick, everyMs);
    tick();
    return () => clearInterval(timer);
  }, [everyMs]);
  return now;
}
