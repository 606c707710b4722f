/**
 * What a lower room needs of a higher one. The room calls `hooks.name(…)`; `src/start/` hangs the real
 * function in with `hooks.hang({ name })`. Until then the defaults answer.
 */
export function createHooks<T extends object>(defaults: T): T & { hang(functions: Partial<T>): void } {
  const hooks = { ...defaults, hang: (functions: Partial<T>) => void Object.assign(hooks, functions) };
  return hooks;
}
