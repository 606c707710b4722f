// What keeps a printer from printing, by a code, and what the shopkeeper can do about it.
import { reportOf } from '#lib/attempt.ts';
import { UserError } from '#lib/user-error.ts';
import { errorMessage, isRecord } from '#lib/values.ts';
import { HOST_PRINTER_TROUBLES, type HostPrinterTrouble } from '#platform/bridge/printer-trouble.ts';

const UNREACHABLE =
  'The printer does not answer. Check that it is on and on the same network. If it has a new address, enter that under Printers, Setup.';

const ADVICE = {
  no_paper: 'The printer has no paper. Put in a new roll, then try again.',
  lid_open: 'The printer’s lid is open. Close it, then try again.',
  offline: 'The printer is offline. Check that it is ready to print, then try again.',
  busy: 'The printer is busy or has stopped. If it is not printing for another till, check that it has paper and that its cover is closed, then try again.',
  stalled: 'The printer has stopped. Check that it has paper and that its cover is closed, then try again.',
  hung_up: UNREACHABLE,
  refused: UNREACHABLE,
  unreachable: UNREACHABLE,
  not_connected: 'The printer is not connected. Check that it is on, then try again.',
  browser_refused:
    'The browser refused access to the printer. Allow USB and Bluetooth devices in the site settings, beside the address bar, then try again.',
  system_refused:
    'This computer refused access to the printer. Close other programs that use it, or ask an administrator to allow it, then try again.',
  unplugged: 'The printer is unplugged or switched off. Check its cable and power, then try again.',
  no_bluetooth:
    'The printer does not answer over Bluetooth. Turn Bluetooth and the printer on, bring it close, then try again.',
  no_queue: 'This computer no longer lists the printer. Add it again under Printers.',
  queue_failed: 'The computer could not pass the job on. Check that the printer is on and connected, then try again.',
  no_serial_support: 'This computer cannot print over a USB cable. Connect the printer another way.',
} satisfies Record<HostPrinterTrouble, string> & Record<string, string>;

export type PrinterTrouble = keyof typeof ADVICE;

/** What older hosts say, and browsers and systems, which know no codes of ours. */
const SIGNS: [sign: RegExp, trouble: PrinterTrouble][] = [
  ...Object.entries(HOST_PRINTER_TROUBLES).map(([code, words]): [RegExp, PrinterTrouble] => [
    new RegExp(words),
    code as HostPrinterTrouble,
  ]),
  [/Printer not connected/, 'not_connected'],
  [/connect ECONNRESET|ECONNREFUSED/, 'refused'],
  [/NotAllowedError|SecurityError/, 'browser_refused'],
  [/EACCES|EBUSY|(access|permission)( is)? denied|cannot lock|resource busy/i, 'system_refused'],
  [
    /ENOENT|ENXIO|\bEIO\b|no such (file|device)|file not found|port not open|serial print write failed|connect to Serial/i,
    'unplugged',
  ],
  [/ECONN|EHOST|ENETUNREACH|ENOTFOUND|EAI_AGAIN|ETIMEDOUT|EPIPE|\bTCP\b/, 'unreachable'],
  [/\b(unknown_queue|invalid_printer_name)\b/, 'no_queue'],
  [/\b(open|start_doc|start_page|write|end_doc)_failed\b/, 'queue_failed'],
  [/establish Bluetooth|Bluetooth write failed|adapter not available/i, 'no_bluetooth'],
];

const isTrouble = (code: unknown): code is PrinterTrouble => typeof code === 'string' && Object.hasOwn(ADVICE, code);

/** Of an error, of what the host or another window sent in its place, or of the text that was kept of one. */
export function troubleOf(failure: unknown): PrinterTrouble | undefined {
  const { code, name } = isRecord(failure) ? failure : {};
  if (isTrouble(code)) return code;
  const said = [name, code, reportOf(failure)].join(' ');
  return SIGNS.find(([sign]) => sign.test(said))?.[1];
}

/** The message is for logs and records. People read the advice, or the message where the code has none. */
export class PrinterError extends UserError {
  override name = 'PrinterError';
  readonly code?: PrinterTrouble;

  constructor(message: string, code = troubleOf(message), options?: ErrorOptions) {
    super(message, options);
    this.code = code;
    if (code) this.told = ADVICE[code];
  }
}

/** The same failure, with its code where one is known. */
export function asPrinterError(failure: unknown): unknown {
  const code = failure instanceof UserError ? undefined : troubleOf(failure);
  return code ? new PrinterError(reportOf(failure), code, { cause: failure }) : failure;
}

/** What a printer's status or a waiting job keeps of its failure, for `printerAdvice`. */
export const noteOf = (failure: unknown, fallback: string): string =>
  troubleOf(failure) ? reportOf(failure) : errorMessage(failure, fallback);

/** Also for the text that a printer's status or a waiting job keeps. */
export function printerAdvice(failure: unknown, fallback = 'Connection error'): string {
  if (typeof failure !== 'string') return errorMessage(asPrinterError(failure), fallback);
  const code = troubleOf(failure);
  return code ? ADVICE[code] : failure;
}

const STOPPED: readonly unknown[] = ['no_paper', 'lid_open', 'offline', 'busy', 'stalled', 'not_connected'];

/** Before a job, so that the job is not to blame. */
export const hasStopped = (failure: unknown): boolean => STOPPED.includes(troubleOf(failure));

/** Of a printer that is connected and prints nothing, to go on with after its name. */
export function whyItWaits(failure: unknown): string | undefined {
  const code = troubleOf(failure);
  if (code === 'busy') return 'is busy or has stopped: check its power, paper and cover';
  if (code === 'stalled') return 'has stopped: check its power, paper and cover';
  return code === 'no_paper' || code === 'lid_open' ? `says “${HOST_PRINTER_TROUBLES[code]}”` : undefined;
}
