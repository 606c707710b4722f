import { useEffect } from 'react';
import { showInfoToast } from '#platform/toast.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { isTransientCriticalConvergenceWarning } from '#services/auth/session/convergence-warning.ts';
import { pullNow } from '#services/sync/engine/pull-now.ts';
import { setOfflineRecoveryMessage, useAuthStore } from '#state/auth-store.ts';
import { Banner, Button } from '#ui/index.ts';
import styles from './status.module.css';

/** What sign-in or outlet entry has to say about the session or the outlet's data. */
export function SessionNotice() {
  const message = useAuthStore((state) => state.offlineRecoveryMessage);
  const { isOnline } = useNetworkStatus();
  // A banner that hides itself would shift the register in the middle of a tap.
  const passing = isTransientCriticalConvergenceWarning(message);

  useEffect(() => {
    if (!message || !passing) return;
    showInfoToast(message);
    setOfflineRecoveryMessage(null);
  }, [message, passing]);

  if (!message || passing) return null;
  return (
    <Banner
      tone="warning"
      className={styles.notice}
      action={isOnline && <Button size="sm" variant="secondary" title="Sync" onPress={pullNow} />}
      onDismiss={() => setOfflineRecoveryMessage(null)}
    >
      {message}
    </Banner>
  );
}
