import { availableParallelism, loadavg } from 'node:os';
import { clamp } from '#lib/values.ts';

/**
 * By how much other work holds up a test file when it starts: up to four times, so that what hangs still ends. Windows
 * doesn't tell, and counts as idle.
 */
const SLOWNESS = clamp((loadavg()[0] ?? 0) / availableParallelism(), 1, 4);

/**
 * How long a test waits for anything that must come. What is there is seen at once, so only a fault costs this time,
 * and a machine that is slow or busy stays green. A test gives a time of its own only where the time is what it tries.
 */
export const PATIENCE_MS = Math.round(90_000 * SLOWNESS);

/** Ends what hangs without such a wait. A journey of many steps may well take minutes, as long as each of them comes. */
export const HANG_MS = Math.round(600_000 * SLOWNESS);
