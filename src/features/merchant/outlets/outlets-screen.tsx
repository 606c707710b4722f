/*
 * Lists one merchant's outlets as cards and leads from each card to its settings or back into its
 * setup. The outlet picker supplies the merchant id, which keys the query for the rows, and each
 * row is spread straight into a card. The page's refresh handler reloads that same query. The
 * store id from the picker serves another purpose: the right to add an outlet is checked against
 * it.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { router } from '#features/shell/navigation.tsx';
import { outletCardsQuery } from '#services/merchant/outlet-config/queries.ts';
import { outletWizardReturnHref } from '#services/merchant/outlet-wizard/steps.ts';
import { Avatar, Button, Card, EmptyState, Grid, LoadState, Row, Stack, StatusBadge, Text } from '#ui/index.ts';
import { MerchantPage } from '../kit/index.ts';
import { useMerchantOutletPicker } from '../use-outlet-picker.ts';

const addOutlet = () => router.push('/merchant/outlets/create');

interface OutletCardProps {
  id: string;
  name: string;
  code: string;
  logoUrl?: string | null;
  /**
   * What the setup still lacks, shown as it stands in the badge. When it is null, both the badge
   * and the Finish setup button are left out, so the two come and go together.
   */
  gap: string | null;
}

/**
 * The row's id doubles as the store id: it seeds the avatar, goes to the settings route as a param
 * and builds the link back into the wizard.
 */
function OutletCard({ id: storeId, name, code, logoUrl, gap }: OutletCardProps) {
  return (
    <Card>
      <Stack gap="lg" role="group" aria-label={name}>
        <Row gap="md">
          <Avatar name={name} seed={storeId} imageUrl={logoUrl} size={44} />
          <Stack grow gap={0}>
            <Text as="h2" weight="bold" lines={2}>
              {name}
            </Text>
            <Row wrap gap="sm">
              <Text variant="sm" tone="muted" numeric>
                {code}
              </Text>
              {gap && <StatusBadge tone="warning" label={gap} />}
            </Row>
          </Stack>
        </Row>
        <Row wrap>
          <Button
            size="sm"
            variant="secondary"
            title="Settings"
            onPress={() => router.push({ pathname: '/merchant/merchant-hub/outlets', params: { storeId } })}
          />
          {gap && (
            <Button
              size="sm"
              variant="ghost"
              title="Finish setup"
              onPress={() => router.push(outletWizardReturnHref(storeId))}
            />
          )}
        </Row>
      </Stack>
    </Card>
  );
}

export function OutletsScreen() {
  const { merchantId, storeId, loading, empty } = useMerchantOutletPicker();
  // Until a merchant id is known the arguments are null as a whole, rather than an object with an
  // undefined id in it.
  const outlets = useCloudQuery(outletCardsQuery, merchantId ? { merchantId } : null);
  // At an outlet of this business: the open one may be another's, or none.
  const canAdd = usePermission(storeId).can('settings', 'update') || empty;
  // Used for two cases: the picker has settled without a merchant, or the query brings no rows.
  // While the picker is still loading, the screen goes to LoadState instead, so this message does
  // not flash up too early.
  const none = <EmptyState icon="storefront-outline" title="No outlets yet" />;
  return (
    <MerchantPage
      subtitle="Each shop with its catalog, payments and taxes."
      onRefresh={outlets.reload}
      actions={canAdd && <Button size="chrome" icon="add" title="Add outlet" needsNetwork onPress={addOutlet} />}
    >
      {!merchantId && !loading ? (
        none
      ) : (
        <LoadState shape="cards" of={outlets} empty={none}>
          {(rows) => (
            <Grid gap="lg" min={340}>
              {rows.map((outlet) => (
                <OutletCard key={outlet.id} {...outlet} />
              ))}
            </Grid>
          )}
        </LoadState>
      )}
    </MerchantPage>
  );
}
