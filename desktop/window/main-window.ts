/*
 * Creates the till's main window and connects the parts that look after it: saved bounds, close
 * guard, updates, crash recovery and menus. The window is registered as the main one before its
 * page loads, because the other modules find it through `getMainWindow`. Closing it clears that
 * registration and closes the customer display as well.
 */
import { join } from 'node:path';
import { BrowserWindow, shell } from 'electron';
import { closeCustomerDisplay } from '../customer-display/display-window.ts';
import { HOST_FOLDER, IS_DEVELOPMENT } from '../environment.ts';
import { setupAutoUpdater } from '../updater.ts';
import { isWebAddress } from '../values.ts';
import { loadAppIcon } from './app-icon.ts';
import { installAppMenu } from './app-menu.ts';
import { attachCloseGuard } from './close-guard.ts';
import { attachContextMenu } from './context-menu.ts';
import { getMainWindow, setMainWindow, WINDOW_BACKGROUND } from './current.ts';
import { loadPages, retryFailedLoads } from './load-pages.ts';
import { attachRendererRecovery } from './page-recovery.ts';
import { attachWindowState, loadState, startingBounds } from './window-state.ts';

export function createMainWindow(): void {
  const state = loadState();
  const icon = loadAppIcon();
  const window = new BrowserWindow({
    ...startingBounds(state),
    ...(icon && { icon }),
    minWidth: 1024,
    minHeight: 720,
    show: false,
    backgroundColor: WINDOW_BACKGROUND,
    webPreferences: {
      preload: join(HOST_FOLDER, 'preload.cjs'),
      contextIsolation: true,
      nodeIntegration: false,
      sandbox: true,
      webSecurity: !IS_DEVELOPMENT,
      // Sync and heartbeats keep their pace while the till is minimised.
      backgroundThrottling: false,
    },
  });
  setMainWindow(window);
  attachWindowState(window, state);
  // The window was created hidden and appears once its page can be painted, which avoids a flash
  // of an unfinished screen.
  window.once('ready-to-show', () => {
    if (!window.isDestroyed()) window.show();
  });
  window.on('closed', () => {
    closeCustomerDisplay();
    setMainWindow(null);
  });
  // No page can open a window of the app's own. Web addresses go to the system's browser, and
  // other schemes are dropped, so a page can't start another program through them.
  window.webContents.setWindowOpenHandler(({ url }) => {
    if (isWebAddress(url)) void shell.openExternal(url);
    return { action: 'deny' };
  });

  loadPages(window);
  if (IS_DEVELOPMENT) {
    retryFailedLoads(window);
    window.webContents.openDevTools({ mode: 'detach' });
  }

  attachCloseGuard(window);
  // Reads whether the page is loading, so its place after `loadPages` matters.
  setupAutoUpdater(window);
  attachRendererRecovery(window);
  installAppMenu();
  attachContextMenu(window);
}

/** What a second start of the program does in place of opening a window. */
export function bringToFront(): void {
  const window = getMainWindow();
  if (!window) return;
  // Restored first, since focusing alone doesn't bring back a minimised window.
  if (window.isMinimized()) window.restore();
  window.focus();
  // In development a second start also reloads the page.
  if (IS_DEVELOPMENT) loadPages(window);
}
