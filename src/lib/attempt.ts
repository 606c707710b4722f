import { firstText, isRecord } from './values.ts';

/** For logs and records, never for a screen. The name of a browser's error tells what kind of failure it is. */
export const reportOf = (error: unknown): string =>
  (isRecord(error) && !(error instanceof DOMException) && firstText(error.message)) || String(error);

/** For a side step whose failure must stop nothing: it is logged as `warning` and answers undefined. */
export async function attempt<T>(warning: string, step: () => T | Promise<T>): Promise<T | undefined> {
  try {
    return await step();
  } catch (error) {
    console.warn(warning, error);
    return undefined;
  }
}

export function attemptSync<T>(warning: string, step: () => T): T | undefined {
  try {
    return step();
  } catch (error) {
    console.warn(warning, error);
    return undefined;
  }
}
