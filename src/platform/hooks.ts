import { createHooks } from '#lib/hooks.ts';

export const platformHooks = createHooks({
  /** The back-office staff token while the page is embedded in the console. */
  getOdStaffToken: (): string | null => null,
  /** The name of the outlet's own goods with this code. */
  goodsWithCode: (_code: string): string | null => null,
});
