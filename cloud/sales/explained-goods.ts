// Whether a sale or return explains that goods move. If none does, somebody has changed the stock by hand.

import { isShortRefund } from '#lib/trade/orders/short-supply.ts';
import { sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { hasShortPickDecision, linesOf, quantitiesOf, soldOf, TOLERANCE } from './lines.ts';
import { isStoodIn } from './missing-goods.ts';
import { isEvenedOut, wasChanged } from './order-stock.ts';
import { isExchange, isReturn, isVoided, returnedSaleId } from './returns.ts';
import { isCalledOff, type Sale } from './sale-state.ts';
import { isTakenByOthers } from './taken-for-orders.ts';

export interface MovedGoods {
  /** A sale, or a return. */
  referenceId: string;
  /** Where the movement itself says it: the return may have been refused, and then undone on its device. */
  returnedSaleId: string | null;
  productId: string;
  change: number;
  /** The void of a sale arrives after its goods. */
  mayVoid: boolean;
  /** Who moves them. */
  userId: string;
}

/** By the row of the sale, which is one object for as long as a request runs: each of its movements asks. */
const knownSold = new WeakMap<Sale, ReturnType<typeof soldOf>>();

function soldBy(cloud: Cloud, sale: Sale) {
  const known = knownSold.get(sale);
  const sold = known?.size ? known : soldOf(cloud, sale.id);
  knownSold.set(sale, sold);
  return sold;
}

/** Null while it can't be told: the sale, its lines or what puts its goods back may still be on their way. */
export function isExplained(cloud: Cloud, goods: MovedGoods): boolean | null {
  const { referenceId, productId, change, mayVoid, userId } = goods;
  const transaction = cloud.db.get('transactions', referenceId);
  const returnedId =
    (transaction && isReturn(transaction) ? returnedSaleId(transaction) : null) ?? goods.returnedSaleId;
  const sale = cloud.db.get('sales', returnedId ?? referenceId);
  if (!sale) return null;
  const sold = soldBy(cloud, sale);
  if (!sold.size) return false;

  const isTaken = returnedId && transaction && !isVoided(transaction);
  const most =
    ((isTaken ? quantitiesOf(cloud, linesOf(cloud, referenceId), returnedId) : sold).get(productId) ?? 0) + TOLERANCE;
  const movements = cloud.db.where('inventory_adjustments', { reference_id: referenceId });
  const moved = (way: -1 | 1) =>
    sumBy(movements, ({ id, product_id, quantity_change }) =>
      product_id === productId && !(returnedId && isStoodIn(cloud, id)) ? Math.max(0, quantity_change * way) : 0,
    );
  // What was missing has never left.
  if (transaction && isShortRefund(transaction)) return false;
  if (returnedId) {
    // Of a return that was refused, the till takes them out again.
    if (change < 0 && isTaken && !isExchange(transaction)) return false;
    // What is exchanged goes out once its like has come back.
    if (change < 0) return moved(1) - moved(-1) + change < -TOLERANCE ? null : true;
    // No more comes back than the return says, however much of it has gone out again since.
    return moved(1) - (transaction ? 0 : moved(-1)) + change <= most;
  }
  if (isEvenedOut(cloud, sale)) {
    // Nobody knows what a changed order held before. Of others, each who has packed them took no more than was ordered.
    const own = movements.filter((row) => row.product_id === productId && row.adjusted_by === userId);
    return change > 0 || wasChanged(cloud, sale) || 0 - sumBy(own, (row) => row.quantity_change) - change <= most;
  }
  if (change < 0) {
    if (moved(-1) - change <= most) return true;
    return isTakenByOthers(cloud, sale, userId) && moved(-1) - change <= 2 * most;
  }
  if (moved(1) + change > most) return false;
  return mayVoid || isCalledOff(sale) || hasShortPickDecision(cloud, sale.id) || null;
}
