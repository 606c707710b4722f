// Two people may each enter the delivery that both of them saw, or the goods that they carried together. The cloud can't
// know whether it was one, so it takes both, and those who run the outlet read of it.

import { formatStoreDateTime } from '#lib/calendar/store-instants.ts';
import { quantityText } from '#lib/quantity.ts';
import { HOUR_MS, toIso } from '#lib/time.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { type Actor, membershipOf } from '../members/access.ts';
import { displayName, leadersOf } from '../members/members.ts';
import { sendMessage } from '../messages/send.ts';
import { linesOf } from './shipments.ts';

type Consignment = Row<'consignments'>;
type Transfer = Row<'transfers'>;

interface Shipment {
  id: string;
  reference_number: string;
}

/** As cloud and tills number a delivery that has none. */
const WITHOUT_PAPER = /^(CN-|RCV-\d{6}$)/;

const goodsOf = (cloud: Cloud, { id }: Shipment): Map<string, number> => {
  const goods = new Map<string, number>();
  for (const { product_id, base_quantity } of linesOf(cloud, id))
    goods.set(product_id, (goods.get(product_id) ?? 0) + base_quantity);
  return goods;
};

function compareGoods(cloud: Cloud, one: Shipment, other: Shipment) {
  const [goods, others] = [goodsOf(cloud, one), goodsOf(cloud, other)];
  const shared = [...goods].filter(([id]) => others.has(id));
  const isSame = shared.length === Math.max(goods.size, others.size);
  return { isShared: shared.length > 0, isSame: isSame && shared.every(([id, size]) => others.get(id) === size) };
}

/** Null of a delivery that came without a paper. People write "WB-7", "wb 7" or "7". */
const paperOf = ({ reference_number }: Consignment): string | null =>
  WITHOUT_PAPER.test(reference_number) ? null : reference_number.replace(/\D/g, '');

/** The same goods, or the same paper over some of them: one of the two may have counted otherwise. A baker brings the same each day. */
function isAlike(cloud: Cloud, one: Consignment, other: Consignment): boolean {
  const { isSame, isShared } = compareGoods(cloud, one, other);
  const [paper, others] = [paperOf(one), paperOf(other)];
  if (paper !== null && others !== null && paper !== others) return false;
  return isSame || (isShared && one.reference_number === other.reference_number);
}

type Kind = 'consignment' | 'transfer';

const enteredBy = (cloud: Cloud, reference_type: Kind, { id }: Shipment): string | null =>
  cloud.db.find('inventory_adjustments', { reference_type, reference_id: id })?.adjusted_by ?? null;

const isByAnother = (cloud: Cloud, kind: Kind, shipment: Shipment, userId: string): boolean =>
  ![userId, null].includes(enteredBy(cloud, kind, shipment));

interface Doubt {
  kind: Kind;
  type: string;
  subject: string;
  question: string;
  both: (Shipment & { at: string | null })[];
}

function tellLeaders(cloud: Cloud, { store, userId }: Pick<Actor, 'store' | 'userId'>, doubt: Doubt): void {
  const sender = membershipOf(cloud, store.id, userId);
  if (!sender) return;
  const told = doubt.both.map((each) => {
    const goods = [...goodsOf(cloud, each)].map(
      ([productId, quantity]) => `${quantityText(quantity)} × ${cloud.db.get('products', productId)?.name}`,
    );
    const at = formatStoreDateTime(each.at, store.timezone);
    return `${displayName(cloud, enteredBy(cloud, doubt.kind, each))}, ${at} (${each.reference_number}): ${goods.join(', ')}`;
  });
  const { type, subject, question } = doubt;
  const content = { store_id: store.id, sender_member_id: sender.id, type, subject, priority: 'normal' };
  sendMessage(cloud, { ...content, body: `${question}\n\n${told.join('\n')}` }, leadersOf(cloud, store.id));
}

/** Call once a consignment's goods are in stock for the first time. */
export function tellIfReceivedTwice(cloud: Cloud, actor: Actor, consignment: Consignment): void {
  const { id, supplier_id, destination_location_id } = consignment;
  if (!supplier_id) return;
  const since = toIso(cloud.now() - 12 * HOUR_MS);
  const earlier = cloud.db
    .where('consignments', { supplier_id, destination_location_id, status: 'received' })
    .filter((other) => other.id !== id && String(other.received_at) >= since)
    .find((other) => isByAnother(cloud, 'consignment', other, actor.userId) && isAlike(cloud, consignment, other));
  if (!earlier) return;
  const received = cloud.db.get('consignments', id) ?? consignment;
  tellLeaders(cloud, actor, {
    kind: 'consignment',
    type: 'received_twice',
    subject: `Received twice? A delivery from ${cloud.db.get('suppliers', supplier_id)?.name ?? 'a supplier'}`,
    question:
      'Two people have each received these goods, and both count. Please ask them. If it was one delivery, the stock is too high: count these goods.',
    both: [earlier, received].map((each) => ({ ...each, at: each.received_at })),
  });
}

/** Call once a transfer's goods have arrived for the first time. Shelves are filled often, so only the last half hour counts. */
export function tellIfMovedTwice(cloud: Cloud, transfer: Transfer, userId: string): void {
  const { id, source_location_id, destination_location_id, destination_store_id } = transfer;
  const since = toIso(cloud.now() - HOUR_MS / 2);
  const earlier = cloud.db
    .where('transfers', { source_location_id, destination_location_id, status: 'received' })
    .filter((other) => other.id !== id && other.updated_at >= since)
    .find((other) => isByAnother(cloud, 'transfer', other, userId) && compareGoods(cloud, transfer, other).isSame);
  const store = cloud.db.get('stores', destination_store_id);
  if (!earlier || !store) return;
  const [from, to] = [source_location_id, destination_location_id].map(
    (placeId) => cloud.db.get('inventory_locations', placeId)?.name,
  );
  const moved = cloud.db.get('transfers', id) ?? transfer;
  tellLeaders(
    cloud,
    { store, userId },
    {
      kind: 'transfer',
      type: 'moved_twice',
      subject: `Moved twice? From ${from} to ${to}`,
      question:
        'Two people have each moved these goods, and both count. Please ask them. If they were moved once, the record is wrong at both places: count these goods there.',
      both: [earlier, moved].map((each) => ({ ...each, at: each.updated_at })),
    },
  );
}
