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

/** Calls `work` with the latest arguments once the calls have stopped for `ms`, or after `atLatestMs` though they go on. */
export function debounce<Args extends unknown[]>(work: (...args: Args) => void, ms: number, atLatestMs = Infinity) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let dueBy: number | undefined;
  function cancel(): void {
    clearTimeout(timer);
    dueBy = undefined;
  }
  function call(...args: Args): void {
    clearTimeout(timer);
    dueBy ??= performance.now() + atLatestMs;
    const wait = Math.min(ms, dueBy - performance.now());
    timer = setTimeout(() => {
      dueBy = undefined;
      work(...args);
    }, wait);
  }
  return Object.assign(call, { cancel });
}

/** A page that is covered or busy may draw no frame for long. */
const LONGEST_FRAME_MS = 100;

/** Calls `work` when the next frame is drawn, and again in case none was: it must do no harm the second time. */
export function afterFrame(work: () => void, whenDrawn: (work: () => void) => unknown = setTimeout): void {
  requestAnimationFrame(() => whenDrawn(work));
  setTimeout(work, LONGEST_FRAME_MS);
}
