import { useEffect, useState } from 'react';
import { attempt } from '#lib/attempt.ts';
import { hasErrorCode } from '#lib/error-codes.ts';
import { errorMessage } from '#lib/values.ts';
import { showInfo } from '#platform/alerts.ts';
import { leavePageFor } from '#platform/navigation.ts';
import { showErrorToast } from '#platform/toast.ts';
import { getUpdateAdapter } from '#services/updates/adapters.ts';
import { ACTIVE_SALE_BLOCKS_UPDATE, FINISH_THE_SALE } from '#services/updates/before-update.ts';
import type { UpdateInfo } from '#services/updates/types.ts';
import { useSyncAttentionStore } from '#state/sync-attention-store.ts';

/** What every "Update" button calls. An open sale is answered here; any other failure is the caller's to show. */
export async function applyUpdate(): Promise<void> {
  try {
    await getUpdateAdapter().applyUpdate();
  } catch (error) {
    if (!hasErrorCode(error, ACTIVE_SALE_BLOCKS_UPDATE)) throw error;
    showInfo(FINISH_THE_SALE.title, FINISH_THE_SALE.message);
  }
}

/** The reason comes after a download, when nobody may be looking any more. */
export const applyUpdateOrTell = (): Promise<void> =>
  leavePageFor(() => applyUpdate().catch((error) => showErrorToast(errorMessage(error), { duration: 'long' })));

/** Gives `listener` the answer of one check and every later report, until the returned function is called. */
export function followUpdates(listener: (info: UpdateInfo) => void): () => void {
  const adapter = getUpdateAdapter();
  const unsubscribe = adapter.onUpdateAvailable(listener);
  let isStopped = false;
  void attempt('[AppUpdate] Check failed:', async () => {
    const info = await adapter.checkForUpdate();
    if (!isStopped) listener(info);
  });
  return () => {
    isStopped = true;
    unsubscribe();
  };
}

export function useUpdateAttention(isWaiting: boolean): void {
  const setUpdateAvailable = useSyncAttentionStore((state) => state.setUpdateAvailable);
  useEffect(() => {
    setUpdateAvailable(isWaiting);
    return () => setUpdateAvailable(false);
  }, [isWaiting, setUpdateAvailable]);
}

export function useAppUpdateStatus() {
  const [updateInfo, setUpdateInfo] = useState<UpdateInfo | null>(null);
  useEffect(() => followUpdates(setUpdateInfo), []);

  const phase = updateInfo?.phase ?? 'idle';
  const isDownloading = phase === 'downloading' || phase === 'checking' || phase === 'available';
  const isReady = phase === 'downloaded';
  const isVisible = isDownloading || isReady || updateInfo?.updateAvailable === true;
  return { updateInfo, isVisible, isReady, isDownloading, applyUpdate };
}
