/*
 * Lists sales and booked orders of one outlet whose products were not on its list. The page
 * supplies the outlet, Exceptions checks the right to staff reports for that outlet, and only then
 * are parameters given to the query. Each record becomes a card, with its exceptions joined by
 * line breaks that the pre-line style keeps.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import { MerchantOutletPage } from '#features/merchant/kit/merchant-page.tsx';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { describeListingException } from '#services/reports/library/outlet-reports.ts';
import { listingExceptionsQuery } from '#services/reports/library/queries.ts';
import { Card, EmptyState, LoadState, Obstacle, Stack, Text } from '#ui/index.ts';

export function SoldOutsideListingScreen() {
  return (
    <MerchantOutletPage onBack={useSafeBackHandler('/merchant/reports')}>
      {(storeId) => <Exceptions storeId={storeId} />}
    </MerchantOutletPage>
  );
}

function Exceptions({ storeId }: { storeId: string | null }) {
  const { can, loading } = usePermission(storeId);
  const mayView = can('reports', 'view_staff');
  // Needs both an outlet and the right; until then the query has null for its parameters.
  const read = useCloudQuery(listingExceptionsQuery, storeId && mayView ? { storeId } : null);
  // Waits for the rights to load, so that someone who has them does not see the refusal first.
  // Without an outlet it is passed over too, as there is nothing to refuse yet.
  if (storeId && !loading && !mayView) {
    return (
      <Obstacle
        icon="lock-closed-outline"
        title="No access"
        reason="You need staff reports to see sales outside the listing."
      />
    );
  }
  // Also serves when no outlet is chosen: the read is then handed on with an empty list for its
  // data.
  const none = <EmptyState icon="checkmark-circle-outline" title="None in the recent list." />;
  return (
    <>
      <Text as="p" tone="muted">
        These sales and booked orders were kept. The product was not on this outlet’s list at the time, or it was turned
        off after the sale was rung.
      </Text>
      <LoadState of={storeId ? read : { ...read, data: [] }} empty={none}>
        {(rows) => (
          <Stack gap="sm">
            {rows.map(({ id, kind, created_at, exceptions }) => (
              <Card key={id}>
                <Text as="h2" weight="bold">
                  {kind === 'order' ? 'Booked order' : 'Sale'} · {formatStoreDateTime(created_at)}
                </Text>
                <Text as="p" tone="muted" style={{ whiteSpace: 'pre-line' }}>
                  {exceptions.map(describeListingException).join('\n')}
                </Text>
              </Card>
            ))}
          </Stack>
        )}
      </LoadState>
    </>
  );
}
