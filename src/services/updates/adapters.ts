// Screens ask one adapter and need not know how their runtime updates itself.
import { isDesktopHost } from '#platform/runtime.ts';
import { signOutBeforeAppUpdate } from '#services/auth/session/shutdown.ts';
import { assertNoSaleBlocksUpdate, backUpBeforeUpdate } from './before-update.ts';
import { desktopHostUpdateService } from './desktop-update-service.ts';
import { pwaUpdateService } from './pwa-update-service.ts';
import type { UpdateAdapter } from './types.ts';

const backUp = () => backUpBeforeUpdate('[AppUpdate] Pending-upload backup failed; continuing with update:');

const desktopAdapter: UpdateAdapter = {
  name: 'desktop-host-update-adapter',
  startBackgroundChecks: () => desktopHostUpdateService.initialize(),
  checkForUpdate: () => desktopHostUpdateService.checkForUpdate(true),
  onUpdateAvailable: desktopHostUpdateService.onUpdateAvailable,
  async applyUpdate(options = {}) {
    assertNoSaleBlocksUpdate(options.requiredUpdate || desktopHostUpdateService.getCachedResult()?.forceUpdate);
    await backUp();
    // Signing out empties the till, so it waits until there is something to install.
    return desktopHostUpdateService.applyUpdate({ ...options, beforeInstall: signOutBeforeAppUpdate });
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
    const assertMayReload = () => assertNoSaleBlocksUpdate(requiredUpdate || pwaUpdateService.isUpdateCompulsory());
    assertMayReload();
    await backUp();
    assertMayReload();
    await signOutBeforeAppUpdate();
    return pwaUpdateService.applyUpdate();
  },
};

export const getUpdateAdapter = (): UpdateAdapter => (isDesktopHost() ? desktopAdapter : browserAdapter);
