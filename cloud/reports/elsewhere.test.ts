import { expect, test } from 'vitest';
import { DAY_MS, HOUR_MS } from '#lib/time.ts';
import { type Course, elsewhereAtCounts } from './elsewhere.ts';

/** Twice a week the floor or the warehouse is counted, just after so many have left for the other. */
function sentToAndFro(quantities: number[]): [Course, number] {
  const places = ['floor', 'warehouse'] as const;
  const left = { floor: 240, warehouse: 500 };
  const levels = new Map(places.map((place) => [place as string, [{ at: 0, left: left[place] }]]));
  const [legs, counts]: [Course['legs'], Course['counts']] = [[], []];
  const steps = quantities.flatMap((quantity) => [
    { quantity, source: places[0], place: places[1] },
    { quantity, source: places[1], place: places[0] },
  ]);
  for (const [index, { quantity, source, place }] of steps.entries()) {
    const at = (index + 1) * 3.5 * DAY_MS;
    legs.push({ id: `leg ${index}`, quantity, sender: 'keeper', source, leftAt: at, place, cameAt: at + 1 });
    left[source] -= quantity;
    left[place] += quantity;
    levels.get(source)?.push({ at, left: left[source] });
    levels.get(place)?.push({ at: at + 1, left: left[place] });
    counts.push({ place: source, at: at + HOUR_MS });
  }
  return [{ legs, levels, counts, isAskedFor: () => false }, (steps.length + 1) * 3.5 * DAY_MS];
}

test.each([
  ['the same number', Array(22).fill(51), [51]],
  ['one, and later fifty more', [...Array(9).fill(1), ...Array(13).fill(51)], [1, 50]],
])('what is elsewhere at each count is missing once, and more of it since it came on top: %s', (_, sent, lost) => {
  const [course, now] = sentToAndFro(sent);
  const missing = elsewhereAtCounts(course, now).sort((a, b) => a.at - b.at);
  expect(missing.map(({ quantity }) => quantity)).toEqual(lost);
  expect(new Set(missing.map(({ id }) => id)).size).toBe(lost.length);
});
