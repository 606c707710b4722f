import { isDesktopHost } from '#platform/runtime.ts';
import type { UpdateInfo } from '#services/updates/types.ts';
import { Icon, Pressable, Spinner, Text, useAction } from '#ui/index.ts';
import styles from './update-banner.module.css';
import { applyUpdateOrTell, useAppUpdateStatus, useUpdateAttention } from './use-app-update-status.ts';

function wordsOf({ phase, latestVersion, downloadPercent = 0 }: UpdateInfo): string {
  const version = latestVersion ? ` · v${latestVersion}` : '';
  if (phase === 'checking') return 'Checking for update';
  if (phase === 'available') return `Update available${version}`;
  if (phase === 'downloading') return `Downloading update · ${Math.round(downloadPercent)}%`;
  return `Restart to update${version}`;
}

export function DesktopHostUpdateChip() {
  const { updateInfo, isVisible, isDownloading } = useAppUpdateStatus();
  const isShown = isDesktopHost() && isVisible;
  const restart = useAction(applyUpdateOrTell);
  useUpdateAttention(isShown);
  if (!isShown || !updateInfo) return null;

  const words = (
    <Text lines={1} numeric>
      {wordsOf(updateInfo)}
    </Text>
  );
  return isDownloading ? (
    <div className={styles.chip} data-waiting={updateInfo.updateAvailable || undefined}>
      <Spinner size={14} />
      {words}
    </div>
  ) : (
    <Pressable aria-label="Restart to install update" className={styles.chip} onPress={restart.run}>
      {restart.busy ? <Spinner size={14} /> : <Icon name="download-outline" size={16} />}
      {words}
      <Icon name="chevron-forward" size={14} />
    </Pressable>
  );
}
