/*
 * Runs two working forms on useForm: a single-page invoice and a three-step wizard. In both, the
 * submit button leads through the schema to onSubmit, and the fields get their props from
 * form.field by name. Nothing is sent anywhere; a toast stands at the end of each path.
 */
import { useState } from 'react';
import * as v from 'valibot';
import { sleep } from '#lib/async.ts';
import { formatCurrency } from '#lib/money.ts';
import { leavePage } from '#platform/navigation.ts';
import {
  Button,
  DatePickerField,
  FormError,
  FormGroup,
  FormScreenLayout,
  KeyValueList,
  MoneyField,
  NumberField,
  showSuccessToast,
  TextField,
  useForm,
  WizardFrame,
} from '../../index.ts';
import { Frame, say } from '../samples.tsx';
import { Specimen } from '../specimen.tsx';

/**
 * Trimming comes before the check for emptiness, so a number made of spaces is refused. An
 * untouched amount is null, which is no number and gives Enter the amount.
 */
const InvoiceSchema = v.object({
  number: v.pipe(v.string(), v.trim(), v.nonEmpty('Enter the invoice number')),
  amount_cents: v.number('Enter the amount'),
  due_on: v.pipe(v.string(), v.nonEmpty('Enter the due date')),
});

function Invoice() {
  const form = useForm({
    initial: { number: '', amount_cents: null as number | null, due_on: '' },
    schema: InvoiceSchema,
    // Receives what the schema describes, so amount_cents is a number here although the form
    // starts it at null.
    async onSubmit(invoice) {
      // A short wait, so that the busy state of the save button can be seen.
      await sleep(400);
      // The key in FormError is a field name, which ties the message to the invoice number.
      // Throwing also skips the success toast.
      if (invoice.number === '1') throw new FormError({ number: 'This invoice is recorded already' });
      showSuccessToast(`${formatCurrency(invoice.amount_cents, 'GHS')} due on ${invoice.due_on}`);
    },
  });
  return (
    <FormScreenLayout
      title="Record an invoice"
      onBack={() => leavePage(say('Left'))}
      onSubmit={form.submit}
      footer={<Button type="submit" size="lg" title="Save invoice" loading={form.busy} />}
    >
      <FormGroup>
        <TextField label="Invoice number" hint="Number 1 is taken" {...form.field('number')} />
        <MoneyField label="Invoice amount" currency="GHS" {...form.field('amount_cents')} />
        <DatePickerField label="Due on" {...form.field('due_on')} />
      </FormGroup>
    </FormScreenLayout>
  );
}

/**
 * The literal keys form the key type of the schemas below, so a step added here without a schema
 * doesn't compile.
 */
const STEPS = [
  { key: 'about', label: 'About' },
  { key: 'price', label: 'Price' },
  { key: 'stock', label: 'Stock' },
] as const;

// Loose, so that a step passes on the answers of the others.
const STEP_SCHEMAS: Record<(typeof STEPS)[number]['key'], v.GenericSchema> = {
  about: v.looseObject({ name: v.pipe(v.string(), v.trim(), v.nonEmpty('Enter a name')) }),
  price: v.looseObject({ price: v.number('Enter the selling price') }),
  stock: v.looseObject({ stock: v.number('Enter a quantity, or skip this step') }),
};

function NewProduct() {
  // Declared before the form because it selects the schema: only the fields of the current step
  // are checked.
  const [step, setStep] = useState<keyof typeof STEP_SCHEMAS>('about');
  const finish = say('Product saved');
  // One form spans all steps, so answers survive moving back and forth, and the summary can read
  // them at any step.
  const form = useForm({
    initial: { name: '', price: null as number | null, stock: null as number | null },
    schema: STEP_SCHEMAS[step],
    // Submitting means moving on: about leads to price, price to stock, and stock finishes. Skip
    // on the last step calls finish directly and so passes by the schema, which would refuse an
    // empty quantity.
    onSubmit: () => (step === 'stock' ? finish() : setStep(step === 'about' ? 'price' : 'stock')),
  });
  // Read for the summary. Stock uses ?? and price compares with null, so a zero is shown as a
  // value and only a missing answer as a dash.
  const { name, price, stock } = form.values;
  return (
    <WizardFrame
      title="New product"
      onBack={say('Left')}
      steps={STEPS}
      current={step}
      onStep={setStep}
      onNext={form.submit}
      nextLabel={step === 'stock' ? 'Finish' : 'Next'}
      onSkip={step === 'stock' ? finish : undefined}
      busy={form.busy}
      summary={
        <KeyValueList
          items={[
            { label: 'Name', value: name || '—' },
            { label: 'Price', value: price === null ? '—' : formatCurrency(price, 'GHS') },
            { label: 'Opening stock', value: stock ?? '—' },
          ]}
        />
      }
    >
      {step === 'about' && <TextField label="Product name" {...form.field('name')} />}
      {step === 'price' && <MoneyField autoFocus label="Selling price" currency="GHS" {...form.field('price')} />}
      {step === 'stock' && <NumberField label="Opening stock" {...form.field('stock')} />}
    </WizardFrame>
  );
}

export default function Forms() {
  return (
    <Specimen title="Forms" about="Errors stand at their fields, and the first has the focus.">
      <Frame label="A form" height={480}>
        <Invoice />
      </Frame>
      <Frame label="A wizard">
        <NewProduct />
      </Frame>
    </Specimen>
  );
}
