import { UserError } from './user-error.ts';

export const MISSING_FILE =
  'A part of the app could not be fetched. Check your connection, reload this page, then try again.';

/** The line lost the worker's file, or a newer version of the app has taken its place: then only a reload helps. */
export class MissingWorkerError extends UserError {
  override name = 'MissingWorkerError';
  constructor() {
    super(MISSING_FILE);
  }
}

/** For a worker's `onerror`, which says nothing about a file that did not arrive. */
export function workerFailure(name: string, { message }: ErrorEvent): Error {
  if (message) return new Error(`The ${name} worker stopped: ${message}`);
  // `splash.js` loads the newer version if there is one.
  globalThis.dispatchEvent?.(new Event('part-missing'));
  return new MissingWorkerError();
}
