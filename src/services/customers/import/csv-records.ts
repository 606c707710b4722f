// Splitting a spreadsheet's text into rows and cells, each row with the line on which its owner will find it.
import Papa from 'papaparse';

export interface CsvRecord {
  line: number;
  cells: string[];
}

export const CSV_DELIMITERS = [',', ';', '\t', '|'] as const;
export type CsvDelimiter = (typeof CSV_DELIMITERS)[number];

const lineBreaksIn = (text: string): number => text.split('\n').length - 1;

export function parseCustomerCsvRecords(
  text: string,
  delimiter: CsvDelimiter,
): { records: CsvRecord[] } | { unclosedQuoteLine: number } {
  const plain = text.replace(/\r\n?/g, '\n');
  // Hand-edited files have spaces before a cell's quote and words after it. The parser would swallow rows over those.
  const quotedCell = new RegExp(`(?<=^|[${delimiter}\\n]) *"([^"]*(?:""[^"]*)*)(?:"([^${delimiter}\\n]*))?`, 'g');
  let unclosedAt = -1;
  const strict = plain.replace(quotedCell, (_cell, inside: string, after: string | undefined, at: number) => {
    if (after === undefined) unclosedAt = at;
    return `"${inside}${after?.replaceAll('"', '""') ?? ''}"`;
  });
  if (unclosedAt >= 0) return { unclosedQuoteLine: lineBreaksIn(plain.slice(0, unclosedAt)) + 1 };

  let next = 1;
  const records = Papa.parse<string[]>(strict, { delimiter, newline: '\n' }).data.map((cells) => {
    const line = next;
    next += 1 + lineBreaksIn(cells.join(''));
    return { line, cells };
  });
  return { records: plain.endsWith('\n') ? records.slice(0, -1) : records };
}
