// How a report is being looked at, and what that means for the cloud and for a saved view.
import { addCalendarDay, businessDateInTimezone, isCalendarDay, tillBusinessRange } from '#lib/calendar/index.ts';
import { DAY_MS, nowMs } from '#lib/time.ts';
import type { ReportQuery } from './api.ts';
import {
  DEFAULT_PIVOT_COL_DIMS,
  DEFAULT_PIVOT_MEASURES,
  DEFAULT_PIVOT_ROW_DIMS,
  type PivotLayout,
} from './pivot-layout.ts';
import type { SavedQuery, SavedView } from './saved-views.ts';

export interface ReportView extends PivotLayout {
  preset: NonNullable<SavedQuery['preset']>;
  /** While both are set they take the place of the preset. */
  from: string | null;
  to: string | null;
  /** Null is every outlet. */
  outletIds: string[] | null;
  audience: SavedQuery['audience'];
  channel: SavedQuery['channel'];
  compare: boolean;
  agentId: string | null;
  fieldsHidden: boolean;
  collapsedGroups: string[];
  /**
   * The updated_at of the saved view this was restored from, or null for a fresh view.
   */
  savedViewAt: string | null;
}

/**
 * The days are compared as text, which follows the calendar as long as the year comes first:
 * 2025-02-28 is before 2025-03-01. A range of a single day is valid.
 */
export const isValidCustomDateRange = (from: string | null, to: string | null): boolean =>
  isCalendarDay(from) && isCalendarDay(to) && from <= to;

/** Days that are still to come would slow the pace of sales. */
export function daysSoFar(
  { preset, from, to }: Pick<ReportView, 'preset' | 'from' | 'to'>,
  timezone: string | null,
  now = nowMs(),
): number {
  if (!from || !to) return tillBusinessRange(preset, timezone, now).dates.length;
  const today = businessDateInTimezone(now, timezone);
  // Both ends count, hence the 1 added. From 1 to 30 September, asked on the 3rd, the end is
  // pulled back to the 3rd and the result is 2 + 1 = 3. A range that lies wholly ahead would come
  // out at zero or less, so it is held at 1.
  return Math.max(1, (Date.parse(to < today ? to : today) - Date.parse(from)) / DAY_MS + 1);
}

/** On the first of a month hardly anything has sold in it yet. */
const OF_LAST_30_DAYS = ['cover_reorder', 'dead_stock'];

function last30Days(): Pick<ReportView, 'from' | 'to'> {
  const today = businessDateInTimezone(nowMs());
  // Going back 29 days gives 30, since today is one of them.
  return { from: addCalendarDay(today, -29), to: today };
}

/**
 * The reports in OF_LAST_30_DAYS get explicit dates, which win over the preset. The preset is
 * filled in all the same, so there is one to fall back on when the dates are cleared.
 */
export const freshReportView = (reportId: string): ReportView => ({
  preset: reportId === 'field_agent_run' ? 'today' : 'thisMonth',
  ...(OF_LAST_30_DAYS.includes(reportId) ? last30Days() : { from: null, to: null }),
  outletIds: null,
  audience: null,
  channel: null,
  compare: false,
  agentId: null,
  rowDims: DEFAULT_PIVOT_ROW_DIMS,
  colDims: DEFAULT_PIVOT_COL_DIMS,
  measures: DEFAULT_PIVOT_MEASURES,
  fieldsHidden: false,
  collapsedGroups: [],
  savedViewAt: null,
});

/**
 * An absent list stays undefined, while an empty text gives an empty list. restoreReportView needs
 * the difference: only an absent list of dimensions or measures is replaced by the default.
 */
const split = (list: string | null | undefined) => list?.split(',').filter(Boolean);

// A group is known by its name, which may hold a comma: "Gari, loose".
const escapeGroup = (name: string) => name.replace(/[%,]/g, encodeURIComponent);
/**
 * Undoes escapeGroup in a single pass. The percent sign is escaped along with the comma, so a name
 * that itself holds "%2C" is stored as "%252C" and comes back unchanged.
 */
const unescapeGroup = (name: string) => name.replace(/%2[5C]/g, decodeURIComponent);

export function restoreReportView(reportId: string, saved: SavedView | null): ReportView {
  const fresh = freshReportView(reportId);
  if (saved?.report_id !== reportId) return fresh;
  const { query } = saved;
  // The list of outlets comes first, and the single store_id serves only when that list is absent
  // or empty. If neither names an outlet, the view is of all outlets.
  const outletIds = split(query.store_ids || query.store_id);
  return {
    preset: query.preset ?? 'thisMonth',
    from: query.from ?? null,
    to: query.to ?? null,
    outletIds: outletIds?.length ? outletIds : null,
    audience: query.audience,
    channel: query.channel,
    compare: query.compare === true,
    agentId: query.agent_id ?? null,
    rowDims: split(query.row_dims) ?? fresh.rowDims,
    colDims: split(query.col_dims) ?? fresh.colDims,
    measures: split(query.measures) ?? fresh.measures,
    fieldsHidden: query.fields_hidden === true,
    collapsedGroups: split(query.collapsed_groups)?.map(unescapeGroup) ?? [],
    savedViewAt: saved.updated_at,
  };
}

/**
 * Sends either the dates or the preset, not both. A view saved with dates therefore holds no
 * preset, and restoreReportView gives it thisMonth. Flags that are off become undefined instead of
 * false.
 */
export const reportQueryOf = (reportId: string, view: ReportView) =>
  ({
    ...(view.from && view.to ? { from: view.from, to: view.to } : { preset: view.preset }),
    store_ids: view.outletIds?.join(),
    audience: view.audience,
    channel: view.channel,
    compare: view.compare || undefined,
    agent_id: view.agentId ?? undefined,
    ...(reportId === 'pivot_builder' && {
      row_dims: view.rowDims.join(),
      col_dims: view.colDims.join(),
      measures: view.measures.join(),
    }),
  }) satisfies ReportQuery;

/**
 * Adds to the cloud query what matters only on screen. The outlets are already in store_ids, so
 * store_id stays null. Groups are escaped before they are joined, or a comma in a name would split
 * it on reading.
 */
export const savedQueryOf = (reportId: string, view: ReportView): SavedQuery => ({
  ...reportQueryOf(reportId, view),
  store_id: null,
  fields_hidden: view.fieldsHidden || undefined,
  collapsed_groups: view.collapsedGroups.map(escapeGroup).join(),
});
