/*
 * Checks that the steps offered for an order shrink with the rights of whoever looks at it, by
 * running one order through three viewers.
 */
import { expect, test } from 'vitest';
import type { DeskOrder } from '#services/sales/fulfillment/orders/order-desk.ts';
import type { OrderViewer } from '../use-order-viewer.ts';
import { stepsOf } from './order-steps.ts';
import type { OrderActions } from './use-order-actions.tsx';

/**
 * A cash on delivery order with 9500 cents to collect, not yet past its first stage, so both the
 * payment and the later stages are open to it.
 */
const order = { fulfillmentStatus: 'placed', paymentMethod: 'cod', saleChannel: 'pos', collectableCents: 9500 };

test.each([
  [{ canFulfil: true, canTakePayment: true }, ['ticket', 'pay', 'shipped', 'delivered']],
  [{ canFulfil: false, canTakePayment: true }, ['pay']],
  [{ canFulfil: false, canTakePayment: false }, []],
])('who may do %j with an order is offered no more than that', (viewer, offered) => {
  // The actions may be an empty object because building the steps only wraps them in callbacks,
  // and no step is pressed here. Both lists of keys are sorted, so the order of the steps is not
  // checked.
  const steps = stepsOf(order as DeskOrder, 'tickets', viewer as OrderViewer, {} as OrderActions);
  expect(steps.map(({ key }) => key).toSorted()).toEqual(offered.toSorted());
});
