// Two people may each enter the delivery that both of them saw. The cloud can't know whether it came twice, so it takes
// both, and those who run the outlet read of it.

import { formatStoreDateTime } from '#lib/calendar/store-instants.ts';
import { quantityText } from '#lib/quantity.ts';
import { DAY_MS, toIso } from '#lib/time.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { type Actor, membershipOf } from '../members/access.ts';
import { displayName, leadersOf } from '../members/members.ts';
import { sendMessage } from '../messages/send.ts';
import { linesOf } from './shipments.ts';

type Consignment = Row<'consignments'>;

const goodsOf = (cloud: Cloud, { id }: Consignment): Map<string, number> => {
  const goods = new Map<string, number>();
  for (const { product_id, base_quantity } of linesOf(cloud, id))
    goods.set(product_id, (goods.get(product_id) ?? 0) + base_quantity);
  return goods;
};

/** The same goods, or the same paper over some of them: one of the two may have counted otherwise. */
function isAlike(cloud: Cloud, one: Consignment, other: Consignment): boolean {
  const [goods, others] = [goodsOf(cloud, one), goodsOf(cloud, other)];
  const shared = [...goods].filter(([id]) => others.has(id));
  const isSame = shared.length === Math.max(goods.size, others.size);
  const isSamePaper = one.reference_number === other.reference_number && shared.length > 0;
  return isSamePaper || (isSame && shared.every(([id, quantity]) => others.get(id) === quantity));
}

const receiverOf = (cloud: Cloud, { id }: Consignment): string | null =>
  cloud.db.find('inventory_adjustments', { reference_type: 'consignment', reference_id: id })?.adjusted_by ?? null;

/** Call once a consignment's goods are in stock for the first time. */
export function tellIfReceivedTwice(cloud: Cloud, { store, userId }: Actor, consignment: Consignment): void {
  const { id, supplier_id, destination_location_id } = consignment;
  const sender = membershipOf(cloud, store.id, userId);
  if (!sender || !supplier_id) return;
  const since = toIso(cloud.now() - DAY_MS);
  const earlier = cloud.db
    .where('consignments', { store_id: store.id, supplier_id, destination_location_id, status: 'received' })
    .filter((other) => other.id !== id && String(other.received_at) >= since)
    .find((other) => ![userId, null].includes(receiverOf(cloud, other)) && isAlike(cloud, consignment, other));
  if (!earlier) return;
  const supplier = cloud.db.get('suppliers', supplier_id)?.name ?? 'a supplier';
  const wordsOf = (each: Consignment) => {
    const goods = [...goodsOf(cloud, each)].map(
      ([productId, quantity]) => `${quantityText(quantity)} × ${cloud.db.get('products', productId)?.name}`,
    );
    const at = formatStoreDateTime(each.received_at, store.timezone);
    return `${displayName(cloud, receiverOf(cloud, each))}, ${at} (${each.reference_number}): ${goods.join(', ')}`;
  };
  const received = cloud.db.get('consignments', id) ?? consignment;
  const content = {
    store_id: store.id,
    sender_member_id: sender.id,
    type: 'received_twice',
    subject: `Received twice? A delivery from ${supplier}`,
    body: `Two people have each received these goods, and both count. Please ask them. If it was one delivery, the stock is too high: count these goods.\n\n${wordsOf(earlier)}\n${wordsOf(received)}`,
    priority: 'normal',
  };
  sendMessage(cloud, content, leadersOf(cloud, store.id));
}
