import { type CsvRecord, readCsvRecords } from '#lib/csv-reader.ts';

/** A quote that is never closed is for its owner to mend: an address may have gone on behind it. */
export function parseCustomerCsvRecords(
  text: string,
  delimiter: string,
): { records: CsvRecord[] } | { unclosedQuoteLine: number } {
  const { records, unclosedQuoteLine } = readCsvRecords(text, delimiter);
  return unclosedQuoteLine === undefined ? { records } : { unclosedQuoteLine };
}
