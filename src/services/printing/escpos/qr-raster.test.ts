/*
 * Checks that QR commands in a job become bitmaps that are centred, exact to the dot and readable.
 * The first test compares the dots with the modules from toQR, the second has a scanner read a
 * long text back, and the third covers jobs in which there is nothing to draw.
 */
import { expect, test } from 'vitest';
import { toQR } from '#lib/qr.ts';
import { chunk } from '#lib/values.ts';
import { scan } from '#tests/scanner.ts';
import { ESCPOS } from './commands.ts';
import { rasterImageSizeDots, rasterizeEscposQr } from './qr-raster.ts';

// "OK" needs 21 modules, or 29 with the quiet zone; at 4 dots each that is 116. The left edge is
// (384 - 116) / 2 = 134, or (576 - 116) / 2 = 230.
test.each([
  ['58mm', 384, 134],
  ['80mm', 576, 230],
] as const)('draws the symbol in the middle of %s paper', (paper, width, left) => {
  const job = rasterizeEscposQr(`A${ESCPOS.QR_CODE('OK')}B`, paper);
  expect(rasterImageSizeDots(job, 1)).toEqual({ width, height: 116 });
  // One byte for "A" and eight for the image's header come before the bitmap.
  expect(job.slice(9 + (116 * width) / 8)).toBe('\nB');

  // The highest bit of each byte is its leftmost dot.
  const dot = (x: number, y: number) => (job.charCodeAt(9 + (y * width) / 8 + (x >> 3)) & (0x80 >> (x % 8))) > 0;
  const modules = toQR('OK', 'L');
  // The 16 is the quiet zone, 4 modules of 4 dots. Insets 0 and 3 pick the first and last dot of
  // each module on its diagonal.
  const corners = (inset: number) =>
    modules.map((_, at) => dot(left + 16 + (at % 21) * 4 + inset, 16 + Math.floor(at / 21) * 4 + inset));
  expect([corners(0), corners(3)]).toEqual([modules, modules]);
  const black = Array.from({ length: width * 116 }, (_, at) => dot(at % width, Math.floor(at / width)));
  // Each dark module gives 4 by 4 dots. An equal total means that nothing else is black, margins
  // included.
  expect(black.filter(Boolean)).toHaveLength(modules.filter(Boolean).length * 16);
});

test.each(['58mm', '80mm'] as const)('a scanner reads the stamp of a tax receipt off %s paper', async (paper) => {
  const stamp = `https://example.gov.gh/evat/verify?receipt=2026-000000123456&data=${'A1B2-C3D4-'.repeat(20)}&total=1320.00`;
  const job = rasterizeEscposQr(ESCPOS.QR_CODE(stamp), paper);
  const { width, height } = rasterImageSizeDots(job, 0);
  const bitmap = Array.from(job.slice(8, 8 + (width * height) / 8), (byte) => byte.charCodeAt(0));
  const dots = bitmap.flatMap((byte) => [128, 64, 32, 16, 8, 4, 2, 1].map((bit) => (byte & bit) > 0));
  expect(await scan(chunk(dots, width))).toBe(stamp);
});

// The cut block claims 9 bytes but has 4, so it is passed on untouched. The 4000 characters are
// few enough for QR_CODE to write a command, but no symbol holds them, so that block vanishes.
test.each([
  ['a job without a code', 'A\nB', 'A\nB'],
  ['a block that is cut short', 'A\x1d(k\x09\x001P0x', 'A\x1d(k\x09\x001P0x'],
  ['a text that no symbol holds', `A${ESCPOS.QR_CODE('x'.repeat(4000))}B`, 'AB'],
])('prints the rest of %s', (_, job, printed) => {
  expect(rasterizeEscposQr(job)).toBe(printed);
});
