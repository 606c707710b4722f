import { isRecord } from './values.ts';

const abortError = () => new DOMException('Aborted', 'AbortError');

export function throwIfAborted(signal?: AbortSignal | null): void {
  if (signal?.aborted) throw abortError();
}

/** Waits `ms`, or fails as soon as the signal is cancelled. */
export function delayWithAbort(ms: number, signal?: AbortSignal | null): Promise<void> {
  return new Promise((resolve, reject) => {
    throwIfAborted(signal);
    const cancel = () => {
      clearTimeout(timer);
      reject(abortError());
    };
    const timer = setTimeout(() => {
      signal?.removeEventListener('abort', cancel);
      resolve();
    }, ms);
    signal?.addEventListener('abort', cancel, { once: true });
  });
}

/** Cancelled as soon as any of the given signals is. */
export const combineAbortSignals = (...signals: (AbortSignal | null | undefined)[]): AbortSignal =>
  AbortSignal.any(signals.filter((signal) => signal != null));

export const isAbortError = (error: unknown): boolean =>
  isRecord(error) && (error.name === 'AbortError' || /aborted|aborterror/i.test(String(error.message)));
