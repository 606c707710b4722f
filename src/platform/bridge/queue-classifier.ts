// Tells receipt printers from the other print queues of a computer, by what the system calls them.
import type { SystemPrinter } from './payloads.ts';

type Queue = Partial<SystemPrinter> | null | undefined;

/**
 * These shared patterns must stay without the `g` flag: with it, `test` would remember its
 * position and miss matches on later calls.
 */
export const VIRTUAL_QUEUE_DENYLIST = [
  /microsoft\s*(print\s*to\s*pdf|xps)|\bxps\s*document|onenote|snipping/i,
  /(adobe|foxit|nova)\s*pdf|pdf\s*creator|cutepdf|pdf24/i,
  /\bfax\b|fax\s*printer/i,
  /redirected|\brdp\b|terminal\s*services|ts\s*printer|remote\s*desktop|anydesk|teamviewer/i,
];

export const THERMAL_POSITIVE_PATTERNS = [
  /(xp|printer|pos)[-_\s]?\d/i,
  /\b((58|80)\s*mm|thermal|receipt|hprt)\b/i,
  /xprinter|goojprt|munbyn|rongta|gainscha|zjiang|jepod|gprinter|netum|issyzonepos|bixolon|sewoo|citizen/i,
  /epson.*tm|\btm[-_\s]?[tm]\d|star\s?(tsp|sm|mc)/i,
  /esc[-_]?pos|usb\s*printing\s*support/i,
];

const TELLING_OPTIONS = ['printer-make-and-model', 'printer-info', 'device-uri', 'printerName', 'portName'];

/**
 * A missing queue or one without texts gives an empty string. Joining lets a pattern span fields:
 * the name "EPSON" and the description "TM-T20" together match `epson.*tm`.
 */
export const joinPrinterText = (queue: Queue): string =>
  [queue?.name, queue?.displayName, queue?.description, ...TELLING_OPTIONS.map((key) => queue?.options?.[key])]
    .filter(Boolean)
    .join(' ');

const matchesAny = (patterns: RegExp[], queue: Queue): boolean =>
  patterns.some((pattern) => pattern.test(joinPrinterText(queue)));

/**
 * A queue that says nothing of itself counts as virtual, so it is never offered.
 */
export const isVirtualOrOfficeQueue = (queue: Queue): boolean =>
  !joinPrinterText(queue).trim() || matchesAny(VIRTUAL_QUEUE_DENYLIST, queue);

/**
 * The denylist wins: "Fax 80mm" matches a thermal pattern but is still refused.
 */
export const isLikelyThermalQueue = (queue: Queue): boolean =>
  !isVirtualOrOfficeQueue(queue) && matchesAny(THERMAL_POSITIVE_PATTERNS, queue);

/**
 * This does not ask for a thermal printer: an ordinary named queue passes as well.
 */
export const isSafeSelectableQueue = (queue: Queue): boolean =>
  Boolean(queue?.name?.trim()) && !isVirtualOrOfficeQueue(queue);

export const isLikelyThermalName = (name: string): boolean => isLikelyThermalQueue({ name });
