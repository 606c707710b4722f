// @vitest-environment happy-dom
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { CustomerDraft } from '#services/customers/form/inputs.ts';
import { CreditFields } from './draft-fields.tsx';

// React reads this global to know that updates are expected to run inside act; without it, it logs
// warnings.
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

/**
 * Written on each render of Credit, which lets the test read the state from outside React.
 */
let saved: number | null;

function Credit() {
  const [values, setValues] = useState({ creditLimitCents: null, termsDays: null } as CustomerDraft);
  saved = values.creditLimitCents;
  const set = (changes: Partial<CustomerDraft>) => setValues({ ...values, ...changes });
  return <CreditFields form={{ values, set, errorAt: () => ({ error: undefined, 'data-form': '' }) }} />;
}

test.each([
  ['500,00', '500,00', 50_000],
  ['1 000', '1 000', 100_000],
  ['12.5', '12.5', 1250],
  ['', '', null],
])('a credit limit typed as "%s" reads %s, and that is saved', async (typed, shown, cents) => {
  const host = document.body.appendChild(document.createElement('div'));
  await act(async () => createRoot(host).render(<Credit />));
  // The credit limit is the first input in CreditFields; putting another before it would make the
  // test type into the wrong one.
  const [field] = host.querySelectorAll('input');
  if (!field) throw new Error('No field');
  // Uses the prototype's setter because React tracks the value on the element itself: after a
  // plain assignment it would see no change and skip onChange.
  await act(async () => {
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, typed);
    field.dispatchEvent(new InputEvent('input', { bubbles: true }));
  });
  expect([field.value, saved]).toEqual([shown, cents]);
});
