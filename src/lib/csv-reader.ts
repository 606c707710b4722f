// A spreadsheet's file as rows and cells, whatever program wrote it and whoever edited it by hand.

export const CSV_DELIMITERS = [',', '\t', ';', '|'] as const;

/** Some programs name the delimiter in a line of its own. */
export const declaredDelimiter = (line: string): string | undefined => /^\s*"?sep=(.)"?[\s,;]*$/i.exec(line)?.[1];

/** How headings are compared: "Tel. No (mobile)" is "telno". */
export const headingKey = (heading: string): string => heading.toLowerCase().replace(/\(.*?\)|[^a-z0-9]/g, '');

/** What an older encoding leaves of a text: it writes "?" for each letter that it lacks, as ɔ and ɛ. */
export const inOldEncoding = (text: string): string =>
  text.normalize('NFC').replace(/(?![€‚ƒ„…†‡ˆ‰Š‹ŒŽ‘’“”•–—˜™š›œžŸ])[\u0100-\u{10FFFF}]/gu, '?');

/** "5.9E+12", which a spreadsheet writes for a long code or phone that it took for a number. */
export const isShortenedNumber = (text: string): boolean => /^\d([.,]\d+)?E\+\d+$/i.test(text.trim());

/** Of the line under a list that adds it up. */
export const isSumLabel = (text: string): boolean => /^((grand|sub) ?)?totals?:?$/i.test(text.trim());

export interface CsvRecord {
  /** On which its owner finds it in the file. */
  line: number;
  cells: string[];
}

/** Excel's "Unicode text" is UTF-16, and its plain "CSV" on Windows is not UTF-8. */
export function decodeCsvBytes(bytes: Uint8Array): string {
  const order = utf16OrderOf(bytes);
  if (order) return new TextDecoder(order).decode(bytes.subarray(0, bytes.length - (bytes.length % 2)));
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('windows-1252').decode(bytes);
  }
}

const ZERO_SAMPLE_BYTES = 4096;

/** Without a mark, western letters show it: each has a zero beside it, the first one too. A workbook begins otherwise. */
function utf16OrderOf(bytes: Uint8Array): 'utf-16le' | 'utf-16be' | null {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return 'utf-16le';
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return 'utf-16be';
  if (bytes.length < 4 || (bytes[0] !== 0 && bytes[1] !== 0)) return null;
  const sample = bytes.subarray(0, ZERO_SAMPLE_BYTES);
  const zeros = (parity: number) =>
    sample.filter((byte, at) => byte === 0 && at % 2 === parity).length / (sample.length / 2);
  const [even, odd] = [zeros(0), zeros(1)];
  if (odd > 0.3 && even < 0.15) return 'utf-16le';
  return even > 0.3 && odd < 0.15 ? 'utf-16be' : null;
}

/** The quote that ends what begins at `from`; two in a row are one of the text. */
function closingQuote(text: string, from: number): number {
  let at = text.indexOf('"', from);
  while (at >= 0 && text[at + 1] === '"') at = text.indexOf('"', at + 2);
  return at;
}

/**
 * A quoted cell goes on to its closing quote, over as many lines as it takes. A quote that is never closed, as of
 * "12 inch pan, is part of the text: it must not take the cells behind it along, nor the rows below.
 */
export function readCsvRecords(text: string, delimiter: string): { records: CsvRecord[]; unclosedQuoteLine?: number } {
  const plain = text.replace(/\r\n?/g, '\n');
  const records: CsvRecord[] = [];
  let unclosedQuoteLine: number | undefined;
  let [at, line] = [0, 1];

  function cellEnd(from: number): number {
    const lineEnd = plain.indexOf('\n', from);
    const rest = plain.slice(from, lineEnd < 0 ? plain.length : lineEnd);
    const length = rest.indexOf(delimiter);
    return from + (length < 0 ? rest.length : length);
  }

  /** Null where the quote is none that holds a cell together. */
  function readQuoted(opening: number): string | null {
    const close = closingQuote(plain, opening + 1);
    if (close < 0) return null;
    const inside = plain.slice(opening + 1, close);
    const end = cellEnd(close + 1);
    const after = plain.slice(close + 1, end).trimEnd();
    // Words after the quote are typed by hand, on one line. Behind a delimiter it opens the next cell.
    const opensAnother = inside.includes('\n') || inside.trimEnd().endsWith(delimiter);
    if (after && opensAnother) return null;
    at = end;
    return inside.replaceAll('""', '"') + after;
  }

  function readCell(): string {
    let start = at;
    while (plain[start] === ' ') start += 1;
    if (plain[start] === '"') {
      const quoted = readQuoted(start);
      if (quoted !== null) return quoted;
      unclosedQuoteLine ??= line;
    }
    start = at;
    at = cellEnd(start);
    return plain.slice(start, at);
  }

  while (at < plain.length) {
    const cells = [readCell()];
    while (plain[at] === delimiter) {
      at += 1;
      cells.push(readCell());
    }
    records.push({ line, cells });
    at += 1;
    line += cells.join('').split('\n').length;
  }
  return { records, unclosedQuoteLine };
}
