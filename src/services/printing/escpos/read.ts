// Reads a job back as a printer would, for everything that shows it as text.
import { ESC, FS, GS, LF, QR_BLOCK, RASTER, wordAt } from './commands.ts';
import { printable, toBytes } from './text.ts';

export interface PrintedLine {
  text: string;
  align: 'left' | 'center' | 'right';
  bold: boolean;
  underline: boolean;
  tall: boolean;
}

const withParameters = (count: number, prefix: string, letters: string) =>
  [...letters].map((letter) => [prefix + letter, count] as const);

const PARAMETER_COUNTS = new Map([
  ...withParameters(0, ESC, '@2'),
  ...withParameters(1, ESC, '!E-aM3dJt'),
  ...withParameters(2, ESC, 'B'),
  ...withParameters(3, ESC, 'p'),
  ...withParameters(1, GS, 'VhHw!'),
  ...withParameters(0, FS, '.'),
]);

/** Where the QR block that starts at `at` claims to end, or null when none starts there. */
export const qrBlockEnd = (job: string, at: number): number | null =>
  job.startsWith(QR_BLOCK, at) ? at + 5 + (wordAt(job, at + 3) || 0) : null;

/** The text that a QR block stores; the blocks for model, size and printing have none. */
export const qrBlockText = (block: string): string => (block.startsWith('1P', 5) ? block.slice(8) : '');

function barcodeEnd(job: string, at: number): number {
  const countsItsData = job.charCodeAt(at + 2) >= 65;
  return countsItsData ? at + 4 + (job.charCodeAt(at + 3) || 0) : job.indexOf('\0', at + 3) + 1 || job.length;
}

/** What a printer writes under the bars. */
function barcodeText(command: string): string {
  const data = command.charCodeAt(2) >= 65 ? command.slice(4) : command.slice(3, -1);
  if (data.startsWith('{C'))
    return toBytes(data.slice(2))
      .map((pair) => String(pair).padStart(2, '0'))
      .join('');
  return printable(data.replace(/^\{[AB]/, '').replaceAll('{{', '{'));
}

function pieceEnd(job: string, at: number): number {
  const name = job.slice(at, at + 2);
  if (name === `${GS}k`) return barcodeEnd(job, at);
  if (job.startsWith(RASTER, at)) return at + 8 + (wordAt(job, at + 4) * wordAt(job, at + 6) || 0);
  const parameters = PARAMETER_COUNTS.get(name);
  return parameters === undefined ? (qrBlockEnd(job, at) ?? at + 1) : at + 2 + parameters;
}

/** Each command with its parameters, and each other character by itself. */
function* piecesOf(job: string): Generator<string> {
  for (let at = 0; at < job.length; ) {
    const end = pieceEnd(job, at);
    yield job.slice(at, end);
    at = end;
  }
}

const PLAIN: PrintedLine = { text: '', align: 'left', bold: false, underline: false, tall: false };
const ALIGNMENTS = ['left', 'center', 'right'] as const;

const STYLES: Record<string, (value: number) => Partial<PrintedLine>> = {
  [`${ESC}@`]: () => PLAIN,
  [`${ESC}a`]: (value) => ({ align: ALIGNMENTS[value % 48] ?? 'left' }),
  [`${ESC}E`]: (value) => ({ bold: value % 2 === 1 }),
  [`${ESC}-`]: (value) => ({ underline: value % 48 > 0 }),
  [`${ESC}!`]: (value) => ({ tall: (value & 0x10) > 0 }),
};

function lineEndsOf(piece: string): number {
  if (piece.startsWith(`${ESC}d`)) return piece.charCodeAt(2) || 0;
  return piece === LF || piece.startsWith(`${ESC}J`) ? 1 : 0;
}

/** A line has the style that was set when its first character came. `withBarcodes` reads a barcode as its text. */
export function readJob(job: string, { withBarcodes = false } = {}): { lines: PrintedLine[]; qrPayloads: string[] } {
  const lines: PrintedLine[] = [];
  const qrPayloads: string[] = [];
  let style = PLAIN;
  let line = PLAIN;
  for (const piece of piecesOf(job)) {
    const text = withBarcodes && piece.startsWith(`${GS}k`) ? barcodeText(piece) : piece;
    if (!/^\p{Cc}/u.test(text)) {
      line = { ...(line.text ? line : style), text: line.text + text };
      continue;
    }
    style = { ...style, ...STYLES[piece.slice(0, 2)]?.(piece.charCodeAt(2)) };
    if (piece.startsWith(QR_BLOCK)) qrPayloads.push(qrBlockText(piece));
    for (let ends = lineEndsOf(piece); ends > 0; ends--) {
      lines.push(line);
      line = PLAIN;
    }
  }
  return { lines: [...lines, line], qrPayloads: qrPayloads.filter(Boolean) };
}

/** The job with `pieceFor` a line in place of its text and its feed. Null leaves the line as it is. */
export function replaceLines(job: string, pieceFor: (line: PrintedLine) => string | null): string {
  let done = '';
  let style = PLAIN;
  let line = PLAIN;
  let written = '';
  let commands: [before: string, after: string] = ['', ''];
  for (const piece of piecesOf(job)) {
    written += piece;
    if (!/^\p{Cc}/u.test(piece)) {
      line = { ...(line.text ? line : style), text: line.text + piece };
      continue;
    }
    style = { ...style, ...STYLES[piece.slice(0, 2)]?.(piece.charCodeAt(2)) };
    const [before, after] = commands;
    if (lineEndsOf(piece) === 0) {
      commands = line.text ? [before, after + piece] : [before + piece, after];
      continue;
    }
    const other = line.text ? pieceFor(line) : null;
    done += other === null ? written : before + other + after + (piece === LF ? '' : piece);
    [line, written, commands] = [PLAIN, '', ['', '']];
  }
  return done + written;
}

export const escposToPlainText = (job: string): string =>
  readJob(job)
    .lines.map((line) => line.text)
    .join(LF);
