/*
 * Lists the rows of an import with their status and issues, and saves them as a CSV report. It
 * serves both the check, where there are only outcomes, and the finished import, where results are
 * joined to the outcomes by row number. One switch decides between issues and all rows, for the
 * list and the report alike.
 */
import { useMemo, useState } from 'react';
import { dotted, errorMessage } from '#lib/values.ts';
import { downloadTextFileInBrowser } from '#platform/download.ts';
import type { ImportOutcome } from '#services/customers/import/classify.ts';
import {
  buildCustomerImportReportCsv,
  customerImportOutcomeLabel,
  hasImportIssue,
  importIssuesOf,
} from '#services/customers/import/report.ts';
import type { ImportResult } from '#services/customers/import/save.ts';
import { Button, FilterChip, Row, Stack, StatusBadge, showErrorToast, Text, VirtualList } from '#ui/index.ts';

/**
 * Covers the statuses of a check and those of an import result, because a badge looks up whichever
 * of the two applies.
 */
const TONES = {
  ready: 'success',
  imported: 'success',
  review: 'warning',
  failed: 'danger',
  skipped: 'neutral',
  not_started: 'neutral',
} as const;

/**
 * A failed download ends in a toast and isn't thrown, so button handlers can call this without a
 * catch.
 */
export function saveCsv(fileName: string, csv: string): void {
  try {
    downloadTextFileInBrowser(fileName, csv);
  } catch (error) {
    showErrorToast(errorMessage(error, 'Could not save the file'));
  }
}

function OutcomeRow({ outcome, result }: { outcome: ImportOutcome; result?: ImportResult }) {
  const { row, name, record, status, warnings } = outcome;
  // A result outranks the check. A ready row with one warning shows "Ready · warnings" in the
  // warning tone; once imported, the same row gets the label of its result and the success tone.
  const badge =
    !result && status === 'ready' && warnings.length > 0
      ? { label: 'Ready · warnings', tone: TONES.review }
      : { label: customerImportOutcomeLabel(outcome, result), tone: TONES[(result ?? outcome).status] };
  return (
    <Stack gap={2} padding="md">
      <Row>
        <Text numeric variant="sm" tone="muted" style={{ flex: 'none' }}>
          Row {row}
        </Text>
        <Text weight="semiBold" lines={1} style={{ flex: 1 }}>
          {name || '(no name)'}
        </Text>
        <StatusBadge {...badge} />
      </Row>
      <Text variant="sm" tone="muted" lines={1}>
        {dotted(record?.phone, record?.email, record?.town)}
      </Text>
      {importIssuesOf(outcome, result).map((issue) => (
        <Text key={issue} as="p" variant="sm" style={{ overflowWrap: 'anywhere' }}>
          {issue}
        </Text>
      ))}
    </Stack>
  );
}

interface OutcomeListProps {
  outcomes: readonly ImportOutcome[];
  /**
   * Absent until an import has run. Rows that were left out of the import have no entry.
   */
  results?: readonly ImportResult[];
}

/** The rows that need a look come up first; the report holds the rows that are shown. */
export function OutcomeList({ outcomes, results }: OutcomeListProps) {
  // Without results the map is empty, and a row that isn't in it falls back to its check outcome.
  const resultOf = useMemo(() => new Map(results?.map((result) => [result.row, result])), [results]);
  // The result takes part in the test, so the issues after an import can differ from those of the
  // check.
  const issues = useMemo(
    () => outcomes.filter((outcome) => hasImportIssue(outcome, resultOf.get(outcome.row))),
    [outcomes, resultOf],
  );
  // Only the starting value: with no issues the list opens on all rows instead of an empty view.
  // The wizard mounts a separate list for the result, so the choice made during the check isn't
  // carried over.
  const [onlyIssues, setOnlyIssues] = useState(issues.length > 0);
  // The report gets all outcomes and the switch, not the filtered rows; the filtering is left to
  // the report builder.
  const saveReport = () =>
    saveCsv('customer-import-report.csv', buildCustomerImportReportCsv(outcomes, { results, onlyIssues }));
  return (
    <>
      <Row wrap>
        <FilterChip label="Issues" count={issues.length} selected={onlyIssues} onPress={() => setOnlyIssues(true)} />
        <FilterChip
          label="All rows"
          count={outcomes.length}
          selected={!onlyIssues}
          onPress={() => setOnlyIssues(false)}
        />
        <Button size="sm" variant="ghost" icon="download-outline" title="Save report" onPress={saveReport} />
      </Row>
      <VirtualList
        surface
        label="Rows of the file"
        rows={onlyIssues ? issues : outcomes}
        rowHeight={80}
        keyExtractor={({ row }) => row}
        empty="Nothing is wrong with any row"
        renderRow={(outcome) => <OutcomeRow outcome={outcome} result={resultOf.get(outcome.row)} />}
      />
    </>
  );
}
