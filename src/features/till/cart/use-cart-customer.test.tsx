// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { getCustomerById } from '#services/customers/customer-list.ts';
import type { Customer } from '#services/customers/types.ts';
import { setCheckout } from '#services/till/cart/prices.ts';
import { resetTill } from '#tests/sample-cart.ts';
import { useCartCustomer } from './use-cart-customer.ts';

// With `spy` the module keeps its real functions, and only the calls prepared below are answered
// differently.
vi.mock('#services/customers/customer-list.ts', { spy: true });
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

/**
 * Gets one entry per render, so the last entry is what the screen ended on.
 */
const names: (string | undefined)[] = [];
const Screen = () => void names.push(useCartCustomer().customer?.name);

test('the next screen knows the customer of the sale before it has read them', async () => {
  resetTill();
  setCheckout({ customerId: 'suame' });
  // Each call uses a new root and unmounts it, so no component state carries over to the next
  // screen.
  const open = async () => {
    const root = createRoot(document.createElement('div'));
    await act(async () => root.render(<Screen />));
    await act(async () => root.unmount());
  };
  vi.mocked(getCustomerById).mockResolvedValueOnce({ id: 'suame', name: 'Suame Cold Store' } as Customer);
  await open();
  expect(names.at(-1)).toBe('Suame Cold Store');
  // This read never finishes, so the name on the second screen can't come from it and must have
  // been remembered.
  vi.mocked(getCustomerById).mockReturnValueOnce(new Promise(() => {}));
  await open();
  expect(names.at(-1)).toBe('Suame Cold Store');
});
