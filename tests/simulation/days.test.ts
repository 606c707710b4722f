import { beforeAll, expect, test } from 'vitest';
import { bundlePage } from './bundle.ts';
import { playMany, replayCommand } from './many-days.ts';
import { drawSchedule, play } from './schedule.ts';
import { compileProgram } from './till.ts';

const STEPS = 30;
let script: string;

beforeAll(async () => {
  script = await bundlePage();
});

test('whatever a day brings, every sale arrives once and the figures agree', { timeout: 900_000 }, async () => {
  const failures = await playMany(script, { from: 0, count: 240, steps: STEPS });
  expect([...failures].map(([seed, problems]) => [replayCommand(seed, STEPS), ...problems])).toEqual([]);
});

test('a seed plays the same day again', async () => {
  const playIt = () => play(compileProgram(script), drawSchedule(7, STEPS));
  expect(await playIt()).toEqual(await playIt());
});

test.each([
  ['takes a lost answer for a yes', 'unanswered.push(row)', 'accepted.push({ row, result })'],
  ['forgets what a dead page was sending', 'await reclaimStuckProcessing(reclaimReason, { leaseMs: 0 })', ''],
])('an engine that %s is found out', { timeout: 300_000 }, async (_, sound, broken) => {
  expect(script).toContain(sound);
  const program = compileProgram(script.replace(sound, broken));
  let problems: string[] = [];
  for (let seed = 0; seed < 40 && problems.length === 0; seed++) {
    ({ problems } = await play(program, drawSchedule(seed, STEPS)));
  }
  expect(problems.join()).toMatch(/the books say|still holds|is not in the cloud/);
});
