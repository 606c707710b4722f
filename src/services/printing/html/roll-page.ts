// A job as a web page that looks like the paper, for printers that take no ESC/POS.
import { attemptSync } from '#lib/attempt.ts';
import { type Html, html, htmlDocument } from '#lib/html.ts';
import { qrDataUrl } from '#lib/qr.ts';
import { PAPER_CONFIG, type PaperSize } from '#platform/bridge/paper.ts';
import { type PrintedLine, readJob } from '../escpos/read.ts';

const QR_PIXELS = 160;
/** The width of a character of the common monospace fonts, in em, rounded up. */
const CHARACTER_WIDTH = 0.605;

// The type is sized from the width that is there, so a full line never wraps. The page is also shown inside the
// print window, whose own padding then takes the place of the roll's.
function rollStyles(paperSize: PaperSize): string {
  const { widthMm, charactersPerLine } = PAPER_CONFIG[paperSize];
  return `
    @page { margin: 0; }
    :where(body) { margin: 0; background: #fff; }
    .roll { container-type: inline-size; box-sizing: border-box; max-width: ${widthMm}mm; margin: 0 auto; color: #000; }
    body > .roll { padding: 2mm 3mm; }
    .roll p { margin: 0; min-height: 1.4em; white-space: pre-wrap; overflow-wrap: anywhere; break-inside: avoid;
      font: 9px/1.4 "Courier New", Consolas, monospace; text-rendering: geometricPrecision;
      font-size: calc(100cqw / ${charactersPerLine} / ${CHARACTER_WIDTH}); }
    .roll hr { margin: 6px 0; border: 0; border-top: 1px solid #000; }
    .roll .dashed { border-top-style: dashed; }
    .roll .center { text-align: center; text-wrap: balance; }
    .roll .right { text-align: right; }
    .roll .bold { font-weight: 700; }
    .roll .underline { text-decoration: underline; }
    .roll .tall { padding: 0.3em 0; }
    .roll .tall.center { font-size: 15px; line-height: 1.15; }
    .roll img { display: block; margin: 16px auto; break-inside: avoid; }`;
}

function lineHtml({ text, align, ...styles }: PrintedLine): Html {
  if (/^(={24,}|-{24,})$/.test(text)) return text.startsWith('=') ? html`<hr>` : html`<hr class="dashed">`;
  // A label padded to a column lines up with its neighbours only at the left.
  const side = text.includes(':  ') ? 'left' : align;
  const marks = Object.entries(styles).flatMap(([name, on]) => (on ? name : []));
  return html`<p class="${[side, ...marks].join(' ')}">${text}</p>`;
}

function qrHtml(text: string, label: string): Html | null {
  const source = attemptSync('[WebPrint] QR code left out:', () => qrDataUrl(text));
  return source ? html`<img alt="${label}" width="${QR_PIXELS}" height="${QR_PIXELS}" src="${source}">` : null;
}

const isHeading = ({ text, tall, align }: PrintedLine): boolean => text !== '' && tall && align === 'center';

/** A long shop name was broken for the paper. The page breaks it anew, in larger type. */
function withWholeHeadings(lines: readonly PrintedLine[]): PrintedLine[] {
  const joined: PrintedLine[] = [];
  for (const line of lines) {
    const before = joined.at(-1);
    if (before && isHeading(before) && isHeading(line))
      joined.splice(-1, 1, { ...before, text: `${before.text} ${line.text}` });
    else joined.push(line);
  }
  return joined;
}

export function escposToHtml(job: string, paperSize: PaperSize = '80mm', qrLabel = 'QR'): string {
  const { lines, qrPayloads } = readJob(job, { withBarcodes: true });
  const beforeFeed = lines.slice(0, lines.findLastIndex((line) => line.text) + 1);
  const content = [...withWholeHeadings(beforeFeed).map(lineHtml), ...qrPayloads.map((text) => qrHtml(text, qrLabel))];
  return htmlDocument(
    'Receipt',
    rollStyles(paperSize),
    html`<div class="roll">${content.map((part) => [part, '\n'])}</div>`,
  );
}
