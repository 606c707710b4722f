// A sale that carries a visit id was sold from the van; every other one at the till.
import { firstText } from '#lib/values.ts';

export type SaleOrigin = 'field' | 'till';
type SaleOriginFilter = 'all' | SaleOrigin;

export const SALE_ORIGIN_FILTERS: readonly SaleOriginFilter[] = ['all', 'field', 'till'];
export const SALE_ORIGIN_FILTER_LABELS = { all: 'All', field: 'Van', till: 'Till' } as const;
/**
 * The till's wording differs between the two label maps: a record shows "Simple cash register"
 * while the filter shows "Till", so a change to one does not reach the other.
 */
export const SALE_ORIGIN_DISPLAY_LABELS = { field: 'Van', till: 'Simple cash register' } as const;
export const SALE_ORIGIN_ICON_NAMES = { field: 'truck-outline', till: 'cash-register' } as const;
export const SALE_ORIGIN_FILTER_ACCESSIBILITY_LABEL = 'Van or Till filter';

export const normalizeVisitId = (value: unknown): string | null => firstText(value);

/**
 * The origin rests on the normalized id alone, so a null result from `normalizeVisitId` means
 * 'till'.
 */
export const originFromVisitId = (visitId: unknown): SaleOrigin => (normalizeVisitId(visitId) ? 'field' : 'till');

export const saleOriginLabel = (origin: SaleOrigin): string => SALE_ORIGIN_DISPLAY_LABELS[origin];

export const saleOriginIconName = (origin: SaleOrigin) => SALE_ORIGIN_ICON_NAMES[origin];

export const saleOriginFilterLabel = (filter: SaleOriginFilter): string => SALE_ORIGIN_FILTER_LABELS[filter];

/**
 * 'all' has no entry in the icon map, so it is answered here before the lookup and gets no icon.
 */
export const saleOriginFilterIconName = (filter: SaleOriginFilter) =>
  filter === 'all' ? undefined : saleOriginIconName(filter);

export const saleOriginPersonLabel = (name: string | null | undefined, filter: SaleOriginFilter): string =>
  `${saleOriginFilterLabel(filter)} · ${firstText(name) ?? 'Unassigned'}`;

export const saleOriginFilteredEmptyMessage = (filter: SaleOriginFilter): string =>
  filter === 'field'
    ? 'No Van tickets for this range. Van tickets are visit-stamped. Choose All to include Till.'
    : 'No Till tickets for this range. Choose All to include Van.';

export const matchesSaleOriginFilter = (origin: SaleOrigin, filter: SaleOriginFilter): boolean =>
  filter === 'all' || origin === filter;

/**
 * A record's own origin wins over its visit id: { origin: 'till', visitId: 'v1' } passes 'till'
 * and fails 'field'. Only a null or absent origin is worked out from the visit id. The result is a
 * new array in the same order, also for 'all'.
 */
export const filterBySaleOrigin = <T extends { origin?: SaleOrigin | null; visitId?: string | null }>(
  records: readonly T[],
  filter: SaleOriginFilter,
): T[] =>
  records.filter((record) => matchesSaleOriginFilter(record.origin ?? originFromVisitId(record.visitId), filter));
