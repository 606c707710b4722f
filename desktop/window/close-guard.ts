import { app, type BrowserWindow, session } from 'electron';
import { IPC_CHANNELS } from '#platform/bridge/channels.ts';
import { handleRequest } from '../bridge/requests.ts';
import { log } from '../diagnostics/file-log.ts';

const CLOSE_GUARD_INITIAL_TIMEOUT_MS = 15_000;
const CLOSE_GUARD_USER_TIMEOUT_MS = 10 * 60_000;

interface Attempt {
  timer: NodeJS.Timeout;
  isDialogShown: boolean;
  close(): void;
}

/** The close that waits for the page's answer. */
let attempt: Attempt | null = null;
/** Holding the window back cancels a quit; on macOS nothing else would take it up again. */
let isQuitting = false;

function settle(allow: boolean): void {
  if (!attempt) return;
  const { timer, close } = attempt;
  attempt = null;
  clearTimeout(timer);
  if (allow) close();
  else isQuitting = false;
}

function closeAnyway(why: unknown): void {
  log('warn', 'close-guard', why);
  settle(true);
}

function askPage(window: BrowserWindow, close: () => void): void {
  const timer = setTimeout(
    () => closeAnyway('Renderer did not show quit dialog, closing anyway'),
    CLOSE_GUARD_INITIAL_TIMEOUT_MS,
  );
  attempt = { timer, isDialogShown: false, close };
  try {
    window.webContents.send(IPC_CHANNELS.APP_BEFORE_CLOSE);
  } catch (error) {
    closeAnyway(error);
  }
}

function waitForCashier(): void {
  if (!attempt || attempt.isDialogShown) return;
  clearTimeout(attempt.timer);
  attempt.isDialogShown = true;
  attempt.timer = setTimeout(() => closeAnyway('Quit dialog timed out, closing anyway'), CLOSE_GUARD_USER_TIMEOUT_MS);
}

export function registerCloseGuardHandlers(): void {
  app.on('before-quit', () => {
    isQuitting = true;
  });
  handleRequest(IPC_CHANNELS.APP_CLOSE_GUARD_READY, () => {
    waitForCashier();
    return { ok: true };
  });
  handleRequest(IPC_CHANNELS.APP_CONFIRM_CLOSE, (allow) => {
    settle(Boolean(allow));
    return { ok: true };
  });
}

export function attachCloseGuard(window: BrowserWindow): void {
  if (process.env.DESKTOP_HOST_SKIP_CLOSE_GUARD === '1') return;
  let closeApproved = false;

  window.on('close', (event) => {
    // Whoever closes again while the page is being asked means it.
    if (closeApproved || attempt) return;
    if (window.webContents.isDestroyed() || window.webContents.isCrashed()) return;
    event.preventDefault();
    askPage(window, () => {
      closeApproved = true;
      session.defaultSession.flushStorageData();
      if (isQuitting) app.quit();
      else if (!window.isDestroyed()) window.close();
    });
  });
  // The dialog went with its page: nobody can answer it, and the time limit would close a till that sells again.
  window.webContents.on('did-navigate', () => {
    if (attempt?.isDialogShown) settle(false);
  });
  window.on('closed', () => settle(false));
}
