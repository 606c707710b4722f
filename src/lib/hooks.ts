const unhung = new Set<ReadonlySet<string>>();

/**
 * What a lower room needs of a higher one. The room calls `hooks.name(…)`; `src/start/` hangs the real function in
 * with `hooks.hang({ name })`, and the app does not start while one is missing. The defaults answer in a test of one
 * room. Call it in a file named `hooks.ts`, where the start finds it. What only tells others is a signal instead.
 */
export function createHooks<T extends object>(defaults: T): T & { hang(functions: Partial<T>): void } {
  const missing = new Set(Object.keys(defaults));
  unhung.add(missing);
  const hooks = {
    ...defaults,
    hang(functions: Partial<T>) {
      for (const [name, hung] of Object.entries(functions)) {
        if (!hung) throw new Error(`Nothing was given to hang on ${name}`);
        missing.delete(name);
      }
      Object.assign(hooks, functions);
    },
  };
  return hooks;
}

/** The names of the hooks that still answer with their default. */
export const unhungHooks = (): string[] => [...unhung].flatMap((names) => [...names]);
