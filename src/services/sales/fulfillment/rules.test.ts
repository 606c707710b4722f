/*
 * Checks, by tables of plain values, which routes are hidden, which bulk actions ticked orders
 * get, what a delivery costs, how a status reads and when a packing page is ready. No device,
 * database or cloud takes part, so a new case is usually just another row. Several checks chain
 * two steps as the app would: a policy is parsed before its fee is worked out, a standing is
 * derived before it is put in words, and ticks are filtered before progress is measured.
 */
import { expect, test } from 'vitest';
import { stagesBefore } from '#lib/trade/orders/fulfillment-stage.ts';
import { getSuggestedDeliveryChargeCents, parseDeliveryPricingPolicy } from './delivery/delivery-fee.ts';
import { isFulfilmentPathHidden } from './delivery/mode.ts';
import { buildPackingPages, getPackingPageProgress, type PackingOrder, standingTicks } from './packing/pages.ts';
import { deriveBulkActions, getPrimaryBulkAction } from './stages/bulk-actions.ts';
import { fulfillmentStatusLabel, standingOf } from './stages/status-words.ts';

// A route has to match by whole segments: '/packing/7' is hidden but '/packing-list' is not. The
// group in brackets, a trailing slash and the query don't count, so '/serve' inside a query hides
// nothing.
test.each([
  ['/(tabs)/serve?saleId=1', 'assignment', true],
  ['/quick-serve/', 'assignment', true],
  ['/packing/7', 'tickets', true],
  ['/delivery-schedule-report', 'tickets', true],
  ['/packing-list', 'tickets', false],
  ['/orders?from=/serve', 'assignment', false],
] as const)('%s under %s is hidden: %s', (path, mode, hidden) => {
  expect(isFulfilmentPathHidden(path, mode)).toBe(hidden);
});

test.each([
  [
    ['placed', 'pending'],
    ['Batch & assign (2)', 'Export'],
  ],
  [
    ['processing:a', 'assigned:b'],
    ['Mark picked (2 batches)', 'Export'],
  ],
  [
    ['packing:a', 'packing:a'],
    ['Pack', 'Reassign', 'Export'],
  ],
  [['out_for_delivery'], ['Mark delivered', 'Export']],
  [['packed', 'shipped'], ['Export']],
  [['cancelled'], ['Export']],
])('ticking %j offers %j', (ticked, labels) => {
  // The text after a colon is the batch: 'processing:a' gives stage 'processing' in batch 'a',
  // while 'placed' gives a null batch.
  const orders = ticked
    .map((order) => order.split(':'))
    .map(([stage, batch]) => ({ fulfillmentStatus: stage ?? null, fulfillmentBatchId: batch ?? null }));
  expect(deriveBulkActions(orders, { canFulfill: true }).actions.map(({ label }) => label)).toEqual(labels);
  // Without the right to fulfil, or in tickets mode, one action is left, whatever was ticked.
  expect(deriveBulkActions(orders, { canFulfill: false }).actions).toHaveLength(1);
  expect(deriveBulkActions(orders, { canFulfill: true, fulfilmentMode: 'tickets' }).actions).toHaveLength(1);
});

// The stages come from the shared list, so one that is added before 'delivered' is tested here
// without a new row.
test.each(stagesBefore('delivered'))('an order that is %s can be moved on', (fulfillmentStatus) => {
  const { actions } = deriveBulkActions([{ fulfillmentStatus, fulfillmentBatchId: null }], { canFulfill: true });
  expect(getPrimaryBulkAction(actions)).not.toBeNull();
});

// The threshold itself is already free: 9999 pays 1500 and 10000 pays nothing. With no threshold
// the fee stays. A flat rate ignores a threshold and is rounded, so 1250.4 becomes 1250. Text that
// can't be parsed costs nothing.
test.each([
  [{ mode: 'free_over_threshold', flat_fee_cents: 1500, free_delivery_threshold_cents: 10000 }, 9999, 1500],
  [{ mode: 'free_over_threshold', flat_fee_cents: 1500, free_delivery_threshold_cents: 10000 }, 10000, 0],
  [{ mode: 'free_over_threshold', flat_fee_cents: 1500 }, 10000, 1500],
  ['{"mode":"flat_rate","flat_fee_cents":1250.4,"free_delivery_threshold_cents":5000}', 10000, 1250],
  ['not JSON', 10000, 0],
])('the policy %j asks of goods worth %i a fee of %i', (policy, goods, fee) => {
  expect(getSuggestedDeliveryChargeCents(parseDeliveryPricingPolicy(policy), goods)).toBe(fee);
});

// 'constructor' is a property that plain objects inherit, so a bare lookup in a table of labels
// would find a function instead of falling back to the word itself.
test.each([
  ['Out-For-Delivery', 'Out for delivery'],
  [null, 'New'],
  ['not_required', 'Not required'],
  ['constructor', 'Constructor'],
])('the status %s reads %s', (status, label) => {
  expect(fulfillmentStatusLabel(status)).toBe(label);
});

// A full refund turns a delivered order into a returned one, but a partial refund doesn't. An
// order that was called off reads as cancelled even when its money went back.
test.each([
  ['delivered', 'refunded', 'Returned'],
  ['delivered', 'partially_refunded', 'Delivered'],
  ['shipped', 'cancelled', 'Cancelled'],
  ['voided', 'refunded', 'Cancelled'],
])('an order at %s whose payment is %s reads %s', (status, paymentStatus, label) => {
  expect(fulfillmentStatusLabel(standingOf(status, paymentStatus))).toBe(label);
});

/**
 * The cast is needed because only some fields of a packing order are filled in here.
 */
const tinsFor = (id: string, baseQuantity: number) => {
  const item = {
    id: `tin-${id}`,
    transactionId: id,
    productId: 'tin',
    baseQuantity,
    selectedQuantity: baseQuantity,
    fulfilledSelectedQuantity: null,
  };
  return { id, customerId: 'ama', fulfillmentStatus: 'packing', items: [item] } as unknown as PackingOrder;
};

test.each([
  ['the same order', [tinsFor('b', 3)], true],
  ['less of it', [tinsFor('b', 2)], true],
  ['a raised order', [tinsFor('b', 6)], false],
  ['one more order, which gives the page another name', [tinsFor('b', 3), tinsFor('a', 1)], false],
  ['an order split in two', [tinsFor('b', 2), tinsFor('a', 1)], true],
])('three tins were ticked, and now it is %s', (_, orders, ready) => {
  const pages = buildPackingPages(orders, 'Africa/Accra');
  // The tick was made on 'b:tin' when it stood for 3 tins. It holds while the page asks for no
  // more than that: 3, 2 and 2 + 1 pass, but 6 and 3 + 1 don't.
  const ticks = standingTicks(pages, { 'b:tin': true }, { 'b:tin': 3 });
  expect(getPackingPageProgress(pages[0]!, ticks).ready).toBe(ready);
});
