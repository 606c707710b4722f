import { formatCurrency } from '#lib/money.ts';
import { showSuccessToast } from '#platform/toast.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import { RecordCustomerPaymentForm, type RecordedPayment } from '../payments/record-customer-payment-form.tsx';

interface TakePaymentProps {
  storeId: string;
  customerId: string;
  currencyCode: string;
  countryCode?: string | null;
  preferredTender?: 'cheque';
  onClose(): void;
}

/** The payment form as the collection screens open it: for the signed-in user, and ending in a toast. */
export function TakePayment({ onClose, ...form }: TakePaymentProps) {
  const userId = useAuthStore((auth) => auth.user?.id);
  function finish({ type, amountCents }: RecordedPayment) {
    const what = `${type === 'cheque' ? 'Cheque' : 'Payment'} of ${formatCurrency(amountCents, form.currencyCode)}`;
    showSuccessToast(amountCents > 0 ? `${what} recorded` : 'Store credit applied');
    onClose();
  }
  return (
    <RecordCustomerPaymentForm {...form} recordedBy={userId} canPrint={false} onRecorded={finish} onCancel={onClose} />
  );
}
