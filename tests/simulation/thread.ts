/*
 * Plays, for each seed it is sent, the schedule drawn from it, and posts back the problems that
 * came up.
 */
import { parentPort, workerData } from 'node:worker_threads';
import { drawSchedule, play } from './schedule.ts';
import { compileProgram } from './till.ts';

const program = compileProgram(workerData.script);

parentPort?.on('message', async (seed: number) => {
  const { problems } = await play(program, drawSchedule(seed, workerData.steps, workerData.themes));
  parentPort?.postMessage(problems);
});
