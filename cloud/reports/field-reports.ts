// The Sales Reps' work. A visit's figures are reckoned by the same SQL as on the rep's device.

import { parseTimeMs } from '#lib/time.ts';
import { wallClock } from '#lib/time-zone.ts';
import { type Asked, inDays, WORK_UNDONE_AT, wasWorkOn } from '#lib/trade/field/dated-money-sql.ts';
import {
  COUNTED_ONCE,
  COUNTED_WHEN,
  RETURNED_WHEN,
  RETURNS_STAY_IN,
  SENT_LATE,
} from '#lib/trade/field/figure-notes.ts';
import {
  countPlannedRouteStops,
  fieldworkRates,
  goalForDays,
  plannedStopCounts,
  resolveTargetGoals,
} from '#lib/trade/field/goals.ts';
import { UNPRODUCTIVE_REASON_LABELS } from '#lib/trade/field/reasons.ts';
import { takingsSql } from '#lib/trade/field/takings-sql.ts';
import { VISIT_TENDERS } from '#lib/trade/field/visit-tenders.ts';
import { ENDED_BY_SQL, PLANNED_ROUTES_SQL, PRODUCTIVE_VISIT_PRED } from '#lib/trade/field/work-sql.ts';
import { clearingOf } from '#lib/trade/money/ledger-rows.ts';
import { PAYMENT_ENTRIES, type PaymentEntry } from '#lib/trade/money/payment-methods.ts';
import { personName, personNameSql } from '#lib/trade/people/person-name.ts';
import { asRecord, asRecords, firstNumber, firstText, sumBy } from '#lib/values.ts';
import {
  average,
  dayCount,
  groupsOf,
  type OutletDays,
  percent,
  type ReportReader,
  type ReportScope,
  readOutlets,
} from './scope.ts';

/**
 * The fields that sumsOf adds up for a report row. sold_cents and takings_cents are left out,
 * since they overlap these four: each report adds whichever of the two it shows.
 */
const MONEY = ['van_sale_cents', 'collected_cents', 'booked_cents', 'returned_cents'] as const;
/**
 * Each name must also be an alias in moneySql, because moneyOf builds both its column list and its
 * row type from this list.
 */
const SUMS = [...MONEY, 'sold_cents', 'takings_cents'] as const;

/**
 * The columns that readAtVisits selects for whatever it reads. What a caller asks for in `columns`
 * comes on top, through the type parameter.
 */
interface AtVisit {
  at: string;
  visit_id: string;
  agent_id: string;
  agent_name: string;
  customer_id: string;
  customer_name: string;
}

/** SQL: `columns` of the rows `from` that belong to a visit `v` and whose time `at` lies in the period. */
type AskedOfVisits = Record<'at' | 'columns' | 'from', string> & { where?: string };

/** The newest first. */
function readAtVisits<T>(scope: ReportScope, { at, columns, from, where = 'TRUE' }: AskedOfVisits) {
  // Both filters are applied to the rows once read, not in the SQL. An empty filter lets every row
  // through.
  const { agent_id, customer_id } = scope.query;
  // The pieces are spliced into the SQL as they stand, so `from` must provide the alias v and must
  // not use u or c, which the joins here take. The joins to users and customers are outer ones: a
  // visit whose rep or customer has no row stays in, under a general name.
  return readOutlets<AtVisit & T>(
    scope,
    `SELECT ${at} AS at, v.id AS visit_id, v.agent_user_id AS agent_id, coalesce(${personNameSql('u')}, 'Sales Rep') AS agent_name,
       v.customer_id, coalesce(c.name, 'Stop') AS customer_name, ${columns}
     FROM ${from} LEFT JOIN users u ON u.id = v.agent_user_id LEFT JOIN customers c ON c.id = v.customer_id
     WHERE v.store_id = @store AND v.deleted_at IS NULL AND ${at} >= @from AND ${at} < @to AND ${where}`,
  )
    .filter((row) => (!agent_id || row.agent_id === agent_id) && (!customer_id || row.customer_id === customer_id))
    .sort((a, b) => b.at.localeCompare(a.at));
}

/**
 * A visit as the reports use it. dwell_seconds and ended_at are null while the visit has no end.
 */
type Visit = Record<'dwell_seconds' | 'latitude' | 'longitude', number | null> &
  Record<'ended_at' | 'reason', string | null> & { productive: boolean };

/**
 * The day that a time falls on by the outlet's own reckoning, or an empty string if the outlet is
 * not in the scope.
 */
const dayAt = ({ outlets }: ReportScope, storeId: string, time: string): string =>
  outlets.find(({ store }) => store.id === storeId)?.dayOf(time) ?? '';

/**
 * `at` is the SQL time that decides whether a visit lies in the period. By default it is the
 * start; attainmentAt passes ENDED_BY_SQL instead, so there a visit may count in another period
 * than the one it began in.
 */
function visitsOf(scope: ReportScope, at = 'v.started_at') {
  // A visit from 10:00:00 to 10:12:30 has 750 dwell_seconds; without an end the subtraction gives
  // null. Where the visit has no start position, the customer's own coordinates stand in.
  const visits = readAtVisits<Omit<Visit, 'productive'> & { isWork: number; undoneAt: string | null }>(scope, {
    at,
    columns: `v.ended_at, unixepoch(v.ended_at) - unixepoch(v.started_at) AS dwell_seconds, v.unproductive_reason AS reason,
     coalesce(v.start_latitude, c.latitude) AS latitude, coalesce(v.start_longitude, c.longitude) AS longitude,
     ${PRODUCTIVE_VISIT_PRED} AS isWork, ${WORK_UNDONE_AT} AS undoneAt`,
    from: 'agent_visits v',
    where: "v.status <> 'cancelled'",
  });
  // Whether a visit was productive is settled here and not in the SQL, because wasWorkOn has to
  // turn times into days of the visit's outlet. The two raw columns are used up on the way and do
  // not reach the rows.
  return visits.map(({ isWork, undoneAt, ...visit }) => ({
    ...visit,
    productive: wasWorkOn(visit.date, { isWork, undoneAt }, (time) => dayAt(scope, visit.store_id, time)),
  }));
}

const ASKED: Asked = {
  store: '@store',
  sale: 's.visit_id IS NOT NULL',
  entry: 'ct.visit_id IS NOT NULL',
  ...inDays('@from', '@to'),
};

/**
 * A SUM whose filter matches no row is NULL in SQL, so COALESCE turns it into 0 and the sums can
 * be added further.
 */
const sumOf = (what: string, name: string) => `COALESCE(SUM(cents) FILTER (WHERE ${what}), 0) AS ${name}`;

/** A busy month has too many movements to read one by one. Every outlet's day begins at a full quarter of an hour. */
const moneySql = (
  visit: 'visitId' | 'stopId',
) => `SELECT ${visit} AS visitId, MIN(at) AS at, ${sumOf("kind = 'van'", 'van_sale_cents')},
    ${sumOf("kind = 'collected'", 'collected_cents')}, ${sumOf("kind = 'booked'", 'booked_cents')},
    ${sumOf("kind = 'returned'", 'returned_cents')},
    ${sumOf("kind = 'booked' OR kind = 'van' AND bookedAt IS NULL", 'sold_cents')},
    ${sumOf("kind IN ('van', 'collected', 'twice')", 'takings_cents')}
  FROM (${takingsSql(ASKED, 'booked', 'returned')}) GROUP BY 1, unixepoch(at) / 900`;

/** What came and went in the period, whenever the visit was: by who sold it, or by the stop at which it was handed over. */
const moneyOf = (scope: ReportScope, visit: 'visitId' | 'stopId' = 'visitId') =>
  readAtVisits<Record<(typeof SUMS)[number], number>>(scope, {
    at: 'money.at',
    columns: SUMS.map((field) => `money.${field}`).join(),
    from: `(${moneySql(visit)}) money JOIN agent_visits v ON v.id = money.visitId`,
  });

type Money = ReturnType<typeof moneyOf>[number];

/**
 * One total for each field of MONEY, as an object to spread into a row.
 */
const sumsOf = (money: readonly Money[]) =>
  Object.fromEntries(MONEY.map((field) => [field, sumBy(money, (row) => row[field])]));

/**
 * Visits and money come as two lists because they need not match: money may come in on a day
 * without a visit, and a visit may bring none.
 */
function figuresOf(visits: readonly (Visit & AtVisit)[], money: readonly Money[]) {
  // A null dwell becomes an empty list, which flatMap drops, while a dwell of 0 seconds is kept.
  // So visits without an end count in visit_count but do not pull the average down, and if none
  // has ended the average is null rather than 0.
  const dwells = visits.flatMap((visit) => visit.dwell_seconds ?? []);
  return {
    visit_count: visits.length,
    strike_rate: percent(visits.filter((visit) => visit.productive).length, visits.length),
    avg_dwell_seconds: dwells.length > 0 ? average(sumBy(dwells, Number), dwells.length) : null,
    ...sumsOf(money),
    takings_cents: sumBy(money, (row) => row.takings_cents),
  };
}

/** Hours and minutes at the outlet. */
function clockAt({ outlets }: ReportScope, storeId: string, time: string | null): string | null {
  // A time that is missing or cannot be parsed gives null, so a visit still going on has no
  // departure. A wall clock of 09:05:30 is cut to 09:05.
  const ms = parseTimeMs(time);
  const timezone = outlets.find(({ store }) => store.id === storeId)?.store.timezone;
  return ms === null ? null : wallClock(ms, timezone).time.slice(0, 5);
}

/**
 * The type goes straight into the SQL text, which the union of two literals keeps to known words.
 * Each activity comes back as the part to show and its parsed payload, so that a report can make
 * one row or several of it.
 */
const activitiesOf = (scope: ReportScope, type: 'merchandising' | 'stock_count') =>
  readAtVisits<{ activity_id: string; payload: string }>(scope, {
    at: 'a.created_at',
    columns: 'a.id AS activity_id, a.payload',
    from: 'agent_visit_activities a JOIN agent_visits v ON v.id = a.visit_id',
    where: `a.deleted_at IS NULL AND a.activity_type = '${type}'`,
  }).map(({ at, payload, ...row }) => ({
    row: { ...row, recorded_at: `${row.date} ${clockAt(scope, row.store_id, at)}` },
    payload: asRecord(payload),
  }));

/**
 * Anything but a list gives an empty one, and items without text are dropped, so a malformed
 * payload costs its own entries and not the whole report.
 */
const textsOf = (list: unknown): string[] => (Array.isArray(list) ? list.flatMap((item) => firstText(item) ?? []) : []);

/** Of every rep of the outlet, also of one who never set out. The goals are those of the period's first month. */
function attainmentAt(scope: ReportScope, days: OutletDays) {
  const { db } = scope.cloud;
  const { store, first: fromDate, last: toDate } = days;
  // The same scope narrowed to one outlet, so that the shared readers return rows of this store
  // alone.
  const here = { ...scope, outlets: [days] };
  const ended = visitsOf(here, ENDED_BY_SQL);
  const checkIns = readOutlets<{ agent_id: string }>(
    here,
    `SELECT agent_user_id AS agent_id, checkin_at AS at FROM agent_duty_sessions
     WHERE store_id = @store AND deleted_at IS NULL AND checkin_at >= @from AND checkin_at < @to`,
  );
  // Active members give a row to a rep without any work. The set below adds whoever ended a visit
  // or checked in, so a rep who has since left the outlet still appears for the days worked, and
  // nobody appears twice.
  const members = db.where('store_members', { store_id: store.id, role: 'agent', status: 'active', deleted_at: null });
  const reps = new Set([
    ...members.map((member) => member.user_id),
    ...[...ended, ...checkIns].map((row) => row.agent_id),
  ]);
  // From 2024-03-15 this takes 2024-03 and looks up targets with month_start 2024-03-01. A period
  // that runs on into April is still held to March's goals.
  const month = fromDate.slice(0, 7);
  const targets = db.where('agent_targets', { store_id: store.id, month_start: `${month}-01`, deleted_at: null });

  // Without an agent in the query the filter compares each id with itself and so keeps every rep.
  return [...reps]
    .filter((agent_id) => agent_id === (scope.query.agent_id || agent_id))
    .map((agent_id) => {
      const isOwn = (row: { agent_id: string }) => row.agent_id === agent_id;
      const goals = resolveTargetGoals(targets, agent_id);
      // Planned routes are read for each rep separately; countPlannedRouteStops then turns them
      // into a number of stops for the period.
      const planned = plannedStopCounts(db.all(PLANNED_ROUTES_SQL, store.id, agent_id));
      // Check-ins are handed on as one date each, so a day with two check-ins is in the list
      // twice. Visits carry the date they ended, in line with how `ended` was read.
      const rates = fieldworkRates({
        fromDate,
        toDate,
        startDayDateKeys: checkIns.filter(isOwn).map(({ date }) => date),
        endedVisits: ended.filter(isOwn).map(({ date, productive }) => ({ endedDate: date, productive })),
        plannedStops: countPlannedRouteStops(fromDate, toDate, planned),
        visitCountTarget: goalForDays(goals.visits, month, dayCount(days)),
      });
      // Each rate stands beside its goal, so that a reader can compare them without another
      // lookup.
      return {
        agent_id,
        agent_name: personName(db.get('users', agent_id)) ?? 'Sales Rep',
        store_id: store.id,
        store_name: store.name,
        visit_count: rates.stops,
        attendance_pct: rates.attendancePct,
        attendance_goal_pct: goals.attendancePct,
        visits_pct: rates.visitsPct,
        visits_goal_pct: goals.visitsPct,
        productive_pct: rates.productivePct,
        productive_goal_pct: goals.productivePct,
      };
    });
}

export const FIELD_REPORTS = {
  agent_visits(scope) {
    // Both lists are read once for the whole period and then split by day, so the number of
    // queries does not grow with the rows.
    const [visits, money] = [visitsOf(scope), moneyOf(scope)];
    // The key is rep, outlet and day together: a rep who worked at two outlets on one day has two
    // rows.
    const dayOf = (row: { agent_id: string; store_id: string; date: string }) =>
      [row.agent_id, row.store_id, row.date].join();
    const [visitsOn, moneyOn] = [Map.groupBy(visits, dayOf), Map.groupBy(money, dayOf)];
    // Days are gathered from visits and money together. If a customer pays on Tuesday for a visit
    // made on Monday, Tuesday gets a row with a visit_count of 0 and the money in it.
    const days = groupsOf([...visits, ...money], dayOf).sort(([a], [b]) => b.date.localeCompare(a.date));
    const rows = days.map(([day]) => {
      // A phone would show the outlet's name in place of the day.
      const { agent_id, agent_name, date, store_id } = day;
      const of = dayOf(day);
      // A day known from one list may be missing from the other, hence the empty defaults.
      const figures = figuresOf(visitsOn.get(of) ?? [], moneyOn.get(of) ?? []);
      return { agent_id, agent_name, date, store_id, ...figures };
    });
    // Worked out afresh from all visits, because rates cannot be added or averaged over days. With
    // 1 of 1 productive on one day and 0 of 3 on the next, the period has 1 of 4, not the mean of
    // the two days.
    const sums = figuresOf(visits, money);
    return {
      rows,
      totals: sums,
      kpis: sums,
      basis: `${COUNTED_ONCE} ${RETURNS_STAY_IN} ${RETURNED_WHEN} ${COUNTED_WHEN} ${SENT_LATE}`,
    };
  },

  field_agent_run(scope) {
    // Grouped by the stop at which the money was handed over, so a row tells what happened at that
    // door, even if another visit made the sale.
    const money = Map.groupBy(moneyOf(scope, 'stopId'), (row) => row.visit_id);
    // visitsOf gives the newest first; reversed, the rows follow the run in the order it was
    // driven. productive and reason are taken out here so that the spread does not carry them into
    // the row.
    const rows = visitsOf(scope)
      .reverse()
      .map(({ visit_id, at, ended_at, productive, reason, ...stop }) => {
        // A visit can have several money rows, one for each quarter of an hour in which something
        // moved, so they have to be summed.
        const ofVisit = money.get(visit_id) ?? [];
        return {
          id: visit_id,
          ...stop,
          ...sumsOf(ofVisit),
          sold_cents: sumBy(ofVisit, (row) => row.sold_cents),
          arrived_at: clockAt(scope, stop.store_id, at),
          departed_at: clockAt(scope, stop.store_id, ended_at),
        };
      });
    return { rows };
  },

  agent_no_sale_reasons(scope) {
    // Widened to plain string keys, as the stored reason may be one that has no label. Such a
    // reason is shown as it was stored.
    const labels: Record<string, string> = UNPRODUCTIVE_REASON_LABELS;
    const reasonOf = (visit: Visit) => visit.reason ?? 'other';
    // A visit that ends with the day is given a reason whatever was sold there.
    const fruitless = visitsOf(scope).filter((visit) => visit.ended_at && !visit.productive);
    // Grouping and labelling share reasonOf, so visits without a reason and those marked 'other'
    // fall into the same row.
    const rows = groupsOf(fruitless, reasonOf).map((visits) => {
      const reason = reasonOf(visits[0]);
      return { reason, reason_label: labels[reason] ?? reason, visit_count: visits.length };
    });
    // The most frequent reason comes first.
    return { rows: rows.sort((a, b) => b.visit_count - a.visit_count) };
  },

  // Goals and days belong to an outlet, so a rep with two outlets gets a row for each.
  field_target_attainment: (scope) => ({
    rows: scope.outlets.flatMap((days) => attainmentAt(scope, days)),
    basis: `Visits % is of the planned stops; without a route, of the goal up to today. ${SENT_LATE}`,
  }),

  field_merchandising: (scope) => ({
    rows: activitiesOf(scope, 'merchandising').map(({ row, payload }) => {
      // A product noted twice counts once: p1, p1, p2 gives a quantity of 2. A product that is no
      // longer found is listed by its id.
      const names = [...new Set(textsOf(payload.product_ids))].map(
        (id) => scope.cloud.db.get('products', id)?.name ?? id,
      );
      // Photos are not thinned out as the products are, and photo_count includes entries that the
      // gallery leaves out for not being web addresses.
      const photos = textsOf(payload.photo_urls);
      return {
        ...row,
        product: names.join(', '),
        quantity: names.length,
        photo_count: photos.length,
        photo_links: photos.join(' '),
      };
    }),
  }),

  // One row for each photo. photo_index is counted after the filter, so if the first of three
  // entries is no web address, the other two get 0 and 1. Together with the activity's id it makes
  // photo_id unique.
  field_merchandising_gallery: (scope) => ({
    rows: activitiesOf(scope, 'merchandising').flatMap(({ row: { date, ...row }, payload }) =>
      textsOf(payload.photo_urls)
        .filter((url) => /^https?:\/\//i.test(url))
        .map((photo_url, photo_index) => ({
          photo_id: `${row.activity_id}:${photo_index}`,
          ...row,
          photo_index,
          photo_url,
          business_date: date,
        })),
    ),
  }),

  // One row for each counted line. A line without a readable quantity stays in the list with 0.
  field_stock_count: (scope) => ({
    rows: activitiesOf(scope, 'stock_count').flatMap(({ row, payload }) =>
      asRecords(payload.lines).map((line) => ({
        ...row,
        product: firstText(line.name, line.product_id),
        quantity: firstNumber(line.qty) ?? 0,
        unit: firstText(line.uom_name),
      })),
    ),
  }),

  /** Every cheque that was taken is listed, whatever became of it. */
  field_visit_collections: (scope) => ({
    rows: readAtVisits<{ type: PaymentEntry; cheque_details: string | null }>(scope, {
      at: 'ct.created_at',
      columns: 'ct.id AS collection_id, ct.type, abs(ct.amount_cents) AS amount_cents, ct.cheque_details',
      from: 'credit_transactions ct JOIN agent_visits v ON v.id = ct.visit_id',
      where: `ct.deleted_at IS NULL AND ct.type IN ${PAYMENT_ENTRIES.list}`,
    }).map(({ at, date, cheque_details, ...row }) => ({
      ...row,
      tender: VISIT_TENDERS[row.type],
      cheque_status: clearingOf({ type: row.type, cheque_details }),
      recorded_at: `${date} ${clockAt(scope, row.store_id, at)}`,
      business_date: date,
    })),
  }),
} satisfies Record<string, ReportReader>;
