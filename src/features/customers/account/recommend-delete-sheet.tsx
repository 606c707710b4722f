import { errorMessage } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { RECOMMEND_DELETE_MIN_REASON, recommendCustomerDelete } from '#services/customers/delete-recommendations.ts';
import type { Customer } from '#services/customers/types.ts';
import { Button, Sheet, showErrorToast, showSuccessToast, showWarningToast, TextArea, useForm } from '#ui/index.ts';

export function RecommendDeleteSheet({ customer, onClose }: { customer: Customer; onClose(): void }) {
  const form = useForm({
    initial: { reason: '' },
    async onSubmit({ reason }) {
      if (customer.is_default) return showWarningToast('The walk-in customer cannot be recommended for delete.');
      if (!(await isOnline())) return showErrorToast('Connect to send a delete recommendation.');
      try {
        await recommendCustomerDelete(customer.store_id, customer.id, reason.trim());
        showSuccessToast('Recommended for delete');
        onClose();
      } catch (error) {
        console.error('[CustomerDetailScreen] Error recommending delete:', error);
        showErrorToast(errorMessage(error, 'Failed to recommend delete'));
      }
    },
  });
  const recommendReady = form.values.reason.trim().length >= RECOMMEND_DELETE_MIN_REASON;
  return (
    <Sheet
      visible
      title="Recommend delete"
      subtitle={customer.name}
      busy={form.busy}
      onClose={onClose}
      onSubmit={() => recommendReady && form.submit()}
      footer={<Button type="submit" title="Send to manager" disabled={!recommendReady} loading={form.busy} />}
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
