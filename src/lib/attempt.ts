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
