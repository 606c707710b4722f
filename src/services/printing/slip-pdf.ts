// A slip as a PDF file, for a phone to send on: a browser prints PDFs, but hands none to the page.
import { attemptSync } from '#lib/attempt.ts';
import { toQR } from '#lib/qr.ts';
import { PAPER_CONFIG, type PaperSize } from '#platform/bridge/paper.ts';
import { drawLine, type Picture } from './escpos/line-picture.ts';
import { type PrintedLine, readJob } from './escpos/read.ts';
import { lacksLetters, toBytes } from './escpos/text.ts';

/**
 * A PDF point is 1/72 inch and an inch 25.4 mm, so 10 mm are about 28.35 points.
 */
const POINTS_PER_MM = 72 / 25.4;
const MARGIN = 3 * POINTS_PER_MM;
/** Of a character of Courier, in em. */
const CHARACTER_WIDTH = 0.6;
const LINE_HEIGHT = 1.25;
const QR_SIDE = 32 * POINTS_PER_MM;

const fixed = (value: number): string => value.toFixed(2);
/**
 * Parentheses delimit a PDF string and the backslash escapes, so "(1)" has to be written as
 * "\(1\)".
 */
const escaped = (text: string): string => text.replace(/[\\()]/g, '\\$&');

function writeLine(line: PrintedLine, y: number, size: number, columns: number): string {
  const text = String.fromCharCode(...toBytes(line.text));
  // Text longer than the line gets 0, and so starts at the margin instead of left of it. Ten
  // characters in 48 columns leave 38: centred text moves in by 19, right-aligned by 38.
  const free = Math.max(0, columns - text.length);
  const indent = { left: 0, center: free / 2, right: free }[line.align];
  const x = MARGIN + indent * size * CHARACTER_WIDTH;
  const font = line.bold ? 'F2' : 'F1';
  // A tall line doubles only the vertical scale, so its characters keep their width and the
  // columns still line up.
  return `BT /${font} ${fixed(size)} Tf 1 0 0 ${line.tall ? 2 : 1} ${fixed(x)} ${fixed(y)} Tm (${escaped(text)}) Tj ET`;
}

/** Finer than a printer's: a phone shows it large. */
const PICTURE_DOTS = 24;

/** For letters that its own type has no codes for either. */
function drawPicture({ width, height, bits }: Picture, y: number, size: number, columns: number): string {
  const across = columns * size * CHARACTER_WIDTH;
  const high = (across * height) / width;
  const dots = Array.from(bits, (dot) => dot.charCodeAt(0).toString(16).padStart(2, '0')).join('');
  // The matrix stretches the image to the full line and drops it by 0.3 of its height below the
  // baseline. /D [1 0] makes set bits dark, and the closing > ends the hex data.
  return `q ${fixed(across)} 0 0 ${fixed(high)} ${fixed(MARGIN)} ${fixed(y - 0.3 * high)} cm
BI /W ${width} /H ${height} /BPC 1 /CS /G /D [1 0] /F /AHx ID
${dots}>
EI Q`;
}

function drawQr(payload: string, left: number, top: number): string {
  // A payload that cannot be encoded costs the slip its code, not the whole PDF.
  const modules = attemptSync('[PrinterService] QR code left out:', () => toQR(payload)) ?? [];
  const across = Math.sqrt(modules.length);
  const side = QR_SIDE / across;
  const squares = Array.from(modules, (isDark, at) => {
    // The modules lie row after row: with 25 across, index 27 is column 2 of row 1. PDF's y grows
    // upwards and a rectangle starts at its lower corner, hence the minus and the + 1.
    const [x, y] = [left + (at % across) * side, top - (Math.floor(at / across) + 1) * side];
    return isDark ? `${fixed(x)} ${fixed(y)} ${fixed(side)} ${fixed(side)} re` : '';
  });
  return `${squares.filter(Boolean).join(' ')} f`;
}

/** The objects are numbered from 1; the first is the catalogue. */
function assemble(objects: readonly string[]): Uint8Array<ArrayBuffer> {
  // String lengths serve as byte offsets, which holds only while every character fits in one byte,
  // as the last line writes it.
  let file = '%PDF-1.4\n';
  const offsets = objects.map((object, at) => {
    const offset = file.length;
    file += `${at + 1} 0 obj\n${object}\nendobj\n`;
    return offset;
  });
  // A table entry must be exactly 20 bytes, so the space before the line break has to stay.
  const table = offsets.map((offset) => `${String(offset).padStart(10, '0')} 00000 n \n`).join('');
  const count = objects.length + 1;
  file += `xref\n0 ${count}\n0000000000 65535 f \n${table}trailer\n<< /Size ${count} /Root 1 0 R >>\nstartxref\n${file.length}\n%%EOF\n`;
  return Uint8Array.from(file, (character) => character.charCodeAt(0));
}

/** One page, as long as the slip. */
export function slipToPdf(job: string, paperSize: PaperSize = '80mm'): Uint8Array<ArrayBuffer> {
  const { widthMm, charactersPerLine } = PAPER_CONFIG[paperSize];
  const { lines, qrPayloads } = readJob(job);
  // Trailing blank lines, the feed before a cut, would only lengthen the page. A job without text
  // gives -1 + 1, so nothing is kept.
  const written = lines.slice(0, lines.findLastIndex((line) => line.text) + 1);
  const width = widthMm * POINTS_PER_MM;
  // The font size at which a full line of characters exactly fills the width between the margins.
  const size = (width - 2 * MARGIN) / charactersPerLine / CHARACTER_WIDTH;
  const heightOf = (line: PrintedLine) => size * LINE_HEIGHT * (line.tall ? 2 : 1);
  const textHeight = written.reduce((sum, line) => sum + heightOf(line), 0);
  const height = textHeight + 2 * MARGIN + qrPayloads.length * (QR_SIDE + MARGIN);

  // The origin is at the bottom left, so drawing starts at the top and y shrinks. The height above
  // must count all that is drawn below, or the end falls off the page.
  let y = height - MARGIN;
  const drawn: string[] = [];
  for (const line of written) {
    y -= heightOf(line);
    const picture = lacksLetters(line.text) && drawLine(line, charactersPerLine, PICTURE_DOTS);
    if (picture) drawn.push(drawPicture(picture, y, size, charactersPerLine));
    else if (line.text) drawn.push(writeLine(line, y, size, charactersPerLine));
  }
  // Codes follow all of the text, wherever the job had them.
  for (const payload of qrPayloads) {
    drawn.push(drawQr(payload, (width - QR_SIDE) / 2, y - MARGIN));
    y -= QR_SIDE + MARGIN;
  }
  const content = drawn.join('\n');
  const font = (name: string) => `<< /Type /Font /Subtype /Type1 /BaseFont /${name} /Encoding /WinAnsiEncoding >>`;
  // Position is number: references such as 2 0 R and 5 0 R rely on this order, so a new object
  // belongs at the end.
  return assemble([
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 ${fixed(width)} ${fixed(height)}] /Contents 4 0 R /Resources << /Font << /F1 5 0 R /F2 6 0 R >> >> >>`,
    `<< /Length ${content.length} >>\nstream\n${content}\nendstream`,
    font('Courier'),
    font('Courier-Bold'),
  ]);
}
