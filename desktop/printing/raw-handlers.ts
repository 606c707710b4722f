/*
 * Answers the page's two requests for RAW printing: which queues there are, and print this job.
 * Both ask the system for its printers and load the native spooler, then leave the decision to
 * rankRawTargets or printRaw. Failures come back as a reply with a reason or code, so the page
 * gets an answer it can show.
 */
import { IPC_CHANNELS } from '#platform/bridge/channels.ts';
import type { RawPrinterList, RawPrintResult, SystemPrinter } from '#platform/bridge/payloads.ts';
import { handleRequest } from '../bridge/requests.ts';
import { log } from '../diagnostics/file-log.ts';
import { messageOf } from '../values.ts';
import { rankRawTargets } from './print-queues.ts';
import { printRaw } from './raw-print.ts';
import { type SpoolerLoad, tryLoadNative } from './spooler.ts';
import { getSystemPrinters } from './system-printers.ts';

export function listRawTargets(systemPrinters: SystemPrinter[], native: SpoolerLoad): RawPrinterList {
  // Counts the printers before unfit ones are removed, so 'no_queue' with a count of 2 means that
  // two exist but neither is suitable.
  const queueCount = systemPrinters.length;
  if ('spooler' in native) {
    const printers = rankRawTargets(systemPrinters);
    return { supported: true, printers, queueCount, ...(printers.length === 0 && { reason: 'no_queue' }) };
  }
  const unsupported = { supported: false, printers: [], reason: native.missing };
  return native.missing === 'not_windows'
    ? { ...unsupported, queueCount: 0 }
    : { ...unsupported, queueCount, error: native.error };
}

async function answerList(): Promise<RawPrinterList> {
  // Loaded outside the try, so the reply to a failed listing can still tell whether RAW printing
  // is supported.
  const native = await tryLoadNative();
  try {
    return listRawTargets(await getSystemPrinters(), native);
  } catch (failure) {
    const error = messageOf(failure);
    log('error', 'raw-print-list', error);
    return { supported: 'spooler' in native, printers: [], reason: 'list_failed', queueCount: 0, error };
  }
}

async function answerWrite(job: unknown): Promise<RawPrintResult> {
  try {
    // Read anew for every job: a queue that was removed since the page listed it is no longer
    // allowed.
    const allowedNames = (await getSystemPrinters()).map(({ name }) => name.trim());
    return printRaw(job, allowedNames, await tryLoadNative());
  } catch (failure) {
    const error = messageOf(failure);
    log('error', 'raw-print-write', error);
    return { ok: false, error, code: 'exception' };
  }
}

export function registerWindowsRawPrintHandlers(): void {
  handleRequest(IPC_CHANNELS.APP_RAW_PRINT_LIST, answerList);
  handleRequest(IPC_CHANNELS.APP_RAW_PRINT_WRITE, answerWrite);
}
