/*
 * Binds the Windows spooler functions through koffi and wraps them as a `Spooler` of plain calls.
 * `tryLoadNative` is the way in: it answers either the bound spooler or the reason why there is
 * none, so callers check for `missing` instead of catching errors. The binding is kept in
 * `loading` and shared by later callers.
 */
import { messageOf } from '../values.ts';

export type PrinterHandle = bigint | number;

/** The Windows print spooler. A call that fails answers null, false or 0, and `lastError` says why. */
export interface Spooler {
  open(queue: string): PrinterHandle | null;
  /** Answers the id of the job. */
  startDocument(printer: PrinterHandle, name: string, dataType: string): number;
  startPage(printer: PrinterHandle): boolean;
  /** Answers how many bytes were taken. */
  write(printer: PrinterHandle, bytes: Buffer): number;
  endPage(printer: PrinterHandle): boolean;
  endDocument(printer: PrinterHandle): boolean;
  abort(printer: PrinterHandle): boolean;
  close(printer: PrinterHandle): boolean;
  lastError(): number;
}

export type SpoolerLoad = { spooler: Spooler } | { missing: 'not_windows' | 'ffi_unavailable'; error: string };

/**
 * Rejects if koffi or one of the system libraries can't be loaded; `tryLoadNative` turns that into
 * `ffi_unavailable`.
 */
async function bindSpooler(): Promise<Spooler> {
  const koffi = await import('koffi');
  const winspool = koffi.load('winspool.drv');
  koffi.struct('DOC_INFO_1W', { pDocName: 'str16', pOutputFile: 'str16', pDatatype: 'str16' });
  const openPrinter = winspool.func('int __stdcall OpenPrinterW(str16 name, _Out_ uintptr_t *printer, void *defaults)');
  const startDoc = winspool.func(
    'uint32 __stdcall StartDocPrinterW(uintptr_t printer, uint32 level, DOC_INFO_1W *doc)',
  );
  const writePrinter = winspool.func(
    'int __stdcall WritePrinter(uintptr_t printer, const void *bytes, uint32 count, _Out_ uint32 *written)',
  );
  // For the calls that take only the handle and answer a Win32 BOOL, where 0 is failure.
  const step = (name: string) => {
    const call = winspool.func(`int __stdcall ${name}(uintptr_t printer)`);
    return (printer: PrinterHandle) => call(printer) !== 0;
  };
  return {
    open(queue) {
      // The native call writes the handle into this one-element array. A failed call and a handle
      // of 0 both become null.
      const printer: [PrinterHandle] = [0];
      return (openPrinter(queue, printer, null) && printer[0]) || null;
    },
    // Level 1 tells Windows that the structure is a `DOC_INFO_1W`. Without an output file the job
    // goes to the printer's own port.
    startDocument: (printer, pDocName, pDatatype) => startDoc(printer, 1, { pDocName, pOutputFile: null, pDatatype }),
    startPage: step('StartPagePrinter'),
    write(printer, bytes) {
      const written: [number] = [0];
      // The count is used only if the call succeeded, so 0 tells the caller to stop.
      return writePrinter(printer, bytes, bytes.length, written) ? written[0] : 0;
    },
    endPage: step('EndPagePrinter'),
    endDocument: step('EndDocPrinter'),
    abort: step('AbortPrinter'),
    close: step('ClosePrinter'),
    lastError: koffi.load('kernel32.dll').func('uint32 __stdcall GetLastError()'),
  };
}

let loading: Promise<SpoolerLoad> | undefined;

/** Tried once, and only when a page asks: the host starts where the library is missing. */
export async function tryLoadNative(): Promise<SpoolerLoad> {
  if (process.platform !== 'win32') return { missing: 'not_windows', error: 'not_windows' };
  // The promise itself is stored, so requests made during loading share one attempt. A failure is
  // stored as an ordinary answer too, and is not tried again until the process restarts.
  loading ??= bindSpooler().then(
    (spooler) => ({ spooler }),
    (error) => ({ missing: 'ffi_unavailable', error: messageOf(error) }),
  );
  return loading;
}
