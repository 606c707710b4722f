// A day in the shop, drawn from a seed, and how it is played.
import { reportOf } from '#lib/attempt.ts';
import { createDice, type Dice } from '#lib/dice.ts';
import { MINUTE_MS, SECOND_MS } from '#lib/time.ts';
import { audit, readOpening } from './audit.ts';
import { closeTheDay } from './closing.ts';
import { HAPPENINGS, kindsOf, ROOMS } from './rooms.ts';
import { Shop } from './shop.ts';
import type { Program, Till, TillSetup } from './till.ts';

export interface Step {
  /** The name of a deed or a happening. */
  kind: string;
  till: number;
  /** For the step's own choices, so that they stay when other steps are taken out. */
  seed: number;
  thenWaitMs: number;
}

export interface Schedule {
  seed: number;
  tills: TillSetup[];
  /** Changes in one page of the feed. */
  pageSize: number;
  steps: Step[];
}

/** From within a statement or a request to a quiet few minutes. */
const WAITS_MS = [20, 100, 300, 300, SECOND_MS, SECOND_MS, 3 * SECOND_MS, 20 * SECOND_MS, 2 * MINUTE_MS];

/** A day is busy in a few rooms, or nothing would ever run into each other. Of the others it has a little, or nothing. */
const drawKinds = (dice: Dice): string[] =>
  ROOMS.flatMap((room) => {
    const busy = room.isAlwaysThere ? 1 : dice.pick([0, 0, 0, 1, 5]);
    return kindsOf(room).flatMap((kind) => Array<string>(busy * dice.pick([0, 1, 1, 2])).fill(kind));
  });

/** `themes` are the kinds of steps that the day is made of, beside faults of the line. */
export function drawSchedule(seed: number, length: number, themes?: readonly string[]): Schedule {
  const dice = createDice(seed);
  const [outlet, other] = seed % 2 === 0 ? (['adum', 'tafo'] as const) : (['tafo', 'adum'] as const);
  const skew = () => dice.pick([0, 0, dice.between(-10, 10) * MINUTE_MS]);
  const tills: TillSetup[] = [
    { name: 'A', person: 'abena', outlet, skewMs: skew() },
    { name: 'B', person: outlet === 'adum' ? 'akosua' : 'kwabena', outlet, skewMs: skew() },
  ];
  if (dice.chance(0.4))
    tills.push({ name: 'C', person: 'kwabena', outlet: dice.pick([outlet, outlet, other]), skewMs: skew() });
  const kinds = [
    ...(themes ?? drawKinds(dice)),
    ...Array(themes ? 1 : 4).fill('fault'),
    ...Array(themes ? 0 : 3).fill('everybody offline or back'),
  ];
  const steps = Array.from({ length }, () => ({
    kind: dice.pick<string>(kinds),
    till: dice.between(0, tills.length - 1),
    seed: dice.seed(),
    thenWaitMs: dice.between(0, dice.pick(WAITS_MS)),
  }));
  const [pageSize, hearsEvents, heals] = [dice.pick([200, 200, 7]), dice.chance(0.7), dice.chance(0.5)];
  return { seed, tills: tills.map((till) => ({ ...till, hearsEvents, heals })), pageSize, steps };
}

export interface Outcome {
  problems: string[];
  log: string[];
}

export async function play(program: Program, { seed, tills, pageSize, steps }: Schedule): Promise<Outcome> {
  const shop = new Shop();
  try {
    await shop.open(program, seed, tills);
    const opening = readOpening(shop);
    shop.cloud.cloud.settings.page_size = pageSize;
    for (const { kind, seed, thenWaitMs, ...step } of steps) {
      const till = shop.tills[step.till] as Till;
      const happening = HAPPENINGS.get(kind);
      if (happening) await happening(shop, till, createDice(seed));
      else void shop.begin(till, kind, createDice(seed));
      await shop.time.pass(thenWaitMs);
    }
    await closeTheDay(shop);
    shop.problems.push(...(await audit(shop, opening)));
  } catch (error) {
    shop.problems.push(error instanceof Error ? String(error.stack) : reportOf(error));
  } finally {
    await shop.close();
  }
  return { problems: shop.problems, log: shop.time.log };
}

/** The failing schedule without the steps that it does not need in order to fail. */
export async function shorten(program: Program, schedule: Schedule): Promise<Schedule> {
  let shortest = schedule;
  for (const size of [8, 4, 2, 1, 1]) {
    for (let end = shortest.steps.length; end > 0; end -= size) {
      const from = Math.max(0, end - size);
      const shorter = { ...shortest, steps: shortest.steps.toSpliced(from, end - from) };
      if ((await play(program, shorter)).problems.length > 0) shortest = shorter;
    }
  }
  return shortest;
}
