/*
 * Checks whether the phone app must be installed anew, and opens a modal when it must. A timer
 * after mounting, the app's return to the foreground and a direct request all go through
 * checkForUpdate, which limits how often the services are asked. showUpdateModal passes that limit
 * when no reinstall is known yet, and falls back on the release policy.
 */
import { lazy, Suspense, useEffect, useEffectEvent, useRef, useState } from 'react';
import { MINUTE_MS, msSince, nowMs } from '#lib/time.ts';
import { showInfo } from '#platform/alerts.ts';
import { getNativePlatform, onNativeForeground } from '#platform/native.ts';
import { APP_VERSION } from '#platform/version.ts';
import { FIRST_CHECK_AFTER_MS } from '#services/updates/check-times.ts';
import { checkForReinstall, isAlreadyLatest, type ReinstallCheck, withPolicy } from '#services/updates/reinstall.ts';
import { fetchAppReleasePolicyInTime } from '#services/updates/release-policy.ts';
import { upToDateMessage } from '#services/updates/update-status.ts';

const NativeUpdateModal = lazy(async () => ({
  default: (await import('./native-update-modal.tsx')).NativeUpdateModal,
}));

/**
 * A required reinstall does not count when the check finds this build to be the latest already.
 * Null gives false.
 */
const needsInstall = (check: ReinstallCheck | null) => check?.reinstallRequired === true && !isAlreadyLatest(check);

/** Asks for a new build of the phone app. Elsewhere it only answers a request to check, from the release policy. */
export function useNativeUpdate({
  checkOnMount = true,
  checkOnForeground = true,
  checkIntervalMinutes = 60,
  autoShowModal = true,
} = {}) {
  const [updateInfo, setUpdateInfo] = useState<ReinstallCheck | null>(null);
  const [showModal, setShowModal] = useState(false);
  const [isChecking, setChecking] = useState(false);
  const lastCheckAt = useRef(0);
  const dismissModal = () => setShowModal(false);

  async function checkForUpdate(): Promise<ReinstallCheck | null> {
    if (!getNativePlatform()) return null;
    // With 60 minutes, a call 59 minutes after the last start gets the stored answer, which is
    // null while the first check is still running.
    if (msSince(lastCheckAt.current) < checkIntervalMinutes * MINUTE_MS) return updateInfo;
    // Noted before the wait, so that a return to the foreground meanwhile falls inside the
    // interval and does not start a second check.
    lastCheckAt.current = nowMs();
    setChecking(true);
    const check = withPolicy(...(await Promise.all([checkForReinstall(), fetchAppReleasePolicyInTime(APP_VERSION)])));
    setChecking(false);
    setUpdateInfo(check);
    if (autoShowModal && needsInstall(check)) setShowModal(true);
    return check;
  }

  /** False when the caller should go on with the update itself. */
  async function showUpdateModal(): Promise<boolean> {
    // Zero makes the interval look long past, so the next line really asks again. A reinstall
    // already known to be required is used as it is.
    if (!updateInfo?.reinstallRequired) lastCheckAt.current = 0;
    // Uses the returned check, because updateInfo in this closure keeps its old value even after
    // the state is set.
    if (needsInstall(updateInfo?.reinstallRequired ? updateInfo : await checkForUpdate())) {
      setShowModal(true);
      return true;
    }
    const policy = await fetchAppReleasePolicyInTime(APP_VERSION);
    // Without a policy nothing can be said about being up to date, so the caller goes on, just as
    // when an update is available.
    if (!policy || policy.updateAvailable) return false;
    showInfo('Up to date', upToDateMessage(policy));
    return true;
  }

  // Lets the timer and the foreground listener call the latest render's checkForUpdate without
  // being set up again on each render.
  const check = useEffectEvent(() => void checkForUpdate());
  useEffect(() => {
    if (!checkOnMount) return;
    const timer = setTimeout(() => check(), FIRST_CHECK_AFTER_MS);
    return () => clearTimeout(timer);
  }, [checkOnMount]);
  useEffect(() => (checkOnForeground ? onNativeForeground(() => check()) : undefined), [checkOnForeground]);

  // The modal's code is loaded once there is a check to show, even while it is not visible. Until
  // it arrives, nothing is drawn.
  const renderModal = () =>
    updateInfo && (
      <Suspense>
        <NativeUpdateModal visible={showModal} updateInfo={updateInfo} onDismiss={dismissModal} />
      </Suspense>
    );

  return { updateInfo, showModal, isChecking, showUpdateModal, dismissModal, checkForUpdate, UpdateModal: renderModal };
}
