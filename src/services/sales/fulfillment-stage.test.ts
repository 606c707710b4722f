/*
 * Tables of cases for pure functions: free text to stage to order status, the later of two
 * statuses, and whose orders the badge of the orders tab counts.
 */
import { expect, test } from 'vitest';
import { laterFulfillmentStatus, orderStatusForStage, parseStage } from '#lib/trade/orders/fulfillment-stage.ts';
import { ordersTabBadgeCashierScope } from './order-queue-scope.ts';

test.each([
  [' READY ', 'packed', 'processing'],
  ['out_for_delivery', 'shipped', 'shipped'],
  ['closed', 'delivered', 'completed'],
  ['cancelled', 'placed', 'pending'],
  [null, 'placed', 'pending'],
])('%j is the stage %s of an order that is %s', (text, stage, status) => {
  expect([parseStage(text), orderStatusForStage(parseStage(text))]).toEqual([stage, status]);
});

// The winner comes back as it was spelled, so "Canceled" keeps its capital. Of the equals
// "fulfilled" and "delivered" the first stands, and a blank first gives way to the second.
test.each([
  ['packed', 'shipped', 'shipped'],
  ['delivered', 'Canceled', 'Canceled'],
  ['fulfilled', 'delivered', 'fulfilled'],
  ['not_required', 'unheard of', 'not_required'],
  [' ', 'not_required', 'not_required'],
  ['processing', 'ready', 'processing'],
])('of %j and %j the later is %j', (first, second, later) => {
  expect(laterFulfillmentStatus(first, second)).toBe(later);
});

test.each([
  [true, 'agent', {}],
  [false, 'agent', { cashierId: 'kofi' }],
  [false, 'cashier', { cashierId: 'kofi', includeUnassigned: true }],
])('may see all: %s, as %s, counts the orders of %j', (seesAll, role, scope) => {
  expect(ordersTabBadgeCashierScope(seesAll, 'kofi', role)).toEqual(scope);
});
