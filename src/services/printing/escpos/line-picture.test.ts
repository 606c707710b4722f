/*
 * Checks that drawForeignLines turns a line into a picture just where its letters need it, and
 * leaves the bytes around it as they were. A fake canvas records what is drawn and returns opaque
 * pixels, so the layout is tested without real fonts.
 */
import { expect, test, vi } from 'vitest';
import { ESCPOS, wordAt } from './commands.ts';
import { drawForeignLines } from './line-picture.ts';
import { escposToPlainText } from './read.ts';
import { toBytes } from './text.ts';

test('only a line whose letters no printer has is drawn, its price in its column', () => {
  const drawn: unknown[][] = [];
  class Canvas {
    getContext = () => ({
      scale() {},
      fillText: (...text: unknown[]) => drawn.push(text),
      getImageData: (_x: number, _y: number, width: number, height: number) => ({
        data: new Uint8Array(4 * width * height).fill(255),
      }),
    });
  }
  const job = `${ESCPOS.INIT}Afɔ̃ 25°C  ₵5\n${ESCPOS.BOLD_ON}大米    ₵8.00\n${ESCPOS.BOLD_OFF}Tea\n`;
  // Has to run before the canvas is stubbed, since it covers a place without OffscreenCanvas.
  expect(drawForeignLines(job, '58mm'), 'where nothing draws').toBe(job);
  vi.stubGlobal('OffscreenCanvas', Canvas);
  const [before, picture = ''] = drawForeignLines(job, '58mm').split('\x1dv0');
  vi.unstubAllGlobals();
  expect(before).toBe(job.slice(0, job.indexOf('大')));
  // "GHS" is two characters longer than the sign it replaces, so the price starts at column 4
  // instead of 6 and still ends at column 11. Each column is 12 dots wide.
  expect(drawn.map(([text, x]) => [text, x])).toEqual([
    ['大米', 0],
    ['GHS8.00', 4 * 12],
  ]);
  const size = wordAt(picture, 1) * wordAt(picture, 3);
  expect([size, picture.slice(5 + size)]).toEqual([(32 * 12 * 30) / 8, `${ESCPOS.BOLD_OFF}Tea\n`]);
  expect(escposToPlainText(String.fromCharCode(...toBytes(job))).split('\n')[0]).toBe('Afo 25\xb0C  GHS5');
});
