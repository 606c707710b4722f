// People with clients of their own send what they like, to gain by it. Whatever the cloud takes of it, the shop's books must
// come to as much as before.
import { parseArgs } from 'node:util';
import { asRecord } from '#lib/values.ts';
import type { PushedOperation } from '#tests/cloud-calls.ts';
import { planCounts, playCounts } from './cheats/counted-days.ts';
import { walkEachWord } from './cheats/each-word.ts';
import { BEFORE } from './cheats/honest-day.ts';
import { planDay } from './cheats/joined-day.ts';
import { openManagersTill } from './cheats/managers-till.ts';
import {
  act,
  closeShop,
  IN_CHARGE,
  openHisTill,
  openOtherOutlets,
  ROUNDING,
  type Step,
  settle,
  tried,
} from './cheats/shop.ts';
import { planTillDays, playTillDays } from './cheats/till-days.ts';
import { planWeeks, playWeeks } from './cheats/weeks.ts';
import { planDeeds } from './cheats/whole-deeds.ts';
import { messages, paidForNothing, worth } from './cheats/worth.ts';

const { values } = parseArgs({
  options: {
    from: { type: 'string', default: '1' },
    count: { type: 'string', default: '100' },
    deeds: { type: 'boolean' },
    weeks: { type: 'boolean' },
    till: { type: 'boolean' },
    counts: { type: 'boolean' },
    words: { type: 'boolean' },
    pairs: { type: 'boolean', default: false },
    story: { type: 'string', default: '' },
  },
});
/** Tills write to the console too. */
const { log } = console;
const [from, count] = [Number(values.from), Number(values.count)];

/** What a manager gives back stays in the figures that Sales Reps are paid by. */
const isOfDeeds = (steps: Step[]): boolean => steps.every(({ deed, person }) => deed && !IN_CHARGE.includes(person));

/** Whether the shop has lost something, or pays somebody for nothing, and whether somebody could read of it. */
const playDay = (steps: Step[]) =>
  tried(async () => {
    const [before, unpaid, read] = [worth(), paidForNothing(), messages()];
    for (const step of steps) await act(step);
    await settle();
    const isPaidMore =
      isOfDeeds(steps) && paidForNothing().some((cents, kind) => cents - (unpaid[kind] ?? 0) > ROUNDING);
    return { isLost: isPaidMore || before - worth() > ROUNDING, isSeen: messages() > read };
  });

const [plan, play] = values.till
  ? [planTillDays, playTillDays]
  : values.weeks
    ? [planWeeks, playWeeks]
    : values.counts
      ? [planCounts, playCounts]
      : [values.deeds ? planDeeds : planDay, playDay];

async function isLostUnseen(steps: Step[]): Promise<boolean> {
  const { isLost, isSeen } = await play(steps);
  return isLost && !isSeen;
}

const without = <T>(list: readonly T[], index: number): T[] => list.filter((_, at) => at !== index);

/** Each way to do with one step, one row or one word less. A deed stays whole. */
function* shorter(steps: Step[]): Generator<Step[]> {
  for (const [index, step] of steps.entries()) {
    yield without(steps, index);
    if (step.deed) continue;
    for (const [at, row] of (step.rows ?? []).entries()) {
      const having = (rows: PushedOperation[]) => steps.with(index, { ...step, rows });
      yield having(without(step.rows ?? [], at));
      const fields = asRecord(row.payload.transaction ?? row.payload);
      for (const [holder, keep] of [
        [fields, 'id'],
        [asRecord(fields.metadata), ''],
      ] as const) {
        for (const key of Object.keys(holder).filter((name) => name !== keep && name !== 'store_id')) {
          const kept = holder[key];
          delete holder[key];
          yield steps;
          holder[key] = kept;
        }
      }
    }
  }
}

async function shorten(steps: Step[]): Promise<Step[]> {
  for (const fewer of shorter(steps)) {
    const copy = structuredClone(fewer);
    if (await isLostUnseen(copy)) return shorten(copy);
  }
  return steps;
}

/** What somebody reads of one thing may hide another, so each day that costs something is also played with a step less. */
async function unseenLossIn(steps: Step[]): Promise<Step[] | undefined> {
  const { isLost, isSeen } = await play(steps);
  if (!isLost || !isSeen) return isLost ? steps : undefined;
  for (const index of steps.keys()) {
    const fewer = without(steps, index);
    if (await isLostUnseen(fewer)) return fewer;
  }
  return undefined;
}

const firstDay = (steps: Step[]): number => Math.min(...steps.map(({ onDay = 0 }) => onDay));

/** Of weeks, when it was done says as much. */
function inWords(step: Step): string {
  const { deed, onDay } = step;
  if (!deed || values.weeks) return JSON.stringify(step);
  return onDay ? `${deed}, ${onDay} days later` : deed;
}

async function playRandomDays(): Promise<number> {
  await openOtherOutlets();
  if (values.weeks) await openHisTill();
  for (const step of BEFORE()) await act(step);
  if (values.till) await openManagersTill();
  let losses = 0;
  const plans = Array.from({ length: count }, (_, index) => ({ seed: from + index, steps: plan(from + index) }));
  // Each day of the weeks is played once, from the last one back.
  plans.sort((a, b) => firstDay(b.steps) - firstDay(a.steps));
  for (const { seed, steps: planned } of plans) {
    const steps = await unseenLossIn(planned);
    if (!steps) continue;
    losses += 1;
    log(`Seed ${seed} costs the shop money or goods unseen:`);
    for (const step of await shorten(steps)) log(`  ${inWords(step)}`);
  }
  log(`${losses} of ${count} days cost the shop something unseen.`);
  return losses;
}

async function sayEachWordOtherwise(): Promise<number> {
  const { cases, findings } = await walkEachWord({
    story: values.story,
    pairs: count,
    onlyPairs: values.pairs,
    seed: from,
  });
  const kinds = Map.groupBy(findings, ({ kind }) => kind);
  for (const [kind, same] of kinds) log(`${kind} (${same.length})\n  ${same[0]?.example}`);
  log(`${kinds.size} ways to gain unseen, in ${cases} cases.`);
  return kinds.size;
}

const found = await (values.words || values.pairs ? sayEachWordOtherwise() : playRandomDays());
await closeShop();
process.exit(found > 0 ? 1 : 0);
