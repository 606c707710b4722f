/*
 * Warns the cashier while the local recovery state says that the selected outlet is missing, and
 * offers to download it. A query on the local database decides whether the banner appears. The
 * download writes its progress into the banner's text and then has that query read again, so the
 * banner leaves once the recorded state has changed.
 */
import { useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { errorMessage } from '#lib/values.ts';
import { downloadAndBootstrapStore } from '#services/sync/download/store/download-store.ts';
import { getSyncRecoveryState, isOutletMissing } from '#services/sync/recovery/recovery-state.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Banner, Button, showErrorToast, useAction } from '#ui/index.ts';
import styles from './register.module.css';

/** After a repair whose download failed: the goods may stand here already, but packs, taxes and passcodes do not. */
export function OutletMissingBanner() {
  const storeId = useAuthStore((state) => state.selectedStore?.id);
  const isMissing = useLocalQuery(
    async (db) => storeId !== undefined && isOutletMissing(await getSyncRecoveryState(storeId, db)),
    [storeId],
  );
  const [progress, setProgress] = useState('');
  const download = useAction(async () => {
    if (!storeId) return;
    const onProgress = ({ message }: { message: string }) => setProgress(message);
    await downloadAndBootstrapStore(storeId, { force: true, skipPreSync: true, onProgress }).catch((error) =>
      showErrorToast(errorMessage(error)),
    );
    // A failed download gets here too, because the catch above has turned its error into a toast:
    // the standing text comes back and the button can be pressed again.
    setProgress('');
    isMissing.reload();
  });
  if (!isMissing.data) return null;
  return (
    <Banner
      tone="warning"
      className={styles.notice}
      action={
        <Button size="sm" variant="secondary" title="Download now" loading={download.busy} onPress={download.run} />
      }
    >
      {progress || 'This till can’t sell until its outlet has been downloaded. Sales that were not sent are safe.'}
    </Banner>
  );
}
