/*
 * Compares one store's sales records as several books hold them, over a period that ends on the
 * current date. The chosen chip sets a day count, which together with that date makes the query's
 * range. The records that come back are split by whether their `details` list is empty, and the
 * differing ones are listed first. Each card then reads the same list again to decide its border,
 * its badges and which figures stand out.
 */
import { useState } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { addCalendarDay } from '#lib/calendar/index.ts';
import { formatPrice } from '#lib/money.ts';
import { nowIso } from '#lib/time.ts';
import type { ComparedRecord } from '#services/reports/library/outlet-reports.ts';
import { salesComparisonQuery } from '#services/reports/library/queries.ts';
import { useAuthStore } from '#state/auth-store.ts';
import {
  Banner,
  Card,
  EmptyState,
  FilterChip,
  Grid,
  LoadState,
  MetaTitle,
  Page,
  Row,
  Section,
  Stack,
  StatusBadge,
  Text,
  VirtualList,
} from '#ui/index.ts';

/**
 * `daysBack` counts back from the last day, and both ends are in the range, hence one less than
 * the label: with 6, a period ending on the 10th starts on the 4th and covers seven days.
 */
const PERIODS = [
  { id: 'today', label: 'Today', daysBack: 0 },
  { id: '7d', label: '7 days', daysBack: 6 },
  { id: '30d', label: '30 days', daysBack: 29 },
];

/**
 * The keys are matched against `detail.field`. A detail with a field not listed here still counts
 * as a difference and reddens the card, but gets no badge.
 */
const DISAGREEMENTS = { amount: 'Amount', status: 'Status', missing_side: 'Missing on one side', stock: 'Stock' };

/**
 * Without `book` it asks whether any book differs in that field, as the badges need; with one it
 * looks at that book alone, as the figures need.
 */
const disagrees = ({ details }: ComparedRecord, field: string, book?: string) =>
  details.some((detail) => detail.field === field && (!book || detail.book === book));

export function LegacySalesRecordsScreen() {
  const store = useAuthStore((state) => state.selectedStore);
  const [daysBack, setDaysBack] = useState(0);
  // The first ten characters of an ISO timestamp are its date.
  const to = nowIso().slice(0, 10);
  const read = useCloudQuery(
    salesComparisonQuery,
    store ? { storeId: store.id, from: addCalendarDay(to, -daysBack), to } : null,
  );
  return (
    <Page subtitle={store?.name} onBack={useSafeBackHandler()} onRefresh={read.reload} maxWidth={900}>
      <Row wrap>
        {PERIODS.map((period) => (
          <FilterChip
            key={period.id}
            label={period.label}
            selected={period.daysBack === daysBack}
            onPress={() => setDaysBack(period.daysBack)}
          />
        ))}
      </Row>
      {store ? (
        <LoadState of={read} isEmpty={({ records }) => records.length === 0} empty="No records in this period">
          {({ books, records }) => {
            // `Object.groupBy` leaves out a group that got no record, so without the defaults
            // reading `differing.length` would throw when all records agree.
            const { differing = [], alike = [] } = Object.groupBy(records, ({ details }) =>
              details.length > 0 ? 'differing' : 'alike',
            );
            // A row's id is only its place in the joined list: unique even for records that look
            // alike, but not tied to a record once the list changes.
            return (
              <Section title="Records" hint={`${records.length} compared · ${differing.length} with a difference`}>
                {differing.length === 0 && <Banner tone="success">The two books agree.</Banner>}
                <VirtualList
                  label="Records"
                  rows={[...differing, ...alike].map((record, index) => ({ id: String(index), record }))}
                  renderRow={({ record }) => <RecordCard record={record} books={books} />}
                />
              </Section>
            );
          }}
        </LoadState>
      ) : (
        <EmptyState title="Open an outlet to compare its records" />
      )}
    </Page>
  );
}

function RecordCard({ record, books }: { record: ComparedRecord; books: { id: string; title: string }[] }) {
  const currency = useTillCurrency();
  // One side with a quantity makes the whole card a stock card, and a quantity of 0 is enough. A
  // side without one then shows a dash.
  const isStock = Object.values(record.sides).some((side) => side?.quantity != null);
  // Gives the props that mark a figure, or false, which adds nothing when spread.
  const mark = (field: string, book: string) =>
    disagrees(record, field, book) && ({ weight: 'bold', tone: 'danger' } as const);
  return (
    <Card style={{ marginBottom: 8, borderColor: record.details.length > 0 ? 'var(--danger)' : undefined }}>
      <Stack gap="sm">
        <Row wrap>
          <Text as="h3" weight="bold" style={{ flex: 1 }}>
            {record.title}
          </Text>
          {Object.entries(DISAGREEMENTS).map(
            ([field, label]) => disagrees(record, field) && <StatusBadge key={field} tone="danger" label={label} />,
          )}
        </Row>
        {record.sku && (
          <Text variant="sm" tone="muted">
            {record.sku}
          </Text>
        )}
        <Grid min={260} gap="lg">
          {books.map(({ id, title }) => {
            // Undefined where this book lacks the record, so the reads below need `?.`.
            const side = record.sides[id];
            const amount = formatPrice(side?.amount_cents, currency);
            return (
              <div key={id}>
                <MetaTitle as="h4">{title}</MetaTitle>
                {!side && <Text tone="danger">Missing on this side</Text>}
                <Row justify="space-between">
                  <Text tone="muted">{isStock ? 'Stock' : 'Amount'}</Text>
                  <Text numeric {...mark(isStock ? 'stock' : 'amount', id)}>
                    {isStock ? (side?.quantity ?? '—') : amount}
                  </Text>
                </Row>
                <Text as="p" variant="sm" tone="muted" align="right" {...mark('status', id)}>
                  {side?.status}
                </Text>
              </div>
            );
          })}
        </Grid>
      </Stack>
    </Card>
  );
}
