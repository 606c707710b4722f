/*
 * Lays out the cart as a whole page: customer and lines as the work, with a pay block. `split`
 * decides two things together: a wide window gets the summary and an 'open-field' for quantities,
 * a narrower one neither. Continuing through the cart actions and pressing checkout lead to the
 * same route.
 */
import { router } from '#features/shell/navigation.tsx';
import { useMinWidth } from '#ui/index.ts';
import { CHECKOUT_ROUTE, PATTERN_C_SPLIT_MIN } from '../layout.ts';
import { CartActionsProvider } from './cart-actions.tsx';
import { CartLines } from './cart-lines.tsx';
import { CartCustomer, CartPay } from './cart-parts.tsx';
import { SalePage, SaleSummary } from './sale-page.tsx';

const toCheckout = () => router.push(CHECKOUT_ROUTE);

export function CartScreen() {
  const split = useMinWidth(PATTERN_C_SPLIT_MIN);
  return (
    <CartActionsProvider onContinue={toCheckout}>
      <SalePage summary={split && <SaleSummary />} pay={<CartPay onCheckout={toCheckout} />}>
        <CartCustomer />
        <CartLines quantityBy={split ? 'open-field' : 'field'} />
      </SalePage>
    </CartActionsProvider>
  );
}
