/** `new-copy`: the outlet has just been downloaded. */
export type ConvergenceContext = 'login' | 'session-restore' | 'store-select' | 'new-copy';

const STILL_UPDATING = 'Still finishing updates from the server — changes from other devices may take a moment.';

export const getTransientCriticalConvergenceWarning = (context: string): string =>
  `${context === 'session-restore' ? 'Store is ready.' : "You're connected."} ${STILL_UPDATING}`;

/** The next sync that succeeds takes such a warning away. */
export const isTransientCriticalConvergenceWarning = (text: string | null | undefined): boolean =>
  ['login', 'session-restore'].some((context) => text === getTransientCriticalConvergenceWarning(context));
