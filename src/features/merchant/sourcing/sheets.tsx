/*
 * Holds the two sheets of the sourcing mock-up: one compares the offers for a product, the other
 * shows the cart and places the order. Both work on the state of the sourcing provider, where an
 * offer is added from the first sheet and its line is changed or removed in the second. Neither
 * sheet keeps state of its own, so they can be mounted and dropped freely.
 */
import { marginPct, servesNearMe } from '#services/merchant/sourcing/offers.ts';
import {
  formatGhs,
  MOCK_WAREHOUSES,
  offersForProduct,
  productById,
  roleLabel,
  type SourcingOffer,
  type SourcingProduct,
  sellerById,
} from '#services/merchant/sourcing/sample-data.ts';
import {
  Button,
  EmptyState,
  IconButton,
  QuantityStepper,
  Row,
  Section,
  SelectField,
  Sheet,
  Stack,
  StatusBadge,
  showErrorToast,
  showSuccessToast,
  Text,
} from '#ui/index.ts';
import { useAddOffer, useSourcingMock } from './sourcing-provider.tsx';

export function ComparisonSheet({
  product,
  nearMe,
  onClose,
}: {
  product: SourcingProduct;
  /**
   * Comes from the browse screen's switch, so the sheet filters by the same choice as the cards.
   */
  nearMe: boolean;
  onClose(): void;
}) {
  const add = useAddOffer();
  // With the switch off, each offer stays and servesNearMe is not asked. With it on, only a clear
  // false removes an offer, so a seller for whom the answer is undefined stays in the list.
  const offers = offersForProduct(product.id).filter(({ sellerId }) => !nearMe || servesNearMe(sellerId) !== false);
  return (
    <Sheet
      visible
      width={600}
      title={product.name}
      subtitle={`${product.brand} · ${product.packHint}`}
      onClose={onClose}
    >
      <Stack gap="group">
        {offers.map((offer) => (
          <OfferRow key={offer.id} offer={offer} srpGhs={product.srpGhs} onAdd={add} />
        ))}
        {offers.length === 0 && <EmptyState title="No offers in this region" />}
      </Stack>
    </Sheet>
  );
}

/**
 * One offer in the comparison. An offer that is out of stock stays visible and says so, but its
 * button is disabled.
 */
function OfferRow({
  offer,
  srpGhs,
  onAdd,
}: {
  offer: SourcingOffer;
  /**
   * Optional, since a product may have no retail price. It goes to marginPct as it is.
   */
  srpGhs?: number;
  onAdd(offer: SourcingOffer): void;
}) {
  // May find nothing. The row then shows the seller's id, a dash for the days, and the label for a
  // wholesaler.
  const seller = sellerById(offer.sellerId);
  // Set against this offer's own price, so the rows of one product can differ. The badge appears
  // only above zero.
  const margin = marginPct(offer.unitPriceGhs, srpGhs);
  return (
    <Row gap="md" align="start">
      <Stack grow gap="xs">
        <Row wrap>
          <Text weight="semiBold">{seller?.name ?? offer.sellerId}</Text>
          <StatusBadge label={roleLabel(seller?.role ?? 'wholesaler')} />
        </Row>
        <Text variant="sm" tone="muted">
          ETA {seller?.etaDays ?? '—'} days · MOQ {offer.moq} {offer.packLabel}
          {!offer.inStock && ' · Out of stock'}
        </Text>
        <Text variant="sm" tone="muted">
          {offer.perBaseHint}
        </Text>
      </Stack>
      <Stack gap="xs" align="end">
        <Text weight="bold" numeric>
          {formatGhs(offer.unitPriceGhs)}
        </Text>
        {margin > 0 && <StatusBadge tone="success" label={`▲ ${margin}% Margin`} />}
        <Button
          size="sm"
          variant="secondary"
          title="+ Add Offer"
          disabled={!offer.inStock}
          onPress={() => onAdd(offer)}
        />
      </Stack>
    </Row>
  );
}

export function CartSheet({ onClose }: { onClose(): void }) {
  // Lines, totals, warehouse and the actions on them all come from here. The sheet only draws
  // them, so closing it leaves the cart as it was.
  const desk = useSourcingMock();

  // The sheet closes only after success. On a refusal it stays open beneath the reason, with the
  // cart at hand to be put right.
  function order(): void {
    const result = desk.placeOrder();
    // `void` drops the toast's result, so the function can show it and leave in one statement.
    // After this line TypeScript knows that the result has orderIds.
    if (!result.ok) return void showErrorToast(result.reason);
    // One cart can become several orders, so the text counts them: one id reads 'an order', three
    // read '3 orders'.
    showSuccessToast(
      `Placed ${result.orderIds.length === 1 ? 'an order' : `${result.orderIds.length} orders`} (mock). See Purchases.`,
    );
    onClose();
  }

  // Lines are grouped by seller, each group with its own subtotal, while the button in the footer
  // shows the total of the cart. Clear is offered only when there are lines.
  return (
    <Sheet
      visible
      width={560}
      title="Cart"
      subtitle="A mock-up: no seller gets this order."
      onClose={onClose}
      actions={desk.lines.length > 0 && <Button size="sm" variant="ghost" title="Clear" onPress={desk.clearCart} />}
      footer={<Button fullWidth title={`Place order · ${formatGhs(desk.cartTotalGhs)}`} onPress={order} />}
    >
      <Stack gap="group">
        {desk.lines.length === 0 && <EmptyState icon="cart-outline" title="Nothing in the cart yet" />}
        {desk.sellerGroups.map(({ sellerId, sellerName, lines, subtotal }) => (
          <Section
            key={sellerId}
            title={sellerName}
            action={
              <Text weight="semiBold" numeric>
                {formatGhs(subtotal)}
              </Text>
            }
          >
            {lines.map(({ offerId, productId, packLabel, unitPriceGhs, moq, qty }) => {
              // Falls back to 'Item' when the product is not found. The name also goes to the
              // stepper and the remove button, which tells the controls of one line from those of
              // the next. The stepper's lower limit is the offer's least order, so with a least
              // order of 6 it stops at 6, and the bin takes the line out.
              const name = productById(productId)?.name ?? 'Item';
              return (
                <Row key={offerId}>
                  <Stack grow gap={2}>
                    <Text>{name}</Text>
                    <Text variant="sm" tone="muted">
                      {packLabel} · {formatGhs(unitPriceGhs)} · MOQ {moq}
                    </Text>
                  </Stack>
                  <QuantityStepper name={name} value={qty} min={moq} onChange={(qty) => desk.setQty(offerId, qty)} />
                  <IconButton icon="trash-outline" label={`Remove ${name}`} onPress={() => desk.removeLine(offerId)} />
                </Row>
              );
            })}
          </Section>
        ))}
        <SelectField
          label="Receiving warehouse"
          options={MOCK_WAREHOUSES.map(({ id, name }) => ({ id, label: name }))}
          value={desk.warehouseId}
          onChange={desk.setWarehouseId}
        />
      </Stack>
    </Sheet>
  );
}
