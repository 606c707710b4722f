// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { useToastStore } from '#platform/toast.ts';
import { addToCart } from '#services/till/cart/quantities.ts';
import { useCartStore } from '#state/cart-store.ts';
import { milk, resetTill, TIN } from '#tests/sample-cart.ts';
import { LineQuantityField } from './line-quantity.tsx';

// Tells React that this environment supports `act`; without it React warns about the updates.
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);

/**
 * Takes its line from the store, so the field is given the quantity that its own typing put into
 * the cart.
 */
function OpenField({ onDone }: { onDone(): void }) {
  const line = useCartStore(({ items }) => items[0]);
  return line && <LineQuantityField line={line} ceiling={18} onDone={onDone} />;
}

test('a quantity above the stock is told when its field closes, since the cart keeps what was typed on the way', async () => {
  resetTill();
  addToCart({ product: milk(), sellOption: TIN });
  const onDone = vi.fn();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<OpenField onDone={onDone} />));
  onTestFinished(() => act(async () => root.unmount()));
  const field = document.querySelector('input')!;
  // React tracks `value` on the input itself. The prototype's setter goes past that tracking, so
  // the event that follows is seen as a real change.
  const setValue = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set;
  // The 2 is under the ceiling of 18 and reaches the cart; the 25 is over it and doesn't, so the
  // line is still at 2 when the field closes.
  for (const typed of ['2', '25']) {
    await act(async () => {
      setValue?.call(field, typed);
      field.dispatchEvent(new Event('input', { bubbles: true }));
    });
  }
  await act(async () => field.blur());

  expect(onDone).toHaveBeenCalledOnce();
  expect(useToastStore.getState()).toMatchObject({ visible: true, message: 'Max 18. Milk stays at 2.' });
});
