// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Customer } from '#services/customers/types.ts';
import { useStoreCredit } from './use-store-credit.ts';

// React looks at this global flag and warns about `act` calls when it is not set.
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

/**
 * Nothing empties this list during the test, so the last check sees every amount told since the
 * first render.
 */
const told: number[] = [];
let credit: ReturnType<typeof useStoreCredit>;

function Sheet({ customer }: { customer: Customer }) {
  credit = useStoreCredit(customer, 5733, (dueCents) => told.push(dueCents));
  return null;
}

test('credit that another till spends or adds is told with what is left to pay; the cashier’s own choice is not', async () => {
  const root = createRoot(document.createElement('div'));
  onTestFinished(() => act(() => root.unmount()));
  // Each call makes a new customer object even for the same id and balance, which is how the hook
  // tells fresh data from a mere redraw.
  const open = (id: string, balance: number) =>
    act(async () => root.render(<Sheet customer={{ id, credit_balance_cents: balance } as Customer} />));

  await open('ama', -4600);
  await act(async () => credit.setApply(false));
  await act(async () => credit.setApply(true));
  await open('ama', -4600);
  await open('kofi', -1000);
  await open('ama', -4600);
  expect(told).toEqual([]);

  // A negative balance is credit. At 0 none of it is applied and 5733 stays due; at -1000 the
  // customer pays 5733 - 1000 = 4733.
  await open('ama', 0);
  await open('ama', -1000);
  expect(told).toEqual([5733, 4733]);
});
