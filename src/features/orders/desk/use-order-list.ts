/*
 * Reads the orders of a store from the local database and narrows them for a list with stage
 * counts. Dates, scope and the row limit go into the query itself; origin, search words and stage
 * are applied in memory afterwards, in that order. Once the first rows are shown, a repair of the
 * stored orders runs in the background and reloads the list if it changed something.
 */
import { useCallback, useDeferredValue, useEffect, useMemo, useState } from 'react';
import { whenDatabaseRests } from '#db/rest.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { storeLocalDayBounds, tillBusinessRange } from '#lib/calendar/index.ts';
import type { FulfillmentStage } from '#lib/trade/orders/fulfillment-stage.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { UserError } from '#lib/user-error.ts';
import { loadOrderDesk, repairOrderDesk } from '#services/sales/fulfillment/orders/order-desk.ts';
import type { SalesRecord } from '#services/sales/records/types.ts';
import { filterBySaleOrigin, type SaleOrigin } from '#services/sales/sale-origin.ts';
import type { DayRange } from '#ui/index.ts';
import type { OrderViewer } from '../use-order-viewer.ts';
import { batchLabel, customerTitle, displayStage } from './order-words.ts';

export const DATE_PRESETS = [
  { id: 'all', label: 'All time' },
  { id: 'today', label: 'Today' },
  { id: 'thisWeek', label: 'This Week' },
  { id: 'thisMonth', label: 'This Month' },
  { id: 'lastMonth', label: 'Last Month' },
  { id: 'custom', label: 'Custom' },
] as const;

/**
 * The limit applies to the read, before origin and stage narrow the rows, so a filtered list can
 * show fewer than 200 while older matches remain unread.
 */
const PAGE_SIZE = 200;

export interface OrderFilters {
  search: string;
  origin: 'all' | SaleOrigin;
  stage: 'all' | FulfillmentStage;
  preset: (typeof DATE_PRESETS)[number]['id'];
  /**
   * Counts only under the 'custom' preset; an empty `from` or `to` leaves that side of the window
   * open.
   */
  days: DayRange;
}

export const NO_FILTERS: OrderFilters = {
  search: '',
  origin: 'all',
  stage: 'all',
  preset: 'all',
  days: { from: '', to: '' },
};

/**
 * The start is an ISO text and the end a number of milliseconds. The end day counts in full: if
 * its exclusive bound is 2024-03-06T00:00:00.000Z, taking 1 off gives 2024-03-05T23:59:59.999Z.
 */
function windowOf({ preset, days }: OrderFilters, timeZone: string) {
  if (preset === 'all') return {};
  const { start, end } = preset === 'custom' ? { start: days.from, end: days.to } : tillBusinessRange(preset, timeZone);
  return {
    startDate: start && storeLocalDayBounds(start, timeZone).startIso,
    endDate: end && Date.parse(storeLocalDayBounds(end, timeZone).endExclusiveIso) - 1,
  };
}

const searchTextOf = (order: SalesRecord): string =>
  [customerTitle(order), order.customerPhone, orderNumber(order.id, order.paymentRef), batchLabel(order)]
    .join(' ')
    .toLowerCase();

function failToLoad(cause: unknown): never {
  throw new UserError('Failed to load orders. Please try again.', { cause });
}

export function useOrderList({ storeId, scope }: OrderViewer, filters: OrderFilters, timeZone: string) {
  const [pages, setPages] = useState(1);
  const search = useDeferredValue(filters.search.trim().toLowerCase());
  // A search must also find an order that was closed long ago.
  const query = { storeId, ...scope, ...windowOf(filters, timeZone), limit: search ? undefined : pages * PAGE_SIZE };
  // `query` is a new object on every render, so its JSON text serves as the dependency, and the
  // read repeats only when a value in it differs.
  const desk = useLocalQuery((db) => loadOrderDesk(query, db).catch(failToLoad), [JSON.stringify(query)]);

  const { reload } = desk;
  const isShown = desk.data !== undefined;
  // Waits for the first rows so that the repair does not hold them up. Depending on `isShown`
  // instead of the data keeps newly read rows from starting another repair by themselves.
  useEffect(() => {
    if (!isShown || !storeId) return;
    return whenDatabaseRests(() => void repairOrderDesk(storeId).then((isChanged) => isChanged && reload()));
  }, [isShown, storeId, reload]);

  // Every word must occur somewhere in the order's text, in any order and also as part of a longer
  // word. An empty search skips the matching altogether.
  const found = useMemo(() => {
    const words = search.split(/\s+/);
    const orders = filterBySaleOrigin(desk.data?.orders ?? [], filters.origin);
    return search ? orders.filter((order) => words.every((word) => searchTextOf(order).includes(word))) : orders;
  }, [desk.data, filters.origin, search]);
  // An order for which `displayStage` gives no stage still counts under 'all', so the stage counts
  // need not add up to that total.
  const byStage = useMemo(() => Map.groupBy(found, displayStage), [found]);
  const at = useCallback(
    (stage: OrderFilters['stage']) => (stage === 'all' ? found : (byStage.get(stage) ?? [])),
    [found, byStage],
  );
  const countAt = useCallback((stage: OrderFilters['stage']) => (isShown ? at(stage).length : null), [isShown, at]);

  return {
    desk,
    from: query.startDate || null,
    /** `rows` are those that the filters ask for, and not yet those of a moment ago. */
    isCurrent: !desk.loading && search === filters.search.trim().toLowerCase(),
    rows: at(filters.stage),
    /** Null while they are still being read. */
    countAt,
    // Widens the one read instead of fetching a separate page: the first call raises the limit
    // from 200 to 400. During a search there is no limit to raise.
    showOlder: () => setPages(pages + 1),
  };
}
