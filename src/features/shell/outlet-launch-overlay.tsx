import { useEffect } from 'react';
import { router } from '#platform/navigation.ts';
import { resolveNoOutletLanding } from '#services/navigation/paths.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import { dismissOutletLaunch, failOutletLaunch, useOutletLaunchStore } from '#stores/outlet-launch-store.ts';
import { Button, Modal, Spinner } from '#ui/index.ts';
import styles from './outlet-launch-overlay.module.css';

/** Counted from the last sign of life, so that a large first download on a slow line can finish. */
const STALLED_AFTER_MS = 20_000;
const TOO_LONG = 'Opening the till took too long. Your data is safe — try again from Control Centre.';

function leave(): void {
  dismissOutletLaunch();
  router.replace(resolveNoOutletLanding(useAuthStore.getState().user?.role));
}

export function OutletLaunchOverlay() {
  const { active, message, error, reports } = useOutletLaunchStore();
  const running = active && error === null;

  // biome-ignore lint/correctness/useExhaustiveDependencies: every report starts the wait anew
  useEffect(() => {
    if (!running) return;
    const timer = setTimeout(() => failOutletLaunch(TOO_LONG), STALLED_AFTER_MS);
    return () => clearTimeout(timer);
  }, [running, reports]);

  return (
    <Modal
      visible={active}
      busy={running}
      onClose={leave}
      placement="full"
      aria-label="Opening outlet"
      className={styles.overlay}
    >
      <div className={styles.column}>
        {running && <Spinner size={36} />}
        <p role={running ? 'status' : 'alert'}>{error ?? message}</p>
        {!running && <Button title="Back to Control Centre" onPress={leave} />}
      </div>
    </Modal>
  );
}
