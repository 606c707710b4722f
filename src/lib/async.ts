export const sleep = (ms: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, ms));

/** The value of `pending`, or `fallback` when `ms` pass first. The pending work is not cancelled. */
export function withTimeoutOr<T, F>(pending: Promise<T>, ms: number, fallback: F): Promise<T | F> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => resolve(fallback), ms);
    pending.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}

/** Calls made while one is running join it and share its outcome. */
export function singleFlight<Args extends unknown[], T>(
  work: (...args: Args) => Promise<T>,
): (...args: Args) => Promise<T> {
  let running: Promise<T> | null = null;
  return (...args) => {
    running ??= work(...args).finally(() => {
      running = null;
    });
    return running;
  };
}

const backOnline = () =>
  new Promise<void>((resolve) => globalThis.addEventListener?.('online', () => resolve(), { once: true }));

/**
 * Loads files of the app that nobody would ask for again. A first visit on a weak line loses some; later ones have
 * them all on the device. Gives up after about a minute with a network, and never without one.
 */
export async function loadPatiently<T>(load: () => Promise<T>): Promise<T> {
  for (let waitMs = 1000; waitMs <= 32_000; ) {
    try {
      return await load();
    } catch (error) {
      console.warn('[App] A file is missing; trying again:', error);
      if (globalThis.navigator?.onLine === false) {
        await backOnline();
        continue;
      }
      await Promise.race([sleep(waitMs), backOnline()]);
      waitMs *= 2;
    }
  }
  return load();
}

/** Runs the work it is given one piece after the other, in order. A failure holds up nothing behind it. */
export function createChain(): <T>(work: () => Promise<T>) => Promise<T> {
  let last: Promise<unknown> = Promise.resolve();
  return (work) => {
    const next = last.then(work, work);
    last = next;
    return next;
  };
}

/** Calls `work` with the latest arguments once the calls have stopped for `ms`. */
export function debounce<Args extends unknown[]>(work: (...args: Args) => void, ms: number) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const cancel = () => clearTimeout(timer);
  function call(...args: Args): void {
    cancel();
    timer = setTimeout(() => work(...args), ms);
  }
  return Object.assign(call, { cancel });
}
