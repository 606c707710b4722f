/*
 * Checks the calendar functions against fixed instants: preset ranges, day bounds, formatting,
 * days ago, labels and grouping. The clock and the open outlet's zone are shared by the whole
 * module, so a test that sets them puts them back when it finishes.
 */
import { expect, onTestFinished, test } from 'vitest';
import { groupItemsByDate } from '../offered.ts';
import { setClock } from '../time.ts';
import { setOpenOutletTimezone } from '../time-zone.ts';
import * as calendar from './index.ts';

/**
 * Still 31 March in Accra, which keeps UTC, but 00:30 on 1 April in Lagos, an hour ahead. One
 * instant thus falls in two days and two months.
 */
const LAST_HOUR_OF_MARCH = new Date('2025-03-31T23:30:00Z');
/**
 * The last day of a week that began on Monday 10 March.
 */
const SUNDAY = new Date('2025-03-16T10:00:00Z');

// The last two columns are the first and last day of the range and of the one before it. A current
// range stops at today, so `thisMonth` on 1 April is a single day, while the previous month is
// whole. An unknown or blank zone must still give a range.
test.each([
  ['today', 'Africa/Accra', LAST_HOUR_OF_MARCH, '03-31 03-31', '03-30 03-30'],
  ['today', 'Africa/Lagos', LAST_HOUR_OF_MARCH, '04-01 04-01', '03-31 03-31'],
  ['thisMonth', 'Mars/Olympus', LAST_HOUR_OF_MARCH, '03-01 03-31', '02-01 02-28'],
  ['thisMonth', 'Africa/Lagos', LAST_HOUR_OF_MARCH, '04-01 04-01', '03-01 03-31'],
  ['thisWeek', ' ', SUNDAY, '03-10 03-16', '03-03 03-09'],
  ['thisWeek', 'Africa/Accra', LAST_HOUR_OF_MARCH, '03-31 03-31', '03-24 03-30'],
  ['lastMonth', 'Africa/Accra', SUNDAY, '02-01 02-28', '01-01 01-31'],
])('%s in %s at %s', (preset, zone, now, current, previous) => {
  // Drops the year: "2025-03-31" becomes "03-31".
  const ends = ({ dates }: calendar.TillBusinessRange) => `${dates[0]?.slice(5)} ${dates.at(-1)?.slice(5)}`;
  expect(ends(calendar.tillBusinessRange(preset, zone, now))).toBe(current);
  expect(ends(calendar.previousTillBusinessRange(preset, zone, now))).toBe(previous);
});

test('last week becomes the instants of its Monday and Sunday at the outlet', () => {
  const { startDate, endDate } = calendar.createStoreDatePresetRange('lastWeek', 'Africa/Lagos', SUNDAY);
  // Lagos is an hour ahead of UTC, so Monday 3 March begins at 23:00 UTC on the 2nd, and Sunday
  // ends a millisecond before 23:00 UTC on the 9th.
  expect(calendar.toStoreFilterInstants(startDate, endDate, 'Africa/Lagos')).toEqual({
    startDate: new Date('2025-03-02T23:00:00Z'),
    endDate: new Date('2025-03-09T22:59:59.999Z'),
  });
  expect(calendar.toStoreFilterInstants(null, new Date(Number.NaN), null)).toEqual({ startDate: null, endDate: null });
});

// Days on which the clocks change last 23 or 25 hours. London's 30 March begins at 00:00 UTC and
// the next day at 23:00 UTC, which makes 23.
test.each([
  ['2025-03-30', 'Europe/London', '2025-03-30T00:00:00.000Z', 23],
  ['2025-10-26', 'Europe/London', '2025-10-25T23:00:00.000Z', 25],
  ['2025-04-25', 'Africa/Cairo', '2025-04-24T22:00:00.000Z', 23], // has no midnight
  ['2025-11-02', 'America/Havana', '2025-11-02T04:00:00.000Z', 25], // has two
  ['2025-03-01', 'Pacific/Kiritimati', '2025-02-28T10:00:00.000Z', 24],
])('%s in %s begins at %s and has %i hours', (day, zone, start, hours) => {
  const { startIso, endExclusiveIso } = calendar.storeLocalDayBounds(day, zone);
  expect([startIso, (Date.parse(endExclusiveIso) - Date.parse(startIso)) / 3_600_000]).toEqual([start, hours]);
});

test('a window holds its dates in every zone, and a backward range is its start', () => {
  // Fourteen hours are added on either side: midnight on 1 March goes back to 10:00 on 28
  // February, and the day's last millisecond moves on to 13:59 on 2 March.
  expect(calendar.paddedUtcWindow('2025-03-01', '2025-03-01')).toEqual({
    startIso: '2025-02-28T10:00:00.000Z',
    endIso: '2025-03-02T13:59:59.999Z',
  });
  expect(calendar.listBusinessDates('2025-03-05', '2025-03-01')).toEqual(['2025-03-05']);
});

// An offset in the text is applied: 01:05 at +0100 is 00:05 in Accra. Text that is no time is
// shown as it stands.
test.each([
  ['2025-09-03 01:05:00 +0100', '03 Sep 2025, 00:05'],
  ['2025-02-03 14:05:00+01', '03 Feb 2025, 13:05'],
  ['2025-02-03t14:05:00.5z', '03 Feb 2025, 14:05'],
  ['2025-02-03 14:05:00', '03 Feb 2025, 14:05'],
  ['soon', 'soon'],
])('%s is shown as %s', (stored, shown) => {
  expect(calendar.formatStoreDateTime(stored, 'Africa/Accra')).toBe(shown);
});

test('a time without a zone is shown by the clock of the open outlet, day first and in 24 hours', () => {
  onTestFinished(() => {
    setOpenOutletTimezone(null);
    setClock();
  });
  setClock(() => SUNDAY.getTime());
  setOpenOutletTimezone('Africa/Lagos');
  const shown = (at: string) => [
    calendar.formatStoreDateTime(at),
    calendar.formatStoreTime(at),
    calendar.formatStoreDay(at),
    calendar.formatRecentTime(at),
  ];
  expect(shown('2025-03-15T23:05:00Z')).toEqual(['16 Mar 2025, 00:05', '00:05', '16 Mar', '00:05']);
  // A stored time without an offset is read as UTC, so 13:05 shows as 14:05 in Lagos. The year
  // appears in the short forms because it is not the clock's year.
  expect(shown('2024-09-03 13:05:00')).toEqual(['03 Sep 2024, 14:05', '14:05', '3 Sep 2024', '3 Sep 2024, 14:05']);
  expect(shown('soon')).toEqual(['soon', '', '', 'soon']);
});

test('days ago are midnights of the outlet, however few hours lie between', () => {
  onTestFinished(() => setClock());
  setClock(() => Date.parse('2025-03-16T00:30:00Z'));
  const daysAgo = (at: string) => calendar.calendarDaysAgo(at, 'Africa/Accra');
  const times = [
    '2025-03-16T00:10:00Z',
    '2025-03-15T23:50:00Z',
    '2025-03-14T17:00:00Z',
    '2025-03-16T09:00:00Z',
    'soon',
  ];
  // 23:50 is only 40 minutes before the clock's 00:30, yet a midnight lies between, so it counts
  // as 1. A later time on the same day is 0.
  expect(times.map(daysAgo)).toEqual([0, 1, 2, 0, null]);
  // In Lagos the two instants are 00:50 and 01:30 on the same day.
  expect(calendar.calendarDaysAgo('2025-03-15T23:50:00Z', 'Africa/Lagos')).toBe(0);
});

// A label without a year takes it from `SUNDAY`, and "(Yesterday)" outweighs the date printed
// before it. Days are checked only against 1 to 31, so 31 February passes and 32 does not.
test.each([
  ['Mon 3rd Feb', '2025-02-03'],
  ['Feb 3, 2024', '2024-02-03'],
  ['3 Feb (Yesterday)', '2025-03-15'],
  ['31 Feb', '2025-02-31'],
  ['32 Feb', null],
  ['2025-02-03', null],
])('the label %s is %s', (label, date) => {
  expect(calendar.parseDisplayCalendarKey(label, SUNDAY)).toBe(date);
});

test('rows stand under their day, newest day first, and what has no date last', () => {
  const times = ['never', '2025-03-15T09:00:00Z', '2025-03-15T23:30:00Z', '2025-03-15T12:00:00Z'];
  const entries = groupItemsByDate(times, String, String, SUNDAY, () => 5, 'Africa/Lagos');
  // 23:30 UTC on the 15th is already the 16th in Lagos. The two rows left on the 15th add up to 10
  // and keep the order they came in.
  expect(entries.map((entry) => (entry.type === 'row' ? entry.key : `${entry.title} ${entry.sumCents}`))).toEqual([
    '16 Mar 2025 (Today) 5',
    times[2],
    '15 Mar 2025 (Yesterday) 10',
    times[1],
    times[3],
    'Unknown date 5',
    'never',
  ]);
  expect(['2025-02-01', 'unknown', '2025-02-03', 'Someday'].sort(calendar.compareDateGroupKeys).join()).toBe(
    '2025-02-03,2025-02-01,Someday,unknown',
  );
  expect(calendar.compareStoreInstantsDesc('never', null)).toBe(0);
});
