import { useEffect, useState } from 'react';
import { CHECKOUT_ROUTE } from '#features/till/layout.ts';
import { debounce } from '#lib/async.ts';
import { getNativePlatform } from '#platform/native.ts';
import { useAddress } from '#platform/navigation.ts';
import { APP_VERSION } from '#platform/version.ts';
import { getUpdateAdapter } from '#services/updates/adapters.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import { useOnlineReconnectStore } from '#stores/online-reconnect-store.ts';
import { useSessionLockStore } from '#stores/session-lock-store.ts';
import { hasOpenLayer, pageUncovered } from '#ui/index.ts';
import { UpdateBanner } from './update-banner.tsx';
import { UpdateRequiredGate } from './update-required-gate.tsx';
import { useForceUpdateGate } from './use-force-update-gate.ts';
import { useNativeUpdate } from './use-native-update.tsx';

/** One dialog may close a moment before the next opens, as the payment does before its receipt. */
const BETWEEN_DIALOGS_MS = 100;

/** What is unsent goes up only in a session, so no passcode pad is covered. */
function useIsAtWork(): boolean {
  const isSignedIn = useAuthStore((state) => state.user !== null);
  const isLocked = useSessionLockStore((state) => state.isLocked);
  const isReconnecting = useOnlineReconnectStore((state) => state.isOpen);
  return isSignedIn && !isLocked && !isReconnecting;
}

/** True from the first moment at which no payment or other dialog is open: money that is changing hands goes first. */
function useWhenHandsAreFree(isWanted: boolean): boolean {
  const [isFree, setFree] = useState(false);
  const isAtCheckout = useAddress((address) => address.pathname === CHECKOUT_ROUTE);
  useEffect(() => {
    if (!isWanted) return setFree(false);
    if (isAtCheckout) return;
    const look = debounce(() => hasOpenLayer() || setFree(true), BETWEEN_DIALOGS_MS);
    look();
    const unsubscribe = pageUncovered.subscribe(look);
    return () => {
      look.cancel();
      unsubscribe();
    };
  }, [isWanted, isAtCheckout]);
  return isWanted && isFree;
}

export function UpdateOverlays() {
  useEffect(() => getUpdateAdapter().startBackgroundChecks(), []);
  const { showUpdateModal, UpdateModal } = useNativeUpdate();
  const { mustUpdate, isUpdating, applyUpdate, ...gate } = useForceUpdateGate();
  const isAtWork = useIsAtWork();
  const isGateShown = useWhenHandsAreFree(mustUpdate && (isAtWork || isUpdating));
  // The release policy knows nothing of such an update, and would answer the press with "Up to date".
  const isOverTheAir = getNativePlatform() !== null && gate.latestVersion === APP_VERSION;
  return (
    <>
      <UpdateBanner onUpdatePress={isOverTheAir ? undefined : showUpdateModal} />
      {isGateShown && <UpdateRequiredGate {...gate} onUpdate={applyUpdate} />}
      {!(mustUpdate && isAtWork) && UpdateModal()}
    </>
  );
}
