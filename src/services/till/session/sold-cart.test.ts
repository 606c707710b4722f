import { beforeEach, expect, test } from 'vitest';
import { answerActionSheet, registerActionSheet } from '#platform/alerts.ts';
import { durableKeyRestored, durableStorage } from '#platform/durable-storage.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { CART_STORAGE_KEY, setTillPaymentProcessing, useCartStore } from '#stores/cart-store.ts';
import { CARTON, cartInWords, milk, resetTill, sellUnit } from '#tests/sample-cart.ts';
import { applyAgreedPrices } from '../cart/prices.ts';
import { addToCart } from '../cart/quantities.ts';
import { toSaleLine } from '../checkout/sale-lines.ts';
import { cartReadAgain, watchTillStorage } from './persistence.ts';
import { followOtherWindow, takeOffTill } from './sold-cart.ts';

watchTillStorage();
cartReadAgain.subscribe(followOtherWindow);
let dialogs: string[];

beforeEach(() => {
  resetTill();
  dialogs = [];
  registerActionSheet((request) => {
    if (!request) return;
    dialogs.push(request.title);
    answerActionSheet(request.buttons[0]);
  });
  add('milk');
});

const add = (id: string) =>
  addToCart({ product: milk({ id, name: id, base_uom_id: null }), sellOption: null, quantityToAdd: 1 });

function sell(): void {
  const { saleId, items } = useCartStore.getState();
  takeOffTill(saleId!, items);
}

test('a sale takes all its goods off the till: weighed, in packs, at an agreed price, from an older cart', () => {
  const product = milk();
  addToCart({ product, sellOption: sellUnit('Kg', { is_fractional: true }), quantityToAdd: 0.375 });
  addToCart({ product, sellOption: CARTON, quantityToAdd: 2 });
  const { saleId, items } = useCartStore.getState();
  const checkout = { ...useCartStore.getState().checkout, customerId: 'ama' };
  useCartStore.setState({ checkout, items: items.map((line, at) => (at === 0 ? { ...line, id: 'milk' } : line)) });
  const agreed = { id: 'milk:carton', unitPriceCents: 5000, priorUnitPriceCents: 5500, unitCostCents: null };
  applyAgreedPrices([agreed], { approverUserId: 'abena', approvedAt: '2026-03-05T10:00:00.000Z' });
  expect(cartInWords()).toEqual(['1 milk at 500', '0.375 milk:kg at 500', '2 milk:carton at 5000']);
  const sold = useCartStore.getState().items.map((line) => toSaleLine(line, { taxRate: 0, taxEnabled: false }, null));
  takeOffTill(saleId!, sold);
  expect([cartInWords(), dialogs]).toEqual([[], []]);
});

/** Another window does this to the same cart. What it stores arrives when the result is called. */
function elsewhere(act: () => void): () => void {
  const mine = useCartStore.getState();
  act();
  const stored = durableStorage.getItem(CART_STORAGE_KEY)!;
  useCartStore.setState(mine);
  return () => {
    keyValueStorage.setItem(CART_STORAGE_KEY, stored);
    durableKeyRestored.emit(CART_STORAGE_KEY);
  };
}

test.each([
  [
    'here, while it is sold elsewhere',
    () => {
      const arrive = elsewhere(sell);
      add('rice');
      arrive();
    },
  ],
  [
    'elsewhere, just before it is sold here',
    () => {
      const arrive = elsewhere(() => add('rice'));
      setTillPaymentProcessing(true);
      const sold = useCartStore.getState();
      arrive();
      expect(cartInWords()).toEqual(['1 milk:base at 500']);
      setTillPaymentProcessing(false);
      takeOffTill(sold.saleId!, sold.items);
    },
  ],
  [
    'elsewhere, just after it was sold here',
    () => {
      const arrive = elsewhere(() => add('rice'));
      sell();
      arrive();
    },
  ],
])('a line that is added %s waits for the next sale', async (_, happen) => {
  const { saleId } = useCartStore.getState();
  happen();
  expect(cartInWords()).toEqual(['1 rice:base at 500']);
  await expect.poll(() => dialogs).toEqual(['Not on the last receipt']);
  expect(useCartStore.getState().saleId).not.toBe(saleId);
});

test('a sale that was completed elsewhere leaves the till, and one that is rung up there since stays', () => {
  const arrive = elsewhere(() => {
    sell();
    add('rice');
  });
  arrive();
  expect([cartInWords(), dialogs]).toEqual([['1 rice:base at 500'], []]);
});
