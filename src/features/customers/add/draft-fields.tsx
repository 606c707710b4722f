// The fields that adding and editing a customer share.
import { formatAmount } from '#lib/money.ts';
import { parseCreditLimitInput } from '#services/customers/collecting/credit-limit.ts';
import type { CustomerDraft, CustomerText } from '#services/customers/form/inputs.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import { type Form, Grid, MoneyField, TextArea, TextField } from '#ui/index.ts';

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
  const currency = useAuthStore((auth) => auth.selectedStore?.currency_code);
  return (
    <Grid min={200}>
      <MoneyField
        label="Credit limit"
        placeholder="No limit"
        currency={currency}
        value={parseCreditLimitInput(form.values.creditLimit)}
        onChange={(cents) => form.set({ creditLimit: cents === null ? '' : formatAmount(cents) })}
      />
      <TextField
        label="Payment terms"
        placeholder="None"
        inputMode="numeric"
        suffix="days"
        value={form.values.termsDays}
        onChange={(termsDays) => /^\d{0,4}$/.test(termsDays) && form.set({ termsDays })}
      />
    </Grid>
  );
}
