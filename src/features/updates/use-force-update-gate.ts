/*
 * Holds the state behind an update that the user may be made to take. Two subscriptions feed it,
 * one with the update info and one with the native download's phase and progress, and applyUpdate
 * adds the progress of its own run. The callbacks outlive the render that made them, so what they
 * must read fresh sits in refs, while state carries what the screen draws. Either source of
 * progress ends in the one percent that is returned.
 */
import { useEffect, useRef, useState } from 'react';
import { untilNobodyIsServed } from '#features/till/until-nobody-is-served.ts';
import { getNativePlatform } from '#platform/native.ts';
import { getUpdateAdapter } from '#services/updates/adapters.ts';
import { hasInstallFailed } from '#services/updates/install-attempts.ts';
import { followNativeUpdates } from '#services/updates/load-native.ts';
import type { UpdateInfo } from '#services/updates/types.ts';
import { followUpdates } from './use-app-update-status.ts';

/**
 * Takes a share of 1, so 0.426 gives 43. NaN or an infinite share gives 0, which still counts as a
 * running update.
 */
const percentOf = (fraction: number) => (Number.isFinite(fraction) ? Math.round(100 * fraction) : 0);

export function useForceUpdateGate() {
  const [info, setInfo] = useState<UpdateInfo | null>(null);
  // Null means that no update of this device's own is running; 0 means that one has just begun.
  // isUpdating rests on that difference.
  const [ownPercent, setOwnPercent] = useState<number | null>(null);
  const [downloadPaused, setPaused] = useState(false);
  const isApkUnderWay = useRef(false);
  const isApplying = useRef(false);
  /** People sell on while a phone fetches it. */
  const [isAside, setAside] = useState(false);
  const isInUse = useRef(false);

  useEffect(() => followUpdates(setInfo), []);
  useEffect(
    () =>
      followNativeUpdates(({ apkUpdateService }) =>
        apkUpdateService.subscribeDownloadStatus(({ phase, progress }) => {
          // A paused download still counts as under way, so its bar stays at the last percent.
          isApkUnderWay.current = phase === 'downloading' || phase === 'paused';
          setPaused(phase === 'paused');
          // A download that was begun elsewhere and has ended must not leave a bar in place of the button.
          if (!isApkUnderWay.current && !isApplying.current) setOwnPercent(null);
          else if (progress) setOwnPercent(percentOf(progress.progress));
        }),
      ),
    [],
  );

  // The ref and the state must change together: the wait before the install reads the ref, and the
  // screen is drawn from the state.
  function putAside(aside: boolean): void {
    isInUse.current = aside;
    setAside(aside);
  }

  async function applyUpdate(): Promise<void> {
    isApplying.current = true;
    setOwnPercent(0);
    try {
      await getUpdateAdapter().applyUpdate({
        requiredUpdate: info?.forceUpdate === true,
        onProgress: ({ progress }) => setOwnPercent(percentOf(progress)),
        async beforeInstall() {
          // Passes a function, not a value, so that a tap on "keep working" made after the
          // download began is seen. isAside would be frozen at the render in which applyUpdate
          // started.
          await untilNobodyIsServed(() => isInUse.current);
          putAside(false);
        },
      });
    } finally {
      isApplying.current = false;
      putAside(false);
      // If the native download still runs or is paused, the percent stays, and the subscription
      // clears it once the phase changes, as isApplying is false by then.
      if (!isApkUnderWay.current) setOwnPercent(null);
    }
  }

  const isUpdating = ownPercent !== null;
  // The adapter's own percent counts only while its phase is downloading, and only when ownPercent
  // is null: 41.6 is then shown as 42.
  const hostPercent = info?.phase === 'downloading' ? info.downloadPercent : undefined;
  return {
    mustUpdate: info?.forceUpdate === true,
    isHere: info?.isHere === true,
    latestVersion: info?.latestVersion,
    downloadPercent: ownPercent ?? (hostPercent === undefined ? null : Math.round(hostPercent)),
    downloadPaused,
    isUpdating,
    isAside,
    /** Where the update is fetched only now, which may take a slow line an hour. */
    onKeepWorking: isUpdating && getNativePlatform() ? () => putAside(true) : undefined,
    hasFailed: !isUpdating && info !== null && hasInstallFailed(info),
    applyUpdate,
  };
}
