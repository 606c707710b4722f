// A print job is a text in which each character stands for one byte.
import { clamp } from '#lib/values.ts';

export const ESC = '\x1b';
export const GS = '\x1d';
export const FS = '\x1c';
export const LF = '\n';

/**
 * Values out of range stick at the nearest end instead of wrapping round: 300 becomes 255 and -1
 * becomes 0.
 */
export const byte = (value: number): string => String.fromCharCode(clamp(Math.round(value), 0, 255));

/** Low byte first. */
export const word = (value: number): string => byte(value & 0xff) + byte(value >> 8);

/**
 * Undoes word: 300 is written as 44 and 1, and 44 + 256 * 1 gives 300 again. Past the end of the
 * job it is NaN, which callers must handle.
 */
export const wordAt = (job: string, at: number): number => job.charCodeAt(at) + 256 * job.charCodeAt(at + 1);

export const QR_BLOCK = `${GS}(k`;
/** Begins an image. */
export const RASTER = `${GS}v0`;
const QR_CAPACITY = 7089;

/**
 * The length counts what follows the two length bytes, so data needs one character for each byte.
 */
const qrBlock = (data: string): string => QR_BLOCK + word(data.length) + data;

function qrCode(text: string, moduleSize = 6, errorCorrection = 1): string {
  // Longer text yields no command at all, so a caller gets an empty string and no error.
  if (text.length > QR_CAPACITY) return '';
  // The text must be stored (1P0) before the last block prints it (1Q0). The module size goes in
  // as a raw byte, the correction level as a digit.
  return ['1A2\0', `1C${byte(moduleSize)}`, `1E${errorCorrection}`, `1P0${text}`, '1Q0'].map(qrBlock).join('');
}

export const ESCPOS = {
  INIT: `${ESC}@`,
  ALIGN_LEFT: `${ESC}a\x00`,
  ALIGN_CENTER: `${ESC}a\x01`,
  ALIGN_RIGHT: `${ESC}a\x02`,
  BOLD_ON: `${ESC}E\x01`,
  BOLD_OFF: `${ESC}E\x00`,
  UNDERLINE_ON: `${ESC}-\x01`,
  UNDERLINE_OFF: `${ESC}-\x00`,
  DOUBLE_SIZE: `${ESC}!\x30`,
  DOUBLE_HEIGHT: `${ESC}!\x10`,
  NORMAL_SIZE: `${ESC}!\x00`,
  LINE_SPACING: (dots: number) => `${ESC}3${byte(dots)}`,
  FEED_LINES: (count: number) => `${ESC}d${byte(count)}`,
  CUT_PARTIAL: `${GS}V\x01`,
  QR_CODE: qrCode,
  BARCODE_HEIGHT: (dots: number) => `${GS}h${byte(dots)}`,
  BARCODE_WIDTH: (dots: number) => `${GS}w${byte(dots)}`,
  BARCODE_TEXT_BELOW: `${GS}H\x02`,
  // The count sticks at 255, so the data is cut to the same length; otherwise the surplus would
  // print as text.
  BARCODE: (system: number, data: string) => `${GS}k${byte(system)}${byte(data.length)}${data.slice(0, 255)}`,
  EAN13: 67,
  EAN8: 68,
  CODE128: 73,
} as const;
