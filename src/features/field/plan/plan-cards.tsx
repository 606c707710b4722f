/*
 * Two cards for the side of the field plan screen: a link to the visit collections, and the
 * month's recruiting counts. The first decides by permission whether it appears, while the second
 * draws only what it is given and loads nothing itself.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import { router } from '#features/shell/navigation.tsx';
import { recruitingSummaryLabel } from '#services/customers/books/labels.ts';
import type { fetchCustomerRecruiting } from '#services/field/home/recruiting.ts';
import { canOpenStoreFieldReports } from '#services/field/reports/access.ts';
import { VISIT_COLLECTIONS_COPY } from '#services/field/reports/visit-collections.ts';
import { Card, Icon, KeyValueList, ListRow, Section, Text } from '#ui/index.ts';

/**
 * The permission is checked at each render, so the link appears or goes as it changes.
 */
export function StoreVisitCollectionsCard() {
  if (!canOpenStoreFieldReports(usePermission().can)) return null;
  return (
    <ListRow
      variant="card"
      leading={<Icon name="cash-outline" />}
      title={VISIT_COLLECTIONS_COPY.title}
      accessibilityLabel="Open visit collections"
      showChevron
      onPress={() => router.push('/field-visit-collections')}
    />
  );
}

/**
 * Taken from the fetch function, so the card follows its result.
 */
type Recruiting = Awaited<ReturnType<typeof fetchCustomerRecruiting>>;

/**
 * A null metric means the counts are not there, which differs from a month with no rows, so each
 * has its own text. With no rows the store pool line is still listed above the text. The line for
 * unattributed customers is added only for a count above 0.
 */
export const FieldPlanRecruitingCard = ({ month, metric }: { month: string; metric: Recruiting | null }) => (
  <section aria-label="Recruiting this month">
    <Section title={`Recruiting · ${month}`}>
      <Card>
        {metric && (
          <KeyValueList
            items={[
              { label: 'Store pool', value: `Owned ${metric.store_pool_owned}` },
              metric.unattributed_created > 0 && {
                label: 'Added before owner stamp',
                value: `Recruited ${metric.unattributed_created}`,
              },
              ...metric.rows.map((row) => ({
                label: row.display_name ?? 'Sales Rep',
                value: recruitingSummaryLabel(row.created, row.owned),
              })),
            ]}
          />
        )}
        {!metric?.rows.length && (
          <Text as="p" variant="sm" tone="muted">
            {metric ? 'No recruited or owned customers in this month.' : 'Counts load with the month. Pull to refresh.'}
          </Text>
        )}
      </Card>
    </Section>
  </section>
);
