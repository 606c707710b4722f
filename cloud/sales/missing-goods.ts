// Goods that came back with a void or a return are back in stock. Its till says so by movements of its own. Where they don't
// come the cloud books them, or nobody who counts would miss what was kept. They give way to the till's, however late.

import { withoutDust } from '#lib/quantity.ts';
import { isShortRefund } from '#lib/trade/orders/short-supply.ts';
import { asRecord, clamp, firstText, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { floorId, isolationId } from '../stock/locations.ts';
import { moveStock } from '../stock/movements.ts';
import { awaitGoods } from './awaited-rows.ts';
import { baseOf, goodsOf, linesOf } from './lines.ts';
import { takeOffDebt } from './off-the-debt.ts';
import { evenOutCalledOffStock, holdToShelves } from './order-stock.ts';
import { isExchange, isReturn, isVoided, returnedSaleId } from './returns.ts';
import { tellOfMissing } from './short-pick.ts';
import { letOverpaidWait } from './short-refund.ts';

type Return = Row<'transactions'>;

interface Goods {
  product_id: string;
  location: string;
  quantity: number;
}

const MOVED = `SELECT product_id, COALESCE(location_id, ?) AS location, sum(quantity_change) AS quantity
  FROM inventory_adjustments WHERE reference_id = ? AND reference_type = 'return'`;

const BY_TILL = `${MOVED} AND id NOT IN (SELECT id FROM goods_stood_in) GROUP BY 1, 2`;

const STOOD_IN = `${MOVED} AND id IN (SELECT id FROM goods_stood_in) GROUP BY 1, 2`;

const quantityOf = (goods: Goods[], productId: string, place?: string): number =>
  sumBy(goods, ({ product_id, location, quantity }) =>
    product_id === productId && location === (place ?? location) ? quantity : 0,
  );

/** The cloud has booked this movement for the till of a return. */
export const isStoodIn = (cloud: Cloud, movementId: string): boolean =>
  cloud.db.get('goods_stood_in', movementId) !== undefined;

/** What a return brings back, and where to: only sellable goods go on sale again. */
function broughtBackBy(cloud: Cloud, refund: Return): Goods[] {
  const goods = linesOf(cloud, refund.id).flatMap((line) => {
    const product = cloud.db.get('products', String(goodsOf(cloud, line, returnedSaleId(refund))));
    const isSellable = (firstText(asRecord(line.metadata).condition) ?? 'sellable') === 'sellable';
    const location = (isSellable ? floorId : isolationId)(refund.store_id);
    return product ? { product_id: product.id, location, quantity: baseOf(line) } : [];
  });
  const places = Map.groupBy(goods, ({ product_id, location }) => `${product_id}:${location}`);
  return [...places.values()].flatMap((same) =>
    same.slice(0, 1).map((first) => ({ ...first, quantity: sumBy(same, ({ quantity }) => quantity) })),
  );
}

/** What its till has not said yet. It may have put them elsewhere. */
function missingOf(brought: Goods[], came: Goods[]): Goods[] {
  const left = new Map<string, number>();
  return brought.map((goods) => {
    const { product_id, location, quantity } = goods;
    const all = left.get(product_id) ?? quantityOf(brought, product_id) - quantityOf(came, product_id);
    const missing = clamp(quantity - quantityOf(came, product_id, location), 0, Math.max(0, all));
    left.set(product_id, all - missing);
    return { ...goods, quantity: missing };
  });
}

/**
 * Call when a till has moved goods of a return. What the cloud had booked in their place is taken back at the time that it
 * bears, so no count in between is wrong for it.
 */
export function evenOutReturn(cloud: Cloud, returnId: string | null, isDue = false): void {
  const awaited = cloud.db.get('awaited_goods', returnId);
  const refund = awaited && cloud.db.get('transactions', awaited.id);
  if (!refund || !isReturn(refund) || (awaited.due_at && !isDue)) return;
  const moved = isDue ? cloud.db.where('inventory_adjustments', { reference_id: refund.id }) : [];
  for (const movement of moved) if (movement.quantity_change < 0) holdToShelves(cloud, movement, refund);
  const [came, stoodIn] = [BY_TILL, STOOD_IN].map((sql) =>
    cloud.db.all<Goods>(sql, floorId(refund.store_id), refund.id),
  );
  for (const { product_id, location, quantity } of missingOf(broughtBackBy(cloud, refund), came ?? [])) {
    const quantity_change = withoutDust(quantity - quantityOf(stoodIn ?? [], product_id, location));
    const shelf = quantity_change !== 0 && cloud.db.get('inventory_locations', location);
    if (!shelf) continue;
    const { id } = moveStock(cloud, shelf, {
      product_id,
      quantity_change,
      adjustment_type: 'return',
      reason: `Return ${refund.id}`,
      reference_type: 'return',
      reference_id: refund.id,
      adjusted_by: refund.cashier_id,
      created_at: awaited.at,
    });
    save(cloud, 'goods_stood_in', { id });
  }
  if (isDue) evenOutCalledOffStock(cloud, returnedSaleId(refund), { metReturn: true });
}

/** Call with a new return. Goods that were never packed don't come back, and exchanged ones go out again. */
export function awaitReturned(cloud: Cloud, refund: Return | undefined, at: string): void {
  if (refund && !isVoided(refund) && !isShortRefund(refund) && !isExchange(refund)) awaitGoods(cloud, refund.id, at);
}

/** Of an order, or of a return. */
const saleAwaited = (cloud: Cloud, id: string): Row<'sales'> | undefined =>
  cloud.db.get('sales', id) ?? cloud.db.get('sales', returnedSaleId(cloud.db.get('transactions', id) ?? {}));

/** Call after each upload. */
export function bookMissingGoods(cloud: Cloud): void {
  const due = cloud.db.all<Row<'awaited_goods'>>('SELECT * FROM awaited_goods WHERE due_at <= ?', cloud.nowIso());
  cloud.each(due, (awaited) => {
    const { id, at } = awaited;
    evenOutReturn(cloud, id, true);
    evenOutCalledOffStock(cloud, id, { at, isDue: true });
    tellOfMissing(cloud, awaited);
    // Whoever packed it short, or took goods back, may not have heard of the debt.
    const sale = saleAwaited(cloud, id);
    save(cloud, 'awaited_goods', { id, due_at: null });
    if (sale) takeOffDebt(cloud, sale);
  });
  // Apart from that: an order may have nothing left to give back.
  cloud.each(due, ({ id }) => letOverpaidWait(cloud, saleAwaited(cloud, id)?.id));
}
