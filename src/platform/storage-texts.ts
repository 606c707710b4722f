// Apart from the state itself, which is asked before the first screen stands.
import { getRuntimeTarget, type RuntimeTarget } from './runtime.ts';
import type { StoragePersistenceState } from './storage-persistence.ts';

/**
 * The nested records make the type checker demand a text for each state on each target, so a new
 * state or target does not compile until it has its texts.
 */
const DESCRIPTIONS: Record<RuntimeTarget, Record<StoragePersistenceState, string>> = {
  'web-desktop-host': {
    persisted: 'Protected — this desktop app keeps offline data in its app profile on this PC.',
    denied:
      'Chromium did not mark storage persistent. Offline data still lives in this desktop app profile, not a browser tab.',
    unsupported:
      'This desktop build cannot report storage protection. Offline data still lives in the app profile on this PC.',
    unknown: 'Could not check whether this desktop app protects offline data.',
  },
  'web-browser': {
    persisted: 'Protected — this browser will not clear your offline data.',
    denied:
      'Not protected — the browser may clear offline data, including sales that have not synced. Use the desktop app or Android for the orders station.',
    unsupported: 'This browser cannot protect offline data. Use the desktop app or Android for the orders station.',
    unknown: 'Could not check whether this browser protects offline data.',
  },
};

/**
 * The target is looked up at each call unless one is passed. For `denied`, a browser tab gets the
 * warning that unsynced sales may be cleared, while the desktop app is told that its data lies in
 * the app profile.
 */
export const describeStoragePersistence = (state: StoragePersistenceState, target = getRuntimeTarget()): string =>
  DESCRIPTIONS[target][state];
