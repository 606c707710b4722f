/*
 * Puts the last choices before payment on one page: customer, fulfilment, note and tender, beside
 * a summary with the cart's lines. Choices are written to the cart store or handed to the shared
 * cart actions, and the page redraws from there, so it keeps no draft of its own. The customer
 * decides more than a name: whether a later delivery gets a warning, and which tenders are
 * offered.
 */
import { showErrorToast } from '#platform/toast.ts';
import { setCheckout } from '#services/till/cart/prices.ts';
import { isPaymentUnderWay, SALE_STANDS_MESSAGE } from '#services/till/cart/standing.ts';
import {
  DELIVER_LATER_NEEDS_CUSTOMER_MESSAGE,
  deliverLaterLockedByHub,
  isNamedCustomer,
} from '#services/till/checkout/customer-rules.ts';
import { paymentTenderLabel, tendersForSale } from '#services/till/checkout/tender-list.ts';
import { useCart } from '#state/cart-store.ts';
import { isFieldWorkspace } from '#state/workspace-mode-store.ts';
import { Banner, Button, FilterChip, Row, Segmented } from '#ui/index.ts';
import { CartActionsProvider, useCartActions } from '../cart/cart-actions.tsx';
import { CartLines } from '../cart/cart-lines.tsx';
import { CartCustomer, CartPay } from '../cart/cart-parts.tsx';
import { SalePage, SaleSection, SaleSummary } from '../cart/sale-page.tsx';
import { useCartCustomer } from '../cart/use-cart-customer.ts';
import { OrderNote } from './order-note.tsx';
import { FULFILLMENT_MODES } from './sale-party.tsx';
import { TENDER_LOOKS } from './tender-list.tsx';

/**
 * A component of its own because it uses the cart actions: `CheckoutScreen` renders their provider
 * itself, so a hook called there would run outside of it.
 */
function SaleChoices() {
  const { chooseCustomer, payWith, tenderPolicy } = useCartActions();
  const { customer, loading } = useCartCustomer();
  const { items, checkout, activeVisit } = useCart();
  // Also passed to the tender list, so choosing a customer can change what is offered. While the
  // customer is still being read the warning waits for `loading`, or it would flash up for a sale
  // that has one.
  const named = isNamedCustomer(customer);
  // The hub's lock matters only once this is true: a sale that isn't for later can still be
  // switched.
  const isLater = checkout.fulfillmentMode === 'deliver_later';
  return (
    <>
      <SaleSection title="Customer">
        <CartCustomer />
      </SaleSection>
      <SaleSection title="Fulfilment">
        <Segmented
          fullWidth
          label="Fulfilment"
          options={FULFILLMENT_MODES}
          value={checkout.fulfillmentMode}
          disabled={isLater && deliverLaterLockedByHub({ isFieldWorkspace: isFieldWorkspace(), activeVisit })}
          onChange={(fulfillmentMode) => {
            // Asked at the moment of the press, since a payment may have started after the last
            // render. The choice then stays as it was, and the cashier is told why.
            if (isPaymentUnderWay()) showErrorToast(SALE_STANDS_MESSAGE);
            else setCheckout({ fulfillmentMode });
          }}
        />
        {isLater && !named && !loading && (
          <Banner
            tone="warning"
            action={<Button size="sm" variant="outline" title="Choose" onPress={chooseCustomer} />}
          >
            {DELIVER_LATER_NEEDS_CUSTOMER_MESSAGE}
          </Banner>
        )}
        <OrderNote />
      </SaleSection>
      <SaleSection title="Pay with">
        <Row wrap gap="sm">
          {tendersForSale(tenderPolicy, named, checkout.fulfillmentMode).map(({ id }) => (
            <FilterChip
              key={id}
              label={paymentTenderLabel(id)}
              icon={TENDER_LOOKS[id].icon}
              disabled={items.length === 0}
              onPress={() => payWith(id)}
            />
          ))}
        </Row>
      </SaleSection>
    </>
  );
}

/** A last look at the sale before it is paid. */
export function CheckoutScreen() {
  // The lines sit inside the summary, above the sums, and their quantities can still be changed by
  // steps.
  const summary = (
    <SaleSummary>
      <CartLines quantityBy="steps" />
    </SaleSummary>
  );
  // Unlike on the cart screen, the provider gets no `onContinue` and the pay block no
  // `onCheckout`: this is already the page those lead to.
  return (
    <CartActionsProvider>
      <SalePage summary={summary} pay={<CartPay />}>
        <SaleChoices />
      </SalePage>
    </CartActionsProvider>
  );
}
