// Who buys, how their account stands, and when they get the goods.

import { getCustomerDisplayName } from '#features/customers/party-display.ts';
import { formatCurrency } from '#lib/money.ts';
import { readBalance } from '#lib/trade/money/account-balance.ts';
import { WALK_IN_CUSTOMER_NAME } from '#lib/trade/people/walk-in.ts';
import { SALE_PAID_MESSAGE, SALE_STANDS_MESSAGE } from '#services/till/cart/standing.ts';
import { minimumOrderShortfall } from '#services/till/checkout/pre-checks.ts';
import { useCartStore } from '#state/cart-store.ts';
import { Avatar, Banner, Button, Icon, IconDisc, Pressable, Segmented, Switch } from '#ui/index.ts';
import { usePauseTillAction } from '../cart/pause-till.tsx';
import { CouponControl } from './coupon-control.tsx';
import { OrderNote } from './order-note.tsx';
import styles from './payment-checkout.module.css';
import type { Checkout } from './use-checkout.ts';

interface AccountStripProps {
  named: boolean;
  balanceCents: number | null | undefined;
  currency: string;
  applyCredit: boolean;
  onApplyCredit(on: boolean): void;
  disabled?: boolean;
}

/**
 * Shows the customer's debt, a switch to use their store credit, or nothing. It keeps no state:
 * the switch reflects applyCredit and reports through onApplyCredit.
 */
export function PaymentAccountStrip(props: AccountStripProps) {
  const { named, balanceCents, currency, applyCredit, onApplyCredit, disabled = false } = props;
  const { dueCents: owed, storeCreditCents: credit } = readBalance(balanceCents, named);
  // A debt comes first, so the credit switch is offered only when nothing is owed.
  if (owed > 0) return <p className={styles.owes}>Owes {formatCurrency(owed, currency)}</p>;
  if (credit === 0) return null;
  return (
    <Switch
      className={styles.credit}
      label="Apply credit"
      aria-label="Apply credit"
      hint={`Credit ${formatCurrency(credit, currency)} available`}
      checked={applyCredit}
      disabled={disabled}
      onChange={onApplyCredit}
    />
  );
}

/**
 * The const assertion keeps the ids as literal types, where plain strings would no longer tell the
 * two modes apart for the compiler.
 */
export const FULFILLMENT_MODES = [
  { id: 'take_now', label: 'Take now' },
  { id: 'deliver_later', label: 'Deliver later' },
] as const;

/**
 * The customer's side of the payment dialog, which acts through the shared checkout. Its controls
 * lock in degrees: processing, a standing sale or a split stops credit and coupon, the first two
 * stop the note, and the fulfilment switch heeds the standing sale but not processing.
 */
export function SaleParty({ checkout }: { checkout: Checkout }) {
  const { payment, named, credit, processing, split, stands } = checkout;
  const { customer } = payment;
  const pauseTill = usePauseTillAction();
  const name = customer ? getCustomerDisplayName(customer) : WALK_IN_CUSTOMER_NAME;
  const partner = useCartStore((cart) => cart.partnerPricing);
  // Read from the same balance as in the account strip, so the hint about paying later is gone
  // whenever the strip shows a debt.
  const owes = readBalance(customer?.credit_balance_cents, named).dueCents > 0;
  const paysLater = checkout.tender === 'on_account' || checkout.tender === 'cod';
  // Cash on delivery counts as paying later too, so neither it nor an account sale is offered this
  // again. The hint and the button add their own conditions: a walk-in who takes the goods now
  // sees only the hint to choose who, and a named customer in debt sees only the button.
  const mayPayLater = checkout.sellsOnAccount && !stands && !checkout.tenderLocked && !paysLater;
  // A warning only: no control in this panel is disabled by it.
  const shortfall = minimumOrderShortfall(partner, payment.amount, payment.currency);
  // With modeLocked the fulfilment switch is disabled only once it stands at deliver_later, so a
  // sale at take_now can still be changed to a delivery.
  return (
    <div className={styles.party}>
      <Pressable
        className={styles.customer}
        aria-label={`Change customer: ${name}`}
        aria-disabled={processing}
        onPress={checkout.pickCustomer}
      >
        {named ? <Avatar name={name} seed={customer?.id} /> : <IconDisc icon="person-add-outline" />}
        <span>
          <b>{name}</b>
          {mayPayLater && !owes && payment.fulfillmentMode === 'take_now' && (
            <small data-listed={named || undefined}>To pay later, choose {named ? 'On account' : 'who'}</small>
          )}
        </span>
        <Icon name="chevron-forward" size={16} />
      </Pressable>
      <PaymentAccountStrip
        named={named}
        balanceCents={customer?.credit_balance_cents}
        currency={payment.currency}
        applyCredit={credit.apply}
        onApplyCredit={credit.setApply}
        disabled={processing || stands || split !== null}
      />
      {mayPayLater && named && (
        <Pressable className={styles.later} aria-disabled={processing} onPress={() => checkout.choose('on_account')}>
          Pay later
        </Pressable>
      )}
      <Segmented
        fullWidth
        className={styles.mode}
        label="Fulfilment"
        options={FULFILLMENT_MODES}
        value={payment.fulfillmentMode}
        disabled={stands || (checkout.modeLocked && payment.fulfillmentMode === 'deliver_later')}
        onChange={checkout.setMode}
      />
      {/* It stays once the payment is in, or the cash tender would slip under a finger that is on its way to it. */}
      {stands && (
        <>
          <p className={styles.stands}>{checkout.paid ? SALE_PAID_MESSAGE : SALE_STANDS_MESSAGE}</p>
          {pauseTill.enabled && (
            <Button fullWidth variant="secondary" title="Serve the next customer" onPress={pauseTill.pause} />
          )}
        </>
      )}
      <OrderNote disabled={processing || stands} />
      <CouponControl checkout={checkout} />
      {partner?.effectiveNotices && (
        <Banner className={styles.notices} title={partner.partnerName}>
          {partner.effectiveNotices}
        </Banner>
      )}
      {shortfall && (
        <Banner className={styles.notices} tone="warning">
          {shortfall}
        </Banner>
      )}
    </div>
  );
}
