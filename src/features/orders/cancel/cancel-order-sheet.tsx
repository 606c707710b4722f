/*
 * Asks for a reason before an order is cancelled and shows beforehand what happens to the money.
 * The preview is read from local data and put into words for the banner, and the same preview goes
 * to onConfirm with the checked reason. The cancelling itself is left to the parent, which reports
 * back through busy and error.
 */
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { loadOrderCancelMoneyPreview } from '#services/sales/cancellation/cancel-order.ts';
import {
  type CancelMoney,
  cancelMoneyLines,
  GIVE_CHEQUE_BACK,
  ORDER_CANCEL_REASON_MAX,
  validateCancelReason,
} from '#services/sales/cancellation/cancel-words.ts';
import { partOffDebt, thenOwes } from '#services/sales/money-back/words.ts';
import { Banner, Button, FormError, Sheet, Spinner, Stack, Text, TextField, useForm } from '#ui/index.ts';
import { FeeTaken } from './fee-taken.tsx';

interface CancelOrderSheetProps {
  orderLabel: string;
  storeId: string;
  saleId: string;
  customerName: string | null;
  formatMoney(cents: number): string;
  busy: boolean;
  error: string | null;
  onClose(): void;
  /**
   * The plan is the preview that the sheet had loaded, or null when it had none.
   */
  onConfirm(reason: string, plan: CancelMoney | null): void;
}

export function CancelOrderSheet({ saleId, busy, onClose, ...props }: CancelOrderSheetProps) {
  const preview = useLocalQuery((db) => loadOrderCancelMoneyPreview(saleId, db), [saleId]);
  const plan = preview.data ?? null;
  const { headline, detail } = cancelMoneyLines(plan, props.formatMoney, props.customerName);
  // Without a plan this stays null, and the banner leaves its sentence out.
  const paysDebt = plan && partOffDebt(plan.storeCreditCents, plan.otherDebtCents, props.formatMoney);
  const owes = thenOwes(plan?.owesCents, props.formatMoney);
  const form = useForm({
    initial: { reason: '' },
    onSubmit(values) {
      const checked = validateCancelReason(values.reason);
      // Tied to the reason field by its key, so the message belongs to that field and not to the
      // sheet as a whole. Throwing also ends the submit, so onConfirm isn't reached.
      if (!checked.ok) throw new FormError({ reason: checked.message });
      // While the preview loads, plan is still null, and confirming would pass that null on as if
      // it were the result. The reason is checked first, so a bad one is reported even during
      // loading. What is passed on is the reason as validateCancelReason returned it, not the raw
      // text of the field.
      if (!preview.loading) props.onConfirm(checked.reason, plan);
    },
  });
  return (
    <Sheet
      visible
      title={`Cancel ${props.orderLabel}?`}
      busy={busy}
      onClose={onClose}
      onSubmit={form.submit}
      footer={
        <>
          <Button variant="secondary" title="Keep order" disabled={busy} onPress={onClose} />
          <Button type="submit" variant="danger" title="Cancel order" disabled={preview.loading} loading={busy} />
        </>
      }
    >
      <Stack>
        {preview.loading && <Spinner />}
        {headline && (
          <Banner title={headline} icon="wallet-outline">
            {paysDebt && <p>{paysDebt}.</p>}
            {detail && <p>{detail}</p>}
            {plan && plan.chequeCents > 0 && <p>{GIVE_CHEQUE_BACK}</p>}
            {owes && <p>{owes}</p>}
            <p>No cash is handed back. Items go back into stock.</p>
          </Banner>
        )}
        <FeeTaken storeId={props.storeId} saleId={saleId} formatMoney={props.formatMoney} />
        <Text as="p" tone="muted">
          {!headline && !preview.loading && 'The customer has not paid. '}
          The order leaves the open queue and stays under Cancelled. This cannot be undone.
        </Text>
        <TextField
          autoFocus
          label="Reason"
          maxLength={ORDER_CANCEL_REASON_MAX}
          readOnly={busy}
          {...form.field('reason')}
        />
        {props.error && <Banner tone="danger">{props.error}</Banner>}
      </Stack>
    </Sheet>
  );
}
