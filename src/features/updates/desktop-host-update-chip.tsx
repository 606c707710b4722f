/*
 * Shows the state of an app update as a small chip on the desktop host, and nothing elsewhere. The
 * shared update status decides whether the chip is visible and which phase it words. While a
 * download runs the chip is plain status with a spinner; otherwise it is a button that applies the
 * update or tells why not.
 */
import { isDesktopHost } from '#platform/runtime.ts';
import type { UpdateInfo } from '#services/updates/types.ts';
import { Icon, Pressable, Spinner, Text, useAction } from '#ui/index.ts';
import styles from './update-banner.module.css';
import { applyUpdateOrTell, useAppUpdateStatus, useUpdateAttention } from './use-app-update-status.ts';

/**
 * A phase without its own wording falls through to the last line. With `latestVersion` "2.1.0" the
 * phase `available` reads "Update available · v2.1.0"; without one the suffix is left out. A
 * missing percentage counts as 0.
 */
function wordsOf({ phase, latestVersion, downloadPercent = 0 }: UpdateInfo): string {
  const version = latestVersion ? ` · v${latestVersion}` : '';
  if (phase === 'checking') return 'Checking for update';
  if (phase === 'available') return `Update available${version}`;
  if (phase === 'downloading') return `Downloading update · ${Math.round(downloadPercent)}%`;
  if (phase === 'downloaded') return `Restart to update${version}`;
  // Known from the release policy alone: the press looks for it again, and opens the download page without one.
  return `Get the new version${version}`;
}

export function DesktopHostUpdateChip() {
  const { updateInfo, isVisible, isReady, isDownloading } = useAppUpdateStatus();
  const isShown = isDesktopHost() && isVisible;
  const restart = useAction(applyUpdateOrTell);
  // The hooks stand above the early return, because React needs them called in the same order on
  // every render. A hidden chip passes false here.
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
    <Pressable
      aria-label={isReady ? 'Restart to install update' : 'Get the new version'}
      className={styles.chip}
      onPress={restart.run}
    >
      {restart.busy ? <Spinner size={14} /> : <Icon name="download-outline" size={16} />}
      {words}
      <Icon name="chevron-forward" size={14} />
    </Pressable>
  );
}
