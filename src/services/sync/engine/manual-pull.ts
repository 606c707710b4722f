/**
 * Decides whether a sync cycle downloads, with a sentence for the user if not, and whether a press
 * on Sync needs another cycle after the one it joined.
 */
export const NO_STORE_PULL_REASON = 'Open a store on this device before downloading updates.';
export const BOOTSTRAP_SKIP_PULL_REASON =
  'This device was just refreshed from the store, so this check did not download again.';

export function decideManualPull(cycle: {
  userRequested: boolean;
  hasActiveStore: boolean;
  bootstrapRefreshed: boolean;
}): { runPull: boolean; reason: string | null } {
  // Checked first, so without a store even a user's request is turned down. A fresh bootstrap
  // holds back only cycles that nobody asked for.
  if (!cycle.hasActiveStore) return { runPull: false, reason: NO_STORE_PULL_REASON };
  if (cycle.bootstrapRefreshed && !cycle.userRequested) return { runPull: false, reason: BOOTSTRAP_SKIP_PULL_REASON };
  return { runPull: true, reason: null };
}

/** Somebody pressed Sync, and the cycle that they joined did nothing. */
export const shouldFollowUpUserPull = (request: {
  userRequested?: boolean;
  inflightStatus: string;
  inflightPullRan?: boolean;
}): boolean => request.userRequested === true && request.inflightStatus === 'skipped' && !request.inflightPullRan;
