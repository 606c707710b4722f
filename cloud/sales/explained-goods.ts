// Whether a sale explains that goods move. If none does, somebody has changed the stock by hand.

import { sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { soldOf, TOLERANCE } from './lines.ts';
import { isEvenedOut } from './order-stock.ts';
import { isCalledOff, type Sale } from './sale-state.ts';
import { isTakenByOthers } from './taken-for-orders.ts';

export interface MovedGoods {
  saleId: string;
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
export function isExplained(cloud: Cloud, { saleId, productId, change, mayVoid, userId }: MovedGoods): boolean | null {
  const sale = cloud.db.get('sales', saleId);
  if (!sale) return null;
  const sold = soldBy(cloud, sale);
  if (!sold.size) return false;

  const most = (sold.get(productId) ?? 0) + TOLERANCE;
  const movements = cloud.db.where('inventory_adjustments', { reference_id: saleId });
  const moved = (way: -1 | 1) =>
    sumBy(movements, ({ product_id, quantity_change }) =>
      product_id === productId ? Math.max(0, quantity_change * way) : 0,
    );
  if (isEvenedOut(cloud, sale)) return true;
  if (change < 0) {
    if (moved(-1) - change <= most) return true;
    return isTakenByOthers(cloud, sale, userId) && moved(-1) - change <= 2 * most;
  }
  if (moved(1) + change > most) return false;
  return mayVoid || isCalledOff(sale) || null;
}
