/*
 * Renders a button that pulls at once, unless the leader state gives a reason, which is then shown
 * as a toast instead.
 */
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { getSyncLeaderState } from '#services/sync/engine/leader.ts';
import { pullNow } from '#services/sync/engine/pull-now.ts';
import { Button, type ButtonProps, showInfoToast, useAction } from '#ui/index.ts';
import { useSync } from './use-sync.ts';

export function SyncNowButton(props: ButtonProps) {
  const { isOnline } = useNetworkStatus();
  const { isSyncing } = useSync();
  const { run, busy } = useAction(async () => {
    const { reason } = await getSyncLeaderState();
    if (reason) showInfoToast(reason);
    else await pullNow();
  });
  // Spread after the title but before the rest: callers may rename the button, but can't replace
  // its disabled, loading or press behaviour.
  return <Button title="Sync now" {...props} disabled={!isOnline} loading={busy || isSyncing} onPress={run} />;
}
