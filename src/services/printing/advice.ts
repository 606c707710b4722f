// What the system and the browser say about a printer, as a sentence that tells the shopkeeper what to do.
import { errorMessage } from '#lib/values.ts';

const ADVICE: [sign: RegExp, advice: string][] = [
  [/No paper/, 'The printer has no paper. Put in a new roll, then try again.'],
  [/The lid is open/, 'The printer’s lid is open. Close it, then try again.'],
  [
    /takes no more data/,
    'The printer has stopped. Check that it has paper and that its cover is closed, then try again.',
  ],
  [
    /NotAllowedError|SecurityError/,
    'The browser refused access to the printer. Allow USB and Bluetooth devices in the site settings, beside the address bar, then try again.',
  ],
  [
    /EACCES|EBUSY|(access|permission)( is)? denied|cannot lock|resource busy/i,
    'This computer refused access to the printer. Close other programs that use it, or ask an administrator to allow it, then try again.',
  ],
  [
    /ENOENT|ENXIO|\bEIO\b|no such (file|device)|file not found|port not open|serial print write failed|connect to Serial/i,
    'The printer is unplugged or switched off. Check its cable and power, then try again.',
  ],
  [
    /ECONN|EHOST|ENETUNREACH|ENOTFOUND|EAI_AGAIN|ETIMEDOUT|EPIPE|\bTCP\b/,
    'The printer does not answer. Check that it is on and on the same network, and that its address has not changed.',
  ],
  [
    /establish Bluetooth|Bluetooth write failed|adapter not available/i,
    'The printer does not answer over Bluetooth. Turn Bluetooth and the printer on, bring it close, then try again.',
  ],
];

/** A message that no rule knows stays as it is. */
export function printerAdvice(error: unknown, fallback = 'Connection error'): string {
  const message = errorMessage(error, fallback);
  const said = error instanceof Error ? `${error.name} ${message}` : message;
  return ADVICE.find(([sign]) => sign.test(said))?.[1] ?? message;
}

/** Before a job, so that the job is not to blame. */
export const hasStopped = (error: unknown): boolean =>
  /No paper|The lid is open|The printer is offline|takes no more data|Printer not connected/.test(errorMessage(error));

/** What a printer that answers has said itself. */
export const printerSays = (error: unknown): string | undefined =>
  /No paper|The lid is open/.exec(errorMessage(error))?.[0];
