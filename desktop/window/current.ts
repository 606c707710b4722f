import type { BrowserWindow } from 'electron';
import type { IpcChannel } from '#platform/bridge/channels.ts';

/** Shown before a page paints. */
export const WINDOW_BACKGROUND = '#0f172a';

let mainWindow: BrowserWindow | null = null;

export function setMainWindow(window: BrowserWindow | null): void {
  mainWindow = window;
}

export const getMainWindow = (): BrowserWindow | null => (mainWindow?.isDestroyed() ? null : mainWindow);

/** Without a main window the event is dropped. */
export function sendToPage(channel: IpcChannel, payload: unknown): void {
  const page = getMainWindow()?.webContents;
  if (page && !page.isDestroyed()) page.send(channel, payload);
}
