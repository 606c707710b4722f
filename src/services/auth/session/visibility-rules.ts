import type { RuntimeTarget } from '#platform/runtime.ts';

/** The first sync after a return waits for the unlock, which needs the database to itself. */
export const shouldRunVisibilitySync = (page: {
  visible: boolean;
  syncPaused: boolean;
  sessionLocked: boolean;
}): boolean => page.visible && !page.syncPaused && !page.sessionLocked;

export const shouldReleaseSqliteHandleOnHidden = (runtime: RuntimeTarget): boolean => runtime === 'web-browser';
