/*
 * Plays simulated days from the command line. With a seed it replays that one day, shortened first
 * if asked, and prints the tills, the log and the problems; without one it hands a range of seeds
 * to `playMany` and prints a replay command for each that fails. Both ways share the bundled page
 * and the step count, and the count is part of what a seed draws, so a failure has to be replayed
 * with the same `--steps`. The exit code is 0 if no problem was found, otherwise 1.
 */
import { parseArgs } from 'node:util';
import { bundlePage } from './bundle.ts';
import { playMany, replayCommand } from './many-days.ts';
import { drawSchedule, play, shorten } from './schedule.ts';
import { compileProgram } from './till.ts';

const { values } = parseArgs({
  options: {
    seed: { type: 'string' },
    shorten: { type: 'boolean' },
    from: { type: 'string', default: '1000' },
    count: { type: 'string', default: '3000' },
    steps: { type: 'string', default: '60' },
    threads: { type: 'string' },
    help: { type: 'boolean' },
  },
});
if (values.help) {
  console.log(`npm run simulate -- [--from 1000] [--count 3000] [--steps 60] [--threads 8]   plays many days
npm run simulate -- --seed 17 [--steps 60] [--shorten]                        plays one again and prints it`);
  process.exit();
}
const steps = Number(values.steps);
const script = await bundlePage();

async function replay(seed: number): Promise<boolean> {
  const program = compileProgram(script);
  const drawn = drawSchedule(seed, steps);
  const schedule = values.shorten ? await shorten(program, drawn) : drawn;
  const { problems, log } = await play(program, schedule);
  for (const { name, person, outlet, skewMs } of schedule.tills) {
    console.log(`Till ${name}: ${person} at ${outlet}, clock ${skewMs / 60_000} minutes ahead`);
  }
  console.log([...log, '', ...problems].join('\n'));
  console.log(problems.length > 0 ? `Seed ${seed} fails.` : `Seed ${seed} is sound.`);
  return problems.length === 0;
}

async function search(from: number, count: number): Promise<boolean> {
  let played = 0;
  const failures = await playMany(script, {
    from,
    count,
    steps,
    threads: Number(values.threads) || undefined,
    onPlayed(seed, problems) {
      if (problems.length > 0) console.log(`${replayCommand(seed, steps)}\n  ${problems.slice(0, 4).join('\n  ')}`);
      if (++played % 100 === 0) console.log(`${played} of ${count} played`);
    },
  });
  console.log(`${failures.size} of ${count} schedules failed.`);
  return failures.size === 0;
}

/**
 * The seed is still a string here, so `--seed 0` replays day 0 and does not start a search.
 */
const isSound = await (values.seed ? replay(Number(values.seed)) : search(Number(values.from), Number(values.count)));
// A page that was killed may have left a port open, which would keep this running.
process.exit(isSound ? 0 : 1);
