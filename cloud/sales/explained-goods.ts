// Whether a sale explains that goods move. If none does, somebody has changed the stock by hand.

import { isWholeQuantity, withoutDust } from '#lib/quantity.ts';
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

/** Tills round what they sell in parts. Beside whole goods, or those that the sale lacks, crumbs would leave with each sale. */
const mostOf = (sold: number): number => sold + (isWholeQuantity(sold) ? 0 : TOLERANCE);

/** Null while it can't be told: the sale, its lines or what puts its goods back may still be on their way. */
export function isExplained(cloud: Cloud, { saleId, productId, change, mayVoid, userId }: MovedGoods): boolean | null {
  const sale = cloud.db.get('sales', saleId);
  if (!sale) return null;
  const sold = soldBy(cloud, sale);
  if (!sold.size) return false;

  const most = mostOf(sold.get(productId) ?? 0);
  const way = change < 0 ? -1 : 1;
  const movements = cloud.db.where('inventory_adjustments', { reference_id: saleId });
  const before = movements.filter((row) => row.product_id === productId);
  const moved = withoutDust(sumBy(before, (row) => Math.max(0, row.quantity_change * way)) + change * way);
  if (isEvenedOut(cloud, sale)) return true;
  if (change < 0) return moved <= most || (isTakenByOthers(cloud, sale, userId) && moved <= 2 * most);
  if (moved > most) return false;
  return mayVoid || isCalledOff(sale) || null;
}
