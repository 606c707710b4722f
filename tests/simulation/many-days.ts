// Plays many schedules side by side, one thread for each core.
import { once } from 'node:events';
import { availableParallelism } from 'node:os';
import { Worker } from 'node:worker_threads';
import { reportOf } from '#lib/attempt.ts';

export interface Run {
  from: number;
  count: number;
  /** Of each schedule. */
  steps: number;
  threads?: number;
  themes?: readonly string[];
  /** Ends the run. */
  untilOneFails?: boolean;
  onPlayed?(seed: number, problems: string[]): void;
}

/** A thread keeps the code of every page that it ever loaded, some 20 MB a day. */
const DAYS_A_THREAD = 20;

/** Answers the problems of the seeds that failed. */
export async function playMany(script: string, run: Run): Promise<Map<number, string[]>> {
  const { from, count, steps, threads = availableParallelism(), themes, untilOneFails, onPlayed } = run;
  const failures = new Map<number, string[]>();
  let next = from;
  async function playOn(): Promise<void> {
    const start = () => new Worker(new URL('./thread.ts', import.meta.url), { workerData: { script, steps, themes } });
    let worker = start();
    for (let played = 1; next < from + count && !(untilOneFails && failures.size > 0); played++) {
      const seed = next++;
      if (played % DAYS_A_THREAD === 0) {
        await worker.terminate();
        worker = start();
      }
      worker.postMessage(seed);
      // An uncaught error of a page ends its thread, and fails its seed.
      const [problems] = await once(worker, 'message').catch((error) => {
        worker = start();
        return [[`uncaught: ${reportOf(error)}`]];
      });
      if (problems.length > 0) failures.set(seed, problems);
      onPlayed?.(seed, problems);
    }
    await worker.terminate();
  }
  await Promise.all(Array.from({ length: Math.min(threads, count) }, playOn));
  return failures;
}

export const replayCommand = (seed: number, steps: number): string =>
  `npm run simulate -- --seed ${seed} --steps ${steps}`;
