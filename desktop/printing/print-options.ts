/*
 * Turns what the page asks for, either a bare job name or a record of options, into the options of
 * Electron's print call. No input is refused: an unusable field falls back to its default.
 */
import type { WebContentsPrintOptions } from 'electron';
import { PAPER_CONFIG, PAPER_SIZES } from '#platform/bridge/paper.ts';
import { asRecord, asText, isNumber } from '../values.ts';

type PageSize = WebContentsPrintOptions['pageSize'];

/** In micrometres. A roll gets the length of A4, so that a long receipt stays on one page. */
const PAGE_SIZES = new Map<string, PageSize>([
  ...PAPER_SIZES.map((size) => [size, { width: PAPER_CONFIG[size].widthMm * 1000, height: 297_000 }] as const),
  ['a4', 'A4'],
  ['a5', 'A5'],
  ['letter', 'Letter'],
]);

const MARGIN_TYPES = ['default', 'none', 'printableArea', 'custom'] as const;

function resolvePageSize(paperSize: unknown): PageSize {
  if (paperSize && typeof paperSize === 'string') {
    // Names are looked up without regard to case. One that is not in the table, such as 'Legal',
    // goes to Electron as it was written.
    return PAGE_SIZES.get(paperSize.toLowerCase()) ?? (paperSize as PageSize);
  }
  const { width, height } = asRecord(paperSize);
  // A size needs both numbers: a width with NaN as its height gives undefined, and the printer's
  // default applies.
  return isNumber(width) && isNumber(height) ? { width, height } : undefined;
}

export function resolvePrintJob(optionsOrJobName: unknown): { jobName: string; options: WebContentsPrintOptions } {
  const { jobName, deviceName, silent, paperSize, marginsType, copies } = asRecord(optionsOrJobName);
  const pageSize = resolvePageSize(paperSize);
  const isRoll = PAPER_SIZES.some((size) => size === paperSize);
  // Margins that are not in MARGIN_TYPES become 'none' on a roll and 'default' elsewhere. Copies
  // are rounded down but never below 1: 2.7 gives 2, -1 gives 1, and the text '3' gives 1.
  return {
    jobName: asText(optionsOrJobName) || asText(jobName) || 'POS Receipt',
    options: {
      silent: Boolean(silent),
      printBackground: true,
      deviceName: asText(deviceName),
      margins: { marginType: MARGIN_TYPES.find((type) => type === marginsType) ?? (isRoll ? 'none' : 'default') },
      copies: isNumber(copies) ? Math.max(1, Math.floor(copies)) : 1,
      // Electron refuses a job that says neither.
      ...(pageSize ? { pageSize } : { usePrinterDefaultPageSize: true }),
    },
  };
}
