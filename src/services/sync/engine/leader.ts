// Of the tabs of one browser, one syncs.
import { attempt } from '#lib/attempt.ts';
import { isWebBrowser } from '#platform/runtime.ts';
import {
  getSingleInstanceManager,
  type InstanceStatus,
  initializeSingleInstance,
} from '#platform/tabs/single-instance.ts';

export const SECONDARY_TAB_SYNC_MESSAGE =
  'Another tab of Tavo POS is handling sync. You can keep selling here — this tab shares the same local data.';

type LeaderStatus = InstanceStatus | 'not_applicable';

/** Never starts an election. */
export const getSyncLeaderStatusSnapshot = (): LeaderStatus =>
  isWebBrowser() ? getSingleInstanceManager().getStatus() : 'not_applicable';

export async function getSyncLeaderState(): Promise<{
  canRunSync: boolean;
  status: LeaderStatus;
  reason: string | null;
}> {
  let status = getSyncLeaderStatusSnapshot();
  // Two tabs that both sync do less harm than none.
  if (status === 'checking')
    status = (await attempt('[syncLeader] Election failed', initializeSingleInstance)) ?? 'primary';
  const canRunSync = status === 'primary' || status === 'not_applicable';
  return { canRunSync, status, reason: canRunSync ? null : SECONDARY_TAB_SYNC_MESSAGE };
}
