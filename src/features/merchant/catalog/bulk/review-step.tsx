import { useState } from 'react';
import { formatPrice } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { readMoney } from '#lib/typed-number.ts';
import { type BulkRow, bulkRowHasWarning } from '#services/catalog/bulk/bulk-row.ts';
import {
  isOnOfferBelow,
  type KnownRow,
  type KnownRowsChoice,
  planImport,
} from '#services/catalog/bulk/known-products.ts';
import { type BulkImportReview, bulkStockOf, codeKey, readBulkStock } from '#services/catalog/bulk/review.ts';
import {
  Card,
  Choices,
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
import { useBusinessCurrency } from '../../use-outlet-picker.ts';

type Problem = { message: string; tone: 'danger' | 'warning' };

const isShortenedBarcode = (barcode: string): boolean => /^\d([.,]\d+)?E\+\d+$/i.test(barcode.trim());

/** What only looks wrong does not hold a row back. */
function doubtAbout(row: BulkRow, currency: string, known?: KnownRow): string | undefined {
  if (known) {
    const { product, priceCents } = known;
    // Found by its code, it may be another product altogether.
    const name = product && codeKey(product.name) !== codeKey(row.name) ? ` as ${product.name}` : '';
    const offer = isOnOfferBelow(known) ? `, on offer at ${formatPrice(product?.offerCents, currency)}` : '';
    if (priceCents) return `You have it${name} at ${formatPrice(product?.priceCents, currency)}${offer}.`;
    return `You already have it${name}: this would be a second one.`;
  }
  if (isShortenedBarcode(row.barcode))
    return `The spreadsheet shortened its barcode to "${row.barcode}": it will not scan.`;
  const { refusal } = readBulkStock(row);
  if (refusal) return `Stock "${row.stockQty}" will not be recorded. ${refusal}.`;
  if (row.cost.trim() && readMoney(row.cost).value === null)
    return `Cost "${row.cost}" is no amount: none will be saved.`;
  return bulkRowHasWarning(row) ? 'It would sell below its cost.' : undefined;
}

const sharingBarcodes = ({ duplicateBarcodes }: BulkImportReview) => duplicateBarcodes.flatMap(({ rows }) => rows);

/** By row id; of several, the gravest. */
function problemsOf(
  { ready, placeholderPrices, repeatedNames, duplicateSkus, duplicateBarcodes, rowErrors }: BulkImportReview,
  known: ReadonlyMap<string, KnownRow>,
  currency: string,
) {
  const problems = new Map<string, Problem>();
  const note = (row: BulkRow, tone: Problem['tone'], message?: string) =>
    message && problems.set(row.id, { message, tone });
  for (const row of repeatedNames) note(row, 'warning', 'A row above has this name: this would be a second product.');
  for (const row of ready) note(row, 'warning', doubtAbout(row, currency, known.get(row.id)));
  for (const row of placeholderPrices) note(row, 'warning', 'A price of 1.00 looks like a placeholder.');
  for (const { sku, rows } of duplicateSkus) {
    for (const row of rows) note(row, 'danger', `SKU ${sku} appears on ${rows.length} rows.`);
  }
  for (const { barcode, rows } of duplicateBarcodes) {
    for (const row of rows) note(row, 'danger', `Barcode ${barcode} appears on ${rows.length} rows.`);
  }
  for (const { row, message } of rowErrors) note(row, 'danger', message);
  return problems;
}

/** A row stays once it has been there: the first digit that is typed must not take away what it is typed into. */
function useEverIn(ids: ReadonlySetLike<string>, start: ReadonlySet<string>): ReadonlySet<string> {
  const [seen, setSeen] = useState(start);
  if (!seen.isSupersetOf(ids)) setSeen(seen.union(ids));
  return seen;
}

const NONE: ReadonlySet<string> = new Set();

interface ReviewStepProps {
  rows: readonly BulkRow[];
  /** Of the rows that are not left out. */
  review: BulkImportReview;
  leftOut: ReadonlySet<string>;
  known: ReadonlyMap<string, KnownRow>;
  choice: KnownRowsChoice;
  /** The outlet that opening stock is recorded at, where there are several. */
  stockOutlet?: string;
  onChoice(choice: KnownRowsChoice): void;
  onChange(row: BulkRow): void;
  onToggle(row: BulkRow): void;
}

export function ReviewStep(props: ReviewStepProps) {
  const { rows, review, leftOut, known, choice, stockOutlet, onChoice, onChange, onToggle } = props;
  const problems = problemsOf(review, known, useBusinessCurrency());
  const listed = useEverIn(problems, leftOut);
  const doubtful = [...rows.filter((row) => isShortenedBarcode(row.barcode)), ...sharingBarcodes(review)];
  const asksBarcode = useEverIn(new Set(doubtful.map(({ id }) => id)), NONE);
  const shown = rows.filter(({ id }) => listed.has(id));
  const { toAdd, toReprice } = planImport(review.ready, known, choice);
  const faulty = [...problems.values()].filter(({ tone }) => tone === 'danger').length;
  const heldBack = faulty + review.ready.length - toAdd.length - toReprice.length;

  const taken = planImport(review.ready, known, 'reprice').toReprice;
  const repriced = taken.length;
  const onOffer = [...known].filter(([id, row]) => isOnOfferBelow(row) && taken.some((each) => each.id === id)).length;
  const options = [
    { id: 'leave' as const, label: 'Leave them as they are' },
    ...(repriced > 0
      ? [
          {
            id: 'reprice' as const,
            label: `Take their prices from the file (${repriced} changed)`,
            meta: `Their stock stays. An outlet with a price of its own keeps it.${
              onOffer > 0 ? ` Tills keep charging ${counted(onOffer, 'offer')}.` : ''
            }`,
          },
        ]
      : []),
    ...(onOffer > 0
      ? [
          {
            id: 'reprice_and_end_offers' as const,
            label: `Take their prices, and end ${counted(onOffer, 'offer')}`,
            meta: 'Tills then charge the new price.',
          },
        ]
      : []),
    { id: 'add' as const, label: 'Add them as new products', meta: 'Each would then be there a second time.' },
  ];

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
          {asksBarcode.has(row.id) && (
            <TextField
              data-wants-codes
              label={`Barcode for ${name}`}
              labelAt="hidden"
              placeholder="Barcode"
              value={row.barcode}
              onChange={(barcode) => onChange({ ...row, barcode })}
            />
          )}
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
          { label: 'Ready', value: String(toAdd.length + toReprice.length) },
          { label: 'Held back', value: String(heldBack), tone: faulty ? 'danger' : undefined },
          { label: 'Left out', value: String(leftOut.size) },
        ]}
      />
      {stockOutlet && toAdd.some((row) => bulkStockOf(row) > 0) && (
        <Text as="p" tone="muted">
          The stock in the file is recorded at {stockOutlet}.
        </Text>
      )}
      {known.size > 0 && (
        <Section title={`${counted(known.size, 'product')} that you already have`}>
          <Choices label="Products that you already have" options={options} value={choice} onChange={onChoice} />
        </Section>
      )}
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
