/*
 * Connects the bridge's channels to the main-process code that does the work.
 * `registerIpcHandlers` hands each channel a handler through `handleRequest`, which sends back an
 * answer, or `handleNotice`, which sends none. The arguments come from the page unchecked, so the
 * handlers here test them before use. Small answers are made in place; printing, backup and the
 * customer display are left to their own modules.
 */
import { app, session, shell } from 'electron';
import { IPC_CHANNELS } from '#platform/bridge/channels.ts';
import type { HostEnv, HttpCacheStats, Outcome } from '#platform/bridge/payloads.ts';
import {
  closeCustomerDisplay,
  getDisplayInfo,
  openCustomerDisplay,
  pushState,
} from '../customer-display/display-window.ts';
import { captureMainException } from '../diagnostics/error-reports.ts';
import { log } from '../diagnostics/file-log.ts';
import { DESKTOP_HOST_HTTP_CACHE_MAX_BYTES } from '../environment.ts';
import { printHtml } from '../printing/html-print.ts';
import { registerSerialTcpHandlers } from '../printing/peripherals.ts';
import { registerWindowsRawPrintHandlers } from '../printing/raw-handlers.ts';
import { getSystemPrinters } from '../printing/system-printers.ts';
import { asText, isNumber, isRecord, isWebAddress, messageOf } from '../values.ts';
import { clearBackup, readBackup, writeBackup } from './backup-file.ts';
import { handleNotice, handleRequest } from './requests.ts';

const getEnv = (): HostEnv => ({
  platform: process.platform,
  arch: process.arch,
  appVersion: app.getVersion(),
  isPackaged: app.isPackaged,
});

/**
 * A size that cannot be read gives `bytes: null` and `measurable: false`, so that it is not
 * mistaken for an empty cache, which is 0 and measurable.
 */
async function readHttpCacheStats(): Promise<HttpCacheStats> {
  const size = await session.defaultSession.getCacheSize().catch(() => null);
  const measurable = isNumber(size);
  return { bytes: measurable ? size : null, maxBytes: DESKTOP_HOST_HTTP_CACHE_MAX_BYTES, measurable };
}

async function openExternal(url: unknown): Promise<Outcome> {
  // The operating system opens an address with whatever program is registered for its scheme, so
  // anything but a web address stops here. If the opening itself fails, the error goes on to
  // `handleRequest`, which answers with a failure record.
  if (!isWebAddress(url)) return { ok: false, error: 'Invalid URL' };
  await shell.openExternal(url);
  return { ok: true };
}

function logPageLine(entry: unknown): void {
  if (!isRecord(entry)) return;
  const { level, source, message } = entry;
  // A missing or empty level or source gets a default, and a missing message is logged as a pair
  // of quotes, so the line still shows that something was sent.
  log(asText(level) || 'info', asText(source) || 'renderer', message ?? '""');
}

/** A till without its printers can still sell. */
function registerPrinterHandlers(): void {
  // Two separate tries, so that a failure of serial and TCP printing does not keep RAW printing
  // from being registered, nor stop the handlers that `registerIpcHandlers` adds afterwards.
  try {
    registerSerialTcpHandlers();
  } catch (error) {
    console.warn('[Bridge] No serial or TCP printing:', error);
  }
  try {
    registerWindowsRawPrintHandlers();
  } catch (error) {
    console.warn('[Bridge] No RAW printing:', error);
    log('error', 'raw-print', `register failed: ${messageOf(error)}`);
    captureMainException(error, { feature: 'windows-raw-print', stage: 'register' });
  }
}

/**
 * Call it once per process: Electron throws when a channel gets a second `handle`.
 */
export function registerIpcHandlers(): void {
  handleRequest(IPC_CHANNELS.APP_PING, () => ({
    ok: true,
    timestamp: new Date().toISOString(),
    isPackaged: app.isPackaged,
  }));
  handleRequest(IPC_CHANNELS.APP_GET_ENV, getEnv);
  handleRequest(IPC_CHANNELS.APP_GET_HTTP_CACHE_STATS, readHttpCacheStats);
  handleRequest(IPC_CHANNELS.APP_FLUSH_STORAGE, () => {
    // Writes DOM storage that is still in memory to disk. The call gives nothing to wait for, so
    // `ok` says that the flush was asked for.
    session.defaultSession.flushStorageData();
    return { ok: true };
  });
  handleRequest(IPC_CHANNELS.APP_OPEN_EXTERNAL, openExternal);
  handleRequest(IPC_CHANNELS.APP_PENDING_UPLOADS_BACKUP_WRITE, writeBackup);
  handleRequest(IPC_CHANNELS.APP_PENDING_UPLOADS_BACKUP_READ, readBackup);
  handleRequest(IPC_CHANNELS.APP_PENDING_UPLOADS_BACKUP_CLEAR, clearBackup);
  handleRequest(IPC_CHANNELS.APP_GET_PRINTERS, getSystemPrinters);
  handleRequest(IPC_CHANNELS.APP_PRINT_HTML, printHtml);
  // A notice: the page sends log lines without waiting for an answer.
  handleNotice(IPC_CHANNELS.APP_LOG, logPageLine);
  registerPrinterHandlers();
  handleRequest(IPC_CHANNELS.CUSTOMER_DISPLAY_GET_INFO, getDisplayInfo);
  handleRequest(IPC_CHANNELS.CUSTOMER_DISPLAY_OPEN, openCustomerDisplay);
  handleRequest(IPC_CHANNELS.CUSTOMER_DISPLAY_CLOSE, () => {
    closeCustomerDisplay();
    return { ok: true };
  });
  // `ok` is false when the state is not a record or no open window took it. A valid state is still
  // kept for a window opened later.
  handleRequest(IPC_CHANNELS.CUSTOMER_DISPLAY_PUSH_STATE, (state) => ({ ok: pushState(state) }));
}
