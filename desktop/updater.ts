/*
 * Runs the update checks through electron-updater and reports their progress to the page. The
 * page's request, the menu and the delayed first check all end in `checkForUpdates`, which turns a
 * failure into an outcome instead of throwing. The client's events travel separately, as statuses
 * sent to the page. `registerUpdateHandlers` has to run before the first check, or its events find
 * no listener. Development runs do no checks.
 */
import { app, type BrowserWindow, dialog } from 'electron';
import { autoUpdater, type UpdateCheckResult } from 'electron-updater';
import { IPC_CHANNELS } from '#platform/bridge/channels.ts';
import type { HostUpdateState, Outcome } from '#platform/bridge/payloads.ts';
import { handleRequest } from './bridge/requests.ts';
import { IS_DEVELOPMENT } from './environment.ts';
import { messageOf } from './values.ts';
import { getMainWindow, sendToPage } from './window/current.ts';

const CHECK_TIMEOUT_MS = 40_000;
const FIRST_CHECK_DELAY_MS = 5000;
/**
 * Requests get this answer in a development run, so the page receives a normal refusal and not an
 * error about a missing handler.
 */
const DISABLED = { ok: false, error: 'auto-updater disabled in unpackaged / desktop-host:dev build' };

/**
 * `source` comes after the spread, so a state can't override it.
 */
const sendStatus = (state: HostUpdateState) =>
  sendToPage(IPC_CHANNELS.APP_UPDATE_STATUS, { ...state, source: 'desktop-host' });

/**
 * Whichever settles first decides the result. Losing the race does not stop the client's own
 * check, so its events can still arrive after the timeout. The timer is cleared in either case, or
 * it would run on for the rest of the 40 s.
 */
function checkForUpdatesWithTimeout(): Promise<UpdateCheckResult | null> {
  // Typed `never` because this promise can only reject; the result type stays that of the client.
  const { promise: timeout, reject } = Promise.withResolvers<never>();
  const timer = setTimeout(() => reject(new Error('Update check timed out after 40s')), CHECK_TIMEOUT_MS);
  return Promise.race([autoUpdater.checkForUpdates(), timeout]).finally(() => clearTimeout(timer));
}

/** A failure also goes out as a status, so that the page never stays on "checking". */
async function checkForUpdates(): Promise<Outcome<{ result: unknown }>> {
  try {
    const found = await checkForUpdatesWithTimeout();
    // The client's result also holds the running download, which can't be copied to a page.
    return { ok: true, result: found && { isUpdateAvailable: found.isUpdateAvailable, updateInfo: found.updateInfo } };
  } catch (failure) {
    const error = messageOf(failure);
    console.warn('[Updater] The check failed:', error);
    sendStatus({ status: 'error', error });
    return { ok: false, error };
  }
}

export async function checkForUpdatesManual(): Promise<Outcome<{ result: unknown }>> {
  return IS_DEVELOPMENT ? { ok: false, error: 'auto-updater disabled in dev build' } : checkForUpdates();
}

/** For the menu. A release that is found announces itself on the till; anything else is answered here. */
export async function checkForUpdatesAndTell(): Promise<void> {
  const outcome = await checkForUpdatesManual();
  const { ok } = outcome;
  // The result is null when the client made no check, hence the optional access.
  const isFound = ok && (outcome.result as UpdateCheckResult | null)?.isUpdateAvailable;
  const window = getMainWindow();
  // A box needs a window to belong to, so without one the menu command ends silently.
  if (!window || isFound) return;
  await dialog.showMessageBox(window, {
    type: ok ? 'info' : 'warning',
    title: 'Check for Updates',
    message: ok ? 'You have the newest version.' : 'The newest version could not be looked up.',
    detail: ok ? `Tavo POS ${app.getVersion()}` : 'Check your connection and try again. This version works on.',
    buttons: ['OK'],
  });
}

/** Once for the process: the statuses go to whichever main window is open. */
export function registerUpdateHandlers(): void {
  if (IS_DEVELOPMENT) {
    console.info('[Updater] Off in a development run.');
    handleRequest(IPC_CHANNELS.APP_CHECK_FOR_UPDATES, () => DISABLED);
    handleRequest(IPC_CHANNELS.APP_INSTALL_UPDATE, () => DISABLED);
    return;
  }
  // A found release is downloaded without being asked for, so "available" is normally followed by
  // "downloading" and "downloaded".
  autoUpdater.autoDownload = true;
  autoUpdater.autoInstallOnAppQuit = true;
  autoUpdater.allowDowngrade = false;
  autoUpdater
    .on('checking-for-update', () => sendStatus({ status: 'checking' }))
    .on('update-available', ({ version, releaseNotes }) => sendStatus({ status: 'available', version, releaseNotes }))
    .on('update-not-available', ({ version }) => sendStatus({ status: 'not-available', version }))
    .on('download-progress', ({ percent, transferred, total }) =>
      sendStatus({ status: 'downloading', percent, transferred, total }),
    )
    .on('update-downloaded', ({ version }) => sendStatus({ status: 'downloaded', version }))
    .on('error', (error) => sendStatus({ status: 'error', error: messageOf(error) }));

  handleRequest(IPC_CHANNELS.APP_CHECK_FOR_UPDATES, checkForUpdates);
  // The arguments mean: not a silent install, and start the app again afterwards.
  handleRequest(IPC_CHANNELS.APP_INSTALL_UPDATE, () => autoUpdater.quitAndInstall(false, true));
}

export function setupAutoUpdater(window: BrowserWindow): void {
  if (IS_DEVELOPMENT) return;
  // A page that is still loading is not sent this first state.
  if (!window.webContents.isLoading()) sendStatus({ status: 'idle' });
  // The timer can ignore the returned promise, since a failed check resolves to an outcome.
  setTimeout(checkForUpdates, FIRST_CHECK_DELAY_MS);
}
