// The parts around the cart's lines, shared by the side panel and the cart screen.

import { getCustomerDisplayName } from '#features/customers/party-display.ts';
import { formatCurrency } from '#lib/money.ts';
import { phoneText } from '#lib/phone.ts';
import { WALK_IN_CUSTOMER_NAME } from '#lib/trade/people/walk-in.ts';
import { dotted } from '#lib/values.ts';
import { customerBalancePillLabel, SHOP_OWES } from '#services/customers/ledger/balance-words.ts';
import type { Customer } from '#services/customers/types.ts';
import { chargeInWords } from '#services/till/cart/standing.ts';
import { cartTotalCents, getTaxBreakdown } from '#services/till/cart/totals.ts';
import { isCartForLater, useCartStore } from '#state/cart-store.ts';
import { Avatar, Banner, Button, Icon, IconButton, IconDisc, Pressable, Tooltip, Total } from '#ui/index.ts';
import { useOfflineSalesLock } from '../checkout/use-offline-sales-lock.ts';
import { useSaleCharge } from '../checkout/use-sale-charge.ts';
import { useShortcutLabel } from '../shortcuts/use-shortcut.ts';
import { useTillCurrency } from '../use-till-currency.ts';
import { useCartActions } from './cart-actions.tsx';
import styles from './cart-parts.module.css';
import { PauseTillButton } from './pause-till.tsx';
import { useCartCustomer } from './use-cart-customer.ts';
import { useOutletTax } from './use-outlet-tax.ts';

/**
 * Discount and clearing need at least one line and are disabled on an empty cart; the pause button
 * does not depend on that.
 */
export function CartTools() {
  const { agreePrices, askToClear } = useCartActions();
  // Selects a boolean instead of the items, so a change of quantity does not redraw the tools.
  const isEmpty = useCartStore((cart) => cart.items.length === 0);
  return (
    <>
      <PauseTillButton />
      <Tooltip text="Dynamic Pricing">
        <Button
          variant="ghost"
          size="sm"
          aria-label="Dynamic Pricing"
          className={styles.tool}
          disabled={isEmpty}
          onPress={agreePrices}
        >
          <span className={styles.discount}>
            <Icon name="pricetag-outline" />
            <span>Discount</span>
          </span>
        </Button>
      </Tooltip>
      <Tooltip text="Clear cart">
        <IconButton icon="trash-outline" label="Clear cart" disabled={isEmpty} onPress={askToClear} />
      </Tooltip>
    </>
  );
}

/**
 * Puts the customer's standing into one line, with the first choice that has any text. A balance
 * of -500 gives its label, the words that the shop owes, and then the terms. A balance of 0 adds
 * nothing, so without terms the phone number is shown, and without a number the invitation to
 * change the customer.
 */
function standingOf(customer: Customer, terms: Array<string | undefined>, currency: string): string {
  const balance = customer.credit_balance_cents;
  const facts = [balance ? customerBalancePillLabel(balance, currency) : null, balance < 0 && SHOP_OWES, ...terms];
  return dotted(...facts) || phoneText(customer.phone) || 'Change customer';
}

export function CartCustomer() {
  const { customer, loading } = useCartCustomer();
  const partnerName = useCartStore((cart) => cart.partnerPricing?.partnerName);
  // Undefined for an ordinary sale, which leaves the handover out of the facts. For a cart meant
  // for later it stands before the partner's name.
  const handover = useCartStore(isCartForLater) ? 'Deliver later' : undefined;
  const currency = useTillCurrency();
  // Without a customer the sale counts as a walk-in. The name, the picture and the small text
  // below all branch on the same value, so they cannot disagree.
  const name = customer ? getCustomerDisplayName(customer) : WALK_IN_CUSTOMER_NAME;
  // While the customer loads, the text is hidden but keeps its space, so the row does not jump and
  // no walk-in name flashes up before the real one.
  return (
    <Pressable className={styles.customer} onPress={useCartActions().chooseCustomer}>
      {customer ? <Avatar name={name} seed={customer.id} /> : <IconDisc icon="person-outline" />}
      <span className={styles.who} style={loading ? { visibility: 'hidden' } : undefined}>
        <b>{name}</b>
        <small>{customer ? standingOf(customer, [handover, partnerName], currency) : 'Choose a customer'}</small>
      </span>
      <Icon name="chevron-forward" size={16} />
    </Pressable>
  );
}

/** Apart from the buttons below it: each tap changes the total, and none of them. */
function CartTotal() {
  const items = useCartStore((cart) => cart.items);
  const currency = useTillCurrency();
  const tax = useOutletTax();
  // The note tells how much of the total is tax; the total itself comes from the items alone and
  // gets nothing added here. Without tax settings, or with tax switched off, there is no note.
  const taxNote = tax?.taxEnabled && `${formatCurrency(getTaxBreakdown(items, tax).taxCents, currency)} tax included`;
  return <Total label="Total" note={taxNote} cents={cartTotalCents(items)} currency={currency} />;
}

/** What it comes to, and the next step. With `onCheckout` the Continue key leads there first. */
export function CartPay({ onCheckout }: { onCheckout?(): void }) {
  // The hint must stand on the button that the Continue key really leads to: on the payment button
  // by default, and on "Review and checkout" when `onCheckout` is given.
  const continueKey = useShortcutLabel('primaryContinue');
  const { pay } = useCartActions();
  const isEmpty = useCartStore((cart) => cart.items.length === 0);
  // Affects only the wording of the main button, and only while there is no charge.
  const isForLater = useCartStore(isCartForLater);
  // A sale that was paused while its customer paid. Nobody should ask them again.
  const charge = useSaleCharge(useCartStore((cart) => cart.saleId));
  const { salesBlocked, blockMessage, blockTone } = useOfflineSalesLock();
  // A charge decides the main button's title first: "Finish sale" if it is paid, "See payment" if
  // not. Without one, a cart for later reads "Book order" and any other "Take payment". The press
  // itself is the same `pay` in all four cases.
  return (
    <div className={styles.pay}>
      {salesBlocked && <Banner tone={blockTone}>{blockMessage}</Banner>}
      {charge && <Banner tone={charge.paid ? 'success' : 'info'}>{chargeInWords(charge)}</Banner>}
      <CartTotal />
      <Button
        size="next"
        fullWidth
        title={charge ? (charge.paid ? 'Finish sale' : 'See payment') : isForLater ? 'Book order' : 'Take payment'}
        keyHint={onCheckout ? undefined : continueKey}
        disabled={isEmpty}
        onPress={pay}
      />
      {onCheckout && (
        <Button
          variant="outline"
          fullWidth
          title="Review and checkout"
          keyHint={continueKey}
          disabled={isEmpty}
          onPress={onCheckout}
        />
      )}
    </div>
  );
}
