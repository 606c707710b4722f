/*
 * Asks for an amount and an optional reason, and submits them as a fiscal credit note against one
 * sale. A refused or failed request leaves the sheet open with what was typed. After success the
 * sheet closes first, then the host is told, and last the user.
 */
import { useState } from 'react';
import { newSyncUuid } from '#lib/ids.ts';
import { showInfo } from '#platform/alerts.ts';
import { createFiscalCreditNote, fiscalApiError } from '#services/sales/fiscal/fiscal-service.ts';
import { Button, MoneyField, Sheet, Stack, TextField, useForm } from '#ui/index.ts';

interface CreditNoteSheetProps {
  storeId: string;
  saleId: string;
  currency: string;
  onClose(): void;
  onSubmitted?(): void;
}

function tellFailure(error: unknown): void {
  const { code, message } = fiscalApiError(error);
  // This one code gets advice on what to do instead; other failures show the message they came
  // with.
  if (code !== 'VOID_WHOLE_SALE_FORBIDDEN') showInfo('Credit note failed', message);
  else
    showInfo(
      'Use a goods-back return',
      'A credit note cannot cover the whole invoice. Use the existing POS return flow for goods back.',
    );
}

export function CreditNoteSheet({ storeId, saleId, currency, onClose, onSubmitted }: CreditNoteSheetProps) {
  // Made once for each mounting of the sheet, so pressing submit again after a failure sends the
  // same key and not a second request of its own.
  const [idempotencyKey] = useState(newSyncUuid);
  const form = useForm({
    initial: { amountCents: null as number | null, reason: '' },
    async onSubmit({ amountCents, reason }) {
      // Null, zero and negative amounts stop here, before anything is sent.
      if (!amountCents || amountCents < 0)
        return showInfo('Amount', 'Enter a credit amount less than the remaining invoice.');
      try {
        await createFiscalCreditNote({
          storeId,
          saleId,
          amountCents,
          reason: reason.trim() || undefined,
          idempotencyKey,
        });
      } catch (error) {
        return tellFailure(error);
      }
      onClose();
      onSubmitted?.();
      showInfo('Credit note', 'Amount adjustment submitted for EVAT stamping.');
    },
  });
  return (
    <Sheet
      visible
      title="Credit note"
      subtitle="Lowers the stamped invoice. No goods come back."
      busy={form.busy}
      onClose={onClose}
      onSubmit={form.submit}
      footer={<Button type="submit" title="Submit credit note" fullWidth loading={form.busy} />}
    >
      <Stack>
        <MoneyField autoFocus label="Amount" currency={currency} {...form.field('amountCents')} />
        <TextField label="Reason" hint="Optional" {...form.field('reason')} />
      </Stack>
    </Sheet>
  );
}
