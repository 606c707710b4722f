import { useDeferredValue, useEffect, useMemo, useState } from 'react';
import { normalizeSaleIdForMatch } from '#features/orders/returns/perspective.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useStoreTimezone } from '#features/shared/use-store-timezone.ts';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { showWarningToast } from '#platform/toast.ts';
import { isOrderPeriod, type OrderDatePreset, type OrderPeriod } from '#services/reports/orders/date-presets.ts';
import { matchesOrderFilters } from '#services/reports/orders/order-reports-service.ts';
import type { OrderReportStatusKey } from '#services/reports/orders/statuses.ts';
import { searchTextOf } from '#services/reports/orders/ticket-words.ts';
import {
  loadOrderReport,
  type OrderReport,
  type OrderTicket,
  type TicketScope,
} from '#services/reports/orders/tickets.ts';
import type { Loadable } from '#ui/index.ts';

export const SALE_NOT_HERE = "That sale is not on this device, or it is a colleague's that you may not see.";

export interface ViewProps {
  scope: TicketScope;
  /** Listed and opened, whatever the dates. */
  focusSaleId?: string;
  /** Shown first, in place of the view's own period. */
  period?: string;
  /** Which of the view's lists it opens with. */
  list?: string;
  /** Stands in the search at first. */
  search?: string;
}

export interface Place {
  currency: string;
  timeZone: string;
}

interface ViewRules {
  defaultPreset: OrderDatePreset;
  /** Reads what still has to be delivered, however old it is. */
  allToDeliver?: boolean;
  /** Reads only what may still have money to collect. */
  owingOnly?: boolean;
  /** Which tickets belong to the view at all. */
  lists?(row: OrderTicket): boolean;
  /** The statuses that can be chosen. */
  statusKeys?: readonly OrderReportStatusKey[];
  /** Chosen at first, and meant when none is. */
  defaultStatuses?: readonly OrderReportStatusKey[];
}

/** The tickets of one view, and its filters. `rules` must be constants. */
export function useOrderReport({ scope, focusSaleId, period, search }: ViewProps, rules: ViewRules) {
  const [preset, setPreset] = useState<OrderPeriod>(isOrderPeriod(period) ? period : rules.defaultPreset);
  const focusId = normalizeSaleIdForMatch(focusSaleId);
  const { allToDeliver, owingOnly } = rules;
  const wanted = { focusSaleId: focusId, allToDeliver, owingOnly };
  const read = useLocalQuery(
    (db) => loadOrderReport(scope, preset, wanted, db),
    [scope.storeId, scope.cashierId, preset, focusId, allToDeliver],
  );
  useEffect(() => {
    if (read.error) showWarningToast('Could not load this report. Pull to refresh.');
  }, [read.error]);
  // The figures of one period must never stand under the name of another.
  const data = read.loading || read.error ? undefined : read.data;

  return { ...useOrderFilters(scope, rules, { ...read, data }, search), preset, setPreset };
}

type Tickets = Pick<OrderReport, 'orders' | 'institutions' | 'isCapped'> & Partial<Pick<OrderReport, 'sums'>>;

/** The filters and the search alone, for a view that reads its tickets itself. */
export function useOrderFilters<Data extends Tickets>(
  scope: TicketScope,
  rules: Omit<ViewRules, 'defaultPreset'>,
  query: Loadable<Data>,
  searched = '',
) {
  const { data } = query;
  const place: Place = { currency: useTillCurrency(), timeZone: useStoreTimezone(scope.storeId) };
  const initial = { institutionName: null as string | null, statuses: rules.defaultStatuses ?? [] };
  const [filters, setFilters] = useState(initial);
  const [search, setSearch] = useState(searched);

  const listed = useMemo(() => data?.orders.filter((row) => rules.lists?.(row) ?? true) ?? [], [data, rules]);
  const filtered = useMemo(() => {
    const statuses = filters.statuses.length > 0 ? filters.statuses : rules.statusKeys && rules.defaultStatuses;
    return listed.filter((row) => matchesOrderFilters(row, { ...filters, statuses }));
  }, [listed, filters, rules]);
  const needle = useDeferredValue(search).trim().toLowerCase();
  const isSearching = needle !== '';
  const texts = useMemo(
    () => (isSearching ? filtered.map((row) => searchTextOf(row, place.timeZone)) : null),
    [filtered, isSearching, place.timeZone],
  );
  const filterCount =
    Number(filters.institutionName !== null) +
    Number(filters.statuses.toSorted().join() !== initial.statuses.toSorted().join());
  const rows = useMemo(
    () => (texts ? filtered.filter((_, index) => texts[index]?.includes(needle)) : filtered),
    [filtered, texts, needle],
  );

  return {
    place,
    scope,
    rules,
    filters,
    setFilters,
    search,
    setSearch,
    query,
    /** Before the filters. */
    listed,
    /** Before the search. */
    filtered,
    rows,
    filterCount,
    /** All tickets of a period whose list stops. Nobody can search or filter what was added up. */
    sums: isSearching || filterCount > 0 ? null : (data?.sums ?? null),
    resetFilters: () => setFilters(initial),
  };
}

export type OrderReportState = ReturnType<typeof useOrderFilters<Tickets>> &
  Partial<Pick<ReturnType<typeof useOrderReport>, 'preset' | 'setPreset'>>;
