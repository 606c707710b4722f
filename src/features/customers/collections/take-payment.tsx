/*
 * Opens the payment form for one customer and handles what follows a recorded payment: a toast,
 * closing the form and, if asked for, a printed receipt. The payment is already recorded when
 * `finish` runs, so trouble with the receipt ends in a warning and does not touch the payment.
 */
import { attempt } from '#lib/attempt.ts';
import { formatCurrency } from '#lib/money.ts';
import { CLEARS_LATER } from '#lib/trade/money/payment-methods.ts';
import { showSuccessToast, showWarningToast } from '#platform/toast.ts';
import { getCustomerById } from '#services/customers/customer-list.ts';
import { methodLabel } from '#services/sales/payments/policy/methods.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { printAccountReceipt } from '../account/account-paper.ts';
import { RecordCustomerPaymentForm, type RecordedPayment } from '../payments/record-customer-payment-form.tsx';

interface TakePaymentProps {
  storeId: string;
  customerId: string;
  currencyCode: string;
  countryCode?: string | null;
  preferredTender?: 'cheque';
  onClose(): void;
}

/** The payment form as the collection screens open it: for the signed-in user, and ending in a toast or a receipt. */
export function TakePayment({ onClose, ...form }: TakePaymentProps) {
  const userId = useAuthStore((auth) => auth.user?.id);
  async function finish({ type, amountCents, print, creditTx }: RecordedPayment) {
    // Methods that clear later are called by their own name, the others just "Payment".
    const what = `${CLEARS_LATER.includes(type) ? methodLabel(type) : 'Payment'} of ${formatCurrency(amountCents, form.currencyCode)}`;
    // An amount of zero means that no new money came in and only store credit was used.
    showSuccessToast(amountCents > 0 ? `${what} recorded` : 'Store credit applied');
    // The form closes before the receipt is fetched and printed, so the user does not wait for the
    // printer.
    onClose();
    if (!print || !creditTx) return;
    // Read after the payment, so the receipt is not built from a customer loaded before it.
    const customer = await attempt('[collections] Balance not read again:', () => getCustomerById(form.customerId));
    if (customer) await printAccountReceipt(customer, creditTx);
    else showWarningToast('Failed to print receipt');
  }
  return <RecordCustomerPaymentForm {...form} recordedBy={userId} onRecorded={finish} onCancel={onClose} />;
}
