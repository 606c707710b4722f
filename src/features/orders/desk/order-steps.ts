// What can be done with the open order, the most natural step first.
import { type FulfillmentStage, isAsideStage, isAtOrPast, isBetween } from '#lib/trade/orders/fulfillment-stage.ts';
import { router } from '#platform/navigation.ts';
import { showsTicketActions } from '#services/sales/fulfillment/delivery/mode.ts';
import type { DeskOrder } from '#services/sales/fulfillment/orders/order-desk.ts';
import type { FulfilmentMode } from '#state/fulfillment-mode-store.ts';
import type { MenuAction } from '#ui/index.ts';
import type { OrderViewer } from '../use-order-viewer.ts';
import { displayStage } from './order-words.ts';
import type { OrderActions } from './use-order-actions.tsx';

/** Its key is the stage that it leads to, where it leads to one. */
type Step = MenuAction & { key: FulfillmentStage | 'ticket' | 'pay' | 'reassign' };

/**
 * Each candidate step is worked out as either a step or false; the list is then put in order, the
 * false ones are dropped, and what the viewer may not do is taken out last. An order without a
 * stage to show gets no steps at all.
 */
export function stepsOf(order: DeskOrder, mode: FulfilmentMode, viewer: OrderViewer, actions: OrderActions): Step[] {
  const stage = displayStage(order);
  if (!stage) return [];
  // True while the order has not yet reached the given stage. It keeps a step from being offered
  // once its stage is behind the order.
  const before = (mark: FulfillmentStage) => !isAtOrPast(stage, mark);
  const step = (key: Step['key'], label: string, icon: Step['icon'], onPress: () => void): Step => ({
    key,
    label,
    icon,
    onPress,
  });

  // The mode splits the early steps: a team assigns, picks and packs, while otherwise a ticket
  // stands in for them.
  const isTeam = !showsTicketActions(mode);
  // Decides between "Assign" and "Mark picked" while packing has not begun, so the two are never
  // offered together.
  const isBatched = !!order.fulfillmentBatchId;
  const ticket =
    !isTeam &&
    before('delivered') &&
    step('ticket', before('packed') ? 'Ticket: pack' : 'Ticket', 'receipt-outline', () =>
      router.push({ pathname: '/serve', params: { saleId: order.id } }),
    );
  // Cash on delivery is collected at the door, before the goods change hands.
  const paysFirst = order.paymentMethod === 'cod';
  // Applies to register sales and to cash on delivery from elsewhere. With 9500 cents to collect,
  // a cash on delivery order from another channel gets this step; at 0 cents no order does.
  const pay =
    viewer.canTakePayment &&
    (order.saleChannel === 'pos' || paysFirst) &&
    order.collectableCents > 0 &&
    step('pay', 'Take payment', 'cash-outline', () => actions.takePayment(order));
  /** How an order gets to each stage. Without its line here a stage is one that nobody can reach. */
  const {
    delivered,
    ...onTheWay
  }: Record<Exclude<FulfillmentStage, 'placed'>, Step | false> = {
    processing:
      isTeam &&
      before('packing') &&
      !isBatched &&
      step('processing', 'Assign', 'people-outline', () => actions.openAssignPicker('single', [order])),
    packing:
      isTeam &&
      before('packing') &&
      isBatched &&
      step('packing', 'Mark picked', 'cube-outline', () => actions.markPicked([order])),
    packed:
      isTeam &&
      isBetween(stage, 'packing', 'packed') &&
      step('packed', 'Pack', 'checkbox-outline', () => router.push('/packing-list-report')),
    shipped: before('shipped') && step('shipped', 'Send out', 'bicycle-outline', () => actions.sendOut(order)),
    delivered:
      before('delivered') &&
      step('delivered', 'Mark delivered', 'checkmark-done-outline', () => actions.deliver(order)),
  };
  // Object.values follows the order in which the stages are written above, so moving a line there
  // moves its step here. The ticket stands in two places with opposite conditions: first until the
  // order is packed, last from then on, never twice.
  const steps = [
    before('packed') && ticket,
    ...Object.values(onTheWay),
    paysFirst && pay,
    delivered,
    !paysFirst && pay,
    isTeam &&
      before('shipped') &&
      isBatched &&
      step('reassign', 'Reassign', 'swap-horizontal-outline', () => actions.openAssignPicker('reassign', [order])),
    !before('packed') && ticket,
  ].filter((each) => each !== false);
  // Taking payment needs its own right, checked where that step is built, so it is the one step
  // left to a viewer who may not fulfil.
  const allowed = viewer.canFulfil ? steps : steps.filter(({ key }) => key === 'pay');
  // The sort is stable: steps to an aside stage count as 1 and sink to the end, the others count
  // as 0 and keep their order.
  return allowed.toSorted((a, b) => Number(isAsideStage(a.key)) - Number(isAsideStage(b.key)));
}
