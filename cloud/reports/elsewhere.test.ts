/*
 * Feeds made-up courses of goods between places into `elsewhereAtCounts` and checks what it calls
 * missing. Two helpers build the courses: one sends goods out and back twice a week with a count
 * after each departure, the other takes freely timed moves and counts. Some courses hide goods
 * from the counts, others are ordinary trade that only looks similar, and the last one limits the
 * time it may take.
 */
import { expect, test } from 'vitest';
import { DAY_MS, HOUR_MS } from '#lib/time.ts';
import { type Course, elsewhereAtCounts } from './elsewhere.ts';

/** Twice a week the floor or the warehouse is counted, just after so many have left for the other. */
function sentToAndFro(quantities: number[]): [Course, number] {
  const places = ['floor', 'warehouse'] as const;
  const left = { floor: 240, warehouse: 500 };
  const levels = new Map(places.map((place) => [place as string, [{ at: 0, left: left[place] }]]));
  const [legs, counts]: [Course['legs'], Course['counts']] = [[], []];
  // What goes to the warehouse comes back in the next step, so after each pair the floor is at 240
  // again.
  const steps = quantities.flatMap((quantity) => [
    { quantity, source: places[0], place: places[1] },
    { quantity, source: places[1], place: places[0] },
  ]);
  for (const [index, { quantity, source, place }] of steps.entries()) {
    // Steps are half a week apart. Goods arrive a millisecond after they leave, and only the place
    // they left is counted, an hour later, when they are already at the other.
    const at = (index + 1) * 3.5 * DAY_MS;
    legs.push({ id: `leg ${index}`, quantity, sender: 'keeper', source, leftAt: at, place, cameAt: at + 1 });
    left[source] -= quantity;
    left[place] += quantity;
    levels.get(source)?.push({ at, left: left[source] });
    levels.get(place)?.push({ at: at + 1, left: left[place] });
    counts.push({ place: source, at: at + HOUR_MS });
  }
  // The present is one step after the last move: 22 quantities make 44 moves and a present at 45
  // times 3.5 days.
  return [{ legs, levels, counts, isAskedFor: () => false }, (steps.length + 1) * 3.5 * DAY_MS];
}

// In the second case one piece is missing from early on, and when 51 go to and fro only the 50 on
// top are new.
test.each([
  ['the same number', Array(22).fill(51), [51]],
  ['one, and later fifty more', [...Array(9).fill(1), ...Array(13).fill(51)], [1, 50]],
])('what is elsewhere at each count is missing once, and more of it since it came on top: %s', (_, sent, lost) => {
  const [course, now] = sentToAndFro(sent);
  // The function works back from the latest count and so finds later losses first; sorting puts
  // the oldest in front.
  const missing = elsewhereAtCounts(course, now).sort((a, b) => a.at - b.at);
  expect(missing.map(({ quantity }) => quantity)).toEqual(lost);
  expect(new Set(missing.map(({ id }) => id)).size).toBe(lost.length);
});

/**
 * Unless a move says otherwise, it carries 50 and spends no hours on the road.
 */
interface Moved {
  at: number;
  source: string;
  place: string;
  quantity?: number;
  hours?: number;
}

/** What people find missing of goods that went from place to place, each time with so many hours on the road. */
function missingOf(moved: Moved[], counts: Course['counts']): number[] {
  const levels = new Map(['floor', 'warehouse', 'aside'].map((place) => [place, [{ at: 0, left: 1000 }]]));
  const legs = moved.map(({ at, source, place, quantity = 50, hours = 0 }, index) => {
    // The extra millisecond keeps the arrival after the departure even when no time is spent on
    // the road.
    const cameAt = at + hours * HOUR_MS + 1;
    levels.get(source)?.push({ at, left: -quantity });
    levels.get(place)?.push({ at: cameAt, left: quantity });
    return { id: `leg ${index}`, quantity, sender: 'keeper', source, leftAt: at, place, cameAt };
  });
  // Up to here the lists hold changes, apart from the 1000 at the start. Once in order of time,
  // they become running levels: 1000, -50, 50 turns into 1000, 950, 1000. Summing before sorting
  // would give wrong levels.
  for (const level of levels.values()) {
    level.sort((a, b) => a.at - b.at);
    for (let index = 1; index < level.length; index++)
      (level[index] ?? { left: 0 }).left += level[index - 1]?.left ?? 0;
  }
  const now = Math.max(...counts.map(({ at }) => at)) + DAY_MS;
  const course = { legs, levels, counts, isAskedFor: (place: string) => place === 'aside' };
  return elsewhereAtCounts(course, now).map(({ quantity }) => quantity);
}

const days = (count: number) => Array.from({ length: count }, (_, day) => day * DAY_MS);
/**
 * Months of 30 days, eight of them, beginning on day 0, 30 and so on up to 210.
 */
const months = days(8 * 30).filter((_, day) => day % 30 === 0);

test('goods that are on the road whenever one of their places is counted are missing', () => {
  // The floor is counted at hour 1, before the goods come at hour 2. The warehouse is counted at
  // hour 5, while they are on the road from hour 4 to hour 6.
  const counts = months.flatMap((at) => [
    { place: 'floor', at: at + HOUR_MS },
    { place: 'warehouse', at: at + 5 * HOUR_MS },
  ]);
  const moved = months.flatMap((at): Moved[] => [
    { at: at + 2 * HOUR_MS, source: 'warehouse', place: 'floor' },
    { at: at + 4 * HOUR_MS, source: 'floor', place: 'warehouse', hours: 2 },
  ]);
  expect(missingOf(moved, counts)).toEqual([50]);
});

test('goods that come for the market days of each week are not missing, on whichever days of the month people count', () => {
  // As 30 days are four weeks and two days, each count falls two weekdays later than the last, and
  // so meets the goods in some months and not in others.
  const counts = months.flatMap((at) => [
    { place: 'floor', at },
    { place: 'warehouse', at: at + 14 * DAY_MS },
  ]);
  const moved = days(8 * 30).flatMap((at, day): Moved[] => {
    if (day % 7 === 4) return [{ at: at + HOUR_MS, source: 'warehouse', place: 'floor' }];
    return day % 7 === 6 ? [{ at: at + HOUR_MS, source: 'floor', place: 'warehouse', quantity: 40 }] : [];
  });
  expect(missingOf(moved, counts)).toEqual([]);
});

// A weekly count is also tried a day earlier. Goods that left two days before would be away then
// too, so their absence proves nothing; those that left an hour before would have been found.
test.each([
  ['leave the shop two days before are not missing', 2 * DAY_MS, []],
  ['leave the shop an hour before are missing', HOUR_MS, [50]],
])('where people count the floor on the same day of each week, goods that %s', (_, before, expected) => {
  const weeks = days(26 * 7).filter((_, day) => day % 7 === 3);
  const counts = [{ place: 'warehouse', at: 0 }, ...weeks.map((at) => ({ place: 'floor', at }))];
  const moved = weeks.flatMap((at): Moved[] => [
    { at: at - before, source: 'floor', place: 'warehouse' },
    { at: at + 2 * HOUR_MS, source: 'warehouse', place: 'floor' },
  ]);
  expect(missingOf(moved, counts)).toEqual(expected);
});

test('goods that are set aside one by one before each count are missing as if they had gone at once', () => {
  // The 80 pieces take a little over three days each way. They lie aside when the floor is counted
  // on day 10, and are back on the floor when the other place is counted on day 20.
  const counts = months.flatMap((at) => [
    { place: 'floor', at: at + 10 * DAY_MS },
    { place: 'aside', at: at + 20 * DAY_MS },
  ]);
  const oneByOne = (from: number, source: string, place: string): Moved[] =>
    Array.from({ length: 80 }, (_, index) => ({ at: from + index * HOUR_MS, source, place, quantity: 1 }));
  const moved = months.flatMap((at) => [
    ...oneByOne(at, 'floor', 'aside'),
    ...oneByOne(at + 11 * DAY_MS, 'aside', 'floor'),
  ]);
  expect(missingOf(moved, counts)).toEqual([80]);
});

test('the losses of a hundred products take no minute, though all have gone round and round between three places', () => {
  const counts = months.flatMap((at) => ['floor', 'warehouse'].map((place) => ({ place, at: at + 29 * DAY_MS })));
  const places = ['floor', 'warehouse', 'aside'];
  // 528 moves, ten hours apart, fill 220 days, and the slightly differing quantities keep the
  // moves from being all alike.
  const moved = Array.from({ length: 8 * 66 }, (_, index) => ({
    at: DAY_MS + index * 10 * HOUR_MS,
    source: places[index % 3] ?? '',
    place: places[(index + 1) % 3] ?? '',
    quantity: 5 + (index % 7) / 100,
  }));
  // Processor time rather than the clock, so that waiting for other programs does not count. It is
  // given in microseconds, hence the division by a million below.
  const before = process.cpuUsage();
  for (let product = 0; product < 100; product++) expect(missingOf(moved, counts)).toEqual([]);
  // It takes a third of a second, and a hundred times as long where each way counts by itself.
  expect(process.cpuUsage(before).user / 1e6).toBeLessThan(10);
});
