/*
 * Brings the till's page back after its process dies or hangs. A crash leads to an automatic
 * reload, unless reloads have come too often, and then to a dialog. A hang is never reloaded
 * unasked: after a minute the cashier may wait or reload. Ending a hung page raises the same event
 * as a crash, and `isEndingHungPage` tells the two apart. The state belongs to the module, so it
 * is shared by successive windows.
 */
import { type BrowserWindow, dialog, type RenderProcessGoneDetails } from 'electron';
import { addMainBreadcrumb, captureMainException } from '../diagnostics/error-reports.ts';
import { log } from '../diagnostics/file-log.ts';
import { messageOf } from '../values.ts';
import { getMainWindow } from './current.ts';

const SOURCE = 'renderer-recovery';
const RENDERER_RELOAD_DEBOUNCE_MS = 5000;
const RENDERER_CRASH_LOOP_WINDOW_MS = 60_000;
const RENDERER_CRASH_LOOP_MAX = 3;
const UNRESPONSIVE_ESCALATE_MS = 60_000;
const CASHIER_RELOAD = 'unresponsive-cashier-reload';

/**
 * Times of past reloads, oldest first, including those the cashier asked for.
 */
let reloadTimes: number[] = [];
let unresponsiveTimer: NodeJS.Timeout | undefined;
let isPromptShown = false;
let isHung = false;
/** The hung page is being ended at the cashier's request, which is no crash. */
let isEndingHungPage = false;

/**
 * With reloads at 0, 10 and 20 s, a crash at 30 s finds three in the last minute and is refused.
 * At 61 s the first has dropped out, two are left and a reload is allowed. A crash within 5 s of
 * the last reload is refused whatever the count.
 */
function canAutoReloadRenderer(): boolean {
  const now = Date.now();
  if (now - (reloadTimes.at(-1) ?? 0) < RENDERER_RELOAD_DEBOUNCE_MS) return false;
  reloadTimes = reloadTimes.filter((time) => now - time < RENDERER_CRASH_LOOP_WINDOW_MS);
  return reloadTimes.length < RENDERER_CRASH_LOOP_MAX;
}

function reloadRenderer(reason: string): void {
  const page = getMainWindow()?.webContents;
  if (!page || page.isDestroyed()) return;
  // Noted before the attempt, so a reload that throws counts towards the limit too.
  reloadTimes.push(Date.now());
  log('warn', SOURCE, `Reloading renderer (${reason})`);
  addMainBreadcrumb('renderer-reload', { reason });
  try {
    page.reload();
  } catch (error) {
    log('error', SOURCE, messageOf(error));
    captureMainException(error, { reason: 'reload-failed' });
  }
}

function showCrashLoopDialog(): void {
  const window = getMainWindow();
  if (!window) return;
  void dialog.showMessageBox(window, {
    type: 'error',
    title: 'POS needs restart',
    message: 'The till screen crashed repeatedly and was not reloaded again automatically.',
    detail: 'Please close and reopen Tavo POS. Your cart is saved on this device.',
    buttons: ['OK'],
  });
}

/** A reload would wait for the hung process, so that is ended first. */
function reloadForCashier(window: BrowserWindow): void {
  // Read when the cashier answers: the page may have recovered while the dialog was open, and then
  // a plain reload is enough.
  isEndingHungPage = isHung;
  // The reload itself follows in `onPageGone`, once the process has gone.
  if (isHung) window.webContents.forcefullyCrashRenderer();
  else reloadRenderer(CASHIER_RELOAD);
}

async function promptUnresponsiveReload(): Promise<void> {
  const window = getMainWindow();
  // One prompt at a time; `finally` frees the flag even if the dialog fails.
  if (!window || isPromptShown) return;
  isPromptShown = true;
  try {
    const { response } = await dialog.showMessageBox(window, {
      type: 'warning',
      title: 'POS is not responding',
      message: 'The till has been unresponsive for about a minute.',
      detail: 'Wait if a large sync is still running, or reload the screen. Your cart is saved.',
      buttons: ['Wait', 'Reload'],
      defaultId: 0,
      cancelId: 0,
    });
    if (response === 1) return reloadForCashier(window);
    log('info', SOURCE, 'Cashier chose to wait after unresponsive');
    addMainBreadcrumb('renderer-unresponsive-wait');
  } catch (error) {
    log('warn', SOURCE, messageOf(error));
  } finally {
    isPromptShown = false;
  }
}

function forgetHang(): void {
  clearTimeout(unresponsiveTimer);
  // Must be undefined again, or `??=` would arm no timer at the next hang.
  unresponsiveTimer = undefined;
  isHung = false;
  isEndingHungPage = false;
}

function onPageGone(details: RenderProcessGoneDetails): void {
  // Read first, because `forgetHang` resets the flag.
  const wasAskedFor = isEndingHungPage;
  // A page that hung and then died never reports that it is responsive again.
  forgetHang();
  if (wasAskedFor) reloadRenderer(CASHIER_RELOAD);
  else recoverFromCrash(details);
}

function recoverFromCrash({ reason: given, exitCode }: RenderProcessGoneDetails): void {
  const reason = given || 'unknown';
  log('error', SOURCE, `render-process-gone reason=${reason}`);
  addMainBreadcrumb('render-process-gone', { reason });
  captureMainException(new Error(`render-process-gone:${reason}`), { reason, exitCode });
  if (canAutoReloadRenderer()) {
    reloadRenderer(`render-process-gone:${reason}`);
  } else {
    log('error', SOURCE, 'Crash-loop guard engaged — stopping auto-reload');
    showCrashLoopDialog();
  }
}

export function attachRendererRecovery(window: BrowserWindow): void {
  // Not from inside the event: Chromium is still clearing the dead process away.
  window.webContents.on('render-process-gone', (_event, details) => setImmediate(onPageGone, details));
  window.on('unresponsive', () => {
    log('warn', SOURCE, 'The window is unresponsive and will not be reloaded automatically');
    addMainBreadcrumb('renderer-unresponsive');
    isHung = true;
    // Repeated events during one hang keep the running timer, so they can't put the prompt off.
    unresponsiveTimer ??= setTimeout(() => {
      // Lets a later event start a new minute if the cashier chose to wait.
      unresponsiveTimer = undefined;
      void promptUnresponsiveReload();
    }, UNRESPONSIVE_ESCALATE_MS);
  });
  window.on('responsive', () => {
    // A late sign of life must not clear the flag while the page is being ended, or its death
    // would be treated as a crash.
    if (!isEndingHungPage) forgetHang();
    addMainBreadcrumb('renderer-responsive');
  });
  // Stops the timer, so a hang of the closed window can't raise a prompt on the next one.
  window.on('closed', forgetHang);
}
