import { useEffect, useState } from 'react';
import { attempt } from '#lib/attempt.ts';
import { errorMessage } from '#lib/values.ts';
import { showInfo } from '#platform/alerts.ts';
import { getUpdateAdapter } from '#services/updates/adapters.ts';
import { ACTIVE_SALE_BLOCKS_UPDATE, FINISH_THE_SALE } from '#services/updates/before-update.ts';
import type { UpdateInfo } from '#services/updates/types.ts';

/** What every "Update" button calls. An open sale is answered here; any other failure is the caller's to show. */
export async function applyUpdate(): Promise<void> {
  try {
    await getUpdateAdapter().applyUpdate();
  } catch (error) {
    if (errorMessage(error) !== ACTIVE_SALE_BLOCKS_UPDATE) throw error;
    showInfo(FINISH_THE_SALE.title, FINISH_THE_SALE.message);
  }
}

export function useAppUpdateStatus() {
  const [updateInfo, setUpdateInfo] = useState<UpdateInfo | null>(null);
  useEffect(() => {
    const adapter = getUpdateAdapter();
    void attempt('[AppUpdate] Check failed:', async () => setUpdateInfo(await adapter.checkForUpdate()));
    return adapter.onUpdateAvailable(setUpdateInfo);
  }, []);

  const phase = updateInfo?.phase ?? 'idle';
  const isDownloading = phase === 'downloading' || phase === 'checking' || phase === 'available';
  const isReady = phase === 'downloaded';
  const isVisible = isDownloading || isReady || updateInfo?.updateAvailable === true;
  return { updateInfo, isVisible, isReady, isDownloading, applyUpdate };
}
