// Ways out of a database that stays busy. None of them deletes anything.
import { sleep as realSleep } from '#lib/async.ts';
import { nowMs } from '#lib/time.ts';
import { recoverWebSqliteConnection } from './connection.ts';
import { isDbBusyError } from './errors.ts';
import { forceReleaseExclusiveWriter } from './exclusive.ts';
import { isLocalWriteInFlight } from './turns.ts';

/**
 * The exclusive writer is released in either case. The connection is only recovered when no
 * transaction is open, since a running one still needs it.
 */
export async function unbrickLocalSqlite(reason: string): Promise<void> {
  forceReleaseExclusiveWriter(reason);
  if (isLocalWriteInFlight())
    console.warn('[SQLite] Live local write still in flight; not closing the connection', reason);
  else await recoverWebSqliteConnection();
}

/**
 * `work` may run twice, so it must bear repeating. An error of the second run goes to the caller,
 * busy or not.
 */
export async function withUnbrickRetry<T>(label: string, work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    if (!isDbBusyError(error)) throw error;
    console.warn(`[SQLite] ${label} hit busy/VFS; unbricking and retrying once`);
    await unbrickLocalSqlite(label);
    return work();
  }
}

export interface UnbrickBudget {
  maxAttempts?: number;
  baseDelayMs?: number;
  budgetMs?: number;
  sleep?(ms: number): Promise<void>;
  now?(): number;
}

/**
 * Ends with the last error of `work` once attempts or time run out; an error that isn't busy ends
 * it at once. The budget is looked at between attempts and doesn't cut short one that is running.
 */
export async function withUnbrickRetryBudget<T>(
  label: string,
  work: () => Promise<T>,
  { maxAttempts = 4, baseDelayMs = 400, budgetMs = 12_000, sleep = realSleep, now = nowMs }: UnbrickBudget = {},
): Promise<T> {
  const deadline = now() + budgetMs;
  for (let attempt = 1; ; attempt++) {
    try {
      return await work();
    } catch (error) {
      if (!isDbBusyError(error) || attempt >= maxAttempts || now() >= deadline) throw error;
    }
    console.warn(`[SQLite] ${label} busy/VFS (attempt ${attempt}/${maxAttempts}); unbrick + backoff retry`);
    await unbrickLocalSqlite(label);
    // Waits 400, 800, then 1600 ms by default, but never past the deadline, so the last try can
    // fall right on it. If unbricking has used up the time, nothing is left to wait and that try
    // follows at once.
    const delay = Math.min(baseDelayMs * 2 ** (attempt - 1), deadline - now());
    if (delay > 0) await sleep(delay);
  }
}
