// Runs in the main page's sandbox before its scripts, and is all that they see of the host.
import { contextBridge, ipcRenderer } from 'electron';
import type { DesktopHostApi } from '#platform/bridge/api.ts';
import { IPC_CHANNELS, type IpcChannel } from '#platform/bridge/channels.ts';
import type { Failed } from '#platform/bridge/payloads.ts';
import { listen } from './listen.ts';

/** The page shows a failure's text to the cashier, and Electron puts the channel's name in front of it. */
function rethrowPlainly(error: Error): never {
  // For example, "Error invoking remote method 'x': TypeError: No paper" becomes "No paper". A
  // message without that prefix passes unchanged.
  throw new Error(error.message.replace(/^Error invoking remote method '[^']*': (\w*Error: )?/, ''));
}

/**
 * The key alone marks a failure, so a handler's successful answer must not have a `failure` key.
 */
const hasFailed = (answer: unknown): answer is Failed =>
  typeof answer === 'object' && answer !== null && 'failure' in answer;

/** A plain record passes the bridge whole, where an error would lose its code. */
const request =
  (channel: IpcChannel) =>
  async (...args: unknown[]) => {
    // Two kinds of failure meet here. A refused sender or a channel without a handler rejects the
    // invoke itself and is rethrown with plain text. An error inside a handler arrives as an
    // ordinary answer, and its record with `message` and `code` becomes the rejection.
    const answer = await ipcRenderer.invoke(channel, ...args).catch(rethrowPlainly);
    return hasFailed(answer) ? Promise.reject(answer.failure) : answer;
  };

async function answerClose(mayClose: () => boolean | Promise<boolean>): Promise<void> {
  // Stays true if the check throws, so a broken page cannot keep the window open. Only a falsy
  // answer from the page holds it.
  let allow = true;
  try {
    allow = Boolean(await mayClose());
  } catch (error) {
    console.warn('[Desktop host] The close check failed, so the window closes:', error);
  }
  // Outside the try, so the main process gets its answer after a failed check too.
  await ipcRenderer.invoke(IPC_CHANNELS.APP_CONFIRM_CLOSE, allow);
}

/**
 * `request` sends nothing yet: it returns a function bound to one channel, which passes its
 * arguments on when the page calls it. The `on…` members return the function that ends their
 * listening.
 */
const api: DesktopHostApi = {
  isDesktopHost: true,
  versions: { chrome: process.versions.chrome, desktopHost: process.versions.electron },
  ping: request(IPC_CHANNELS.APP_PING),
  getEnv: request(IPC_CHANNELS.APP_GET_ENV),
  getHttpCacheStats: request(IPC_CHANNELS.APP_GET_HTTP_CACHE_STATS),
  openExternal: request(IPC_CHANNELS.APP_OPEN_EXTERNAL),
  checkForUpdates: request(IPC_CHANNELS.APP_CHECK_FOR_UPDATES),
  installUpdate: request(IPC_CHANNELS.APP_INSTALL_UPDATE),
  printHtml: request(IPC_CHANNELS.APP_PRINT_HTML),
  getPrinters: request(IPC_CHANNELS.APP_GET_PRINTERS),
  rawPrintList: request(IPC_CHANNELS.APP_RAW_PRINT_LIST),
  rawPrintWrite: request(IPC_CHANNELS.APP_RAW_PRINT_WRITE),
  rawPrint: true,
  serialListPorts: request(IPC_CHANNELS.APP_SERIAL_LIST),
  serialOpen: request(IPC_CHANNELS.APP_SERIAL_OPEN),
  serialWrite: request(IPC_CHANNELS.APP_SERIAL_WRITE),
  serialClose: request(IPC_CHANNELS.APP_SERIAL_CLOSE),
  tcpConnect: request(IPC_CHANNELS.APP_TCP_CONNECT),
  tcpWrite: request(IPC_CHANNELS.APP_TCP_WRITE),
  tcpClose: request(IPC_CHANNELS.APP_TCP_CLOSE),
  closeAllPeripherals: request(IPC_CHANNELS.APP_PERIPHERALS_CLOSE_ALL),
  tcpPrint: true,
  onUpdateStatus: (callback) => listen(IPC_CHANNELS.APP_UPDATE_STATUS, callback),
  onPowerMonitorEvent: (callback) => listen(IPC_CHANNELS.APP_POWER_MONITOR, callback),
  // The event's payload is dropped and the page's check runs anew for each close. Every callback
  // registered here sends its own answer.
  onBeforeClose: (callback) => listen(IPC_CHANNELS.APP_BEFORE_CLOSE, () => answerClose(callback)),
  notifyCloseGuardReady: request(IPC_CHANNELS.APP_CLOSE_GUARD_READY),
  flushStorage: request(IPC_CHANNELS.APP_FLUSH_STORAGE),
  onMenuAction: (callback) => listen(IPC_CHANNELS.APP_MENU_ACTION, callback),
  // Sent without waiting for a reply, so logging cannot fail on a rejected promise. The three
  // arguments travel as one record, which `logPageLine` takes apart.
  log: (level, source, message) => ipcRenderer.send(IPC_CHANNELS.APP_LOG, { level, source, message }),
  writePendingUploadsBackup: request(IPC_CHANNELS.APP_PENDING_UPLOADS_BACKUP_WRITE),
  readPendingUploadsBackup: request(IPC_CHANNELS.APP_PENDING_UPLOADS_BACKUP_READ),
  clearPendingUploadsBackup: request(IPC_CHANNELS.APP_PENDING_UPLOADS_BACKUP_CLEAR),
  getCustomerDisplayInfo: request(IPC_CHANNELS.CUSTOMER_DISPLAY_GET_INFO),
  openCustomerDisplay: request(IPC_CHANNELS.CUSTOMER_DISPLAY_OPEN),
  closeCustomerDisplay: request(IPC_CHANNELS.CUSTOMER_DISPLAY_CLOSE),
  pushCustomerDisplayState: request(IPC_CHANNELS.CUSTOMER_DISPLAY_PUSH_STATE),
  onCustomerDisplayUnavailable: (callback) => listen(IPC_CHANNELS.CUSTOMER_DISPLAY_UNAVAILABLE, callback),
};

// Context isolation keeps this script's globals from the page, so only what is exposed under these
// two names shows up on its `window`.
contextBridge.exposeInMainWorld('__DESKTOP_HOST__', true);
// Plain values are copied and functions cross as proxies, so the page can call them but never gets
// hold of `ipcRenderer`.
contextBridge.exposeInMainWorld('desktopHostAPI', api);
