// An order may be called off or changed while somebody without a network packs it as it was, and delivers it. The books go
// by what it has become, but its customer has what was packed: only who asks them can tell what is to be put right.

import { quantityText, withoutDust } from '#lib/quantity.ts';
import { sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import { displayName, leadersOf } from '../members/members.ts';
import { type Gathered, gather } from '../messages/gathered.ts';
import { saleNumber } from '../messages/sale-number.ts';
import { tellOf } from '../messages/send.ts';
import { ROWS_COME_WITHIN_MS } from './awaited-rows.ts';
import { takenBesides } from './order-packers.ts';
import { packedBesides, wasChanged } from './order-stock.ts';
import { isCalledOff, type Sale } from './sale-state.ts';

const type = 'delivered_in_vain';

export function tellInVain(
  cloud: Cloud,
  { id, store_id }: Sale,
  { by, at, what }: { by: string | null; at: string; what: string },
): void {
  const told = { id: `${id}:${what}` };
  if (cloud.db.get('told_of_orders', told.id)) return;
  save(cloud, 'told_of_orders', told);
  const name = displayName(cloud, by);
  const deed = {
    store_id,
    by,
    type,
    subject: `Called off or changed, but packed by ${name}`,
    body: `${name} had no network, and packed these orders as they were before they were called off or changed. Stock and accounts go by what they are now. Please ask the customers what they have. What is too much or still lies packed goes back on the shelf, or is rung up once more. What is missing is brought to them, and rung up if it is not charged, or else taken back with a return.`,
    at,
    line: `order ${saleNumber(cloud, id)}, ${what}`,
  };
  // Nobody has done anything wrong, and whoever packs may be the only one who runs the outlet.
  tellOf(cloud, deed, leadersOf(cloud, store_id));
}

/** Call when an order is packed, by each who does. The goods may come behind that. */
export function awaitPacked(cloud: Cloud, sale: Sale, at: string): void {
  const user_id = cloud.workerId;
  if (!user_id || !wasChanged(cloud, sale)) return;
  const { id, store_id } = sale;
  const news = { kind: type, record_id: `${user_id}:${id}`, store_id, user_id, about: id, at };
  gather(cloud, news, ROWS_COME_WITHIN_MS);
}

/** Below 0 is what is missing of the order as it is now, by what this person took. */
function differingGoods(cloud: Cloud, sale: Sale, by: string) {
  const besides = [...packedBesides(cloud, sale, by), ...takenBesides(cloud, sale, by)];
  return [...Map.groupBy(besides, ({ product_id }) => product_id)].flatMap(([product_id, parts]) => {
    const quantity = withoutDust(sumBy(parts, (part) => part.quantity));
    return quantity === 0 ? [] : { product_id, name: parts[0]?.name, quantity };
  });
}

/** Each waits for its own goods, and so comes alone. */
export function tellOfPackedAsItWas(cloud: Cloud, { by, about, news: [packed] }: Gathered): void {
  const sale = cloud.db.get('sales', about);
  if (!packed || !sale || isCalledOff(sale)) return;
  const goods = differingGoods(cloud, sale, by).map(
    ({ name, quantity }) => `${quantityText(Math.abs(quantity))} × ${name} ${quantity > 0 ? 'too much' : 'missing'}`,
  );
  if (goods.length > 0) tellInVain(cloud, sale, { by, at: packed.at, what: goods.join(', ') });
}
