import { useRef, useState } from 'react';
import { attempt } from '#lib/attempt.ts';
import { banksForStoreCountry } from '#services/customers/cheque-banks.ts';
import type { ChequeInput } from '#services/sales/payments/types.ts';
import { planFor } from '#services/till/checkout/payment.ts';
import { payByCheque } from '#services/till/checkout/tender-actions.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import { Banner, DatePickerField, PhotoField, SelectField, TextField } from '#ui/index.ts';
import { useScanIntoField } from '../../shortcuts/use-scan-into-field.ts';
import { chequePhotoUrl } from './cheque-photo.ts';
import { AmountDue, NextButton, PlainStep, type StepProps } from './step-parts.tsx';
import styles from './steps.module.css';

const EMPTY: ChequeInput = { chequeNumber: '', bankCode: '', photoUrl: null, chequeDate: '', dueDate: '' };

export function ChequeStep({ checkout }: StepProps) {
  const { payment, split, processing } = checkout;
  const country = useAuthStore((auth) => auth.selectedStore?.country_code);
  const banks = banksForStoreCountry([], country);
  const [form, setForm] = useState(EMPTY);
  const [photoError, setPhotoError] = useState<string | null>(null);
  const change = (patch: Partial<ChequeInput>) => setForm((form) => ({ ...form, ...patch }));
  const plan = planFor(payment, 'cheque');
  const covered = plan.paidByCredit && !split;

  const fields = useRef<HTMLDivElement>(null);
  useScanIntoField(fields, form, (before) => {
    setForm(before);
    checkout.setError('That looks like a barcode. Close this to add more items.');
  });

  async function attach([file]: [File, ...File[]]) {
    const photoUrl = await attempt('[PaymentCheckout] Could not read the cheque photo', () => chequePhotoUrl(file));
    setPhotoError(photoUrl ? null : 'This picture could not be read');
    change({ photoUrl });
  }

  const next = (
    <NextButton
      checkout={checkout}
      title={covered ? 'Complete with credit' : 'Record cheque'}
      detail={covered ? undefined : 'Stays due until the cheque clears'}
      autoFocus={covered}
      onPress={() => checkout.run((payment) => payByCheque(payment, { form, banksCount: banks.length, split }))}
    />
  );

  return (
    <PlainStep checkout={checkout} foot={next}>
      <AmountDue
        checkout={checkout}
        label="Cheque for"
        credit={split?.creditApplied ?? plan.creditAppliedCents}
        cash={split?.cashReceived}
      />
      {covered ? (
        <Banner tone="success">Store credit covers this sale. No cheque is needed.</Banner>
      ) : (
        <div ref={fields} className={styles.form}>
          <TextField
            label="Cheque number"
            inputMode="numeric"
            autoFocus
            readOnly={processing}
            value={form.chequeNumber}
            onChange={(chequeNumber) => change({ chequeNumber })}
          />
          <SelectField
            label="Bank"
            options={banks.map(({ code, name }) => ({ id: code, label: name }))}
            value={form.bankCode}
            onChange={(bankCode) => change({ bankCode })}
          />
          <DatePickerField
            label="Cheque date"
            readOnly={processing}
            value={form.chequeDate}
            // Most cheques are due on their own date.
            onChange={(chequeDate) =>
              change({ chequeDate, ...(form.dueDate === form.chequeDate && { dueDate: chequeDate }) })
            }
          />
          <DatePickerField
            label="Due date"
            readOnly={processing}
            value={form.dueDate}
            onChange={(dueDate) => change({ dueDate })}
          />
          <PhotoField
            label="Photo (optional)"
            className={styles.photo}
            src={form.photoUrl}
            error={photoError}
            onPick={attach}
            onRemove={() => change({ photoUrl: null })}
          />
        </div>
      )}
    </PlainStep>
  );
}
