/*
 * Checks the cart's arithmetic and the choice of offers without a cloud or database, mixing a
 * made-up offer with the sample sellers and products.
 */
import { expect, test } from 'vitest';
import { purchasesOf, withOffer, withQty } from './cart.ts';
import { countedOffers, marginPct } from './offers.ts';
import { lowestOffer } from './sample-data.ts';

const offer = {
  id: 'a',
  sellerId: 'kaase',
  productId: 'gari',
  packLabel: 'Sack',
  unitPriceGhs: 10,
  moq: 5,
  inStock: true,
  perBaseHint: '',
};

test('a line never falls below the least order', () => {
  // With a least order of 5, 2 becomes 5; adding 2 gives 7, adding the default 5 gives 10; 6.9 is
  // cut to 6.
  const once = withOffer([], offer, 2);
  const carts = [
    once,
    withOffer(once, offer, 2),
    withOffer(once, offer),
    withQty(once, 'a', 6.9),
    withQty(once, 'a', 0),
  ];
  expect(carts.map((cart) => cart.map(({ qty }) => qty))).toEqual([[5], [7], [10], [6], [5]]);
});

test('each seller gets a purchase with their own lines', () => {
  const others = [
    { ...offer, id: 'b', sellerId: 'harbour' },
    { ...offer, id: 'c', productId: 'gone', moq: 1 },
  ];
  // The first seller has 5 × 10 plus 1 × 10, so 60; the unknown product is summed up as Item.
  const cart = others.reduce((lines, each) => withOffer(lines, each), withOffer([], offer));
  expect(purchasesOf(cart, 'wh')).toMatchObject([
    { id: expect.stringMatching(/^po-mock-\d+-0$/), totalGhs: 60, lineSummary: 'Fine gari 2 kg ×5 · Item ×1' },
    { sellerId: 'harbour', totalGhs: 50, warehouseId: 'wh', deliveryCode: expect.stringMatching(/^\d{6}$/) },
  ]);
});

test('near me leaves out far sellers, and a margin needs no suggested price', () => {
  // Gari has one seller, who does not serve the near region.
  expect([countedOffers('gari', true), lowestOffer('gari')?.sellerId]).toEqual([[], 'kaase']);
  expect([marginPct(10), marginPct(10, 12), marginPct(0, 12)]).toEqual([35, 20, 0]);
});
