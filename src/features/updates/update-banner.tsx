/*
 * Announces an available update, as a chip on the desktop host and as a strip everywhere else. The
 * strip listens for update news and keeps the last one that had an update, from which it takes its
 * words. A press goes first to the parent's handler, if there is one, and to the general way of
 * applying updates when that handler declines.
 */
import { useEffect, useState } from 'react';
import { showInfo } from '#platform/alerts.ts';
import { isDesktopHost } from '#platform/runtime.ts';
import { getUpdateAdapter } from '#services/updates/adapters.ts';
import type { UpdateInfo } from '#services/updates/types.ts';
import { upToDateMessage } from '#services/updates/update-status.ts';
import { Button, Icon, IconButton, useAction } from '#ui/index.ts';
import { DesktopHostUpdateChip } from './desktop-host-update-chip.tsx';
import styles from './update-banner.module.css';
import { applyUpdateOrTell, followUpdates, useUpdateAttention } from './use-app-update-status.ts';

interface UpdateBannerProps {
  /** Answers false when it did not handle the press. */
  onUpdatePress?(): Promise<unknown>;
}

/**
 * The choice is made between two components, so each keeps its own hooks and neither calls them
 * conditionally.
 */
export const UpdateBanner = (props: UpdateBannerProps) =>
  isDesktopHost() ? <DesktopHostUpdateChip /> : <UpdateStrip {...props} />;

function UpdateStrip({ onUpdatePress }: UpdateBannerProps) {
  const [info, setInfo] = useState<UpdateInfo | null>(null);
  const [isDismissed, setDismissed] = useState(false);
  useUpdateAttention(info !== null && !isDismissed);
  useEffect(
    () =>
      followUpdates((news) => {
        // News without an update is skipped and does not take the strip down; only a press that
        // finds nothing newer does that.
        if (!news.updateAvailable) return;
        setInfo(news);
        // Fresh news of an update brings back a strip that was dismissed. Dismissing leaves `info`
        // in place, so the element stays in the page, inert, and the page stays marked as
        // announced.
        setDismissed(false);
      }),
    [],
  );
  // The start page has a banner of its own for a new worker, and one is enough.
  useEffect(() => void document.documentElement.toggleAttribute('data-update-announced', info !== null), [info]);

  // Only an answer of exactly false means that the handler declined; undefined counts as handled.
  // The adapter is then asked again: if no update is left, the strip goes away and a message says
  // so, otherwise the update is applied as if there were no handler.
  const update = useAction(async () => {
    if (onUpdatePress) {
      if ((await onUpdatePress()) !== false) return;
      const latest = await getUpdateAdapter().checkForUpdate();
      if (!latest.updateAvailable) {
        setInfo(null);
        return showInfo('Up to date', upToDateMessage(latest));
      }
    }
    await applyUpdateOrTell();
  });

  if (!info) return null;
  return (
    <div role="status" className={styles.strip} data-dismissed={isDismissed || undefined} inert={isDismissed}>
      <Icon name="download-outline" size={22} />
      <p className={styles.words}>
        <strong>Update Available</strong>
        <span>
          v{info.latestVersion} {info.isHere ? 'is ready to install' : 'is not ready yet'}
        </span>
      </p>
      <Button size="sm" title="Update" className={styles.update} loading={update.busy} onPress={update.run} />
      {!info.forceUpdate && (
        <IconButton icon="close" label="Dismiss update" className={styles.close} onPress={() => setDismissed(true)} />
      )}
    </div>
  );
}
