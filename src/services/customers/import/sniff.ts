// Finding the header row and the delimiter of a customer list, whatever program wrote it.
import { CSV_DELIMITERS, type CsvRecord, declaredDelimiter } from '#lib/csv-reader.ts';
import { otherKindOfText } from '#services/catalog/bulk/read-file.ts';
import { parseCustomerCsvRecords } from './csv-records.ts';
import { isFullOfPhones } from './phone.ts';
import { type CustomerMapping, columnName, headerScore, suggestCustomerMapping } from './targets.ts';

const HEADER_SEARCH_LINES = 25;
const SAMPLES_PER_COLUMN = 3;
const COMMA_BONUS = 0.2;
const EMPTY = { error: 'Empty CSV file' };

/**
 * Samples and suggestedMapping have one entry for each header, in the same order. The headerRow is
 * a line of the file, counted from 1, and rowCount leaves out blank rows.
 */
export interface SniffedCsv {
  headers: string[];
  headerRow: number;
  delimiter: string;
  rowCount: number;
  samples: string[][];
  suggestedMapping: CustomerMapping;
  records: CsvRecord[];
}

function otherKindOfFile(start: string): string | null {
  const kind = otherKindOfText(start, 'customer');
  if (kind) return kind;
  // Workbooks, pictures and PDFs: read as text, they would make customers with names of noise.
  return start.startsWith('%PDF') || ['\0', '\x03'].some((control) => start.includes(control))
    ? 'This is not a CSV file. In Excel choose File → Save As → CSV.'
    : null;
}

/**
 * Tries the first 25 lines with each delimiter and takes the pair that yields the most known
 * headings. If no line has a known heading, the one with the most filled cells is taken.
 */
function findHeader(text: string): { line: number; delimiter: string } | undefined {
  let delimiters: readonly string[] = CSV_DELIMITERS;
  const candidates = text.split(/\r\n|\r|\n/, HEADER_SEARCH_LINES).flatMap((words, index) => {
    const declared = declaredDelimiter(words);
    // From here on only the declared delimiter is tried. The declaring line itself can't be the
    // header.
    if (declared) delimiters = [declared];
    if (declared || !words.trim()) return [];
    return delimiters.map((delimiter) => {
      const parsed = parseCustomerCsvRecords(words, delimiter);
      // A line taken alone may open a quote that closes further down, and then it can't be parsed.
      // A plain split is good enough for scoring.
      const cells = 'records' in parsed ? (parsed.records[0]?.cells ?? []) : words.split(delimiter);
      const known = headerScore(cells);
      // Less than one whole heading, so it only settles ties: a comma with 3 known headings gets
      // 3.2, which beats another delimiter's 3 but not its 4.
      const score = known > 0 && delimiter === ',' ? known + COMMA_BONUS : known;
      return { line: index + 1, delimiter, score, filled: cells.filter((cell) => cell.trim()).length };
    });
  });
  // The sort is stable, so among equals the earliest line wins, and within a line the delimiter
  // tried first.
  const best = (by: 'score' | 'filled') => candidates.filter((each) => each[by] > 0).sort((a, b) => b[by] - a[by])[0];
  return best('score') ?? best('filled');
}

function samplesOf(records: readonly CsvRecord[], column: number): string[] {
  const samples = new Set<string>();
  for (const { cells } of records) {
    const value = cells[column]?.trim();
    // The set drops repeats, so the search goes on until three different values are found or the
    // rows run out.
    if (value && samples.add(value).size === SAMPLES_PER_COLUMN) break;
  }
  return [...samples];
}

/**
 * Enough to judge a column by, without reading a long file through for each one.
 */
const PHONE_SAMPLE_ROWS = 200;

/** By the headings, and where none of them leads to a phone, by what stands in the columns. */
function mappingOf(headers: readonly string[], records: readonly CsvRecord[]): CustomerMapping {
  const mapping = suggestCustomerMapping(headers);
  const holdsPhones = (column: number) =>
    isFullOfPhones(records.slice(0, PHONE_SAMPLE_ROWS).map(({ cells }) => cells[column] ?? ''));
  const headed = mapping.indexOf('phone');
  // A phone heading is believed if one of its samples has a digit. Over an empty column, or one of
  // words, it is not, and the other columns are looked at.
  if (headed >= 0 && samplesOf(records, headed).some((cell) => /\d/.test(cell))) return mapping;
  // Only columns without a target are candidates, the leftmost first; a column matched by its
  // heading is not taken away.
  const found = mapping.findIndex((target, column) => !target && holdsPhones(column));
  if (found < 0) return mapping;
  // The column that held phone until now is released, so that two never feed it.
  return mapping.map((target, column) => (column === found ? 'phone' : target === 'phone' ? null : target));
}

export function sniffCustomerCsv(fileText: string): SniffedCsv | { error: string } {
  const text = fileText.replace(/^\uFEFF+/, '');
  // The beginning is enough to tell the kind of file.
  const error = otherKindOfFile(text.trimStart().slice(0, 2000));
  if (error) return { error };
  const found = findHeader(text);
  if (!found) return EMPTY;

  const parsed = parseCustomerCsvRecords(text, found.delimiter);
  if (!('records' in parsed)) {
    return {
      error: `Row ${parsed.unclosedQuoteLine} opens a quote (") that is never closed. Fix that cell and try again.`,
    };
  }
  // Records are matched by line because a quoted cell can span several. If the chosen line lies
  // inside such a cell, no record bears its number and there is no header.
  const headers = parsed.records.find(({ line }) => line === found.line)?.cells.map(columnName);
  if (!headers) return { error: 'Could not find a header row.' };
  // Titles and notes above the header are dropped along with blank rows.
  const records = parsed.records.filter(({ line, cells }) => line > found.line && cells.some((cell) => cell.trim()));
  return {
    headers,
    headerRow: found.line,
    delimiter: found.delimiter,
    rowCount: records.length,
    samples: headers.map((_header, column) => samplesOf(records, column)),
    suggestedMapping: mappingOf(headers, records),
    records,
  };
}
