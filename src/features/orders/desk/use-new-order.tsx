/*
 * Starts an order by asking who it is for, then passes on to the register with that customer and
 * later delivery already set. The caller gets a function that starts it and a dialog that it must
 * draw itself; without the dialog, starting would show nothing.
 */
import { useCallback, useState } from 'react';
import { getCustomerDisplayName } from '#features/customers/party-display.ts';
import { SaleCustomerPicker } from '#features/till/checkout/payment-checkout.tsx';
import { useOpenRegister } from '#features/till/use-open-register.ts';
import { showInfoToast } from '#platform/toast.ts';
import { setCheckout } from '#services/till/cart/prices.ts';
import { liveTillHasSale } from '#state/cart-store.ts';
import { showInfo } from '#ui/index.ts';

/** An order is a sale that somebody gets later: it begins with them, and goes on at the register. */
export function useNewOrder(storeId: string, currencyCode: string) {
  const register = useOpenRegister();
  const [isPicking, setPicking] = useState(false);
  // Looks at the register when pressed, not when drawn, so a sale begun in the meantime still
  // blocks a new order.
  const start = useCallback(() => {
    if (liveTillHasSale())
      showInfo('A sale is open', 'Finish or pause it on the register first. Then take the new order.');
    else setPicking(true);
  }, []);
  // Without a register to open both parts are absent, and the caller hides its button by testing
  // start.
  return {
    start: register ? start : undefined,
    dialog: register && (
      <SaleCustomerPicker
        visible={isPicking}
        storeId={storeId}
        currencyCode={currencyCode}
        title="Who is the order for?"
        excludeDefault
        onSelect={(chosen) => {
          // The checkout is filled in before the register's action runs, so that the register
          // finds the customer and the delivery mode already there.
          setCheckout({ customerId: chosen.id, fulfillmentMode: 'deliver_later' });
          register.onAction();
          showInfoToast(`Order for ${getCustomerDisplayName(chosen)}: add what they want.`);
        }}
        onClose={() => setPicking(false)}
      />
    ),
  };
}
