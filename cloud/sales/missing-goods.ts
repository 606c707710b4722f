// Goods that came back with a void or a return are back in stock. Its till says so by movements of its own. Where they don't
// come the cloud books them, or nobody who counts would miss what was kept. They give way to the till's, however late.

import { MINUTE_MS, toIso } from '#lib/time.ts';
import { OF_SALE } from '#lib/trade/goods/movement-kinds.ts';
import { isShortRefund } from '#lib/trade/orders/short-supply.ts';
import { asRecord, firstText, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { clockErrorOf } from '../core/device-clock.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { floorId, isolationId } from '../stock/locations.ts';
import { moveStock } from '../stock/movements.ts';
import { awaitGoods } from './awaited-rows.ts';
import { baseOf, goodsOf, linesOf } from './lines.ts';
import { takeOffDebt } from './off-the-debt.ts';
import { evenOutCalledOffStock } from './order-stock.ts';
import { awaySince, type Moved, putRight } from './put-right.ts';
import { isExchange, isReturn, isVoided, returnedSaleId } from './returns.ts';
import { tellOfMissing } from './short-pick.ts';
import { letOverpaidWait } from './short-refund.ts';

type Return = Row<'transactions'>;

interface Goods extends Moved {
  product_id: string;
  /** The return itself, a till's movement, or what was booked here. */
  from: 'return' | 'till' | 'cloud';
}

/** What a return moves: only sellable goods go on sale again, and what is exchanged leaves the floor for them. */
function goodsOfReturn(cloud: Cloud, refund: Return): Goods[] {
  return linesOf(cloud, refund.id).flatMap((line) => {
    const product_id = String(goodsOf(cloud, line, returnedSaleId(refund)));
    const created_at = cloud.db.get('awaited_goods', refund.id)?.at ?? refund.created_at;
    const [floor, quantity] = [floorId(refund.store_id), baseOf(line)];
    const goods: Goods = { product_id, location: floor, quantity, created_at, from: 'return' };
    const isSellable = (firstText(asRecord(line.metadata).condition) ?? 'sellable') === 'sellable';
    const back = isSellable ? goods : { ...goods, location: isolationId(refund.store_id) };
    return isExchange(refund) ? [back, { ...goods, quantity: 0 - quantity }] : [back];
  });
}

/** A delivery, a transfer or a count may have the id that a return is said to have. */
const goodsMovedFor = ({ db }: Cloud, returnId: string): Goods[] =>
  db
    .where('inventory_adjustments', { reference_id: returnId })
    .filter(({ reference_type }) => OF_SALE.includes(reference_type))
    .map((row) => ({
      product_id: row.product_id,
      location: row.location_id ?? floorId(String(row.store_id)),
      quantity: row.quantity_change,
      created_at: row.created_at,
      from: db.get('goods_stood_in', row.id) ? 'cloud' : 'till',
    }));

const inAll = (goods: Goods[]): number => sumBy(goods, ({ quantity }) => quantity);

const stands = (refund: Return | undefined): refund is Return =>
  // What an order was packed without has never left.
  refund !== undefined && !isVoided(refund) && !isShortRefund(refund);

/** Since when a return has brought so many beyond what it says, by what tills say. */
export function broughtSince(
  cloud: Cloud,
  returnId: string | null,
  productId: string,
  quantity: number,
): string | undefined {
  const refund = cloud.db.get('transactions', returnId);
  const ofIt = (goods: Goods) => goods.product_id === productId && goods.from !== 'cloud';
  const said = stands(refund) ? goodsOfReturn(cloud, refund).filter(ofIt) : [];
  const newestFirst = goodsMovedFor(cloud, String(returnId))
    .filter(ofIt)
    .sort((a, b) => b.created_at.localeCompare(a.created_at));
  return awaySince(newestFirst, quantity, inAll(said));
}

/** By the cloud's clock. Its till may have noted the goods a moment before. */
function broughtAt(cloud: Cloud, { id, created_at }: Return): string {
  const aheadMs = Math.max(0, clockErrorOf(cloud, `transactions:${id}`));
  return toIso(Date.parse(created_at) - aheadMs - MINUTE_MS);
}

/**
 * Call when a till has moved goods of a return. In the end they are what it says, at each place, and none while nobody has it or
 * where it was refused. What was booked here gives way to what its till says.
 */
export function evenOutReturn(cloud: Cloud, returnId: string, isDue = false): void {
  const refund = cloud.db.get('transactions', returnId);
  if (refund && !isReturn(refund)) return;
  const isAwaited = stands(refund) && !isDue && cloud.db.get('awaited_goods', returnId)?.due_at;
  const since = stands(refund) ? broughtAt(cloud, refund) : '';
  const all = [...(stands(refund) ? goodsOfReturn(cloud, refund) : []), ...goodsMovedFor(cloud, returnId)];
  for (const [first, ...others] of Map.groupBy(all, (goods) => `${goods.product_id} ${goods.location}`).values()) {
    const shelf = cloud.db.get('inventory_locations', first?.location);
    if (!first || !shelf) continue;
    const from = (source: Goods['from']) => [first, ...others].filter((goods) => goods.from === source);
    const [told, before] = [from('till'), from('cloud')];
    // A product may come later than its goods.
    if (told.length === 0 && !cloud.db.get('products', first.product_id)) continue;
    // Its till may have yet to say more.
    const due = inAll(isAwaited ? told : from('return'));
    const rest = (quantity: number) => [{ ...first, quantity }];
    const changesOf = (isPart: (moved: Moved) => boolean, due: number) => {
      const part = [told.filter(isPart), before.filter(isPart)] as const;
      // What has left too much is evened out as what has come too much.
      const way = inAll(part.flat()) < due ? -1 : 1;
      const turned = (moved: Moved[]) => moved.map((row) => ({ ...row, quantity: way * row.quantity }));
      return turned(putRight({ told: turned(part[0]), before: turned(part[1]), due: way * due, rest }));
    };
    // Whoever says ahead of a return that its goods were back before it, says nothing of the time.
    const isAhead = ({ created_at }: Moved) => created_at < since;
    for (const { quantity, created_at } of [...changesOf(isAhead, 0), ...changesOf((row) => !isAhead(row), due)]) {
      const { id } = moveStock(cloud, shelf, {
        product_id: first.product_id,
        quantity_change: quantity,
        adjustment_type: 'return',
        reason: `Return ${returnId}`,
        reference_type: 'return',
        reference_id: returnId,
        adjusted_by: refund?.cashier_id ?? null,
        created_at,
        isPutRightHere: true,
      });
      save(cloud, 'goods_stood_in', { id });
    }
  }
  if (isDue && refund) evenOutCalledOffStock(cloud, returnedSaleId(refund), { metReturn: true });
}

/** Call with a new return. Goods that were never packed don't come back. */
export function awaitReturned(cloud: Cloud, refund: Return | undefined, at: string): void {
  if (!stands(refund)) return;
  awaitGoods(cloud, refund.id, at);
  // Some may have come ahead of it.
  evenOutReturn(cloud, refund.id);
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
