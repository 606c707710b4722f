// A day in the shop, drawn from a seed, and how it is played.
import { HOUR_MS, MINUTE_MS, SECOND_MS } from '#lib/time.ts';
import { errorMessage } from '#lib/values.ts';
import { moveDemoStock } from '../../cloud/demo/seed-stock.ts';
import { floorId } from '../../cloud/stock/locations.ts';
import { audit, readOpening } from './audit.ts';
import { closeTheDay, decideReviews } from './closing.ts';
import { DEEDS, type DeedName, PRODUCTS } from './deeds.ts';
import { FAULTS } from './line.ts';
import { Shop } from './shop.ts';
import type { Program, Till, TillSetup } from './till.ts';
import { createDice, type Dice } from './timeline.ts';

type Happening = (shop: Shop, till: Till, dice: Dice) => unknown;

/** Work that may fail on a bad line, as it may for a person. */
function tryTo({ time }: Shop, till: Till, what: string, work: Promise<unknown>): void {
  time.note(till.name, what);
  work.catch((error) => time.note(till.name, `${what}: ${errorMessage(error)}`));
}

const HAPPENINGS = {
  fault({ time }, till, dice) {
    const [fault, times, onlyPushes] = [dice.pick(FAULTS), dice.pick([1, 1, 2, 3, 8]), dice.chance(0.6)];
    time.note(till.name, `line: ${fault} × ${times}${onlyPushes ? ' for pushes' : ''}`);
    till.line.expect(fault, { times, onlyPushes });
  },
  'offline or back'({ time }, till) {
    time.note(till.name, till.line.isUp ? 'goes offline' : 'is back online');
    till.setOnline(!till.line.isUp);
  },
  'killed page': (shop, till) => shop.reload(till),
  async 'page killed in mid-cycle'(shop, till, dice) {
    tryTo(shop, till, 'presses sync', till.page.triggerForegroundSync());
    await shop.time.pass(dice.between(0, 900));
    await shop.reload(till);
  },
  'delivery booked in the cloud'({ time, books, cloud: { cloud } }, { storeId }, dice) {
    const product_id = dice.pick(PRODUCTS);
    time.note('cloud', `receives 12 × ${product_id.slice(-4)}`);
    const delivery = { product_id, quantity_change: 12, adjustment_type: 'received' };
    cloud.write(() => moveDemoStock(cloud, floorId(storeId), delivery));
    books.moveStock(storeId, product_id, 12);
  },
  /** Seldom, because every till then downloads its outlet. */
  'feed forgotten'({ time, cloud: { cloud } }, _till, dice) {
    if (!dice.chance(0.3)) return;
    time.note('cloud', 'forgets its feed');
    cloud.log.expireAllCursors(time.now);
  },
  /** Long enough for tokens to run out, and for a till to refuse sales until it has synced. */
  async 'closed for a while'(shop, _till, dice) {
    if (dice.chance(0.3)) await shop.closeFor(dice.pick([2, 14, 30]) * HOUR_MS);
  },
  'press on sync': (shop, till) => tryTo(shop, till, 'presses sync', till.page.triggerForegroundSync()),
  download(shop, till, dice) {
    const options = { force: true, skipPreSync: dice.chance(0.5) };
    tryTo(shop, till, 'downloads the outlet', till.page.downloadAndBootstrapStore(till.storeId, options));
  },
  review: (shop, till) => tryTo(shop, till, 'looks at Review', decideReviews(till)),
} satisfies Record<string, Happening>;

type Kind = DeedName | keyof typeof HAPPENINGS;

export interface Step {
  kind: Kind;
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

const KINDS = [...Object.keys(DEEDS), ...Object.keys(HAPPENINGS)] as Kind[];
const isDeed = (kind: Kind): kind is DeedName => kind in DEEDS;

/** From within a statement or a request to a quiet few minutes. */
const WAITS_MS = [20, 100, 300, 300, SECOND_MS, SECOND_MS, 3 * SECOND_MS, 20 * SECOND_MS, 2 * MINUTE_MS];

export function drawSchedule(seed: number, length: number): Schedule {
  const dice = createDice(seed);
  const [outlet, other] = seed % 2 === 0 ? (['adum', 'tafo'] as const) : (['tafo', 'adum'] as const);
  const skew = () => dice.pick([0, 0, dice.between(-10, 10) * MINUTE_MS]);
  const tills: TillSetup[] = [
    { name: 'A', person: 'abena', outlet, skewMs: skew() },
    { name: 'B', person: outlet === 'adum' ? 'akosua' : 'kwabena', outlet, skewMs: skew() },
  ];
  if (dice.chance(0.4))
    tills.push({ name: 'C', person: 'kwabena', outlet: dice.pick([outlet, outlet, other]), skewMs: skew() });
  // Each day has its own few themes, dense enough for them to run into each other.
  const kinds = [
    ...KINDS.flatMap((kind) => Array<Kind>(dice.pick([0, 1, 1, 4])).fill(kind)),
    ...Array(5).fill('fault'),
  ];
  const steps = Array.from({ length }, () => ({
    kind: dice.pick<Kind>(kinds),
    till: dice.between(0, tills.length - 1),
    seed: dice.seed(),
    thenWaitMs: dice.between(0, dice.pick(WAITS_MS)),
  }));
  return { seed, tills, pageSize: dice.pick([200, 200, 7]), steps };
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
      if (isDeed(kind)) void shop.begin(till, kind, createDice(seed));
      else await HAPPENINGS[kind](shop, till, createDice(seed));
      await shop.time.pass(thenWaitMs);
    }
    await closeTheDay(shop);
    shop.problems.push(...(await audit(shop, opening)));
  } catch (error) {
    shop.problems.push(error instanceof Error ? String(error.stack) : errorMessage(error));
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
