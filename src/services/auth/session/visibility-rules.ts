import type { RuntimeTarget } from '#platform/runtime.ts';

/** When the page becomes visible again, sync waits for the unlock, which needs the database to itself. */
export const shouldRunVisibilitySync = (page: {
  visible: boolean;
  syncPaused: boolean;
  sessionLocked: boolean;
}): boolean => page.visible && !page.syncPaused && !page.sessionLocked;

export const shouldReleaseSqliteHandleOnHidden = (runtime: RuntimeTarget): boolean => runtime === 'web-browser';
