/*
 * Offers the shared quick intervals as the date presets of reports, with a check for their ids.
 */
import { INTERVAL_SELECT_QUICK_IDS, intervalSelectOptions } from '#ui/index.ts';

export const REPORT_FRAME_QUICK_DATE_IDS = INTERVAL_SELECT_QUICK_IDS;

export type QuickDateId = (typeof REPORT_FRAME_QUICK_DATE_IDS)[number];

export const REPORT_FRAME_DATE_PRESETS = intervalSelectOptions(REPORT_FRAME_QUICK_DATE_IDS);

export const isReportFrameQuickDateId = (id: unknown): id is QuickDateId =>
  REPORT_FRAME_QUICK_DATE_IDS.some((quick) => quick === id);

/**
 * A missing choice counts as the default, so the badge shows nothing for it.
 */
export const dateFilterBadgeCount = (selectedId?: string | null, defaultId?: string | null): number =>
  !selectedId || selectedId === defaultId ? 0 : 1;
