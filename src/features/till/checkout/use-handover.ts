// How the goods get to the customer, and who that is: a sale for later delivery needs a named one.
import { useEffect, useState } from 'react';
import { showAlert } from '#platform/alerts.ts';
import type { FulfillmentMode } from '#services/sales/delivery-fields.ts';
import { setCheckout } from '#services/till/cart/prices.ts';
import { isPaymentUnderWay } from '#services/till/cart/standing.ts';
import {
  DELIVER_LATER_NEEDS_CUSTOMER_MESSAGE,
  deliverLaterLockedByHub,
} from '#services/till/checkout/customer-rules.ts';
import type { Payment } from '#services/till/checkout/payment.ts';
import { stockRefusal } from '#services/till/checkout/stock-check.ts';
import type { useCart } from '#state/cart-store.ts';
import { isFieldWorkspace } from '#state/workspace-mode-store.ts';

interface Handover {
  cart: ReturnType<typeof useCart>;
  payment: Payment;
  named: boolean;
  floorLocationId: string | null | undefined;
  setError(message: string | null): void;
  onClose(): void;
}

export function useHandover({ cart, payment, named, floorLocationId, setError, onClose }: Handover) {
  const [picking, setPicking] = useState<'any' | 'to_deliver' | null>(null);
  const { metadata, fulfillmentMode } = payment;
  const { fulfillSourceLocationId } = cart.checkout;
  const modeLocked = deliverLaterLockedByHub({ isFieldWorkspace: isFieldWorkspace(), activeVisit: cart.activeVisit });

  // Fills in the floor only where no source is set, so a source chosen elsewhere stays. Setting it
  // runs the effect once more, which then ends at the first check.
  useEffect(() => {
    if (fulfillSourceLocationId || !floorLocationId) return;
    setCheckout({ fulfillSourceType: 'floor', fulfillSourceLocationId: floorLocationId });
  }, [fulfillSourceLocationId, floorLocationId]);

  // Catches a sale that lost its named customer after the mode was chosen. Going back to
  // `take_now` runs the effect again, but it returns at once and the message stays. Where the hub
  // locks the mode, only the message is set. `setError` is a dependency and has to keep its
  // identity, or the message would return on each render.
  useEffect(() => {
    if (named || fulfillmentMode !== 'deliver_later') return;
    if (!modeLocked) setCheckout({ fulfillmentMode: 'take_now' });
    setError(DELIVER_LATER_NEEDS_CUSTOMER_MESSAGE);
  }, [named, fulfillmentMode, modeLocked, setError]);

  function askForNamedCustomer(): void {
    setError(DELIVER_LATER_NEEDS_CUSTOMER_MESSAGE);
    setPicking('to_deliver');
  }

  async function setMode(mode: FulfillmentMode): Promise<void> {
    // While a payment is under way, the mode stands as the customer was asked to pay for it.
    if (isPaymentUnderWay()) return;
    // The mode doesn't change yet. It is `changeCustomer` in `useCheckout` that sets it, once a
    // customer has been picked for 'to_deliver'.
    if (mode === 'deliver_later' && !named) return askForNamedCustomer();
    setError(null);
    setCheckout({ fulfillmentMode: mode });
    // A rep's booking reaches checkout without a check of the van's stock.
    const refusal = mode === 'take_now' && (await stockRefusal(metadata.store_id, metadata.cashier_id));
    if (!refusal) return;
    // The sheet closes before the alert, so the cashier reads the reason over the till and can
    // change the cart.
    onClose();
    showAlert(refusal.title, refusal.message);
  }

  return { picking, setPicking, modeLocked, askForNamedCustomer, setMode };
}
