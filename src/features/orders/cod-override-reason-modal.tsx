/*
 * Asks for a written reason before an order that isn't fully paid is marked delivered. The form
 * lives in an inner sheet that exists only while `visible` is true, and the reason goes to the
 * caller through `onSubmit`, which does the actual saving.
 */
import {
  COD_OVERRIDE_MAX_REASON_LENGTH,
  COD_OVERRIDE_MIN_REASON_LENGTH,
  COD_UNPAID_DELIVERY_MESSAGE,
} from '#services/customers/collecting/cod-rules.ts';
import { Button, Sheet, Stack, Text, TextField, useForm } from '#ui/index.ts';

interface CodOverrideReasonModalProps {
  visible: boolean;
  /**
   * When null or left out, the hint says "the unpaid amount" instead.
   */
  owedLabel?: string | null;
  busy: boolean;
  onCancel(): void;
  onSubmit(reason: string): void;
}

function ReasonSheet({ owedLabel, busy, onCancel, onSubmit }: CodOverrideReasonModalProps) {
  const form = useForm({ initial: { reason: '' }, onSubmit: ({ reason }) => onSubmit(reason) });
  // Spaces at either end don't count towards the minimum, though the reason is passed on as typed.
  // The sheet's own submit tests this too, so it can't get round the disabled button.
  const isReady = !busy && form.values.reason.trim().length >= COD_OVERRIDE_MIN_REASON_LENGTH;
  return (
    <Sheet
      visible
      title="Not fully paid"
      busy={busy}
      onClose={onCancel}
      onSubmit={() => isReady && form.submit()}
      footer={
        <>
          <Button title="Cancel" variant="secondary" disabled={busy} onPress={onCancel} />
          <Button type="submit" title="Mark delivered (override)" loading={busy} disabled={!isReady} />
        </>
      }
    >
      <Stack gap="md">
        <Text as="p">{COD_UNPAID_DELIVERY_MESSAGE}</Text>
        <TextField
          autoFocus
          label="Reason for marking delivered unpaid"
          hint={`Override: ${owedLabel ?? 'the unpaid amount'} stays on the customer's Due. Your reason is saved and can't be edited.`}
          maxLength={COD_OVERRIDE_MAX_REASON_LENGTH}
          {...form.field('reason')}
        />
      </Stack>
    </Sheet>
  );
}

/** Mounted afresh each time, so that no reason is carried over to another order. */
export const CodOverrideReasonModal = (props: CodOverrideReasonModalProps) =>
  props.visible && <ReasonSheet {...props} />;
