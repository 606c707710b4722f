import { createHooks } from '#lib/hooks.ts';

export const platformHooks = createHooks({
  /** The back-office staff token while the page is embedded in the console. */
  getOdStaffToken: (): string | null => null,
});
