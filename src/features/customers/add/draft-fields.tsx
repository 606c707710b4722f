// The fields that adding and editing a customer share.
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import type { CustomerDraft, CustomerText } from '#services/customers/form/inputs.ts';
import { type Form, Grid, MoneyField, NumberField, TextArea, TextField } from '#ui/index.ts';

export interface DraftForm extends Pick<Form<CustomerDraft>, 'values' | 'errorAt'> {
  set(changes: Partial<CustomerDraft>): void;
}

const LABELS: Record<CustomerText, string> = { town: 'Town', address: 'Address', email: 'Email', notes: 'Notes' };

const textOf = (form: DraftForm, name: CustomerText) => ({
  label: LABELS[name],
  ...form.errorAt(name),
  value: form.values[name],
  onChange: (text: string) => form.set({ [name]: text }),
});

export const PlaceFields = ({ form }: { form: DraftForm }) => (
  <Grid min={200}>
    <TextField autoCapitalize="words" {...textOf(form, 'town')} />
    <TextField {...textOf(form, 'address')} />
  </Grid>
);

export const EmailAndNotesFields = ({ form }: { form: DraftForm }) => (
  <>
    <TextField inputMode="email" autoCapitalize="none" {...textOf(form, 'email')} />
    <TextArea rows={2} {...textOf(form, 'notes')} />
  </>
);

export function CreditFields({ form }: { form: DraftForm }) {
  const currency = useTillCurrency();
  return (
    <Grid min={200}>
      <MoneyField
        label="Credit limit"
        placeholder="No limit"
        currency={currency}
        {...form.errorAt('creditLimitCents')}
        value={form.values.creditLimitCents}
        onChange={(creditLimitCents) => form.set({ creditLimitCents })}
      />
      <NumberField
        label="Payment terms"
        placeholder="None"
        suffix="days"
        maxLength={4}
        {...form.errorAt('termsDays')}
        value={form.values.termsDays}
        onChange={(termsDays) => form.set({ termsDays })}
      />
    </Grid>
  );
}
