// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { addToCart } from '#services/till/cart/quantities.ts';
import { milk, resetTill, TIN } from '#tests/sample-cart.ts';
import { pretendSignedIn, resetSession } from '#tests/session.ts';
import { useStockedOutlet } from '#tests/stocked-outlet.ts';
import { type RegisterSale, useRegisterSale } from './use-register-sale.ts';

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

useStockedOutlet();

/**
 * One entry for each draw of the hook, so the length of the list counts the draws.
 */
const drawn: RegisterSale[] = [];
const Sale = () => void drawn.push(useRegisterSale());

test('a tap on a product draws nothing of a payment that is not open, and an open one follows the cart', async () => {
  resetTill();
  resetSession();
  await pretendSignedIn({ userId: 'kofi', storeId: 'adum' });
  const root = createRoot(document.createElement('div'));
  onTestFinished(() => act(() => root.unmount()));
  const tap = () => act(async () => void addToCart({ product: milk(), sellOption: TIN }));
  await act(async () => root.render(<Sale />));
  await tap();
  // The sale can't start until the outlet's tax and tenders are loaded, hence the polling. It also
  // lets the draws they cause pass before the count below.
  await expect.poll(() => act(async () => drawn.at(-1)?.canStartSale())).toBe(true);

  const before = drawn.length;
  await tap();
  // With the payment closed the hook doesn't ask for the cart's lines, so a second tin in the cart
  // must not draw it again.
  expect(drawn.length).toBe(before);

  await act(async () => drawn.at(-1)?.openPayment());
  await expect.poll(() => act(async () => drawn.at(-1)?.showPaymentModal)).toBe(true);
  // A tin costs 500: two make 1000 when the payment opens, and the tap after it makes three and
  // 1500. The quantities show that the lines follow along with the total.
  const charged = () => [drawn.at(-1)?.total, drawn.at(-1)?.transactionItems.map(({ quantity }) => quantity)];
  expect(charged()).toEqual([1000, [2]]);
  await tap();
  expect(charged()).toEqual([1500, [3]]);
});
