import { isAbortError } from '#lib/abort.ts';
import { sleep } from '#lib/async.ts';

const RETRY_MS = 5000;

interface Contention {
  /** Takes the lock from its holder instead of queueing behind it. */
  steal?: boolean;
  /** Ends the contention and frees the lock. */
  signal: AbortSignal;
  onChange(held: boolean): unknown;
}

/**
 * Holds a Web Lock whenever it can be had, and queues for it otherwise. Completes as soon as `onChange` has dealt
 * with the first answer.
 */
export function contendForLock(name: string, { steal, signal, onChange }: Contention): Promise<unknown> {
  const firstAnswer = Promise.withResolvers<unknown>();
  const ended = new Promise((resolve) => signal.addEventListener('abort', resolve));
  const report = (held: boolean) => firstAnswer.resolve(signal.aborted || onChange(held));

  async function keepAsking() {
    let options: LockOptions = steal ? { steal } : { ifAvailable: true };
    while (!signal.aborted) {
      try {
        await navigator.locks.request(name, options, (lock) => {
          report(lock !== null);
          return lock && ended;
        });
      } catch (error) {
        // Where site data is blocked no tab gets a lock, so none can be holding it.
        if (error instanceof DOMException && error.name === 'SecurityError') return void report(true);
        report(false);
        // A stolen lock and a withdrawn request both end in an AbortError.
        if (!isAbortError(error)) {
          console.error('[SingleInstance] Lock acquisition error:', error);
          await sleep(RETRY_MS);
        }
      }
      options = { signal };
    }
  }

  void keepAsking();
  return firstAnswer.promise;
}
