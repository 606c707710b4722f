import { createHooks } from '#lib/hooks.ts';
import type { OutboxCounts } from './quit-reasons.ts';

export const desktopHooks = createHooks({
  /** Writes the cart and the parked tills to disk. */
  flushTillPersist: async (): Promise<void> => {},
  readOutboxSummary: async (): Promise<OutboxCounts | null> => null,
  signOutOnQuit: async (): Promise<void> => {},
  /** One foreground sync, as asked for by the user. */
  syncNow: async (): Promise<unknown> => undefined,
  printTestPage: async (): Promise<unknown> => undefined,
  forceReconnectPrinter: async (): Promise<unknown> => undefined,
});
