// Offered to callers to come: a report's totals by status, and whether it has the quick dates.
import { sumBy } from '#lib/values.ts';
import { REPORT_FRAME_QUICK_DATE_IDS } from './frame/date-presets.ts';
import { statusPlace, statusTitle } from './frame/status-groups.ts';

export const hasQuickDatePresets = (presets: readonly { id: string }[]): boolean =>
  REPORT_FRAME_QUICK_DATE_IDS.every((quick) => presets.some(({ id }) => id === quick));

export function aggregateByStatus<Item>(
  items: readonly Item[],
  labelOf: (item: Item) => string,
  centsOf: (item: Item) => number,
) {
  return [...Map.groupBy(items, (item) => statusTitle(labelOf(item)))]
    .map(([label, members]) => ({ label, cents: sumBy(members, centsOf), count: members.length }))
    .sort((a, b) => statusPlace(a.label) - statusPlace(b.label));
}
