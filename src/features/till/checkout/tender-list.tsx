/*
 * Lists the ways to pay and hands the chosen one to the checkout, by press, by digit or by Alt
 * with a digit. Cash on delivery stands apart: its row books the order at once, while the others
 * only open their step. The processing flag and the tender lock on the checkout decide which rows
 * can still be used.
 */
import { type RefObject, useEffect, useEffectEvent, useRef } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { formatCurrency } from '#lib/money.ts';
import { BY_PROVIDER, type PaymentMethodId } from '#lib/trade/money/payment-methods.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import type { PaymentMethod } from '#services/sales/payments/policy/methods.ts';
import { chargeOf } from '#services/till/checkout/payment.ts';
import { bookCashOnDelivery } from '#services/till/checkout/tender-actions.ts';
import { paymentTenderLabel } from '#services/till/checkout/tender-list.ts';
import { cx, Icon, type IconName, KeyHint, Pressable, Spinner, Text } from '#ui/index.ts';
import { isInOtherDialog, usePaymentDigitShortcuts } from '../shortcuts/use-shortcut.ts';
import styles from './payment-checkout.module.css';
import { useSinglePress } from './single-press.ts';
import type { Checkout } from './use-checkout.ts';

/**
 * The hint is what a screen reader gets as the description. Without one, as for cod, the method's
 * own description is used.
 */
export const TENDER_LOOKS: Record<PaymentMethodId, { icon: IconName; hint?: string }> = {
  cash: { icon: 'cash-outline', hint: 'Enter amount received' },
  card: { icon: 'card-outline', hint: 'Card details on next step' },
  mobile_money: { icon: 'phone-portrait-outline', hint: 'Mobile money on next step' },
  on_account: { icon: 'book-outline', hint: 'Charge customer account' },
  cheque: { icon: 'document-text-outline', hint: 'Enter cheque details' },
  cod: { icon: 'checkmark-circle-outline' },
};

/** In a field a digit is an amount, so with Alt it chooses a tender from anywhere. */
function useAltDigits(handler: (index: number) => void, within: RefObject<Element | null>): void {
  // Sees the handler of the latest render, so the window listener can be attached once and still
  // choose from the current tenders.
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    // Reads the physical key, because with Alt held some layouts report another character in
    // event.key. Zero and the number pad do not match.
    const digit = /^Digit([1-9])$/.exec(event.code)?.[1];
    // Ctrl is left out because Windows reports AltGr as Ctrl with Alt, and that combination types
    // characters.
    if (!digit || !event.altKey || event.ctrlKey || isInOtherDialog(event.target, within)) return;
    event.preventDefault();
    // Digits count from one and tenders from zero, so Alt 1 asks for index 0.
    handler(Number(digit) - 1);
  });
  useEffect(() => {
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, []);
}

export function TenderList({ checkout }: { checkout: Checkout }) {
  const { tenders, tender, tenderLocked, processing, payment } = checkout;
  const { isOnline } = useNetworkStatus();
  const { can } = usePermission();
  const list = useRef<HTMLDivElement>(null);
  // A digit beyond the end of the list finds no tender and does nothing.
  const chooseAt = (index: number) => tenders[index] && checkout.choose(tenders[index].id);
  // With cash chosen a bare digit belongs to the amount, so the shortcut is told that digits are
  // being typed. Alt still switches tender then.
  usePaymentDigitShortcuts(chooseAt, { within: list, allowInEditable: true, digitsAreTyped: tender === 'cash' });
  useAltDigits(chooseAt, list);
  // Books without a confirm step in between, so the press goes through the single-press guard.
  const bookDelivery = useSinglePress(() => checkout.run(bookCashOnDelivery));

  // Attributes common to both sorts of row. While a sale is processing, rows are only marked
  // aria-disabled. A method that is switched off, or any but the chosen one under a lock, is truly
  // disabled.
  const shared = ({ id, enabled, description }: PaymentMethod) => ({
    'aria-pressed': id === tender,
    'aria-description': TENDER_LOOKS[id].hint ?? description,
    'aria-disabled': processing,
    disabled: !enabled || (tenderLocked && id !== tender),
  });
  // Cash on delivery is drawn on its own below these, under "Or complete now" when there are other
  // rows.
  const rows = tenders.filter(({ id }) => id !== 'cod');
  // Once it is chosen, the step beside the list books it.
  const direct = tender !== 'cod' && tenders.find(({ id }) => id === 'cod');
  // As a new outlet starts.
  const takesNoWallet = !tenders.some(({ id }) => BY_PROVIDER.includes(id));

  return (
    <div ref={list} className={styles.tenders}>
      {rows.map((method, index) => (
        <Pressable
          key={method.id}
          {...shared(method)}
          className={cx(styles.tender, method.id === 'cash' && styles.cash)}
          onPress={() => checkout.choose(method.id)}
        >
          <Icon name={TENDER_LOOKS[method.id].icon} size={24} />
          <span>
            {method.name}
            <small>{method.description}</small>
          </span>
          <KeyHint>{`Alt ${index + 1}`}</KeyHint>
          <Icon name="chevron-forward" size={18} className={styles.arrow} />
        </Pressable>
      ))}
      {direct && rows.length > 0 && <p className={styles.or}>Or complete now</p>}
      {direct && (
        <Pressable
          {...shared(direct)}
          data-next={(tender === null && isOnline) || undefined}
          className={cx(styles.tender, styles.direct)}
          onClick={bookDelivery}
        >
          {processing ? <Spinner label="Working" /> : <Icon name={TENDER_LOOKS.cod.icon} size={24} />}
          <span>
            Create CoD order
            <small className={styles.meaning}>{paymentTenderLabel('cod')}</small>
            <small>{isOnline ? 'Goes straight to receipt' : 'Requires internet'}</small>
            <span className="num">{formatCurrency(chargeOf(payment), payment.currency)}</span>
          </span>
        </Pressable>
      )}
      {takesNoWallet && can('settings', 'update') && (
        <Text as="p" variant="sm" tone="muted">
          To take mobile money or cards, switch them on in Outlet settings, under Payments.
        </Text>
      )}
    </div>
  );
}
