// Screens ask one adapter and need not know how their runtime updates itself.

import { getNativePlatform } from '#platform/native.ts';
import { isDesktopHost } from '#platform/runtime.ts';
import { signOutBeforeAppUpdate } from '#services/auth/session/shutdown.ts';
import { assertNoSaleBlocksUpdate, backUpBeforeUpdate } from './before-update.ts';
import { desktopHostUpdateService } from './desktop-update-service.ts';
import { followNativeUpdates, loadNativeUpdates } from './load-native.ts';
import { pwaUpdateService } from './pwa-update-service.ts';
import type { UpdateAdapter } from './types.ts';
import { assertFetched } from './web-release.ts';

/**
 * Keep the words "backup failed" in this text: backUpBeforeUpdate swaps them for "backup threw"
 * when the backup throws instead of reporting a failure.
 */
const backUp = () => backUpBeforeUpdate('[AppUpdate] Pending-upload backup failed; continuing with update:');

const desktopAdapter: UpdateAdapter = {
  name: 'desktop-host-update-adapter',
  startBackgroundChecks: () => desktopHostUpdateService.initialize(),
  // The true makes the service fetch the release policy even when the last one is less than five
  // minutes old.
  checkForUpdate: () => desktopHostUpdateService.checkForUpdate(true),
  onUpdateAvailable: desktopHostUpdateService.onUpdateAvailable,
  async applyUpdate(options = {}) {
    // Compulsory by the caller's word or by the last cached result; either lets the update pass an
    // open sale. The service repeats this test once the download is there.
    assertNoSaleBlocksUpdate(options.requiredUpdate || desktopHostUpdateService.getCachedResult()?.forceUpdate);
    await backUp();
    return desktopHostUpdateService.applyUpdate(options);
  },
};

const browserAdapter: UpdateAdapter = {
  name: 'web-browser-update-adapter',
  startBackgroundChecks() {
    pwaUpdateService.initialize();
    return () => {};
  },
  checkForUpdate: () => pwaUpdateService.checkForUpdate(),
  onUpdateAvailable: pwaUpdateService.onUpdateAvailable,
  async applyUpdate({ requiredUpdate } = {}) {
    // A function and not a value, because it is asked twice: before the backup, and again once the
    // release has been fetched. It reads the compulsory flag afresh each time.
    const assertMayReload = () => assertNoSaleBlocksUpdate(requiredUpdate || pwaUpdateService.isUpdateCompulsory());
    assertMayReload();
    await backUp();
    return pwaUpdateService.applyUpdate({
      // A release can be announced before the site has it, and the till must still start offline afterwards.
      keepCachedApp: true,
      async beforeReload(release) {
        await assertFetched(release);
        // The download takes a while, and the next customer may be at the counter by now.
        assertMayReload();
        // Signing out comes last, so that a failed fetch or a sale begun meanwhile throws while
        // the cashier is still signed in.
        await signOutBeforeAppUpdate();
      },
    });
  },
};

const coordinator = async () => (await loadNativeUpdates()).nativeUpdateCoordinator;

const nativeAdapter: UpdateAdapter = {
  name: 'native-update-adapter',
  // The stop function is returned at once, although the native code loads later. If it is called
  // before the load ends, the checks do not start.
  startBackgroundChecks: (intervalMs) =>
    followNativeUpdates(({ nativeUpdateCoordinator }) => nativeUpdateCoordinator.startBackgroundChecks(intervalMs)),
  checkForUpdate: async () => (await coordinator()).checkForUpdate(true),
  onUpdateAvailable: (listener) =>
    followNativeUpdates(({ nativeUpdateCoordinator }) => nativeUpdateCoordinator.onUpdateAvailable(listener)),
  async applyUpdate(options = {}) {
    const updates = await coordinator();
    assertNoSaleBlocksUpdate(options.requiredUpdate || updates.isUpdateCompulsory());
    await backUp();
    return updates.applyUpdate(options);
  },
};

export const getUpdateAdapter = (): UpdateAdapter => {
  // The native platform is asked first, and the browser adapter is what remains when neither host
  // is found.
  if (getNativePlatform()) return nativeAdapter;
  return isDesktopHost() ? desktopAdapter : browserAdapter;
};
