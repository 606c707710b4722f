/*
 * The last look before publishing: shows which rows are ready, which have a problem, and what to
 * do with products the merchant already has. Problems are worked out afresh on each render from
 * the review and the choice, both of which come from the parent. Corrections go up as changed
 * copies of rows and return as a new review. Rows once listed stay listed, so that a correction
 * does not make its own input vanish.
 */
import { useState } from 'react';
import { barcodeDoubt, barcodeWarning } from '#lib/barcode.ts';
import { isShortenedNumber } from '#lib/csv-reader.ts';
import { formatPrice } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { readMoney } from '#lib/typed-number.ts';
import { type BulkRow, bulkRowHasWarning } from '#services/catalog/bulk/bulk-row.ts';
import {
  isAsItWas,
  isOnOfferBelow,
  type KnownRow,
  type KnownRowsChoice,
  keptOutletPrices,
  makesTiersIdle,
  planImport,
  priceAt,
} from '#services/catalog/bulk/known-products.ts';
import { type BulkImportReview, bulkStockOf, codeKey, readBulkStock } from '#services/catalog/bulk/review.ts';
import {
  Button,
  Card,
  Choices,
  Grid,
  LinkButton,
  ListRow,
  MoneyField,
  moneyAsText,
  PageStats,
  Row,
  Section,
  Stack,
  Text,
  TextField,
  VirtualList,
} from '#ui/index.ts';
import { useBusinessCurrency } from '../../use-outlet-picker.ts';

type Problem = { message: string; tone: 'danger' | 'warning' };

/** What only looks wrong does not hold a row back. */
function doubtAbout(
  row: BulkRow,
  {
    currency,
    known: knownRows,
    choice,
    here,
  }: Pick<ReviewStepProps, 'known' | 'choice' | 'here'> & { currency: string },
): string | undefined {
  // Known rows are answered entirely in this block, so the barcode, stock and cost doubts below
  // are for new rows.
  const known = knownRows.get(row.id);
  if (known) {
    // A row "Milk 1L" whose code belongs to "Whole Milk" gets " as Whole Milk". The names are
    // compared through codeKey, and when they match this stays empty.
    const { product, priceCents } = known;
    // Found by its code, it may be another product altogether.
    const name = product && codeKey(product.name) !== codeKey(row.name) ? ` as ${product.name}` : '';
    const offer = isOnOfferBelow(known) ? `, on offer at ${formatPrice(product?.offerCents, currency)}` : '';
    if (product && priceCents)
      return `You have it${name} at ${formatPrice(priceAt(product, here?.id), currency)}${offer}.${bulkRowHasWarning(row) ? ' It would sell below its cost.' : ''}`;
    // With the same name this returns an empty string, which note() below treats as nothing to
    // report. When the choice is to add, an unchanged row falls through to the warning about a
    // second product.
    if (isAsItWas(row, knownRows) && choice !== 'add') return name && `You have it${name}: nothing changes.`;
    return `You already have it${name}: this would be a second one.`;
  }
  // The barcode is looked at before the SKU. From here on the first doubt found is returned, so
  // fixing one may bring up the next.
  const shortened = [row.barcode, row.sku].find(isShortenedNumber);
  if (shortened)
    return `The spreadsheet shortened its ${shortened === row.barcode ? 'barcode' : 'SKU'} to "${shortened}": type it, or it comes without.`;
  const warning = barcodeWarning(row.barcode);
  if (warning) return warning;
  const { refusal } = readBulkStock(row);
  if (refusal) return `Stock "${row.stockQty}" will not be recorded. ${refusal}.`;
  // An empty cost is fine and passes. Only text that cannot be read as an amount is reported.
  if (row.cost.trim() && readMoney(row.cost).value === null)
    return `Cost "${row.cost}" is no amount: none will be saved.`;
  return bulkRowHasWarning(row) ? 'It would sell below its cost.' : undefined;
}

const sharingBarcodes = ({ duplicateBarcodes }: BulkImportReview) => duplicateBarcodes.flatMap(({ rows }) => rows);

/** By row id; of several, the gravest. */
function problemsOf(
  { ready, placeholderPrices, repeatedNames, duplicateSkus, duplicateBarcodes, rowErrors }: BulkImportReview,
  context: Parameters<typeof doubtAbout>[1],
) {
  // One problem per row: a later set() replaces an earlier one, so the passes below run from mild
  // to grave. A row with a placeholder price whose SKU is on 2 rows ends up with the SKU message.
  // Moving a warning below the errors would hide them and lower the count of faulty rows.
  const problems = new Map<string, Problem>();
  // Without a message nothing is set, so a pass that finds no doubt leaves an earlier warning
  // standing.
  const note = (row: BulkRow, tone: Problem['tone'], message?: string) =>
    message && problems.set(row.id, { message, tone });
  // Known rows are skipped because doubtAbout has its own words for a product that is there
  // already.
  for (const row of repeatedNames.filter(({ id }) => !context.known.has(id)))
    note(row, 'warning', 'A row above has this name: this would be a second product.');
  for (const row of ready) note(row, 'warning', doubtAbout(row, context));
  // A price of 1.00 that is already what the product has is not questioned again.
  for (const row of placeholderPrices.filter((row) => !isAsItWas(row, context.known)))
    note(row, 'warning', 'A price of 1.00 looks like a placeholder.');
  for (const { sku, rows } of duplicateSkus) {
    for (const row of rows) note(row, 'danger', `SKU ${sku} appears on ${rows.length} rows.`);
  }
  for (const { barcode, rows } of duplicateBarcodes) {
    for (const row of rows) note(row, 'danger', `Barcode ${barcode} appears on ${rows.length} rows.`);
  }
  // Last, so a row's own error wins over the duplicate messages.
  for (const { row, message } of rowErrors) note(row, 'danger', message);
  return problems;
}

/** A row stays once it has been there: the first digit that is typed must not take away what it is typed into. */
function useEverIn(ids: ReadonlySetLike<string>, start: ReadonlySet<string>): ReadonlySet<string> {
  // The start set is read on the first render only; later changes to it are ignored.
  const [seen, setSeen] = useState(start);
  // Setting state during render makes React render again at once with the larger set. The check
  // ends that: after the union, seen contains all the ids. A Map will do for ids, having size, has
  // and keys, which is how problems can be passed in.
  if (!seen.isSupersetOf(ids)) setSeen(seen.union(ids));
  return seen;
}

/**
 * One shared start set. It is never altered, as union() returns a new one.
 */
const NONE: ReadonlySet<string> = new Set();

interface ReviewStepProps {
  rows: readonly BulkRow[];
  /** Of the rows that are not left out. */
  review: BulkImportReview;
  /**
   * Ids of rows that are still in rows but not in review, so they can be listed and included
   * again.
   */
  leftOut: ReadonlySet<string>;
  known: ReadonlyMap<string, KnownRow>;
  choice: KnownRowsChoice;
  /** That sell from this catalog. */
  outletCount: number;
  /** The outlet whose prices can be changed alone. */
  here?: { id: string; name: string };
  /** The outlet that opening stock is recorded at, where there are several. */
  stockOutlet?: string;
  onChoice(choice: KnownRowsChoice): void;
  /**
   * Takes several rows so that one press can correct many barcodes in a single call.
   */
  onChange(...rows: BulkRow[]): void;
  onToggle(row: BulkRow): void;
}

export function ReviewStep(props: ReviewStepProps) {
  const { rows, review, leftOut, known, choice, outletCount, here, stockOutlet, onChoice, onChange, onToggle } = props;
  const problems = problemsOf(review, { ...props, currency: useBusinessCurrency() });
  // Begins with the rows left out earlier. They have no problem of their own now, being outside
  // the review, and would otherwise not be listed.
  const listed = useEverIn(problems, leftOut);
  const adds = rows.filter(({ id }) => !known.has(id));
  const doubtful = adds.filter(({ barcode }) => isShortenedNumber(barcode) || barcodeDoubt(barcode.trim()));
  // Rows that get a barcode field: new ones with a doubtful barcode, and those that share theirs
  // with another row. The field then stays, even when what is typed settles the doubt.
  const asksBarcode = useEverIn(new Set([...doubtful, ...sharingBarcodes(review)].map(({ id }) => id)), NONE);
  // Copies of the rows with the likely barcode filled in, ready for the button that corrects them
  // together. Rows without a likely barcode, or left out, yield an empty array and so drop out.
  const shortened = doubtful.flatMap((row) => {
    const barcode = barcodeDoubt(row.barcode.trim())?.likely;
    return barcode && !leftOut.has(row.id) ? { ...row, barcode } : [];
  });
  const shown = rows.filter(({ id }) => listed.has(id));
  const { toAdd, toReprice } = planImport(review.ready, known, choice);
  const faulty = [...problems.values()].filter(({ tone }) => tone === 'danger').length;
  // Under 'add' nothing counts as unchanged, since those rows would become second products.
  const unchanged = choice === 'add' ? 0 : review.ready.filter((row) => isAsItWas(row, known)).length;
  // Faulty rows plus the ready ones that the choice passes over. With 2 faulty, 10 ready, 5 to
  // add, none to reprice and 3 unchanged it is 2 + 10 - 5 - 0 - 3 = 4. The sum relies on no row
  // being both ready and faulty.
  const heldBack = faulty + review.ready.length - toAdd.length - toReprice.length - unchanged;

  // Planned as if repricing had been chosen, whatever the choice is, because the options must show
  // their counts before one is picked.
  const taken = planImport(review.ready, known, 'reprice').toReprice;
  const repriced = taken.length;
  // Counts offers only among the rows that would be repriced, so it is above 0 only when repriced
  // is too.
  const onOffer = [...known].filter(([id, row]) => isOnOfferBelow(row) && taken.some((each) => each.id === id)).length;
  const idleTiers = taken.filter(({ id }) => makesTiersIdle(known.get(id))).length;
  const isShared = outletCount > 1;
  // Groups the outlet names found in chargedAt, one entry per price: a name that occurs on three
  // known rows gives a group of 3, shown below as that outlet's own prices.
  const ownPrices = Map.groupBy(
    [...known.values()].flatMap(({ chargedAt }) => chargedAt ?? []),
    (name) => name,
  );
  // Reads " at both outlets" for 2 and " at all 5 outlets" for 5, and is empty for fewer than 2.
  // It begins with a space because it is joined straight onto the label.
  const everywhere = isShared ? ` at ${outletCount === 2 ? 'both' : `all ${outletCount}`} outlets` : '';
  const kept = keptOutletPrices(taken, known, here?.id).map(([name, count]) => ` ${name} keeps ${count} of its own.`);
  // Leaving and adding are always offered. Repricing needs a price to change, repricing here alone
  // also needs several outlets and a known one, and ending offers needs an offer among the rows to
  // reprice.
  const options = [
    { id: 'leave' as const, label: 'Leave them as they are' },
    ...(repriced > 0 && isShared && here
      ? [
          {
            id: 'reprice_here' as const,
            label: `Change ${counted(repriced, 'price')} at ${here.name} alone`,
            meta: 'The other outlets keep theirs. Cost and stock stay.',
          },
        ]
      : []),
    ...(repriced > 0
      ? [
          {
            id: 'reprice' as const,
            label: `Change ${counted(repriced, 'price')}${everywhere}`,
            meta: `Their stock stays.${kept.join('')}${
              onOffer > 0 ? ` Tills keep charging ${counted(onOffer, 'offer')}.` : ''
            }${
              idleTiers > 0
                ? ` One alone then costs no more than the volume prices of ${counted(idleTiers, 'product')}: lower those too.`
                : ''
            }`,
          },
        ]
      : []),
    ...(onOffer > 0
      ? [
          {
            id: 'reprice_and_end_offers' as const,
            label: `Change ${counted(repriced, 'price')}${everywhere}, and end ${counted(onOffer, 'offer')}`,
            meta: 'Tills then charge the new price.',
          },
        ]
      : []),
    { id: 'add' as const, label: 'Add them as new products', meta: 'Each would then be there a second time.' },
  ];

  // Being left out takes precedence over a problem, and no problem reads as "Ready". The fields
  // send the whole row with one value replaced, so the parent can find it by its id.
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

  // The stats follow the current choice. The stock line appears only when an outlet is named and a
  // row to add brings stock above 0, as repricing leaves stock alone.
  return (
    <>
      <PageStats
        items={[
          { label: 'Ready', value: String(toAdd.length + toReprice.length) },
          ...(unchanged > 0 ? [{ label: 'Unchanged', value: String(unchanged) }] : []),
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
          {[...ownPrices].map(([name, { length }]) => (
            <Text key={name} as="p" variant="sm" tone="muted">
              {counted(length, 'price')} in the list {length === 1 ? 'is' : 'are'} {name}'s own, so nothing changes
              there.
            </Text>
          ))}
        </Section>
      )}
      {review.parseErrors.length > 0 && (
        <Section title="Not read from the file">
          <VirtualList surface rows={review.parseErrors} renderRow={(message) => <ListRow dense title={message} />} />
        </Section>
      )}
      {shown.length > 0 && (
        <Section title="Rows to look at">
          {shortened.length > 0 && (
            <Row>
              <Button
                size="sm"
                variant="secondary"
                title={`Put the zero back before ${counted(shortened.length, 'barcode')}`}
                onPress={() => onChange(...shortened)}
              />
            </Row>
          )}
          <VirtualList gap={8} rowHeight={120} rows={shown} renderRow={renderRow} />
        </Section>
      )}
    </>
  );
}
