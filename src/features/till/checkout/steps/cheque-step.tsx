import { useRef, useState } from 'react';
import { attempt } from '#lib/attempt.ts';
import { banksForStoreCountry } from '#services/customers/cheque-banks.ts';
import { chequeProblems } from '#services/customers/collect-rules.ts';
import type { ChequeInput } from '#services/sales/payments/types.ts';
import { planFor } from '#services/till/checkout/payment.ts';
import { payByCheque } from '#services/till/checkout/tender-actions.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import { Banner, DatePickerField, FormError, PhotoField, SelectField, TextField, useForm } from '#ui/index.ts';
import { useScanIntoField } from '../../shortcuts/use-scan-into-field.ts';
import { chequePhotoUrl } from './cheque-photo.ts';
import { AmountDue, NextButton, PlainStep, type StepProps } from './step-parts.tsx';
import styles from './steps.module.css';

const EMPTY: ChequeInput = { chequeNumber: '', bankCode: '', photoUrl: null, chequeDate: '', dueDate: '' };

export function ChequeStep({ checkout }: StepProps) {
  const { payment, split, processing } = checkout;
  const country = useAuthStore((auth) => auth.selectedStore?.country_code);
  const banks = banksForStoreCountry([], country);
  const [photoError, setPhotoError] = useState<string | null>(null);
  const plan = planFor(payment, 'cheque');
  const covered = plan.paidByCredit && !split;
  const form = useForm({
    initial: EMPTY,
    onError: checkout.setError,
    onSubmit(cheque) {
      const problems = chequeProblems({ ...cheque, banksCount: banks.length });
      if (!covered && Object.keys(problems).length > 0) throw new FormError(problems);
      return checkout.run((payment) => payByCheque(payment, { form: cheque, banksCount: banks.length, split }));
    },
  });
  const { values } = form;

  const fields = useRef<HTMLDivElement>(null);
  useScanIntoField(fields, values, (before) => {
    form.set(before);
    checkout.setError('That looks like a barcode. Close this to add more items.');
  });

  async function attach([file]: [File, ...File[]]) {
    const photoUrl = await attempt('[PaymentCheckout] Could not read the cheque photo', () => chequePhotoUrl(file));
    setPhotoError(photoUrl ? null : 'This picture could not be read');
    form.set({ photoUrl });
  }

  const next = (
    <NextButton
      checkout={checkout}
      title={covered ? 'Complete with credit' : 'Record cheque'}
      detail={covered ? undefined : 'Stays due until the cheque clears'}
      autoFocus={covered}
      onPress={form.submit}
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
            {...form.field('chequeNumber')}
          />
          <SelectField
            label="Bank"
            options={banks.map(({ code, name }) => ({ id: code, label: name }))}
            {...form.field('bankCode')}
          />
          <DatePickerField
            label="Cheque date"
            readOnly={processing}
            {...form.field('chequeDate')}
            // Most cheques are due on their own date.
            onChange={(chequeDate) =>
              form.set({ chequeDate, ...(values.dueDate === values.chequeDate && { dueDate: chequeDate }) })
            }
          />
          <DatePickerField label="Due date" readOnly={processing} {...form.field('dueDate')} />
          <PhotoField
            label="Photo (optional)"
            className={styles.photo}
            src={values.photoUrl}
            error={photoError}
            onPick={attach}
            onRemove={() => form.set({ photoUrl: null })}
          />
        </div>
      )}
    </PlainStep>
  );
}
