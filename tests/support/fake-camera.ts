/*
 * Turns an EAN-13 code into a still picture that Chromium plays as its camera. The digits become a
 * string of 95 light and dark modules, the string becomes one row of brightness, and that row
 * fills the whole height. The film lies in a temporary folder until the running test finishes, so
 * the call belongs inside a test.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';

const [WIDTH, HEIGHT, BAR_PX] = [640, 480, 4];

const ODD = '0001101 0011001 0010011 0111101 0100011 0110001 0101111 0111011 0110111 0001011'.split(' ');
/** The first digit has no bars: it says which of the next six are written mirrored. */
const MIRRORED = '000000 001011 001101 001110 010011 011001 011100 010101 010110 011010'.split(' ');

function ean13Bars(code: string): string {
  const [first = 0, ...digits] = [...code].map(Number);
  const bars = digits.map((digit, place) => {
    // The right half uses the inverted pattern, a mirrored digit on the left that pattern
    // backwards: 0 is 0001101, inverted 1110010, mirrored 0100111.
    const inverted = [...ODD[digit]!].map((bit) => 1 - Number(bit));
    if (place >= 6) return inverted.join('');
    return MIRRORED[first]![place] === '1' ? inverted.reverse().join('') : ODD[digit];
  });
  return `101${bars.slice(0, 6).join('')}01010${bars.slice(6).join('')}101`;
}

/** The arguments that give Chromium a camera, already allowed, which looks at this EAN-13. */
export function cameraShowing(code: string): string[] {
  const bars = ean13Bars(code);
  // 95 modules of 4 pixels take 380, which leaves 130 on either side. There the index falls
  // outside the string, so the margins come out light.
  const margin = (WIDTH - bars.length * BAR_PX) / 2;
  const line = Uint8Array.from({ length: WIDTH }, (_, x) =>
    bars[Math.floor((x - margin) / BAR_PX)] === '1' ? 16 : 235,
  );
  const header = Buffer.from(`YUV4MPEG2 W${WIDTH} H${HEIGHT} F10:1 Ip A1:1 C420jpeg\nFRAME\n`);
  const noColour = Buffer.alloc((WIDTH * HEIGHT) / 2, 128);

  const folder = mkdtempSync(join(tmpdir(), 'camera-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const film = join(folder, 'barcode.y4m');
  writeFileSync(film, Buffer.concat([header, Buffer.alloc(WIDTH * HEIGHT, line), noColour]));
  return [
    '--use-fake-ui-for-media-stream',
    '--use-fake-device-for-media-stream',
    `--use-file-for-fake-video-capture=${film}`,
  ];
}
