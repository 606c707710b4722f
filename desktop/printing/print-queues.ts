import type { RawPrinter, SystemPrinter } from '#platform/bridge/payloads.ts';

/** Queues that make a file, or stand for a printer at the far end of a remote session. */
const VIRTUAL_QUEUE_DENYLIST = [
  /microsoft\s*(print\s*to\s*pdf|xps)|\bxps\s*document/i,
  /\bfax\b|fax\s*printer/i,
  /onenote|snipping/i,
  /(adobe|foxit|nova)\s*pdf|pdf\s*creator|cutepdf|pdf24/i,
  /redirected|\brdp\b|terminal\s*services|ts\s*printer|remote\s*desktop|anydesk|teamviewer/i,
];

/** The word "printer" alone is no sign. */
const THERMAL_POSITIVE_PATTERNS = [
  /(xp|printer|pos)[-_\s]?\d+/i,
  /\b(58\s*mm|80\s*mm|thermal|receipt)\b/i,
  /xprinter|\bhprt\b|goojprt|munbyn|rongta|gainscha|zjiang|jepod|gprinter|netum|issyzonepos|bixolon|sewoo|citizen/i,
  /epson.*tm|\btm[-_\s]?[tm]\d+|star\s?(tsp|sm|mc)/i,
  /esc[-_]?pos|usb\s*printing\s*support/i,
];

const DRIVER_TEXTS = ['printer-make-and-model', 'printer-info', 'device-uri', 'printerName', 'portName'];

const joinPrinterText = ({ name, displayName, description, options }: SystemPrinter): string =>
  [name, displayName, description, ...DRIVER_TEXTS.map((key) => options?.[key])].filter(Boolean).join(' ');

function classifyPrinter(printer: SystemPrinter): RawPrinter | null {
  const name = printer.name.trim();
  const text = joinPrinterText(printer);
  if (!name || VIRTUAL_QUEUE_DENYLIST.some((pattern) => pattern.test(text))) return null;
  const { displayName, description, isDefault } = printer;
  const likelyThermal = THERMAL_POSITIVE_PATTERNS.some((pattern) => pattern.test(text));
  return { name, displayName, description, isDefault, likelyThermal, kind: 'queue' };
}

/** The queues fit for RAW printing: likely receipt printers first, then the default one, then by name. */
export function rankRawTargets(printers: SystemPrinter[]): RawPrinter[] {
  return printers
    .flatMap((printer) => classifyPrinter(printer) ?? [])
    .sort(
      (a, b) =>
        Number(b.likelyThermal) - Number(a.likelyThermal) ||
        Number(b.isDefault) - Number(a.isDefault) ||
        a.name.localeCompare(b.name),
    );
}
