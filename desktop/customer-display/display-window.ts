/*
 * Runs the customer's window on a second monitor and feeds it the cart. The module holds at most
 * one current window and the latest state; `pushState` stores that state first and then sends it
 * if a window is open, and a freshly loaded page is sent it again. Opening reuses a window that is
 * still there, and when monitors change the window is moved, or closed with a message to the
 * till's page.
 */
import { join } from 'node:path';
import { BrowserWindow, type Rectangle, screen } from 'electron';
import { IPC_CHANNELS } from '#platform/bridge/channels.ts';
import type { CustomerDisplayInfo, Outcome } from '#platform/bridge/payloads.ts';
import { HOST_FOLDER } from '../environment.ts';
import { isRecord } from '../values.ts';
import { sendToPage, WINDOW_BACKGROUND } from '../window/current.ts';

const NO_SECOND_MONITOR = 'No second monitor detected. Connect a customer display and try again.';

let customerWindow: BrowserWindow | null = null;
/** Outlives the window, so that one opened later starts with the latest cart. */
let lastState: object | null = null;

/**
 * Electron keeps the object after its window is gone, and most calls on it would then throw, so a
 * destroyed window counts as none.
 */
const openWindow = () => (customerWindow?.isDestroyed() ? null : customerWindow);

/** A monitor can go at any moment, and its window with it; the till must not notice. */
function withOpenWindow(work: (window: BrowserWindow) => void): boolean {
  const window = openWindow();
  if (!window) return false;
  try {
    work(window);
    return true;
  } catch (error) {
    console.warn('[Customer display]', error);
    return false;
  }
}

export function getDisplayInfo(): CustomerDisplayInfo {
  const displays = screen.getAllDisplays();
  const primaryId = screen.getPrimaryDisplay().id;
  // The first monitor that is not the primary one; further monitors are ignored.
  const secondary = displays.find(({ id }) => id !== primaryId);
  return {
    displayCount: displays.length,
    hasSecondary: Boolean(secondary),
    secondaryBounds: secondary ? { ...secondary.bounds } : null,
  };
}

/** True when the state reached an open window. */
export function pushState(state: unknown): boolean {
  // Also stops the null that `lastState` holds before the first cart.
  if (!isRecord(state)) return false;
  // Kept before sending, so a cart that finds no window is there for the next one.
  lastState = state;
  return withOpenWindow((window) => window.webContents.send(IPC_CHANNELS.CUSTOMER_DISPLAY_UPDATE, state));
}

function createWindow(bounds: Rectangle): BrowserWindow {
  const window = new BrowserWindow({
    ...bounds,
    frame: false,
    autoHideMenuBar: true,
    fullscreen: true,
    backgroundColor: WINDOW_BACKGROUND,
    show: false,
    skipTaskbar: true,
    webPreferences: {
      preload: join(HOST_FOLDER, 'customer-display-preload.cjs'),
      contextIsolation: true,
      nodeIntegration: false,
      sandbox: true,
      backgroundThrottling: false,
    },
  });
  // Inactive, so that keyboard and scanner stay with the till.
  window.once('ready-to-show', () => {
    // The window may have been closed before its page was ready to show.
    if (!window.isDestroyed()) window.showInactive();
  });
  // The first paint can come before the page listens.
  window.webContents.on('did-finish-load', () => pushState(lastState));
  window.on('closed', () => {
    // `closeCustomerDisplay` forgets the window at once, so a new one may be open by the time the
    // old one reports its end; the comparison keeps the new one from being forgotten.
    if (customerWindow === window) customerWindow = null;
  });
  // Loading goes on after the return, so an `ok` from `openCustomerDisplay` does not mean that the
  // page has loaded.
  window
    .loadFile(join(HOST_FOLDER, 'customer-display.html'))
    .catch((error) => console.warn('[Customer display] Its page did not load:', error));
  return window;
}

export function openCustomerDisplay(): Outcome & CustomerDisplayInfo {
  const info = getDisplayInfo();
  const bounds = info.secondaryBounds;
  if (!bounds) return { ok: false, error: NO_SECOND_MONITOR, ...info };
  // An open window is moved and made full screen again instead of being doubled, and gets the
  // latest state at once, as its page does not load anew.
  if (openWindow()) {
    withOpenWindow((window) => {
      window.setBounds(bounds);
      window.setFullScreen(true);
    });
    pushState(lastState);
  } else {
    customerWindow = createWindow(bounds);
  }
  return { ok: true, ...info };
}

export function closeCustomerDisplay(): void {
  withOpenWindow((window) => window.close());
  customerWindow = null;
}

function followDisplays(): void {
  // Without a window there is nothing to move, and the till is not told of a lost monitor.
  if (!openWindow()) return;
  const { secondaryBounds } = getDisplayInfo();
  if (secondaryBounds) {
    withOpenWindow((window) => window.setBounds(secondaryBounds));
  } else {
    // Closed before the page is told, so that a till which reopens the display on this message
    // starts without the old window.
    closeCustomerDisplay();
    sendToPage(IPC_CHANNELS.CUSTOMER_DISPLAY_UNAVAILABLE, { reason: 'secondary-display-lost' });
  }
}

/**
 * Call it once, after the app is ready: each call adds another pair of listeners.
 */
export function attachDisplayListeners(): void {
  screen.on('display-removed', followDisplays).on('display-metrics-changed', followDisplays);
}
