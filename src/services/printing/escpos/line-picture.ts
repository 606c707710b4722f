// Lines with letters that no printer has, such as Arabic or Chinese names: the browser draws them.
import { PAPER_CONFIG, type PaperSize } from '#platform/bridge/paper.ts';
import { byte, RASTER, word } from './commands.ts';
import { type PrintedLine, replaceLines } from './read.ts';
import { lacksLetters, spellPrices } from './text.ts';

export interface Picture {
  width: number;
  height: number;
  /** A bit for each dot, set where it is black. Each row begins a new byte. */
  bits: string;
}

/** Of a line, to the width of a character. */
const LINE_HEIGHT = 2.5;
const TYPE_SIZE = 5 / 3;

/** Null where nothing can draw. */
export function drawLine(line: PrintedLine, columns: number, dotsPerColumn: number): Picture | null {
  if (!('OffscreenCanvas' in globalThis)) return null;
  const text = spellPrices(line.text);
  const stretch = line.tall ? 2 : 1;
  const [width, height] = [columns * dotsPerColumn, Math.round(LINE_HEIGHT * dotsPerColumn * stretch)];
  const context = new OffscreenCanvas(width, height).getContext('2d');
  if (!context) return null;
  context.font = `${line.bold ? 'bold ' : ''}${TYPE_SIZE * dotsPerColumn}px "Courier New", monospace`;
  context.textBaseline = 'middle';
  context.scale(1, stretch);
  const free = Math.max(0, columns - [...text].length);
  const indent = { left: 0, center: free / 2, right: free }[line.align];
  // Amounts stay in their column, whatever the width of the name before them.
  for (const part of text.matchAll(/\S+(?: \S+)*/g)) {
    const before = [...text.slice(0, part.index)].length;
    const room = [...part[0]].length * dotsPerColumn;
    context.fillText(part[0], (indent + before) * dotsPerColumn, height / stretch / 2, room);
  }
  const { data } = context.getImageData(0, 0, width, height);
  const isBlack = (x: number, y: number) => x < width && (data[4 * (y * width + x) + 3] ?? 0) > 127;
  let bits = '';
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x += 8) {
      let dots = 0;
      for (let bit = 0; bit < 8; bit++) dots = (dots << 1) | Number(isBlack(x + bit, y));
      bits += byte(dots);
    }
  }
  return { width, height, bits };
}

export function drawForeignLines(job: string, paperSize: PaperSize): string {
  if (!lacksLetters(job)) return job;
  const { charactersPerLine, dotsPerLine } = PAPER_CONFIG[paperSize];
  return replaceLines(job, (line) => {
    const picture = lacksLetters(line.text) && drawLine(line, charactersPerLine, dotsPerLine / charactersPerLine);
    return picture ? `${RASTER}\0${word(picture.width / 8)}${word(picture.height)}${picture.bits}` : null;
  });
}
