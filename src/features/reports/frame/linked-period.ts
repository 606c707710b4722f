// A link from one report to another takes the period along, so that nobody compares a day with a month.
import { useMemo } from 'react';
import { useRouteParams } from '#features/shell/navigation.tsx';
import { isCalendarDay } from '#lib/calendar/index.ts';
import { nowMs } from '#lib/time.ts';
import { isReportFrameQuickDateId, type QuickDateId } from './date-presets.ts';

export interface LinkedPeriod {
  preset: QuickDateId;
  /** While both are set they take the place of the preset. */
  from: string | null;
  to: string | null;
}

/** `openedAt` tells a new press from the way back to a page where another period has been chosen since. */
export const periodParams = ({ preset, from, to }: LinkedPeriod) => ({ preset, from, to, openedAt: String(nowMs()) });

/** The same object until somebody follows another link. */
export function useLinkedPeriod(): LinkedPeriod | null {
  const { preset, from, to, openedAt } = useRouteParams();
  // biome-ignore lint/correctness/useExhaustiveDependencies: a link that is followed again counts anew
  return useMemo(() => {
    if (!isReportFrameQuickDateId(preset)) return null;
    return isCalendarDay(from) && isCalendarDay(to) ? { preset, from, to } : { preset, from: null, to: null };
  }, [preset, from, to, openedAt]);
}
