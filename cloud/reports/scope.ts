// What a report is asked about: which outlets, and which of their days.

import {
  addCalendarDay,
  businessDateInTimezone,
  businessDaysBounds,
  isCalendarDay,
  previousTillBusinessRange,
  tillBusinessRange,
} from '#lib/calendar/index.ts';
import { DAY_MS, parseTimeMs } from '#lib/time.ts';
import type { Right } from '#lib/trade/people/rights.ts';
import { normalizeStoreTargets } from '#lib/trade/people/store-targets.ts';
import type { JsonRecord } from '#lib/values.ts';
import type { Call } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { invalid } from '../core/refusal.ts';
import type { Row } from '../core/tables.ts';
import { type Actor, actorsInBusiness, can, missingRight, noAccess } from '../members/access.ts';

export interface OutletDays {
  store: Row<'stores'>;
  first: string;
  last: string;
  fromIso: string;
  /** The first instant after the last day. */
  toIso: string;
  dayOf(time: string | null): string;
}

export interface ReportScope {
  cloud: Cloud;
  query: Call['query'];
  outlets: OutletDays[];
  /** Whether the caller holds the right at each of the outlets. */
  holds(right: Right): boolean;
}

export interface ReportAnswer {
  rows: JsonRecord[];
  /** Beside, or in place of, the sums of the rows. */
  totals?: JsonRecord;
  kpis?: JsonRecord;
  columns?: JsonRecord[];
  /** How the figures are to be read. */
  basis?: string;
  /** They are of this moment, whatever the period. */
  isOfNow?: boolean;
}

export type ReportReader = (scope: ReportScope) => ReportAnswer;

export const commaList = (text: string | undefined): string[] => [...new Set(text?.split(',').filter(Boolean))];

export const dayCount = ({ first, last }: Pick<OutletDays, 'first' | 'last'>): number =>
  (Date.parse(last) - Date.parse(first)) / DAY_MS + 1;

function daysOf(store: Row<'stores'>, first: string, last: string): OutletDays {
  const { startIso: fromIso, endExclusiveIso: toIso } = businessDaysBounds(first, last, store.timezone);
  return {
    store,
    first,
    last,
    fromIso,
    toIso,
    dayOf: (time) => businessDateInTimezone(parseTimeMs(time) ?? 0, store.timezone),
  };
}

const presetOf = (query: Call['query']) => query.preset || 'thisMonth';

/** Dates go before the preset; an end that is not given is the preset's. */
export function askedDays({ cloud, query }: Pick<Call, 'cloud' | 'query'>, store: Row<'stores'>): OutletDays {
  for (const name of ['from', 'to']) {
    if (query[name] && !isCalendarDay(query[name])) throw invalid(name, 'Choose a valid date.');
  }
  const { start, end } = tillBusinessRange(presetOf(query), store.timezone, cloud.now());
  const last = query.to || end;
  const first = query.from || start;
  if (first > last) throw invalid('to', 'The end date cannot be before the start date.');
  return daysOf(store, first, last);
}

/** One outlet's days, for somebody who may see all of them. */
export function wholeScope(cloud: Cloud, store: Row<'stores'>, from: string, to: string): ReportScope {
  const query = { from, to };
  return { cloud, query, outlets: [askedDays({ cloud, query }, store)], holds: () => true };
}

export function priorScope(scope: ReportScope): ReportScope {
  const { cloud, query } = scope;
  const outlets = scope.outlets.map((days) => {
    const { store, first } = days;
    if (query.from || query.to) return daysOf(store, addCalendarDay(first, -dayCount(days)), addCalendarDay(first, -1));
    const { start, end } = previousTillBusinessRange(presetOf(query), store.timezone, cloud.now());
    return daysOf(store, start, end);
  });
  return { ...scope, outlets };
}

/**
 * The outlets at which the caller holds `right`. One that was asked for by name is never left out silently, nor one
 * that lacks a right of `atEach`: a file would then hold less than the screen.
 */
export function scopeOf(call: Call, right: Right, ...atEach: Right[]): ReportScope {
  const { cloud, query } = call;
  const asked = commaList(query.store_ids || query.store_id);
  let actors: Actor[] = actorsInBusiness(call, call.params.merchantId).filter(
    ({ store }) => asked.length === 0 || asked.includes(store.id),
  );
  if (actors.length < asked.length) throw noAccess('not_member');
  actors = actors.filter((actor) => can(actor, right));
  if (actors.length < Math.max(1, asked.length)) throw missingRight(right);
  const lacking = atEach.find((other) => actors.some((actor) => !can(actor, other)));
  if (lacking) throw missingRight(lacking);
  const outlets = actors
    .filter(({ store }) => !query.audience || normalizeStoreTargets(store.target).some((id) => id === query.audience))
    .map(({ store }) => askedDays(call, store));
  return { cloud, query, outlets, holds: (other) => actors.every((actor) => can(actor, other)) };
}

/** Runs `sql` for each outlet with `@store`, `@catalog`, `@from`, `@to` and `@channel`. A row's `at` gives its `date`. */
export function readOutlets<T extends object>(
  { cloud, query, outlets }: ReportScope,
  sql: string,
  more: Record<string, string> = {},
) {
  return outlets.flatMap(({ store, fromIso, toIso, dayOf }) => {
    const values = {
      store: store.id,
      catalog: store.catalog_id,
      from: fromIso,
      to: toIso,
      channel: query.channel || null,
      ...more,
    };
    return cloud.db.all<T & { at?: string }>(sql, values).map((row) => ({
      ...row,
      store_id: store.id,
      store_name: store.name,
      ...(row.at && { date: dayOf(row.at) }),
    })) as (T & { store_id: string; store_name: string; date: string })[];
  });
}

export const percent = (part: number, whole: number): number | null =>
  whole > 0 ? Math.round((part / whole) * 1000) / 10 : null;

export const average = (sum: number, count: number): number => (count > 0 ? Math.round(sum / count) : 0);

export const groupsOf = <T>(items: readonly T[], keyOf: (item: T) => unknown) =>
  [...Map.groupBy(items, keyOf).values()] as [T, ...T[]][];
