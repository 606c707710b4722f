/*
 * Shows one seller with its catalogue, from which offers go into the shared cart. The route's id
 * picks the seller, the seller's id picks the offers, and each offer looks up its product for the
 * name. Adding goes through the hook that also reports the outcome in a toast, while the cart
 * button in the header leads back to the desk's main page.
 */
import { router, useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import {
  formatGhs,
  offersForSeller,
  productById,
  roleLabel,
  sellerById,
} from '#services/merchant/sourcing/sample-data.ts';
import {
  Button,
  Card,
  EmptyState,
  FORM_SCREEN_WIDE_MAX_WIDTH,
  MetaTitle,
  Row,
  Stack,
  StatusBadge,
  Text,
} from '#ui/index.ts';
import { CartChip, SourcingPage } from './sourcing-page.tsx';
import { useAddOffer } from './sourcing-provider.tsx';

export function SourcingStoreScreen() {
  const seller = sellerById(useRouteParams().id ?? '');
  const goBack = useSafeBackHandler('/merchant/sourcing');
  // This hook has to stay above the early return for an unknown seller, since React needs the same
  // hooks in the same order on each render.
  const add = useAddOffer();
  if (!seller) {
    return (
      <SourcingPage>
        <EmptyState title="Seller not found in mock data." actionLabel="Back to Sourcing" onAction={goBack} />
      </SourcingPage>
    );
  }

  // An offer that is out of stock stays listed with its button disabled, the same condition on
  // which the desk's `addOffer` refuses. An offer whose product is not found still gets its card,
  // with the name left blank.
  const offers = offersForSeller(seller.id);
  return (
    <SourcingPage
      eyebrow={`${roleLabel(seller.role)} · Mockup`}
      title={seller.name}
      subtitle={`${seller.blurb} Serves ${seller.serves.join(', ')}. ETA ${seller.etaDays} days.`}
      actions={<CartChip onPress={() => router.push('/merchant/sourcing')} />}
      maxWidth={FORM_SCREEN_WIDE_MAX_WIDTH}
    >
      <Row wrap>
        <Button size="sm" variant="ghost" icon="arrow-back" title="Sourcing" onPress={goBack} />
        <StatusBadge label={`★ ${seller.rating}`} />
        <StatusBadge label={seller.area} />
      </Row>
      <Stack>
        <MetaTitle as="h2">Catalog ({offers.length})</MetaTitle>
        {offers.map((offer) => (
          <Card key={offer.id}>
            <Row gap="md">
              <Stack grow gap={2}>
                <Text weight="semiBold">{productById(offer.productId)?.name}</Text>
                <Text variant="sm" tone="muted">
                  {offer.packLabel} · MOQ {offer.moq} · {offer.perBaseHint}
                  {!offer.inStock && ' · Out of stock'}
                </Text>
              </Stack>
              <Text weight="semiBold" numeric>
                {formatGhs(offer.unitPriceGhs)}
              </Text>
              <Button size="sm" variant="secondary" title="Add" disabled={!offer.inStock} onPress={() => add(offer)} />
            </Row>
          </Card>
        ))}
      </Stack>
    </SourcingPage>
  );
}
