// Many small printers do not know the QR commands, but all of them print a bitmap.
import { attemptSync } from '#lib/attempt.ts';
import { toQR } from '#lib/qr.ts';
import { PAPER_CONFIG, type PaperSize } from '#platform/bridge/paper.ts';
import { byte, LF, QR_BLOCK, RASTER, word, wordAt } from './commands.ts';
import { qrBlockEnd, qrBlockText } from './read.ts';

export const TARGET_QR_DOTS = 240;
const MAX_SHARE_OF_LINE = 0.62;
const QUIET_MODULES = 4;
const MIN_MODULE_DOTS = 3;
/** Half a millimetre, which phones read easily. Larger ones cost seconds on a slow line, as does more correction. */
const ENOUGH_MODULE_DOTS = 4;

function moduleDots(modulesAcross: number, lineDots: number): number {
  const target = Math.min(TARGET_QR_DOTS, lineDots * MAX_SHARE_OF_LINE);
  const least = modulesAcross * MIN_MODULE_DOTS <= lineDots ? MIN_MODULE_DOTS : 1;
  return Math.max(least, Math.min(ENOUGH_MODULE_DOTS, Math.floor(target / modulesAcross)));
}

function rasterImage(text: string, lineDots: number): string {
  const modules = text ? attemptSync('[PrinterService] QR code left out:', () => toQR(text, 'L')) : undefined;
  if (!modules) return '';
  const side = Math.sqrt(modules.length);
  const across = side + 2 * QUIET_MODULES;
  const scale = moduleDots(across, lineDots);
  const height = across * scale;
  const rowBytes = Math.floor(lineDots / 8);
  const left = Math.max(0, Math.floor((rowBytes * 8 - height) / 2));

  const isDark = (x: number, y: number): boolean => {
    const column = Math.floor((x - left) / scale) - QUIET_MODULES;
    const row = Math.floor(y / scale) - QUIET_MODULES;
    return column >= 0 && column < side && modules[row * side + column] === true;
  };
  let bitmap = '';
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < rowBytes * 8; x += 8) {
      let dots = 0;
      for (let bit = 0; bit < 8; bit++) dots = (dots << 1) | Number(isDark(x + bit, y));
      bitmap += byte(dots);
    }
  }
  return `${RASTER}\0${word(rowBytes)}${word(height)}${bitmap}${LF}`;
}

export function rasterImageSizeDots(job: string, at: number): { width: number; height: number } {
  if (!job.startsWith(RASTER, at) || at + 8 > job.length) return { width: 0, height: 0 };
  return { width: 8 * wordAt(job, at + 4), height: wordAt(job, at + 6) };
}

/** How many bytes the largest image of a rasterised job has. A printer that got fewer takes the next job for the rest. */
export function largestImageBytes(job: string): number {
  let largest = 0;
  for (let at = job.indexOf(RASTER); at >= 0; ) {
    const { width, height } = rasterImageSizeDots(job, at);
    const size = (width * height) / 8;
    largest = Math.max(largest, size);
    at = job.indexOf(RASTER, at + 8 + size);
  }
  return largest;
}

/** The job with a centred image in place of each QR code. */
export function rasterizeEscposQr(job: string, paperSize: PaperSize = '80mm'): string {
  let done = '';
  let copiedTo = 0;
  for (let at = job.indexOf(QR_BLOCK); at >= 0; at = job.indexOf(QR_BLOCK, Math.max(copiedTo, at + 1))) {
    const end = qrBlockEnd(job, at);
    if (end === null || end > job.length || at + 7 > job.length) continue;
    done += job.slice(copiedTo, at) + rasterImage(qrBlockText(job.slice(at, end)), PAPER_CONFIG[paperSize].dotsPerLine);
    copiedTo = end;
  }
  return done + job.slice(copiedTo);
}
