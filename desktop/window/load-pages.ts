/*
 * Loads the app's page into a window and, where `retryFailedLoads` is attached, loads it again
 * after a failure with growing pauses. Events of the window drive the retries, not the promise of
 * `loadPages`.
 */
import type { BrowserWindow } from 'electron';
import { log } from '../diagnostics/file-log.ts';
import { APP_ORIGIN, DEVELOPMENT_URL, IS_DEVELOPMENT } from '../environment.ts';

const MAX_RETRIES = 40;
const LOAD_ABORTED = -3;

export function loadPages(window: BrowserWindow): void {
  if (window.isDestroyed()) return;
  // The catch also keeps a failed load from becoming an unhandled rejection. Development stays
  // quiet here, since the retry listener logs it.
  window.loadURL(IS_DEVELOPMENT ? DEVELOPMENT_URL : `${APP_ORIGIN}/index.html`).catch((error) => {
    if (!IS_DEVELOPMENT) log('error', 'main', error);
  });
}

/** The development server may still be starting. */
export function retryFailedLoads(window: BrowserWindow): void {
  let retries = 0;
  let hasFailed = false;
  window.webContents.on('did-fail-load', (_event, code, description, _url, isMainFrame) => {
    // A failed subframe or an aborted load uses up no retry.
    if (!isMainFrame || code === LOAD_ABORTED || window.isDestroyed()) return;
    hasFailed = true;
    if (retries >= MAX_RETRIES) return log('error', 'dev-load', `Gave up loading ${DEVELOPMENT_URL}: ${description}`);
    retries += 1;
    // The first pause is 400 ms, the seventh 2800 ms, and from the eighth on it is 3000 ms.
    const delay = Math.min(400 * retries, 3000);
    log('warn', 'dev-load', `Retry ${retries}/${MAX_RETRIES} in ${delay}ms (${description})`);
    setTimeout(() => loadPages(window), delay);
  });
  window.webContents.on('did-start-loading', () => {
    hasFailed = false;
  });
  // The error page of a failed load finishes too.
  window.webContents.on('did-finish-load', () => {
    if (!hasFailed) retries = 0;
  });
}
