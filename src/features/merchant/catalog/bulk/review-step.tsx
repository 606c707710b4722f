import { useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { readMoney } from '#lib/typed-number.ts';
import { type BulkRow, bulkRowHasWarning } from '#services/catalog/bulk/bulk-row.ts';
import { type BulkImportReview, parseBulkStockQty, readNamesakes } from '#services/catalog/bulk/review.ts';
import {
  Card,
  Grid,
  LinkButton,
  ListRow,
  MoneyField,
  moneyAsText,
  PageStats,
  Section,
  Stack,
  Text,
  TextField,
  VirtualList,
} from '#ui/index.ts';

type Problem = { message: string; tone: 'danger' | 'warning' };

/** What only looks wrong does not hold a row back. */
function doubtAbout(row: BulkRow, isNamesake?: (row: BulkRow) => boolean): string | undefined {
  if (isNamesake?.(row)) return 'You already have a product of this name: this would be a second one.';
  if (/^\d([.,]\d+)?E\+\d+$/i.test(row.barcode.trim()))
    return `The spreadsheet shortened its barcode to "${row.barcode}": it will not scan.`;
  if (row.stockQty.trim() && parseBulkStockQty(row.stockQty, -1) < 0)
    return `Stock "${row.stockQty}" is no quantity: none will be recorded.`;
  if (row.cost.trim() && readMoney(row.cost).value === null)
    return `Cost "${row.cost}" is no amount: none will be saved.`;
  return bulkRowHasWarning(row) ? 'It would sell below its cost.' : undefined;
}

/** By row id; of several, the gravest. */
function problemsOf(
  { ready, placeholderPrices, duplicateSkus, rowErrors }: BulkImportReview,
  isNamesake?: (row: BulkRow) => boolean,
) {
  const problems = new Map<string, Problem>();
  const note = (row: BulkRow, tone: Problem['tone'], message?: string) =>
    message && problems.set(row.id, { message, tone });
  for (const row of ready) note(row, 'warning', doubtAbout(row, isNamesake));
  for (const row of placeholderPrices) note(row, 'warning', 'A price of 1.00 looks like a placeholder.');
  for (const { sku, rows } of duplicateSkus) {
    for (const row of rows) note(row, 'danger', `SKU ${sku} appears on ${rows.length} rows.`);
  }
  for (const { row, message } of rowErrors) note(row, 'danger', message);
  return problems;
}

interface ReviewStepProps {
  catalogId: string | null;
  rows: readonly BulkRow[];
  /** Of the rows that are not left out. */
  review: BulkImportReview;
  leftOut: ReadonlySet<string>;
  onChange(row: BulkRow): void;
  onToggle(row: BulkRow): void;
}

export function ReviewStep({ catalogId, rows, review, leftOut, onChange, onToggle }: ReviewStepProps) {
  const namesakes = useLocalQuery(['products'], async () => catalogId && readNamesakes(catalogId), [catalogId]);
  const problems = problemsOf(review, namesakes.data || undefined);
  // A row stays in the list once it has been there: the first digit of its price must not take it away.
  const [listed, setListed] = useState<ReadonlySet<string>>(leftOut);
  if (!listed.isSupersetOf(problems)) setListed(listed.union(problems));
  const shown = rows.filter(({ id }) => listed.has(id));
  const heldBack = [...problems.values()].filter(({ tone }) => tone === 'danger').length;

  function renderRow(row: BulkRow) {
    const isOut = leftOut.has(row.id);
    const problem = problems.get(row.id);
    const name = row.name || 'row';
    return (
      <Card>
        <Grid min={200} align="start">
          <Stack gap={2} align="start">
            <Text weight="semiBold" lines={1}>
              {row.name || 'Unnamed row'}
            </Text>
            <Text variant="sm" tone={isOut ? 'muted' : (problem?.tone ?? 'success')}>
              {isOut ? 'Left out' : (problem?.message ?? 'Ready')}
            </Text>
            <LinkButton onPress={() => onToggle(row)}>{isOut ? 'Include this row' : 'Leave this row out'}</LinkButton>
          </Stack>
          <TextField
            data-wants-codes
            label={`SKU for ${name}`}
            labelAt="hidden"
            placeholder="SKU"
            value={row.sku}
            onChange={(sku) => onChange({ ...row, sku })}
          />
          <MoneyField
            label={`Price for ${name}`}
            labelAt="hidden"
            placeholder="Price"
            prefix={undefined}
            align="start"
            {...moneyAsText(row.price, (price) => onChange({ ...row, price }))}
          />
        </Grid>
      </Card>
    );
  }

  return (
    <>
      <PageStats
        items={[
          { label: 'Ready', value: String(review.ready.length) },
          { label: 'Held back', value: String(heldBack), tone: heldBack ? 'danger' : undefined },
          { label: 'Left out', value: String(leftOut.size) },
        ]}
      />
      {review.parseErrors.length > 0 && (
        <Section title="Not read from the file">
          <VirtualList surface rows={review.parseErrors} renderRow={(message) => <ListRow dense title={message} />} />
        </Section>
      )}
      {shown.length > 0 && (
        <Section title="Rows to look at">
          <VirtualList gap={8} rowHeight={120} rows={shown} renderRow={renderRow} />
        </Section>
      )}
    </>
  );
}
