/*
 * Pins down the figures and texts of the field home: the weekly comparison, goals and rates, the
 * next stop, the category mix, unpaid orders, report scope, typed input and day labels. The tests
 * build their rows by hand and pass the date or the rep's position in, so results do not hang on
 * today. Tables of short strings and lists hold many cases side by side, and an expected text
 * often checks order and content at once.
 */
import { expect, test } from 'vitest';
import { shiftIsoWeekday } from '#lib/offered.ts';
import { daysInMonthKey, shiftMonthKey } from '#lib/trade/field/calendar.ts';
import {
  countPlannedRouteStops,
  deriveWeeklyGoal,
  fieldworkRates,
  resolveTargetGoals,
} from '#lib/trade/field/goals.ts';
import { maskMoneyGoalInput, selectFieldRepOutstandingOrders } from '../offered.ts';
import * as input from '../plan/goal-input.ts';
import { storeFieldReportScope } from '../reports/access.ts';
import { rankNextStop, shopDirectionsUrl } from './next-stop.ts';
import { buildCandidatePool, type CandidateRow, formatPlannedTime, relativeDayLabel } from './route.ts';
import { bucketMixSlices } from './sales-reads.ts';
import { buildSparkline, fieldHomeWindows } from './windows.ts';

/**
 * Months count from 0, so 2 is March. Noon as the default keeps a day well clear of midnight in
 * local time.
 */
const at = (day: number, hour = 12, minute = 0) => new Date(2025, 2, day, hour, minute);

test('the week so far is held against the same days of last week', () => {
  // Monday and Tuesday made 200 last week and 247 this week, which is 23.5 percent more. The 9000
  // of last Wednesday must stay out, as this week has not got that far.
  const takings = [
    [10, 150],
    [11, 50],
    [12, 9000],
    [17, 200],
    [18, 47],
  ].map(([day, cents]) => ({ atIso: at(day!).toISOString(), cents: cents! }));
  const tuesday = fieldHomeWindows(at(18));
  expect(buildSparkline(takings, tuesday, true)).toEqual({
    bars: [
      { label: 'Mon', valueCents: 200 },
      { label: 'Tue', valueCents: 47 },
    ],
    todayIndex: 1,
    deltaPercent: 23.5,
  });
  expect(buildSparkline(takings, tuesday, false).deltaPercent).toBeNull();
  // 2 March 2025 is a Sunday: its week began in February, yet the month label follows the day
  // itself.
  expect(fieldHomeWindows(at(2))).toMatchObject({ weekStartDate: '2025-02-24', dayIndex: 6, monthLabel: 'March 2025' });
});

test("a rep's goal of 0 hides the team's, a negative one does not", () => {
  const team = { agent_user_id: null, visits: 40, sales_cents: 900, attendance_pct: 80 };
  const goals = resolveTargetGoals([team, { agent_user_id: 'yaw', visits: 0, sales_cents: -1 }], 'yaw');
  // The fallback works goal by goal: 0 visits is a real goal and stays, -1 gives way to the team's
  // 900, and attendance, which the rep's row lacks, comes from the team. A goal set in neither row
  // is null.
  expect(goals).toMatchObject({ visits: 0, salesCents: 900, attendancePct: 80, visitsPct: null });
});

test('rates count a day once, leave out Sundays and holidays, and fall back on the goal', () => {
  const week = { fromDate: '2025-03-17', toDate: '2025-03-23' };
  // Two starts on the 17th make one day, and the 24th lies outside the week. That leaves 2 days of
  // the 6 that are not Sunday, or 33.3 percent. The visit on Sunday the 23rd still counts as a
  // stop.
  const work = {
    ...week,
    startDayDateKeys: [at(17, 8), at(17, 14), at(19), at(24)].map((day) => day.toISOString()),
    endedVisits: ['17', '23', '24'].map((day) => ({ endedDate: `2025-03-${day}`, productive: day === '17' })),
  };
  // The override for a date beats its weekday: Tuesday's 5 stops become 0, so the plan is Monday's
  // 4, and 2 visits make 50 percent.
  const plan = { weekdayStopCounts: { 1: 4, 2: 5 }, dateOverrideStopCounts: { '2025-03-18': 0 } };
  const plannedStops = countPlannedRouteStops(week.fromDate, week.toDate, plan);
  expect(fieldworkRates({ ...work, plannedStops, visitCountTarget: 8 })).toMatchObject({
    attendancePct: 33.3,
    stops: 2,
    visitsPct: 50,
    productivePct: 50,
  });
  // With nothing planned, the 2 visits are held against the goal of 8; with no goal either, there
  // is no rate.
  expect(fieldworkRates({ ...work, plannedStops: 0, visitCountTarget: 8 }).visitsPct).toBe(25);
  expect(fieldworkRates({ ...work, plannedStops: 0, visitCountTarget: null }).visitsPct).toBeNull();
});

// The owing badge goes to whoever owes most, not to the first debtor in the list: in the second
// case b leads with 500, but c has the badge for 900. In the last case even the nearest shop is 6
// km off, so distance is ignored and a comes before b by name.
test.each<[string, [name: string, meters: number | null, owes: number][], string]>([
  [
    'who owes comes first nearby',
    [
      ['a', 300, 0],
      ['b', 700, 500],
      ['c', 4000, 100],
      ['d', null, 200],
    ],
    'b:owing a:nearest c d',
  ],
  [
    'nearby widens with the nearest',
    [
      ['a', 2000, 0],
      ['b', 5500, 500],
      ['c', 7000, 900],
    ],
    'b a:nearest c:owing',
  ],
  [
    'the nearest debtor takes one badge',
    [
      ['a', 100, 900],
      ['b', 200, 500],
    ],
    'a:nearest b',
  ],
  [
    'a fix far from all is not believed',
    [
      ['b', 6000, 0],
      ['a', 7000, 0],
      ['c', 9000, 5],
    ],
    'c:owing a b',
  ],
])('next stop: %s', (_, shops, expected) => {
  // A degree of latitude is about 111,195 m, so a shop due north of the fix at 0, 0 lies the given
  // distance away. Null stays null and means a shop without a position.
  const rows = shops.map(([name, meters, balanceCents]) => ({
    customerId: name,
    name,
    balanceCents,
    latitude: meters && meters / 111_195,
    longitude: 0,
  }));
  // The rows go in twice, so the expected order holds only if the pool keeps each customer once.
  const candidates = buildCandidatePool([...rows, ...rows] as CandidateRow[], new Map(), 0);
  const ranked = rankNextStop({ candidates, fix: { latitude: 0, longitude: 0 } });
  expect(ranked.shops.map(({ name, badge }) => (badge ? `${name}:${badge}` : name)).join(' ')).toBe(expected);
});

test('what has no category stays last in the mix', () => {
  const rows = [
    [null, null, 900],
    ['x', null, 50],
    ['a', 'Rice', 10],
    ['b', 'Oil', 20],
  ] as const;
  // An id without a name joins the rows without either: 50 and 900 make 950. That is the largest
  // slice and still comes last.
  const mix = bucketMixSlices(
    rows.map(([categoryId, categoryName, amountCents]) => ({ categoryId, categoryName, amountCents })),
  );
  expect(mix.slices.map(({ label, amountCents }) => `${label} ${amountCents}`)).toEqual([
    'Oil 20',
    'Rice 10',
    'Other 950',
  ]);
});

test("only the unpaid orders of a rep's customers are followed up, newest first", () => {
  // The id doubles as the order date, so 4 is the newest. Its customer id has spaces around it and
  // must still match.
  const order = (id: string, customerId: string, buyerPaid = false) => ({ id, customerId, buyerPaid, orderDate: id });
  const orders = [order('1', 'mine'), order('2', 'other'), order('3', 'mine', true), order('4', ' mine ')];
  expect(selectFieldRepOutstandingOrders(orders, new Set(['mine'])).map(({ id }) => id)).toEqual(['4', '1']);
});

// The right to view staff wins over the right to create visits, and the latter gives a scope only
// to a user whose id is not blank.
test.each([
  [['reports:view_staff', 'visits:create'], 'yaw', 'store'],
  [['visits:create'], 'yaw', 'own'],
  [['visits:create'], ' ', 'none'],
  [['sales:read'], 'yaw', 'none'],
])('%j as "%s" sees the reports of: %s', (rights, userId, scope) => {
  expect(storeFieldReportScope({ can: (area, action) => rights.includes(`${area}:${action}`), userId }).scope).toBe(
    scope,
  );
});

// The masks mend text while it is typed: 93 is held to 23, so '930' becomes '23:0', and '12:'
// keeps its colon. The parsers are strict instead: '1.234' and '7:30' are invalid, while blank
// text gives null, meaning no goal. Money is parsed to whole cents, so 19.99 must come out as 1999
// in spite of floating point.
test.each([
  [
    input.maskPlannedTimeInput,
    ['7', '0730', '25:99', '930', '1:5', '12:'],
    ['07', '07:30', '23:59', '23:0', '01:5', '12:'],
  ],
  [maskMoneyGoalInput, ['1,234.567', '.', '1.2.3', ''], ['1234.56', '0.', '1.23', '']],
  [input.parseMoneyGoalInput, ['12.', '1.234', '19.99', ''], [1200, 'invalid', 1999, null]],
  [input.parsePctGoalInput, ['101', '100', '-1', ' '], ['invalid', 100, 'invalid', null]],
  [input.parsePlannedTimeInput, ['23:59', '24:00', '7:30'], ['23:59', 'invalid', 'invalid']],
  [formatPlannedTime, ['9:30:00', 'soon', at(1, 7, 5).toISOString()], ['09:30', null, '07:05']],
])('typed text %#', (read, texts, expected) => {
  // The arrow passes the text alone; map would otherwise hand its index to the function as a
  // second argument.
  expect(texts.map((text) => read(text))).toEqual(expected);
});

test('the calendar wraps, and days are told by midnight', () => {
  expect([shiftIsoWeekday(1, -1), shiftIsoWeekday(7, 1), shiftMonthKey('2025-01', -1)]).toEqual([7, 1, '2024-12']);
  // February 2025 has 28 days, so a monthly 3000 gives 750 for seven of them. A malformed month
  // gives null.
  expect([daysInMonthKey('2024-02'), deriveWeeklyGoal(3000, '2025-02'), deriveWeeklyGoal(5, 'x')]).toEqual([
    29,
    750,
    null,
  ]);
  // Now is 00:01 on Friday the 21st, so two minutes earlier is already yesterday. Four days back
  // gets a weekday, eight days back a date.
  const labels = [at(20, 23, 59), at(17), at(13)].map((day) => relativeDayLabel(day.toISOString(), +at(21, 0, 1)));
  expect(labels).toEqual(['Yesterday', 'Monday', '13 Mar']);
});

test('directions start from the rep when their place is known', () => {
  const trip = { latitude: 6.7, longitude: -1.6, origin: { latitude: 6, longitude: -1 } };
  expect(shopDirectionsUrl({ ...trip, platform: 'ios' })).toMatch(/\?saddr=6%2C-1&daddr=6.7%2C-1.6$/);
  // Without an origin the parameter is left out altogether, not sent empty.
  expect(shopDirectionsUrl({ ...trip, origin: null, platform: 'web' })).toMatch(/dir\/\?api=1&destination=6.7%2C-1.6$/);
});
