// Every screen once, as the owner, who may see them all. The slowest of each room stands for it, the next ones beside it.
// Screens that were asked for by their addresses each stand for themselves.
import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { watchActivity } from '#tests/activity.ts';
import { ROUTES, withId } from '#tests/routes.ts';
import { enterAs } from '#tests/signed-in.ts';
import { goTo, press } from '#tests/steps.ts';
import type { Figure } from './report.ts';
import type { Rig } from './rig.ts';
import { timeOfEvent, untilQuiet } from './stopwatch.ts';

const PATIENCE_MS = 30_000;
const NEXT_SLOWEST = 3;

/** The room of the screen that a route's file shows. One that only leads to another address has none. */
const roomOf = (file: string) => readFileSync(`app/${file}`, 'utf8').match(/#features\/(?!shell)([\w-]+)/)?.[1];

async function changeToOwner(page: Page): Promise<void> {
  await page.getByRole('button', { name: /^Profile/ }).click();
  await press(page, 'Sign Out');
  await page.waitForURL('/auth/login');
  await enterAs(page, 'abena', 'adum');
  await untilQuiet(page);
}

const figureOf = (what: string, value: number, note?: string): Figure => ({
  what,
  value,
  unit: 'ms',
  target: 300,
  slowTarget: 1000,
  note,
});

export async function slowestScreens({ page, cloud }: Rig, asked?: string[]): Promise<Figure[]> {
  await changeToOwner(page);
  await page.evaluate(() => probe.follow());
  const comesToRest = watchActivity(page, PATIENCE_MS);
  const timeOpening = async (path: string) => {
    await goTo(page, path);
    if (!(await comesToRest())) return PATIENCE_MS;
    return (await page.evaluate(() => probe.drawnAt)) - (await timeOfEvent(page, 'popstate'));
  };

  if (asked) {
    const figures: Figure[] = [];
    for (const path of asked) figures.push(figureOf(path, await timeOpening(await withId(path, cloud))));
    return figures;
  }

  const rooms = new Map<string, { path: string; value: number }[]>();
  for (const { file, path } of ROUTES) {
    const room = roomOf(file);
    if (!room) continue;
    const value = await timeOpening(await withId(path, cloud));
    rooms.set(room, [...(rooms.get(room) ?? []), { path, value }]);
  }
  return [...rooms].map(([room, screens]) => {
    const [slowest, ...others] = screens.toSorted((a, b) => b.value - a.value);
    const next = others.slice(0, NEXT_SLOWEST).map(({ path, value }) => `${path} ${Math.round(value)}`);
    return figureOf(`Slowest screen of ${room}`, slowest?.value ?? 0, [slowest?.path, ...next].join(', '));
  });
}
