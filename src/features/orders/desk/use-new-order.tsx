import { useCallback, useState } from 'react';
import { useCartCustomer } from '#features/till/cart/use-cart-customer.ts';
import { SaleCustomerPicker } from '#features/till/checkout/payment-checkout.tsx';
import { useOpenRegister } from '#features/till/use-open-register.ts';
import { setCheckout } from '#services/till/cart/prices.ts';
import { useCartStore } from '#state/cart-store.ts';
import { showInfo } from '#ui/index.ts';

/** An order is a sale that somebody gets later: it begins with them, and goes on at the register. */
export function useNewOrder(storeId: string, currencyCode: string) {
  const register = useOpenRegister();
  const { customer, choose } = useCartCustomer();
  const [isPicking, setPicking] = useState(false);
  const start = useCallback(() => {
    if (useCartStore.getState().items.length === 0) setPicking(true);
    else showInfo('A sale is open', 'Finish or pause it on the register first. Then take the new order.');
  }, []);
  return {
    start: register ? start : undefined,
    dialog: register && (
      <SaleCustomerPicker
        visible={isPicking}
        storeId={storeId}
        currencyCode={currencyCode}
        currentCustomer={customer}
        title="Who is the order for?"
        excludeDefault
        onSelect={(chosen) => {
          choose(chosen);
          setCheckout({ fulfillmentMode: 'deliver_later' });
          register.onAction();
        }}
        onClose={() => setPicking(false)}
      />
    ),
  };
}
