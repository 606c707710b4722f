/*
 * Sums up the cart in one bar: the total, the item count with a word on the sale's standing, and
 * buttons to pause, clear and open it. All of it is derived from the stores at each render, so the
 * bar holds nothing that could fall out of step with the sale. Clearing is left to the shared cart
 * actions, and opening pushes the cart's own route.
 */
import { formatCurrency } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { dotted } from '#lib/values.ts';
import { router } from '#platform/navigation.ts';
import { chargeInWords } from '#services/till/cart/standing.ts';
import { cartItemCount, cartTotalCents } from '#services/till/cart/totals.ts';
import { isCartForLater, useCartStore } from '#state/cart-store.ts';
import { FitText, Icon, IconButton, Pressable } from '#ui/index.ts';
import { useSaleCharge } from '../checkout/use-sale-charge.ts';
import { CART_ROUTE } from '../layout.ts';
import { useTillCurrency } from '../use-till-currency.ts';
import { useCartActions } from './cart-actions.tsx';
import styles from './floating-cart-bar.module.css';
import { PauseTillButton } from './pause-till.tsx';

/** On a narrow register the cart takes the tab bar's place, which hides when it sees `data-cart-bar`. */
export function StoreFloatingCartBar() {
  const items = useCartStore((cart) => cart.items);
  const currency = useTillCurrency();
  const { askToClear } = useCartActions();
  const charge = useSaleCharge(useCartStore((cart) => cart.saleId));
  // False unless the cart is for later. It is shown only without a charge, whose words take its
  // place.
  const handover = useCartStore(isCartForLater) && 'Deliver later';
  const count = cartItemCount(items);
  // This return has to stay below the hooks: React needs the same hooks in the same order on each
  // render, also when the cart has just been emptied.
  if (count <= 0) return null;
  return (
    <aside aria-label="Cart" className={styles.bar} data-cart-bar data-foot>
      <p className={styles.total} aria-live="polite">
        <FitText minScale={0.6}>{`Total: ${formatCurrency(cartTotalCents(items), currency)}`}</FitText>
        <small>{dotted(counted(count, 'item'), charge ? chargeInWords(charge) : handover)}</small>
      </p>
      <PauseTillButton className={styles.tool} />
      <IconButton icon="trash-outline" label="Clear cart" className={styles.tool} onPress={askToClear} />
      <Pressable aria-label="Open cart" className={styles.open} onPress={() => router.push(CART_ROUTE)}>
        <Icon name="cart" size={26} />
      </Pressable>
    </aside>
  );
}
