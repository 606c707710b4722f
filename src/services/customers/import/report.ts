// What became of each row of a file, to mend the file by.
import { buildCsv, spreadsheetText } from '#lib/csv.ts';
import type { ImportOutcome } from './classify.ts';
import type { ImportResult } from './save.ts';

/**
 * Holds the statuses of the check and those of the saving together, because one lookup serves
 * both.
 */
const LABELS = {
  imported: 'Imported',
  failed: 'Failed',
  not_started: 'Not imported (stopped)',
  ready: 'Ready',
  review: 'Needs review',
  skipped: 'Skipped',
};

/**
 * The order must match the cells put together below: row and outcome, then five texts, then four
 * originals.
 */
const COLUMNS = [
  'Source row',
  'Outcome',
  'Name',
  'Phone',
  'Email',
  'Town',
  'Issues',
  'Original phone',
  'Original email',
  'Original GPS',
  'Original status',
];

/**
 * Once a row has a result from saving, that replaces what the check said of it, so a ready row can
 * end as failed.
 */
export const customerImportOutcomeLabel = (outcome: ImportOutcome, result?: ImportResult): string =>
  LABELS[(result ?? outcome).status];

/** The reason for a review is the first of its warnings too. */
export const importIssuesOf = ({ reason, warnings }: ImportOutcome, result?: ImportResult): string[] => [
  ...new Set([result?.error, reason, ...warnings.map(({ message }) => message)].flatMap((text) => text || [])),
];

/**
 * A ready row without warnings that was not started is no issue: nothing in it needs mending.
 */
export const hasImportIssue = ({ status, warnings }: ImportOutcome, result?: ImportResult): boolean =>
  status !== 'ready' || warnings.length > 0 || result?.status === 'failed';

export function buildCustomerImportReportCsv(
  outcomes: readonly ImportOutcome[],
  { results = [], onlyIssues }: { results?: readonly ImportResult[]; onlyIssues?: boolean } = {},
): string {
  // Results are found by source row and not by position, so the two lists may differ in length and
  // order.
  const resultOf = new Map(results.map((result) => [result.row, result]));
  const rows = outcomes.flatMap((outcome) => {
    const { row, name, record, original } = outcome;
    const result = resultOf.get(row);
    if (onlyIssues && !hasImportIssue(outcome, result)) return [];
    const issues = importIssuesOf(outcome, result).join(' | ');
    // A lone coordinate is written without a comma.
    const pin = [original.latitude, original.longitude].filter(Boolean).join(', ');
    const texts = [name, record?.phone, record?.email, record?.town, issues];
    const originals = [original.phone, original.email, pin, original.status];
    // Only the texts pass through spreadsheetText; the row number and our own label go in as they
    // are.
    return [[row, customerImportOutcomeLabel(outcome, result), ...[...texts, ...originals].map(spreadsheetText)]];
  });
  return buildCsv(COLUMNS, rows);
}
