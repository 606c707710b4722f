// The fields that adding and editing a customer share.
import type { ComponentProps } from 'react';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { bookColumn } from '#services/customers/book-columns.ts';
import type { CustomerText } from '#services/customers/customer-texts.ts';
import type { CustomerDraft } from '#services/customers/form/inputs.ts';
import { type Form, Grid, MoneyField, NumberField, TextArea, TextField } from '#ui/index.ts';

export interface DraftForm extends Pick<Form<CustomerDraft>, 'values' | 'errorAt'> {
  set(changes: Partial<CustomerDraft>): void;
}

/**
 * Settings for single-line fields only; a text with lines becomes a TextArea and does not receive
 * them.
 */
type Look = Pick<ComponentProps<typeof TextField>, 'autoCapitalize' | 'inputMode'>;

/** Where the form has each plain text, in the order of the fields. */
const FIELDS: Record<CustomerText, { among: 'place' | 'rest'; lines?: number } & Look> = {
  town: { among: 'place', autoCapitalize: 'words' },
  address: { among: 'place' },
  email: { among: 'rest', inputMode: 'email', autoCapitalize: 'none' },
  notes: { among: 'rest', lines: 2 },
};

/**
 * Builds the fields of one group from FIELDS, so a text added there appears in the form without
 * changes here. Object.keys keeps the order in which the entries are written.
 */
function textFields(form: DraftForm, place: 'place' | 'rest') {
  const names = (Object.keys(FIELDS) as CustomerText[]).filter((name) => FIELDS[name].among === place);
  return names.map((name) => {
    // Takes among and lines out, so that what remains in look can be spread onto a TextField
    // without stray props.
    const { among: _, lines, ...look } = FIELDS[name];
    const field = {
      label: bookColumn(name).header,
      ...form.errorAt(name),
      value: form.values[name],
      // The computed key makes each change touch its own text alone; merging it into the draft is
      // left to the form's set.
      onChange: (text: string) => form.set({ [name]: text }),
    };
    return lines ? <TextArea key={name} rows={lines} {...field} /> : <TextField key={name} {...look} {...field} />;
  });
}

export const PlaceFields = ({ form }: { form: DraftForm }) => <Grid min={200}>{textFields(form, 'place')}</Grid>;

export const OtherTextFields = ({ form }: { form: DraftForm }) => textFields(form, 'rest');

/**
 * Both values may be null, meaning no limit and no terms, and the placeholders say so. The limit
 * is held in cents: 12.5 typed is kept as 1250.
 */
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
