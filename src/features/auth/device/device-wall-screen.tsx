import { useEffect } from 'react';
import { Redirect, router, useRouteParams } from '#features/shell/navigation.tsx';
import { CentredPage, WaitingPage } from '#features/shell/waiting-page.tsx';
import { attempt } from '#lib/attempt.ts';
import { checkDeviceAuth } from '#services/auth/devices/device-authorization.ts';
import { BLOCKED_DEVICE_MESSAGE, deviceAuthRequiresWall } from '#services/auth/devices/device-denial.ts';
import { rememberOutlet } from '#services/auth/session/outlet-state.ts';
import { ensureStoredSessionIsActive } from '#services/auth/session/session-expiry.ts';
import { CONTROL_CENTRE_HOME_HREF, resolveNoOutletLanding } from '#services/navigation/paths.ts';
import { safeGoBack } from '#services/navigation/safe-back.ts';
import { enterOutletAndNavigate } from '#services/outlets/entry/launch.ts';
import { inDeviceWords } from '#services/sync/health/device-words.ts';
import { setSelectedStore, useAuthStore } from '#state/auth-store.ts';
import { Icon, Text } from '#ui/index.ts';
import { OtherWay } from '../frame/auth-page.tsx';

const RECHECK_MS = 15_000;

/** Does not go back when the blocked outlet is the open one: its till would redirect here again. */
async function chooseAnotherStore(storeId: string | undefined): Promise<void> {
  const { user, selectedStore } = useAuthStore.getState();
  if (selectedStore && selectedStore.id !== storeId) return safeGoBack({ fallback: CONTROL_CENTRE_HOME_HREF });
  if (user) await rememberOutlet(user.id, null);
  setSelectedStore(null);
  router.replace(resolveNoOutletLanding(user?.role));
}

/** Where entry into an outlet stops while its owner has this device blocked. */
export function DeviceWallScreen() {
  const { storeId } = useRouteParams();
  const userId = useAuthStore((state) => (state.isAuthenticated ? state.user?.id : undefined));
  const walled = useAuthStore((state) => deviceAuthRequiresWall(state.deviceAuthStatus));

  useEffect(() => {
    if (!storeId || !userId) return;
    if (!walled) {
      // Runs the full outlet entry: the outlet may not be downloaded, and after a reload the device is unchecked.
      void attempt('[DeviceWall] Could not open the outlet', () => enterOutletAndNavigate({ storeId, userId }));
      return;
    }
    const recheck = () =>
      attempt('[DeviceWall] Device check failed', async () => {
        // Once the block has ended, somebody whose passcode was changed meanwhile has to sign in again.
        if (await ensureStoredSessionIsActive()) await checkDeviceAuth(storeId);
      });
    const timer = setInterval(recheck, RECHECK_MS);
    return () => clearInterval(timer);
  }, [storeId, userId, walled]);

  if (!userId) return <Redirect href="/" />;
  if (!walled) return storeId ? <WaitingPage /> : <Redirect href={CONTROL_CENTRE_HOME_HREF} />;
  return (
    <CentredPage>
      <Icon name="ban-outline" size={48} color="var(--danger)" />
      <Text as="h1" variant="lg" weight="bold" align="center">
        {inDeviceWords(BLOCKED_DEVICE_MESSAGE)}
      </Text>
      <OtherWay onPress={() => chooseAnotherStore(storeId)}>Choose a different store</OtherWay>
    </CentredPage>
  );
}
