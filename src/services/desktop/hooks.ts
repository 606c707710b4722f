import { createHooks } from '#lib/hooks.ts';

export const desktopHooks = createHooks({
  /** Writes the cart and the parked tills to disk. */
  flushTillPersist: async (): Promise<void> => {},
  signOutOnQuit: async (): Promise<void> => {},
  printTestPage: async (): Promise<unknown> => undefined,
  forceReconnectPrinter: async (): Promise<unknown> => undefined,
});
