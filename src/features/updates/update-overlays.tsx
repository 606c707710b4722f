import { useEffect, useState } from 'react';
import { useWhenHandsAreFree } from '#features/till/use-when-hands-are-free.ts';
import { getNativePlatform } from '#platform/native.ts';
import { APP_VERSION } from '#platform/version.ts';
import { getUpdateAdapter } from '#services/updates/adapters.ts';
import { isUpdatePutOff, putOffUpdate } from '#services/updates/install-attempts.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useOnlineReconnectStore } from '#state/online-reconnect-store.ts';
import { useSessionLockStore } from '#state/session-lock-store.ts';
import { UpdateBanner } from './update-banner.tsx';
import { UpdateRequiredGate } from './update-required-gate.tsx';
import { useForceUpdateGate } from './use-force-update-gate.ts';
import { useNativeUpdate } from './use-native-update.tsx';

/** What is unsent goes up only in a session, so no passcode pad is covered. */
function useIsAtWork(): boolean {
  const isSignedIn = useAuthStore((state) => state.user !== null);
  const isLocked = useSessionLockStore((state) => state.isLocked);
  const isReconnecting = useOnlineReconnectStore((state) => state.isOpen);
  return isSignedIn && !isLocked && !isReconnecting;
}

export function UpdateOverlays() {
  useEffect(() => getUpdateAdapter().startBackgroundChecks(), []);
  const { showUpdateModal, UpdateModal } = useNativeUpdate();
  const { mustUpdate, isHere, isUpdating, isAside, applyUpdate, ...gate } = useForceUpdateGate();
  const [, setPutOff] = useState(false);
  const isAtWork = useIsAtWork();
  // A version that can't be had must not close the shop.
  const isDue = mustUpdate && isHere && !isUpdatePutOff(gate.latestVersion);
  const isGateShown = useWhenHandsAreFree(isDue && !isAside && (isAtWork || isUpdating));
  // The release policy knows nothing of such an update, and would answer the press with "Up to date".
  const isOverTheAir = getNativePlatform() !== null && gate.latestVersion === APP_VERSION;
  function putOff() {
    putOffUpdate(gate.latestVersion);
    setPutOff(true);
  }
  return (
    <>
      <UpdateBanner onUpdatePress={isOverTheAir ? undefined : showUpdateModal} />
      {isGateShown && <UpdateRequiredGate {...gate} onUpdate={applyUpdate} onPutOff={putOff} />}
      {!(isDue && isAtWork) && UpdateModal()}
    </>
  );
}
