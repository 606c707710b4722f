/*
 * Drives the live cart through the same functions the till uses and checks the quantities, prices
 * and totals that come out. The cart is one shared store, so it is reset before each test, and the
 * steps within a test build on one another. Price tests put lines in first and then change the
 * catalog, the partner's book, the customer or an agreement. Expected amounts are in cents.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { resolvePosUnitPriceCents } from '#lib/trade/money/product-prices.ts';
import { setTillPaymentProcessing, startActiveVisit, useCartStore } from '#state/cart-store.ts';
import type { PartnerPricing } from '#state/cart-types.ts';
import { CARTON, cartInWords, milk, resetTill, sellUnit, TIN } from '#tests/sample-cart.ts';
import { applyAgreedPrices, applyCatalogPrices, setCheckout, setPartnerPricing } from './prices.ts';
import { addToCart, applyLiveStock, clampQuantitiesToStock, updateQuantity } from './quantities.ts';
import { cartTotalCents, getTaxBreakdown } from './totals.ts';

const cart = useCartStore.getState;
const add = (quantityToAdd?: number, sellOption = TIN, product = milk()) =>
  addToCart({ product, sellOption, quantityToAdd });
/**
 * Covers the tin only, so a carton in the same cart shows what happens to a line the book leaves
 * out.
 */
const BOOK = { customerId: 'ama', priceBookId: 'hotels', prices: { 'milk:tin': 450 } } as unknown as PartnerPricing;

beforeEach(resetTill);

describe('quantities', () => {
  test('two units share one stock', () => {
    add(2, CARTON);
    add();
    // A carton holds 12 tins, so two take 24 of the 30 in stock and the 99 asked for are cut to 6.
    add(99);
    expect(cartInWords()).toEqual(['2 milk:carton at 5500', '6 milk:tin at 500']);
    expect(add()).toBe(false);
  });

  // A stock of zero blocks the sale, while a negative or missing figure sets no limit. The last
  // row rounds 2.5 up to 3, because a tin is sold whole.
  test.each([
    [0, 5, 0],
    [-3, 5, 5],
    [null, 5, 5],
    [30, 2.5, 3],
  ])('with a stock of %s, asking for %d gives %d', (stock_quantity, asked, given) => {
    add(asked, TIN, milk({ stock_quantity }));
    expect(cart().items[0]?.quantity ?? 0).toBe(given);
  });

  test('an order that a rep takes needs no stock', () => {
    startActiveVisit({ visitId: 'v', customerId: 'ama', startedAt: '', bagLocationId: null, hubAction: 'take_order' });
    expect(add(5, TIN, milk({ stock_quantity: 0 }))).toBe(true);
  });

  test('less stock lowers the later lines, and leaves untracked goods alone', () => {
    add(1, CARTON);
    add(10);
    add(4, TIN, milk({ id: 'bag', stock_quantity: null }));
    // The carton comes first and keeps its 12 of the 15, which leaves 3 for the ten tins. The bag
    // was added with a null stock, so the 0 given here doesn't touch it.
    applyLiveStock(new Map(Object.entries({ milk: 15, bag: 0 })));
    expect(clampQuantitiesToStock()).toEqual(['Milk']);
    expect(cartInWords()).toEqual(['1 milk:carton at 5500', '3 milk:tin at 500', '4 bag:tin at 500']);
  });
});

describe('prices', () => {
  // A discount applies only where it lowers the price, and a cap limits how far: 5 percent off 500
  // stops at 475, although 400 was asked. A percentage is taken from the outlet's own price, so 20
  // percent off 600 gives 480. A carton without a price costs 12 times the tin's 500.
  test.each([
    ['a discount', { discount_price_cents: 400 }, TIN, 400],
    ['a piece’s discount on a carton', { discount_price_cents: 400 }, CARTON, 5500],
    ['the carton’s own discount', {}, { ...CARTON, discount_price_cents: 5000 }, 5000],
    ['a discount above the outlet’s own price', { discount_price_cents: 600 }, TIN, 500],
    ['a carton without a price', {}, { ...CARTON, sell_price_cents: null }, 6000],
    ['a discount beyond the outlet’s cap', { discount_price_cents: 400, discount_cap: 5 }, TIN, 475],
    ['the carton’s own beyond the cap', { discount_cap: 5 }, { ...CARTON, discount_price_cents: 5000 }, 5225],
    [
      'a percentage of the outlet’s own price',
      { discount_price_cents: 400, discount_percentage: 20 },
      { ...TIN, sell_price_cents: 600 },
      480,
    ],
    ['a discount of nothing', { discount_price_cents: 0 }, TIN, 500],
    ['one that ended as today began', { discount_price_cents: 400, discount_end_date: '2026-03-02' }, TIN, 500],
    ['one that starts tomorrow', { discount_price_cents: 400, discount_start_date: '2026-03-03' }, TIN, 500],
    ['one with an unreadable end', { discount_price_cents: 400, discount_end_date: 'soon' }, TIN, 400],
  ])('%s', (_, changes, unit, cents) => {
    // The fixed time decides the dated rows: an end date equal to that day has already passed, and
    // a start date of the next day has not come yet.
    expect(resolvePosUnitPriceCents(milk(changes), unit, Date.parse('2026-03-02T09:00Z')).unitPriceCents).toBe(cents);
  });

  test('a partner’s book prices the lines it covers, with one notice', () => {
    add();
    add(1, CARTON);
    setPartnerPricing(BOOK);
    // An equal copy must count as no change, or the notice below would reach a second seq.
    setPartnerPricing({ ...BOOK });
    expect(cartInWords()).toEqual(['1 milk:tin at 450', '1 milk:carton at 5500']);
    // Same prices but another partner and minimum order: the cart has to take over the new book,
    // yet no price moves, so no new notice is due.
    const annex = { ...BOOK, partnerId: 'annex', effectiveMinimumOrderCents: 2000 };
    setPartnerPricing(annex);
    expect(cart()).toMatchObject({ partnerPricing: annex, priceUpdateNotice: { count: 1, seq: 1 } });
    setPartnerPricing(null);
    expect(cartInWords()[0]).toBe('1 milk:tin at 500');
  });

  test('what left the catalog is marked until it is back', () => {
    add(1, CARTON);
    const { items } = cart();
    applyCatalogPrices([milk()]);
    // Compares identity, not content: a catalog that changes nothing must leave the very same
    // array in the store.
    expect(cart().items).toBe(items);
    applyCatalogPrices([milk({}, [TIN, { ...CARTON, pos_enabled: false }])]);
    // The line stays in the cart at its old price and only carries the reason.
    expect(cart().items[0]).toMatchObject({ unavailable_reason: 'No longer sold here', price_cents: 5500 });
    applyCatalogPrices([milk()]);
    expect(cart().items).toEqual(items);
  });

  test('a pack that was corrected leaves the shelf at its new size and keeps its new limits', () => {
    add(1, CARTON);
    // Agreed prices are ignored for a cart without a customer, so one has to be set first.
    setCheckout({ customerId: 'ama' });
    const line = { id: 'milk:carton', unitPriceCents: 5000, priorUnitPriceCents: 5500, unitCostCents: null };
    applyAgreedPrices([line], { approverUserId: 'boss', approvedAt: 'now' });
    // The pack grows from 12 to 24 tins, so the price agreed for the old pack no longer fits. The
    // line takes the catalog's 11000, and the approval goes with its last agreed line.
    const corrected = { ...CARTON, conversion_factor: 24, sell_price_cents: 11000, max_sell_quantity: 1 };
    applyCatalogPrices([milk({}, [TIN, corrected])]);
    expect(cart().items[0]).toMatchObject({ price_cents: 11000, base_quantity: 24, conversion_factor: 24 });
    expect([add(1, corrected), cart().agreedPriceApproval]).toEqual([false, null]);
  });

  // The price is agreed for two tins at 300 instead of 500. Going over two suspends it, and coming
  // back restores it, but a change of customer in between removes it for good.
  test.each([
    ['stands through a new catalog', () => applyCatalogPrices([milk({ price_cents: 600 })]), 300],
    ['stands for fewer', () => updateQuantity('milk:tin', 1), 300],
    ['ends for more than was agreed', () => add(), 500],
    ['is back once a scan too many is taken off', () => [add(), updateQuantity('milk:tin', 2)], 300],
    [
      'is gone with its customer, also for a line that had outgrown it',
      () => [add(), setCheckout({ customerId: 'kojo' }), updateQuantity('milk:tin', 2)],
      500,
    ],
    [
      'ends at the price of the day',
      () => [applyCatalogPrices([milk({}, [{ ...TIN, sell_price_cents: 600 }])]), add()],
      600,
    ],
    ['ends with another customer', () => setCheckout({ customerId: 'kojo' }), 500],
  ])('an agreed price %s', (_, change, cents) => {
    add(2);
    setCheckout({ customerId: 'ama' });
    const line = { id: 'milk:tin', unitPriceCents: 300, priorUnitPriceCents: 500, unitCostCents: null };
    applyAgreedPrices([line], { approverUserId: 'boss', approvedAt: 'now' });
    change();
    expect(cart().items[0]?.price_cents).toBe(cents);
    // The approval must be there exactly while the line is at its agreed price.
    expect(cart().agreedPriceApproval !== null).toBe(cents === 300);
  });

  test.each([
    [3, 2000],
    [2, 1333],
    [4, 4000],
  ])('three packs agreed at 20.00: %i cost %i', (quantity, cents) => {
    add(3, { ...TIN, sell_price_cents: 1000 });
    setCheckout({ customerId: 'ama' });
    // 2000 doesn't divide by three, and 3 × 667 would charge 2001, so the agreed total is passed
    // along with the unit price.
    const line = { id: 'milk:tin', unitPriceCents: 667, priorUnitPriceCents: 1000, unitCostCents: null };
    applyAgreedPrices([{ ...line, totalCents: 2000 }], { approverUserId: 'boss', approvedAt: 'now' });
    // Going to five first takes the line beyond its agreement, so the next step also proves that
    // the total comes back. Two packs then cost two thirds of 2000, which is 1333 and not 2 × 667,
    // and four cost the full 1000 each.
    updateQuantity('milk:tin', 5);
    updateQuantity('milk:tin', quantity);
    expect(cartTotalCents(cart().items)).toBe(cents);
  });

  test('during a payment all of the checkout may change but the customer', () => {
    setTillPaymentProcessing(true);
    // One patch carries both fields: the customer is held back while the rest goes through.
    setCheckout({ customerId: 'ama', fulfillmentMode: 'deliver_later' });
    expect(cart().checkout).toMatchObject({ customerId: null, fulfillmentMode: 'deliver_later' });
  });
});

describe('totals', () => {
  test('each line is rounded to the cent before they are added', () => {
    const kilo = sellUnit('Kilo', { is_fractional: true });
    // Each line comes to 499.5 and rounds to 500. Rounding only the sum would give 999.
    for (const id of ['gari', 'rice']) add(1.5, kilo, milk({ id, price_cents: 333 }));
    expect(cartTotalCents(cart().items)).toBe(1000);
  });

  // The tax is contained in the price: 1150 at 15 percent is 1000 plus 150. An exempt line still
  // lists the tax component with nothing in it, while tax switched off lists none.
  test.each([
    [false, true, 150, ['TAX']],
    [true, true, 0, ['TAX']],
    [false, false, 0, []],
  ])('exempt %s, tax on %s: %d cents', (tax_exempt, taxEnabled, cents, codes) => {
    add(2, TIN, milk({ price_cents: 575, tax_exempt }));
    const { taxCents, snapshot } = getTaxBreakdown(cart().items, { taxRate: 0.15, taxEnabled });
    expect([taxCents, snapshot.components.map(({ code }) => code)]).toEqual([cents, codes]);
  });
});
