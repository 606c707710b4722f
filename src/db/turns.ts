// Turns put large pieces of work in order of urgency. They protect no data, transactions do: a turn holds no lock,
// so it may wait for the network while sales go on.
import { sleep } from '#lib/async.ts';
import { nowMs } from '#lib/time.ts';
import { createDbBusyError, isDbBusyError } from './errors.ts';
import { forceReleaseExclusiveWriter, isExclusiveDbAccessActive } from './exclusive.ts';
import { dbHooks } from './hooks.ts';
import { dbQueue } from './queue.ts';

const PRIORITY = { init: 0, bootstrap: 1, sync: 2, maintenance: 3, ui: 4 };

export type DbTurnLane = keyof typeof PRIORITY;

export interface DbTurn {
  lane: DbTurnLane;
  label: string;
}

interface DbTurnOptions {
  /** The turn from whose work this call is made: it then runs at once. */
  turn?: DbTurn;
  maxBusyRetries?: number;
  exclusiveWaitMs?: number;
  stealExclusiveOnTimeout?: boolean;
}

export const DEFAULT_EXCLUSIVE_WAIT_MS = 8000;
const POLL_MS = 40;
const BUSY_BACK_OFF_MS = 120;
/** How long light work waits behind a running turn, which may be waiting for the network or for that very work. */
const PATIENCE_MS = 1000;

interface WaitingTurn extends DbTurn {
  admit(): void;
}

const waiting: WaitingTurn[] = [];
const running: DbTurn[] = [];

const opensOutlet = ({ lane }: DbTurn): boolean => PRIORITY[lane] <= PRIORITY.bootstrap;

function admit(turn: WaitingTurn | undefined): void {
  if (!turn) return;
  waiting.splice(waiting.indexOf(turn), 1);
  running.push(turn);
  turn.admit();
}

function admitMostUrgent(): void {
  if (running.length === 0) admit(waiting.toSorted((a, b) => PRIORITY[a.lane] - PRIORITY[b.lane])[0]);
}

function waitForTurn(lane: DbTurnLane, label: string): Promise<DbTurn> {
  return new Promise((resolve) => {
    const patience = setInterval(() => {
      // Two downloads never run side by side.
      if (!(opensOutlet(turn) && running.some(opensOutlet))) admit(turn);
    }, PATIENCE_MS);
    const turn: WaitingTurn = {
      lane,
      label,
      admit() {
        clearInterval(patience);
        resolve(turn);
      },
    };
    waiting.push(turn);
    queueMicrotask(admitMostUrgent);
  });
}

async function pollUntil(holds: () => boolean, timeoutMs: number): Promise<boolean> {
  for (let waited = 0, start = nowMs(); !holds(); waited += POLL_MS) {
    if (Math.max(waited, nowMs() - start) >= timeoutMs) return false;
    await sleep(POLL_MS);
  }
  return true;
}

async function outwaitExclusiveAccess({ label }: DbTurn, options: DbTurnOptions): Promise<void> {
  if (await pollUntil(() => !isExclusiveDbAccessActive(), options.exclusiveWaitMs ?? DEFAULT_EXCLUSIVE_WAIT_MS)) return;
  if (!options.stealExclusiveOnTimeout) throw createDbBusyError();
  forceReleaseExclusiveWriter(`db-turn-timeout:${label}`);
}

async function retryWhileBusy<T>(label: string, maxAttempts: number, work: () => Promise<T>): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await work();
    } catch (error) {
      if (attempt >= maxAttempts || !isDbBusyError(error)) throw error;
      const delay = BUSY_BACK_OFF_MS * attempt ** 2;
      console.warn(`[DbTurn] ${label} busy (attempt ${attempt}/${maxAttempts}); retry in ${delay}ms`);
      await sleep(delay);
    }
  }
}

/** Runs `work` after more urgent turns, and again when the database was busy. It opens no transaction. */
export async function withDbTurn<T>(
  lane: DbTurnLane,
  name: string,
  work: (turn: DbTurn) => Promise<T>,
  options: DbTurnOptions = {},
): Promise<T> {
  const label = `${lane}:${name}`;
  const run = (turn: DbTurn) => retryWhileBusy(label, options.maxBusyRetries ?? 4, () => work(turn));
  if (options.turn && running.includes(options.turn)) return run(options.turn);

  const turn = await waitForTurn(lane, label);
  try {
    await outwaitExclusiveAccess(turn, options);
    return await run(turn);
  } finally {
    running.splice(running.indexOf(turn), 1);
    admitMostUrgent();
  }
}

/** True once nothing more urgent than `lane` runs or waits. It reserves nothing. */
export function waitForDbTurnSlot(lane: DbTurnLane, timeoutMs = 15_000): Promise<boolean> {
  const isMoreUrgent = (turn: DbTurn) => PRIORITY[turn.lane] < PRIORITY[lane];
  return pollUntil(() => !isExclusiveDbAccessActive() && ![...running, ...waiting].some(isMoreUrgent), timeoutMs);
}

export const getActiveDbTurn = (): DbTurn | null =>
  running[0] ? { lane: running[0].lane, label: running[0].label } : null;

export const isDbTurnBusy = (): boolean => running.length + waiting.length > 0 || dbQueue.isBusy();

export const shouldDeferBackgroundSync = (): boolean =>
  isExclusiveDbAccessActive() || dbHooks.isOutletLaunchActive() || [...running, ...waiting].some(opensOutlet);

export const isLocalWriteInFlight = (): boolean => dbQueue.isInTransaction();

export const waitForLocalWriteIdle = (timeoutMs = 8000): Promise<boolean> =>
  pollUntil(() => !isLocalWriteInFlight(), timeoutMs);
