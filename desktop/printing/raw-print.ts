/*
 * Checks a raw print job and passes its bytes through the Windows spooler as one document.
 * `printRaw` turns down bad input before any native call, then `spool` goes through open, start
 * document, start page, write, end page and end document in that order. `stage` follows these
 * steps so that a failure or an exception can name where it happened. Refusals and failures come
 * back as values with a `code`, and the printer handle is closed on each way out once it has been
 * opened.
 */
import type { RawPrintFailure, RawPrintResult } from '#platform/bridge/payloads.ts';
import { log } from '../diagnostics/file-log.ts';
import { asRecord, asText, messageOf, toBytes } from '../values.ts';
import type { PrinterHandle, Spooler, SpoolerLoad } from './spooler.ts';

const MAX_PAYLOAD_BYTES = 1024 * 1024;
const WRITE_CHUNK_SIZE = 16 * 1024;
const DEVICE_PATH_PREFIX = '\\\\.\\';

type FailingStage = 'open' | 'start_doc' | 'start_page' | 'write' | 'end_doc';

const refusal = (code: RawPrintFailure['code'], more?: Partial<RawPrintFailure>): RawPrintFailure => ({
  ok: false,
  error: code,
  code,
  ...more,
});

/** One spooler job, from opening the queue to closing it, without yielding to another request. */
function spool(spooler: Spooler, printerName: string, bytes: Buffer): RawPrintResult {
  let printer: PrinterHandle | null = null;
  let stage: FailingStage | 'end_page' = 'open';
  // 0 means that no job exists yet, so logs and results leave the id out.
  let jobId = 0;
  let bytesWritten = 0;

  // Reads the error code before it logs or aborts, because a later native call may replace it. A
  // job is aborted only while its document is still being sent, not after `endDocument` has
  // failed. The caller's `finally` still closes the handle.
  function failed(stage: FailingStage): RawPrintFailure {
    const win32Error = spooler.lastError();
    const job = jobId ? ` job=${jobId}` : '';
    const offset = stage === 'write' ? ` offset=${bytesWritten}` : '';
    log('error', 'raw-print', `${stage} failed queue=${printerName}${job}${offset} win32=${win32Error}`);
    if (printer && stage !== 'end_doc') spooler.abort(printer);
    const progress = stage === 'write' || stage === 'end_doc' ? { bytesWritten } : {};
    return refusal(`${stage}_failed`, { printerName, win32Error, stage, ...(jobId ? { jobId } : {}), ...progress });
  }

  try {
    printer = spooler.open(printerName);
    if (!printer) return failed(stage);
    stage = 'start_doc';
    jobId = spooler.startDocument(printer, 'Tavo POS Receipt', 'RAW');
    if (!jobId) return failed(stage);
    stage = 'start_page';
    if (!spooler.startPage(printer)) return failed(stage);
    stage = 'write';
    // The offset moves by what the spooler took, not by what was offered, so a short write resumes
    // at the right byte. 40,000 bytes fully taken go as 16,384, 16,384 and 7,232.
    while (bytesWritten < bytes.length) {
      const taken = spooler.write(printer, bytes.subarray(bytesWritten, bytesWritten + WRITE_CHUNK_SIZE));
      if (!taken) return failed(stage);
      bytesWritten += taken;
    }
    stage = 'end_page';
    spooler.endPage(printer);
    stage = 'end_doc';
    if (!spooler.endDocument(printer)) return failed(stage);
    log('info', 'raw-print', `ok queue=${printerName} job=${jobId} bytes=${bytesWritten}`);
    return { ok: true, printerName, jobId, bytesWritten };
  } catch (failure) {
    const [error, win32Error] = [messageOf(failure), spooler.lastError()];
    log('error', 'raw-print', `exception stage=${stage} queue=${printerName} win32=${win32Error} err=${error}`);
    if (printer) spooler.abort(printer);
    return refusal('exception', { error, printerName, win32Error, stage, ...(jobId ? { jobId } : {}) });
  } finally {
    if (printer) spooler.close(printer);
  }
}

/** Sends the bytes unchanged to one of the system's named queues. */
export function printRaw(job: unknown, allowedNames: string[], native: SpoolerLoad): RawPrintResult {
  const printerName = asText(asRecord(job).printerName).trim();
  if (!printerName) return refusal('invalid_printer_name');
  if (printerName.startsWith(DEVICE_PATH_PREFIX)) return refusal('path_targets_not_allowed');
  const bytes = toBytes(asRecord(job).data);
  if (!bytes?.length) return refusal('empty_payload');
  if (bytes.length > MAX_PAYLOAD_BYTES) {
    return refusal('payload_too_large', { size: bytes.length, max: MAX_PAYLOAD_BYTES });
  }
  // The name must match a listed queue exactly, capitals included. This comes before the check for
  // the native library, so an unknown queue is reported as such on every platform.
  if (!allowedNames.includes(printerName)) return refusal('unknown_queue', { printerName });
  if ('missing' in native) return refusal(native.missing, { error: native.error });
  return spool(native.spooler, printerName, bytes);
}
