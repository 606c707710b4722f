// Every screen once, as the owner, who may see them all. The slowest of each room stands for it.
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

/** The room of the screen that a route's file shows. One that only leads to another address has none. */
const roomOf = (file: string) => readFileSync(`app/${file}`, 'utf8').match(/#features\/(?!shell)([\w-]+)/)?.[1];

async function changeToOwner(page: Page): Promise<void> {
  await page.getByRole('button', { name: /^Profile/ }).click();
  await press(page, 'Sign Out');
  await page.waitForURL('/auth/login');
  await enterAs(page, 'abena', 'adum');
  await untilQuiet(page);
}

export async function slowestScreens({ page, cloud }: Rig): Promise<Figure[]> {
  await changeToOwner(page);
  await page.evaluate(() => probe.follow());
  const comesToRest = watchActivity(page, PATIENCE_MS);
  const timeOpening = async (path: string) => {
    await goTo(page, path);
    if (!(await comesToRest())) return PATIENCE_MS;
    return (await page.evaluate(() => probe.drawnAt)) - (await timeOfEvent(page, 'popstate'));
  };

  const slowest = new Map<string, Figure>();
  for (const { file, path } of ROUTES) {
    const room = roomOf(file);
    if (!room) continue;
    const value = await timeOpening(await withId(path, cloud));
    if (value < (slowest.get(room)?.value ?? 0)) continue;
    slowest.set(room, {
      what: `Slowest screen of ${room}`,
      value,
      unit: 'ms',
      target: 300,
      slowTarget: 1000,
      note: path,
    });
  }
  return [...slowest.values()];
}
