// Two people may pack one order at two places, neither knowing of the other, or somebody says so of goods that they have taken
// for themselves. The books go by the first place, and the customer has one lot: only the two can tell where the other is.

import { quantityText } from '#lib/quantity.ts';
import { asRecord, firstNumber, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import { displayName, leadersOf } from '../members/members.ts';
import { saleNumber } from '../messages/sale-number.ts';
import { tellOf } from '../messages/send.ts';
import type { Movement } from '../stock/movements.ts';
import { TOLERANCE } from './lines.ts';
import { billedFor, isEvenedOut, movedFor } from './order-stock.ts';
import { isCalledOff, type Sale } from './sale-state.ts';

interface Taken extends Movement {
  quantity: number;
}

const takenIn = (rows: readonly Taken[]): number => sumBy(rows, ({ quantity }) => quantity);

/** Of two who have packed at one place only the first counts, who may have taken fewer. */
function takenFor(cloud: Cloud, sale: Sale) {
  const said = cloud.db.where('order_packers', { sale_id: sale.id }).map(({ taken }) => asRecord(taken));
  return movedFor(cloud, sale)
    .filter((row) => row.quantity_change < 0 && row.adjusted_by !== null)
    .map((row) => {
      const quantities = said.map((taken) => firstNumber(taken[row.id]) ?? 0);
      return { ...row, quantity: Math.max(0 - row.quantity_change, ...quantities) };
    });
}

/** By place and product, where more have left than the order holds. At one place a colleague's word may be the same once more. */
function takenTwice(cloud: Cloud, sale: Sale): Taken[][] {
  const billed = billedFor(cloud, sale);
  const taken = takenFor(cloud, sale);
  return [...Map.groupBy(taken, (row) => row.product_id)].flatMap(([productId, rows]) => {
    const most = billed.get(productId) ?? 0;
    const places = [...Map.groupBy(rows, (row) => row.location_id).values()];
    return sumBy(places, (there) => Math.min(most, takenIn(there))) > most + TOLERANCE ? places : [];
  });
}

/** Call once tills have had the time to say what they took for a sale. */
export function tellIfTakenTwice(cloud: Cloud, sale: Sale, at: string): void {
  if (isCalledOff(sale) || !isEvenedOut(cloud, sale)) return;
  const taken = takenTwice(cloud, sale);
  if (taken.length === 0) return;
  const { id, store_id } = sale;
  const goods = taken.map((rows) => {
    const product = cloud.db.get('products', rows[0]?.product_id);
    const place = cloud.db.get('inventory_locations', rows[0]?.location_id);
    return `${quantityText(takenIn(rows))} × ${product?.name} from ${place?.name}`;
  });
  // Whoever sends a movement may say that it was a colleague's.
  const senders = cloud.db
    .where('taken_for_orders', { sale_id: id })
    .flatMap((row) => [row.user_id, ...(row.sent_by?.split(' ') ?? [])]);
  const people = new Set([...taken.flat().map((row) => row.adjusted_by), ...senders].filter(Boolean));
  const names = [...people].map((userId) => displayName(cloud, userId)).join(' and ');
  const told = { id: `${id}:${goods}` };
  if (cloud.db.get('told_of_orders', told.id)) return;
  save(cloud, 'told_of_orders', told);
  const deed = {
    store_id,
    by: sale.cashier_id,
    type: 'taken_twice',
    subject: 'Taken twice? Goods of orders',
    body: 'The goods of these orders were taken from two places, and each customer has ordered only one lot. Please ask who took them where the others are. What still lies packed goes back on its shelf: stock counts only what was taken first.',
    at,
    line: `order ${saleNumber(cloud, id)}: ${goods.join(', ')}, by ${names}`,
    isOfMany: true,
  };
  tellOf(cloud, deed, leadersOf(cloud, store_id));
}
