// An outlet's order desk runs Solo ("tickets") or Team ("assignment"); each has pages that the other lacks.
import { type FulfilmentMode, isFulfilmentMode } from '#state/fulfillment-mode-store.ts';

export const FULFILMENT_MODE_OPTIONS = [
  { value: 'tickets', label: 'Solo', accessibilityLabel: 'Solo fulfilment, tickets' },
  { value: 'assignment', label: 'Team', accessibilityLabel: 'Team fulfilment, warehouse lists' },
] as const;

const TEAM_REPORTS = ['warehouse-list-report', 'packing-list-report', 'delivery-schedule-report'];

/**
 * Only pages that belong to one mode are listed. A key that is missing here shows in both.
 */
const MODE_OF_NAV_CHILD = new Map<string, FulfilmentMode>([
  ['orders-serve', 'tickets'],
  ['orders-warehouse-list', 'assignment'],
  ['orders-packing-list', 'assignment'],
  ['orders-delivery-schedule', 'assignment'],
]);

export const defaultFulfilmentMode = (): FulfilmentMode => 'tickets';

/**
 * An override that is not a known mode is ignored, and the default 'tickets' applies.
 */
export const resolveFulfilmentMode = ({ override }: { override?: unknown }): FulfilmentMode =>
  isFulfilmentMode(override) ? override : defaultFulfilmentMode();

export const showsTicketActions = (mode: FulfilmentMode): boolean => mode === 'tickets';

export const showsAssignmentActions = (mode: FulfilmentMode): boolean => mode === 'assignment';

/**
 * An unlisted key falls back to the mode asked about, so it equals itself and is visible.
 */
export const isOrdersNavChildVisible = (key: string, mode: FulfilmentMode): boolean =>
  (MODE_OF_NAV_CHILD.get(key) ?? mode) === mode;

export const filterOrdersNavChildren = <T extends { key: string }>(children: readonly T[], mode: FulfilmentMode): T[] =>
  children.filter(({ key }) => isOrdersNavChildVisible(key, mode));

/**
 * The orders tab is to be marked as current on these routes. The first three hold in both modes,
 * and the rest are the pages of the given mode.
 */
export const ordersParentMatchRoutes = (mode: FulfilmentMode): string[] => [
  '/(tabs)/orders',
  '/orders',
  '/order-history-report',
  ...(showsTicketActions(mode)
    ? ['/(tabs)/serve', '/serve', '/(tabs)/quick-serve', '/quick-serve']
    : TEAM_REPORTS.map((report) => `/${report}`)),
];

/**
 * Drops the query and empty parts, so '/(tabs)/serve?id=1' gives '(tabs)' and 'serve'.
 */
const segmentsOf = (path: string): string[] => path.replace(/\?.*/s, '').split('/').filter(Boolean);

/**
 * Only the last segment counts: '/orders/serve' matches and '/serve/12' does not.
 */
export const isTicketsFulfilmentPath = (path: string): boolean =>
  ['serve', 'quick-serve'].includes(segmentsOf(path).at(-1) ?? '');

/**
 * Here a segment at any depth counts, and a report name may be just a part of it, while 'packing'
 * must be the whole segment.
 */
export const isAssignmentFulfilmentPath = (path: string): boolean =>
  segmentsOf(path).some((segment) => segment === 'packing' || TEAM_REPORTS.some((report) => segment.includes(report)));

export const isFulfilmentPathHidden = (path: string, mode: FulfilmentMode): boolean =>
  showsTicketActions(mode) ? isAssignmentFulfilmentPath(path) : isTicketsFulfilmentPath(path);
