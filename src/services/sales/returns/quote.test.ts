/*
 * Pins down what `quoteReturn` answers for one small sale: the code for a refused or accepted
 * request, the cents that come back or clear a debt, and the tender they go by. Each table row
 * changes the sale, the request or both, and the helpers fill in the rest. The quotes are computed
 * from plain objects, so no database is needed.
 */
import { expect, test } from 'vitest';
import { type QuoteRequest, quoteReturn } from './quote.ts';

/**
 * Line a doesn't divide evenly into its 3 units, which brings out the rounding. Oil is on two
 * lines, so its product id alone can't tell which one comes back.
 */
const lines = [
  { id: 'a', product_id: 'rice', quantity: 3, subtotal_cents: 1000 },
  { id: 'b', product_id: 'oil', quantity: 2, subtotal_cents: 10000, conversion_factor: 12 },
  { id: 'c', product_id: 'oil', quantity: 1, subtotal_cents: 500 },
];
/**
 * Unless a case says otherwise, one unit of line b comes back, worth 10000 / 2 = 5000.
 */
const quote = (sale: object, request: Partial<QuoteRequest> = {}) =>
  quoteReturn({
    sale: { id: 's', payment_status: 'completed', total_cents: 11500, lines, ...sale },
    requestedItems: [{ itemId: 'b', returnQuantity: 1 }],
    ...request,
  });
/**
 * Several quantities give several entries for the same line, which have to count together.
 */
const of = (itemId: string, ...quantities: number[]) => ({
  requestedItems: quantities.map((returnQuantity) => ({ itemId, returnQuantity })),
});

// Line a sold 3. Asking for 2 and then 1 + 1e-6 goes beyond the tolerance of 1e-9, while 1 + 1e-10
// stays within it.
test.each<[object, Partial<QuoteRequest>, string]>([
  [{ payment_status: 'void', fulfillment_status: 'delivered' }, {}, 'SALE_VOIDED'],
  [{ payment_status: 'partially_refunded', buyer_payment_status: 'refunded' }, {}, 'SALE_FULLY_REFUNDED'],
  [{ fulfillment_status: 'packed' }, {}, 'SALE_INELIGIBLE_FULFILLMENT'],
  [{ fulfillment_status: 'delivered', payment_status: 'pending' }, {}, 'SALE_INELIGIBLE_FULFILLMENT'],
  [{}, { requestedItems: [{ productId: 'oil', returnQuantity: 1 }] }, 'MISSING_ORIGINAL_LINE'],
  [{}, of('a', 0), 'INVALID_AMOUNT'],
  [{}, of('a', 2, 1 + 1e-6), 'OVER_RETURN'],
  [{}, of('a', 2, 1 + 1e-10), 'eligible'],
  [{}, { ...of('a', 2), priorReturnedByLine: { a: 2 } }, 'OVER_RETURN'],
])('%j with %j is %s', (sale, request, code) => expect(quote(sale, request).code).toBe(code));

// The running shares of 1000 are 333, 667 and 1000, so the middle piece brings 334.
test('a line that comes back piece by piece brings what it cost, no more', () => {
  const back = [0, 1, 2].map((a) => quote({}, { ...of('a', 1), priorReturnedByLine: { a } }).merchandiseRefundCents);
  expect([back, quote({}, of('a', 1, 1, 1)).merchandiseRefundCents]).toEqual([[333, 334, 333], 1000]);
});

/**
 * With 4000 still owed, goods worth 5000 clear that first and bring 1000 in money.
 */
const partPaid = { total_cents: 10000, amount_paid_cents: 6000 };

test.each<[object, Partial<QuoteRequest>, number, number]>([
  [{}, of('a', 2), 667, 0],
  [partPaid, {}, 1000, 4000],
  [{}, { alreadyRefundedCents: 11500 }, 0, 0],
  [{}, { requestedRefundMethod: 'replacement' }, 0, 0],
])('%j with %j refunds %i and clears %i', (sale, request, totalRefundCents, outstandingReductionCents) =>
  expect(quote(sale, request)).toMatchObject({ totalRefundCents, outstandingReductionCents }),
);

const card = { payment_method: 'card' };

// Being allowed to override isn't enough to turn a card refund into cash: the provider must also
// be unable to make it.
test.each<[object, Partial<QuoteRequest>, string, string]>([
  [{}, { requestedRefundMethod: 'original' }, 'cash', 'completed'],
  [card, { requestedRefundMethod: 'cash', allowOverride: true }, 'card', 'pending'],
  [card, { requestedRefundMethod: 'cheque' }, 'card', 'pending'],
  [card, { providerSupported: false }, 'card', 'needs_override'],
  [card, { requestedRefundMethod: 'cash', providerSupported: false, allowOverride: true }, 'cash', 'completed'],
  [{ payout_status: 'paid' }, { requestedRefundMethod: 'cash' }, 'finance_review', 'finance_review'],
])('%j with %j goes back by %s, %s', (sale, request, method, status) =>
  expect(quote(sale, request).tender).toMatchObject({ method, status }),
);
