import { createHooks } from '#lib/hooks.ts';

export const salesHooks = createHooks({
  /** Whether the live cart holds a line that this outlet no longer sells. */
  hasUnavailableCartLines: (): boolean => false,
});
