import { useLayoutEffect } from 'react';
import { create } from 'zustand';

const useFooters = create(() => ({ count: 0 }));

const count = (by: number) => useFooters.setState((all) => ({ count: all.count + by }));

/** For what stands at the thumb. A screen that was left has ended its effects, so its footers do not count. */
export function useAsFooter(isFooter = true): void {
  useLayoutEffect(() => {
    if (!isFooter) return;
    count(1);
    return () => count(-1);
  }, [isFooter]);
}

/** Whether a footer is in view, whose place a phone's tabs would take. */
export const useHasFooter = (): boolean => useFooters((all) => all.count > 0);
