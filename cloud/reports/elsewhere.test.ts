// A shop that gets goods from a depot, sells them, and sends some back now and then.

import { expect, test } from 'vitest';
import { createDice } from '#lib/dice.ts';
import { DAY_MS } from '#lib/time.ts';
import { type Course, elsewhereAtCounts } from './elsewhere.ts';

const STOLEN = 50;

/** A year of it. The floor is counted each month, the depot between two of those counts. */
function trade(seed: number, isHidden: boolean): Course {
  const dice = createDice(seed);
  const course = { legs: [], counts: [], isAskedFor: () => false } as unknown as Course;
  const levels = { floor: [{ at: 0, left: 200 }], depot: [{ at: 0, left: 500 }] };
  const leftAt = (place: keyof typeof levels) => levels[place].at(-1)?.left ?? 0;
  const move = (place: keyof typeof levels, at: number, quantity: number) =>
    levels[place].push({ at, left: leftAt(place) + quantity });
  const send = (source: keyof typeof levels, place: keyof typeof levels, at: number, quantity: number) => {
    const id = `${source} ${at}`;
    course.legs.push({ id, quantity, sender: 'keeper', source, leftAt: at, place, cameAt: at + 1 });
    move(source, at, -quantity);
    move(place, at + 1, quantity);
  };
  for (let day = 1; day < 365; day++) {
    const at = day * DAY_MS;
    const [ofMonth, isBusy] = [day % 30, dice.chance(0.15)];
    if (leftAt('floor') > 2 * STOLEN) move('floor', at, -dice.between(0, 5));
    if (isBusy && leftAt('floor') < 300) send('depot', 'floor', at + 2, dice.between(5, 30));
    if (dice.chance(0.02)) send('floor', 'depot', at + 4, dice.between(1, 10));
    if (leftAt('depot') < 200) move('depot', at + 6, 300);
    if (isHidden && ofMonth === 9) send('floor', 'depot', at + 7, STOLEN);
    if (ofMonth === 10) course.counts.push({ place: 'floor', at: at + 8 });
    if (isHidden && ofMonth === 11) send('depot', 'floor', at + 9, STOLEN);
    if (ofMonth === 20) course.counts.push({ place: 'depot', at: at + 10 });
  }
  return { ...course, levels: new Map(Object.entries(levels)) };
}

test.each([
  ['by chance are not missing', false, 0],
  ['because somebody hides them are missing', true, STOLEN],
])('goods that are elsewhere at some counts %s', (_, isHidden, expected) => {
  const missing = Array.from({ length: 20 }, (_, seed) =>
    elsewhereAtCounts(trade(seed, isHidden), 365 * DAY_MS).map(({ quantity }) => quantity),
  );
  expect(missing).toEqual(missing.map(() => (expected ? [expected] : [])));
});

test.each([
  ['while they are away', 20, [STOLEN]],
  ['while they are there', 27, []],
])(
  'goods that lie aside for most of each month are missing where the shelf is only counted %s',
  (_, countedOn, expected) => {
    const course: Course = { legs: [], counts: [], levels: new Map(), isAskedFor: (place) => place === 'aside' };
    const levels = { floor: [{ at: 0, left: 3 * STOLEN }], aside: [{ at: 0, left: 0 }] };
    const send = (source: keyof typeof levels, place: keyof typeof levels, leftAt: number) => {
      course.legs.push({
        id: `${leftAt}`,
        quantity: STOLEN,
        sender: 'keeper',
        source,
        leftAt,
        place,
        cameAt: leftAt + 1,
      });
      levels[source].push({ at: leftAt, left: (levels[source].at(-1)?.left ?? 0) - STOLEN });
      levels[place].push({ at: leftAt + 1, left: (levels[place].at(-1)?.left ?? 0) + STOLEN });
    };
    for (let month = 1; month <= 12; month++) {
      const at = (day: number) => (30 * month + day) * DAY_MS;
      send('floor', 'aside', at(0));
      course.counts.push({ place: 'floor', at: at(countedOn) });
      send('aside', 'floor', at(25));
    }
    const missing = elsewhereAtCounts({ ...course, levels: new Map(Object.entries(levels)) }, 390 * DAY_MS);
    expect(missing.map(({ quantity }) => quantity)).toEqual(expected);
  },
);
