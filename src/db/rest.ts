// When the database has nothing to do. A screen reads what it shows step by step, with short pauses.
import { dbQueue } from './queue.ts';

const CHECK_MS = 100;
const QUIET_CHECKS = 4;
/** On a till that is never at rest, what has waited so long must happen all the same. */
const MOST_CHECKS = 100;

let asked = 0;
let answered = 0;

export function atWork<T>(answer: Promise<T>): Promise<T> {
  asked += 1;
  return answer.finally(() => {
    answered += 1;
  });
}

/**
 * Calls `work` once the database has rested for a moment: for what nobody waits for, and would hold up a screen that is
 * opening. Returns how to call it off.
 */
export function whenDatabaseRests(work: () => void): () => void {
  let seen = asked;
  let quiet = 0;
  let checks = 0;
  const timer = setInterval(() => {
    const isQuiet = seen === asked && asked === answered && !dbQueue.isBusy();
    quiet = isQuiet ? quiet + 1 : 0;
    seen = asked;
    checks += 1;
    if (quiet < QUIET_CHECKS && checks < MOST_CHECKS) return;
    clearInterval(timer);
    work();
  }, CHECK_MS);
  return () => clearInterval(timer);
}
