import { useEffect, useState } from 'react';
import { isDbTurnBusy } from '#db/turns.ts';
import { MINUTE_MS } from '#lib/time.ts';
import { router } from '#platform/navigation.ts';
import { resolveNoOutletLanding } from '#services/navigation/paths.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { dismissOutletLaunch, failOutletLaunch, useOutletLaunchStore } from '#state/outlet-launch-store.ts';
import { Button, keepLatePresses, Modal, Spinner } from '#ui/index.ts';
import styles from './outlet-launch-overlay.module.css';

/** Counted from the last progress report, so that a large first download on a slow line can finish. */
const STALLED_AFTER_MS = 20_000;
/**
 * Some work is silent for longer: the cloud gathers a large shop, a slow disk saves it. That work has limits of its
 * own, so this one is only for a database that never answers again.
 */
const SILENT_WORK_LIMIT_MS = 10 * MINUTE_MS;
const TOO_LONG = 'Opening the till took too long. Your data is safe — try again from Control Centre.';

function leave(): void {
  dismissOutletLaunch();
  router.replace(resolveNoOutletLanding(useAuthStore.getState().user?.role));
}

export function OutletLaunchOverlay() {
  const { active, message, error, reports } = useOutletLaunchStore();
  const running = active && error === null;
  const [isSlow, setIsSlow] = useState(false);

  // biome-ignore lint/correctness/useExhaustiveDependencies: every report starts the wait anew
  useEffect(() => {
    if (!running) return;
    let silentMs = 0;
    const timer = setInterval(() => {
      silentMs += STALLED_AFTER_MS;
      if (isDbTurnBusy() && silentMs < SILENT_WORK_LIMIT_MS) setIsSlow(true);
      else failOutletLaunch(TOO_LONG);
    }, STALLED_AFTER_MS);
    return () => {
      clearInterval(timer);
      setIsSlow(false);
    };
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
        {running && isSlow && <Button ref={keepLatePresses} title="Cancel" variant="ghost" onPress={leave} />}
        {!running && <Button title="Back to Control Centre" onPress={leave} />}
      </div>
    </Modal>
  );
}
