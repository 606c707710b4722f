import type { LocalDb } from '#db/types.ts';
import { businessDaysBounds } from '#lib/calendar/index.ts';
import { loadStoreTimezone } from '#services/reports/store-timezone.ts';

/** Both days are included. */
export interface ReportRange {
  storeId: string;
  fromDate: string;
  toDate: string;
}

export type OwnReportRange = ReportRange & { userId: string | null | undefined };

/** When the first day begins at the outlet, and when the day after the last does. */
export async function rangeBounds({ storeId, fromDate, toDate }: ReportRange, db: LocalDb) {
  const { startIso, endExclusiveIso } = businessDaysBounds(fromDate, toDate, await loadStoreTimezone(storeId, db));
  return [startIso, endExclusiveIso] as const;
}
