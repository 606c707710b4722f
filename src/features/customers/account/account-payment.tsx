/*
 * Shows the payment form for one customer and decides what follows once it reports a recorded
 * payment. `finish` closes the form, settles the balance for the receipt, shows a toast, and then
 * prints, goes back to the hub or offers a receipt. The recording itself is left to the form.
 */
import { attempt } from '#lib/attempt.ts';
import { CLEARS_LATER, type PaymentEntry } from '#lib/trade/money/payment-methods.ts';
import { router } from '#platform/navigation.ts';
import type { CustomerProfile } from '#services/customers/account/profile.ts';
import { getCustomerById } from '#services/customers/customer-list.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { showAlert, showSuccessToast } from '#ui/index.ts';
import { RecordCustomerPaymentForm, type RecordedPayment } from '../payments/record-customer-payment-form.tsx';
import { printAccountReceipt } from './account-paper.ts';
import { CUSTOMER_DETAIL_HUB_BACK_FALLBACK } from './detail-href.ts';

interface AccountPaymentProps {
  profile: Pick<CustomerProfile, 'customer' | 'viewerId'>;
  currencyCode: string;
  visitId?: string | null;
  /** Paid before the oldest. */
  firstSaleId?: string;
  returnToHub?: boolean;
  onChanged?(): void;
  onClose(): void;
}

/**
 * Keyed by PaymentEntry in full, so a new kind of payment does not compile until it has words
 * here.
 */
const TOASTS: Record<PaymentEntry, string> = {
  cheque: 'Cheque recorded — Due unchanged until a manager or owner clears it',
  mobile_money: 'MoMo paid — held in escrow',
  payment: 'Customer account updated',
};

export function AccountPayment({
  profile,
  currencyCode,
  visitId,
  firstSaleId,
  returnToHub,
  onChanged,
  onClose,
}: AccountPaymentProps) {
  const { customer, viewerId } = profile;
  const countryCode = useAuthStore((auth) => auth.selectedStore?.country_code);

  async function finish({ type, amountCents, print, creditTx }: RecordedPayment) {
    // Comes before the first await, so the form does not stay open for a second submit while the
    // balance is read.
    onClose();
    const clearsLater = CLEARS_LATER.includes(type);
    const fresh = await attempt('[CustomerDetailScreen] Balance not read again:', () => getCustomerById(customer.id));
    // Without a fresh balance it is reckoned from the one at hand: 5000 less a payment of 2000
    // gives 3000. A kind that clears later takes nothing off yet and leaves 5000.
    const balance = fresh?.credit_balance_cents ?? customer.credit_balance_cents - (clearsLater ? 0 : amountCents);
    // Undefined without a transaction, so there is then nothing to print and the alert has no
    // print button.
    const printReceipt = creditTx && (() => printAccountReceipt(customer, creditTx, balance));
    showSuccessToast(amountCents > 0 ? TOASTS[type] : 'Store credit applied');
    onChanged?.();
    // Awaited, so that printing is over before the hub replaces this page.
    if (print) await printReceipt?.();
    if (returnToHub) return router.replace(CUSTOMER_DETAIL_HUB_BACK_FALLBACK);
    // The alert speaks of money received, which does not fit a payment that clears later or store
    // credit alone. After printing, its offer of a receipt would be a repeat.
    if (clearsLater || print || amountCents === 0) return;
    showAlert('Received', 'Money recorded on the customer account.', [
      { text: 'Done', style: 'cancel', look: 'default' },
      ...(printReceipt ? [{ text: 'Print receipt', look: 'cancel' as const, onPress: printReceipt }] : []),
    ]);
  }

  return (
    <RecordCustomerPaymentForm
      currencyCode={currencyCode}
      countryCode={countryCode}
      firstSaleId={firstSaleId}
      visitId={visitId}
      customerId={customer.id}
      storeId={customer.store_id}
      customerName={customer.name}
      recordedBy={viewerId}
      onRecorded={finish}
      onCancel={onClose}
    />
  );
}
