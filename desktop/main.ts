/*
 * Starts the desktop host and holds its lifecycle together. Switches and the app scheme are set
 * while the module loads, before the app is ready; then the process that gets the single-instance
 * lock runs start, and any other quits. A start that throws ends in an error box and exit code 1.
 */
import { app, dialog } from 'electron';
import { registerIpcHandlers } from './bridge/handlers.ts';
import { attachDisplayListeners, closeCustomerDisplay } from './customer-display/display-window.ts';
import { initMainProcessSentry } from './diagnostics/error-reports.ts';
import { getLogPath, initLog, log } from './diagnostics/file-log.ts';
import { DESKTOP_HOST_HTTP_CACHE_MAX_BYTES, IS_DEVELOPMENT } from './environment.ts';
import { forwardPowerEvents } from './power.ts';
import { registerAppScheme, serveAppScheme } from './session/app-scheme.ts';
import { installSessionRules } from './session/rules.ts';
import { registerUpdateHandlers } from './updater.ts';
import { messageOf } from './values.ts';
import { loadAppIcon } from './window/app-icon.ts';
import { registerCloseGuardHandlers } from './window/close-guard.ts';
import { getMainWindow } from './window/current.ts';
import { bringToFront, createMainWindow } from './window/main-window.ts';

function start(): void {
  initLog();
  // Not awaited, so the window does not wait for crash reporting. Errors before it is up reach
  // only the log.
  void initMainProcessSentry();
  // The handlers are registered before the window is created, so that the page finds them when it
  // sends its first request.
  registerIpcHandlers();
  registerCloseGuardHandlers();
  registerUpdateHandlers();
  installSessionRules();
  if (!IS_DEVELOPMENT) serveAppScheme();

  const icon = loadAppIcon();
  if (icon) app.dock?.setIcon(icon);
  createMainWindow();
  attachDisplayListeners();
  forwardPowerEvents();
  app.on('activate', () => {
    // On macOS the app lives on without windows, and a click on its dock icon opens a new one.
    if (!getMainWindow()) createMainWindow();
  });
}

/** A process without a window would keep the single-instance lock, and every later start would do nothing. */
function exitAfterFailedStart(error: unknown): void {
  log('error', 'main', 'Start failed:', error);
  const logPath = getLogPath();
  dialog.showErrorBox(
    'Tavo POS could not start',
    `${messageOf(error)}${logPath ? `\n\nDetails are in ${logPath}` : ''}`,
  );
  app.exit(1);
}

app.commandLine.appendSwitch('disk-cache-size', String(DESKTOP_HOST_HTTP_CACHE_MAX_BYTES));
// Else localStorage reaches the disk up to a minute late.
app.commandLine.appendSwitch('enable-aggressive-domstorage-flushing');
if (!IS_DEVELOPMENT) registerAppScheme();

if (app.requestSingleInstanceLock()) {
  // Fires in the process that holds the lock when somebody starts the program again.
  app.on('second-instance', bringToFront);
  app.on('before-quit', closeCustomerDisplay);
  app.on('window-all-closed', () => {
    closeCustomerDisplay();
    if (process.platform !== 'darwin') app.quit();
  });
  // start runs inside the chain, so whatever it throws ends up in exitAfterFailedStart too.
  void app.whenReady().then(start).catch(exitAfterFailedStart);
} else {
  app.quit();
}
