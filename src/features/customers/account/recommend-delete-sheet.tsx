/*
 * Collects a reason and sends it as a recommendation to delete a customer, leaving the decision to
 * a manager. Submitting checks the reason, then the customer, then the connection, and only then
 * calls the service. The sheet closes only after a successful send.
 */
import { errorMessage } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { RECOMMEND_DELETE_MIN_REASON, recommendCustomerDelete } from '#services/customers/delete-recommendations.ts';
import type { Customer } from '#services/customers/types.ts';
import {
  Button,
  FormError,
  Sheet,
  showErrorToast,
  showSuccessToast,
  showWarningToast,
  TextArea,
  useForm,
} from '#ui/index.ts';

/**
 * Measures the trimmed text, the same text that is sent, so spaces cannot make up the minimum. The
 * button and the submit handler share this test.
 */
const isReady = (reason: string) => reason.trim().length >= RECOMMEND_DELETE_MIN_REASON;

export function RecommendDeleteSheet({ customer, onClose }: { customer: Customer; onClose(): void }) {
  const form = useForm({
    initial: { reason: '' },
    async onSubmit({ reason }) {
      // The error is keyed by the field's name, so it belongs to the reason and not to the form as
      // a whole.
      if (!isReady(reason)) throw new FormError({ reason: `Write at least ${RECOMMEND_DELETE_MIN_REASON} characters` });
      if (customer.is_default) return showWarningToast('The walk-in customer cannot be recommended for delete.');
      // Asked last because it is the only check that has to wait.
      if (!(await isOnline())) return showErrorToast('Connect to send a delete recommendation.');
      try {
        await recommendCustomerDelete(customer.store_id, customer.id, reason.trim());
        showSuccessToast('Recommended for delete');
        // Stays inside the try, after the send: on failure the sheet remains open with the typed
        // reason, ready for another attempt.
        onClose();
      } catch (error) {
        console.error('[CustomerDetailScreen] Error recommending delete:', error);
        showErrorToast(errorMessage(error, 'Failed to recommend delete'));
      }
    },
  });
  return (
    <Sheet
      visible
      title="Recommend delete"
      subtitle={customer.name}
      busy={form.busy}
      onClose={onClose}
      onSubmit={form.submit}
      footer={
        <Button type="submit" title="Send to manager" unfinished={!isReady(form.values.reason)} loading={form.busy} />
      }
    >
      <TextArea
        label="Reason"
        hint={`At least ${RECOMMEND_DELETE_MIN_REASON} characters. A manager decides.`}
        autoFocus
        {...form.field('reason')}
      />
    </Sheet>
  );
}
