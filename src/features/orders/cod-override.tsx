/*
 * Collects the reason for handing over an order that isn't fully paid, either as a card within a
 * page or as a sheet. Both get their field, button and submit handler from one hook, so the
 * wording and the length rule stay the same in each. The caller receives the reason through
 * `onSubmit` and reports progress back through `busy`.
 */
import {
  COD_OVERRIDE_MAX_REASON_LENGTH,
  COD_OVERRIDE_MIN_REASON_LENGTH,
  COD_UNPAID_DELIVERY_MESSAGE,
} from '#lib/trade/orders/unpaid-handover.ts';
import { Button, Card, FormError, Sheet, Stack, Text, TextField, useForm } from '#ui/index.ts';

interface CodOverrideProps {
  owedLabel?: string | null;
  busy: boolean;
  onSubmit(reason: string): void;
}

function useReason({ owedLabel, busy, onSubmit }: CodOverrideProps) {
  // Measures the trimmed text, so a reason made only of spaces is too short.
  const isTooShort = (reason: string) => reason.trim().length < COD_OVERRIDE_MIN_REASON_LENGTH;
  const form = useForm({
    initial: { reason: '' },
    onSubmit({ reason }) {
      // Throwing puts the message on the reason field and keeps a short reason from reaching the
      // caller.
      if (isTooShort(reason)) throw new FormError({ reason: 'Write why it was handed over unpaid' });
      onSubmit(reason);
    },
  });
  return {
    field: {
      label: 'Reason for marking delivered unpaid',
      hint: `Override: ${owedLabel ?? 'the unpaid amount'} stays on the customer's Due. Your reason is saved and can't be edited.`,
      maxLength: COD_OVERRIDE_MAX_REASON_LENGTH,
      ...form.field('reason'),
    },
    button: { title: 'Mark delivered (override)', disabled: busy, unfinished: isTooShort(form.values.reason) },
    // Does nothing while a save is running, so a second submit can't send the reason twice. A
    // short reason does go through to the form, which is where its error is raised.
    submit: () => busy || form.submit(),
  };
}

/** Within an order's page. */
export function CodOverrideCard(props: CodOverrideProps) {
  const { field, button, submit } = useReason(props);
  return (
    <Card>
      <Stack gap="sm">
        <TextField {...field} />
        <Button variant="secondary" {...button} onPress={submit} />
      </Stack>
    </Card>
  );
}

interface CodOverrideReasonModalProps extends CodOverrideProps {
  visible: boolean;
  onCancel(): void;
}

/**
 * Takes out only `onCancel`; the rest goes to the hook.
 */
function ReasonSheet({ onCancel, ...props }: CodOverrideReasonModalProps) {
  const { busy } = props;
  const { field, button, submit } = useReason(props);
  return (
    <Sheet
      visible
      title="Not fully paid"
      busy={busy}
      onClose={onCancel}
      onSubmit={submit}
      footer={
        <>
          <Button title="Cancel" variant="secondary" disabled={busy} onPress={onCancel} />
          <Button type="submit" loading={busy} {...button} />
        </>
      }
    >
      <Stack gap="md">
        <Text as="p">{COD_UNPAID_DELIVERY_MESSAGE}</Text>
        <TextField autoFocus {...field} />
      </Stack>
    </Sheet>
  );
}

/** Mounted afresh each time, so that no reason is carried over to another order. */
export const CodOverrideReasonModal = (props: CodOverrideReasonModalProps) =>
  props.visible && <ReasonSheet {...props} />;
