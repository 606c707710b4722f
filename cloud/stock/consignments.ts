/*
 * Takes a delivery from its order to the shelf, or to its cancellation. A route finds the
 * consignment by the id in its path, and from its outlet who is calling with which rights; the
 * functions above the routes then change the row, its lines, the stock and the costs. The status
 * decides what may still happen: received and cancelled exclude each other, and a repeat of either
 * changes the row no more. Figures of money are worked out for everybody and pass through
 * `costsFor` on their way into an answer.
 */
import { businessDateInTimezone, isCalendarDay, storeLocalDayBounds } from '#lib/calendar/business-dates.ts';
import { quantityText, withoutDust } from '#lib/quantity.ts';
import { DAY_MS, HOUR_MS, toIso } from '#lib/time.ts';
import { SEES_COST } from '#lib/trade/money/costs.ts';
import type { Right } from '#lib/trade/people/rights.ts';
import { asRecords, firstText, type JsonRecord, parseJson, sumBy } from '#lib/values.ts';
import { changeProduct, passCostOn } from '../catalog/products.ts';
import { type Call, described, oncePerKey } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { omit, requirePositive, requireText } from '../core/input.ts';
import { conflict, found, invalid } from '../core/refusal.ts';
import { create, save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { type Actor, actorAt, worksAt } from '../members/access.ts';
import { costsFor } from '../members/costs.ts';
import { atOutlet, entry } from '../members/entries.ts';
import { displayName, leadersOf } from '../members/members.ts';
import { tellOf } from '../messages/send.ts';
import { consignmentCalls } from './calls.ts';
import { requireLocation } from './locations.ts';
import { tellIfReceivedTwice } from './received-twice.ts';
import { addLines, goodsText, lineRecords, linesOf, moveLines, unitOf } from './shipments.ts';

type Consignment = Row<'consignments'>;
type Line = Row<'shipment_lines'>;

/**
 * Guards ordering, receiving, cancelling and planning alike. Reading asks for 'inventory:read'
 * alone.
 */
const RECEIVE: Right[] = ['warehouse:update', 'warehouse:transfer_in', 'inventory:update'];

/**
 * Carries id and status and nothing else, as it goes to the whole outlet, where some may not see
 * costs. Whoever wants more has to ask for the consignment.
 */
const tell = (cloud: Cloud, { id, status, store_id }: Consignment): void =>
  cloud.announce({ audience: store_id, event: 'consignment:update', payload: { id, status } });

/**
 * The total is rounded once, after adding up: 2.5 cartons at 1999 are 4997.5, which becomes 4998.
 * A line without a cost counts as nothing. The result holds costs, so a route has to send it
 * through `costsFor`.
 */
const summary = (cloud: Cloud, consignment: Consignment) => ({
  ...omit(consignment, ['allocations', 'ordered_by']),
  vendor_name: cloud.db.get('suppliers', consignment.supplier_id)?.name ?? null,
  total_cost: Math.round(sumBy(linesOf(cloud, consignment.id), (line) => line.quantity * (line.cost_per_unit ?? 0))),
});

const detail = (cloud: Cloud, consignment: Consignment) => ({
  ...summary(cloud, consignment),
  items: lineRecords(cloud, consignment.id).map((line) => ({ ...line, quantity_ordered: line.quantity })),
});

/**
 * Supplier and destination are checked before the first row is written, so a refusal of either
 * leaves no half-made order behind.
 */
export function orderConsignment(cloud: Cloud, actor: Actor, form: JsonRecord): Consignment {
  const { store } = actor;
  const supplier_id = firstText(form.supplier_id);
  // Looked up together with the business: the supplier of another one is answered as not found.
  if (supplier_id) found(cloud.db.find('suppliers', { id: supplier_id, merchant_id: store.merchant_id }), 'Supplier');
  const destination = requireLocation(cloud, store, form.destination_location_id);
  // Whoever unloads the goods would never look for them there.
  if (destination.location_type === 'isolation')
    throw invalid('destination_location_id', 'Nothing is delivered to the Isolation Depot.');
  // Used when no reference is typed: the seventh order of an outlet becomes CN-0007. Cancelled
  // orders count too, since their rows stay. From 10000 on the number just grows longer.
  const number = cloud.db.number('SELECT count(*) + 1 FROM consignments WHERE store_id = ?', store.id);
  const consignment = create(cloud, 'consignments', {
    store_id: store.id,
    supplier_id,
    ordered_by: actor.userId,
    reference_number: firstText(form.reference_number) ?? `CN-${String(number).padStart(4, '0')}`,
    expected_delivery_date: firstText(form.expected_delivery_date),
    destination_location_id: destination.id,
  });
  // The lines need the id of the consignment, so they come after it. They also have to stand
  // before anybody is told, or a client that asks at once could find it empty.
  addLines(cloud, actor, consignment.id, { to: destination }, form.items, 'quantity_ordered');
  tell(cloud, consignment);
  return consignment;
}

/** What goods cost is what was last paid for them. A free carton on top of an order changes nothing. */
function learnCost(cloud: Cloud, { product_id, uom_id, quantity, base_quantity, cost_per_unit }: Line): void {
  if (!cost_per_unit) return;
  const product = cloud.db.get('products', product_id);
  if (!product || product.deleted_at) return;
  // Ten cartons of 24 at 2500 each are 25000 / 240, about 104.17 for a piece. The product keeps
  // the rounded 104, but `passCostOn` gets the exact figure: from 104 another pack of 24 would
  // come to 2496 instead of 2500.
  const perBaseUnit = (cost_per_unit * quantity) / base_quantity;
  changeProduct(cloud, product, { cost_cents: Math.round(perBaseUnit) });
  passCostOn(cloud, product_id, perBaseUnit, uom_id);
}

/** A paper that is typed anew, or was made by mistake. What was received stays: it is put right by a count. */
function cancelConsignment(cloud: Cloud, actor: Actor, consignment: Consignment) {
  // A second cancellation falls through to the same answer without a second message. Whoever
  // cancels their own order gets none either, as they know of it.
  const { id, status, ordered_by } = consignment;
  if (status === 'received') throw conflict('This consignment was already received.', 'ALREADY_MOVED');
  if (status !== 'cancelled') {
    tell(cloud, save(cloud, 'consignments', { id, status: 'cancelled' }));
    if (ordered_by && ordered_by !== actor.userId) tellOfCancelled(cloud, actor, consignment);
  }
  return { id, status: 'cancelled' };
}

/** It may come all the same, and whoever has ordered it would never miss its goods. */
function tellOfCancelled(cloud: Cloud, { store, userId }: Actor, { id, reference_number, ordered_by }: Consignment) {
  // Subject and body name the person and stay the same for each delivery that they call off; what
  // belongs to this one alone stands in `line`.
  const name = displayName(cloud, userId);
  tellOf(cloud, {
    store_id: store.id,
    by: userId,
    type: 'withdrawn_goods',
    subject: `Deliveries called off by ${name}`,
    body: `${name} has called off these deliveries, which somebody else had ordered. No count will ask for their goods if they come all the same.`,
    at: cloud.nowIso(),
    line: `delivery ${reference_number} of ${displayName(cloud, ordered_by)}, ${goodsText(cloud, id)}`,
  });
}

/** It comes in by the pack that was ordered. That may have been put right since, or changed for a while. */
function tellOfOtherPacks(cloud: Cloud, { store, userId }: Actor, { id, reference_number }: Consignment): void {
  for (const { product_id, uom_id, quantity, base_quantity } of linesOf(cloud, id)) {
    const product = cloud.db.get('products', product_id);
    const unit = product && unitOf(cloud, product, uom_id);
    // What the line would bring by the pack of today. Ten cartons ordered at 24 are 240 on record;
    // if a carton now holds 20, this gives 200 and the leaders are told both figures. A unit that
    // is gone counts as 0, which differs from the record and so is told as well.
    const today = withoutDust(quantity * (unit?.factor ?? 0));
    // Compared without dust because fractions leave a rest in floating point, as 3 × 0.1 is not
    // quite 0.3, and that would be told as a change.
    if (!product || product.deleted_at || withoutDust(today - base_quantity) === 0) continue;
    const [packs, came, now] = [quantity, base_quantity, today].map(quantityText);
    const since = unit ? `${now} by the pack as it is now` : 'and it comes in no such packs any more';
    const name = `${cloud.db.get('global_units', uom_id)?.name} of ${product.name}`;
    const deed = {
      store_id: store.id,
      by: userId,
      type: 'other_record',
      subject: 'Deliveries whose packs have changed since they were ordered',
      body: 'These came in as they had been ordered, but their packs have changed since. Please count what is there.',
      at: cloud.nowIso(),
      line: `delivery ${reference_number}, ${packs} × ${name}: ${came} on record, ${since}`,
    };
    tellOf(cloud, deed, leadersOf(cloud, store.id));
  }
}

/** Nobody looks for what was lost longer ago. */
const LATEST_PAPER_MS = 7 * DAY_MS;

/**
 * Who makes a paper of a day that was over and receives it at once enters goods that came on that day: whoever has counted since has
 * seen them. What a colleague receives, or they later, may come only now.
 */
function cameAt(cloud: Cloud, { store, userId }: Actor, consignment: Consignment): string | undefined {
  const { expected_delivery_date: day, created_at, ordered_by } = consignment;
  const { timezone } = store;
  const dayOf = (ms: number) => businessDateInTimezone(ms, timezone);
  // Two signs that it is one piece of work: the same person, and no more than an hour between
  // making the paper and receiving it. Without an answer from here, no earlier time is handed to
  // `moveLines`.
  if (ordered_by !== userId || cloud.now() > Date.parse(created_at) + HOUR_MS) return undefined;
  // Calendar days compare correctly as text. The day of the paper has to lie before the one on
  // which it was made, in the time of the outlet, and no more than seven days back.
  if (!isCalendarDay(day) || day >= dayOf(Date.parse(created_at)) || day < dayOf(cloud.now() - LATEST_PAPER_MS))
    return undefined;
  // The last millisecond of that day. A paper of 3 March, typed and received on the morning of the
  // 4th, puts its goods at 23:59:59.999 on the 3rd; a count made on the 4th is then later than
  // they are.
  return toIso(Date.parse(storeLocalDayBounds(day, timezone).endExclusiveIso) - 1);
}

/**
 * Can be called again for a delivery that was received: the parts that must happen once ask for
 * the status, and the movement is asked for each time, because its adjustments are the answer.
 */
export function receiveConsignment(cloud: Cloud, actor: Actor, consignment: Consignment) {
  const { store, userId } = actor;
  const { id, status } = consignment;
  if (status === 'cancelled') throw conflict('This consignment was cancelled.');
  // `status` was read before the row is saved, so it still holds the old value here and in the
  // same question below. Reading it anew after the save would silence the messages.
  if (status !== 'received') {
    // Of whoever may not see costs, the lines have those of the day on which they ordered.
    if (worksAt(cloud, consignment.store_id, consignment.ordered_by ?? '', SEES_COST))
      for (const line of linesOf(cloud, id)) learnCost(cloud, line);
    tell(cloud, save(cloud, 'consignments', { id, status: 'received', received_at: cloud.nowIso() }));
  }
  const location = requireLocation(cloud, store, consignment.destination_location_id);
  const moved = moveLines(cloud, location, {
    shipmentId: id,
    kind: 'consignment',
    direction: 1,
    reason: `Consignment ${consignment.reference_number}`,
    userId,
    madeAt: consignment.created_at,
    at: cameAt(cloud, actor, consignment),
  });
  // After the move, and on the first receipt alone, or each repeat would tell people the same
  // again.
  if (status !== 'received') {
    tellIfReceivedTwice(cloud, actor, consignment);
    tellOfOtherPacks(cloud, actor, consignment);
  }
  return moved;
}

/**
 * Reads by id alone, whatever the outlet. That the caller may act there is settled by
 * `ofConsignment`, so a route that takes its consignment from here has to be wrapped in it.
 */
const consignmentOf = ({ cloud, params }: Call): Consignment =>
  found(cloud.db.get('consignments', params.id), 'Consignment');

/** At the outlet that the consignment of the path is for. */
const ofConsignment = entry((call, ...needs) => actorAt(call, consignmentOf(call).store_id, ...needs));

/**
 * The keys have to match those of `consignmentCalls`, which describes what each of them takes and
 * answers.
 */
export const consignmentRoutes = described(consignmentCalls, {
  'GET /consignments': atOutlet('inventory:read', (call) => {
    const store_id = call.actor.store.id;
    const consignments = call.cloud.db.where('consignments', { store_id }).map((each) => summary(call.cloud, each));
    return costsFor(call.actor, consignments.reverse());
  }),

  'POST /consignments': atOutlet(RECEIVE, (call) => {
    const { actor } = call;
    // A new order has no status that could reveal a repeat, so ordering runs inside `oncePerKey`,
    // together with making its answer. Receiving and cancelling need no such key.
    return oncePerKey(call, () => costsFor(actor, detail(call.cloud, orderConsignment(call.cloud, actor, call.body))));
  }),

  'GET /consignments/:id': ofConsignment('inventory:read', (call) =>
    costsFor(call.actor, detail(call.cloud, consignmentOf(call))),
  ),

  'POST /consignments/:id/receive': ofConsignment(RECEIVE, (call) => {
    return receiveConsignment(call.cloud, call.actor, consignmentOf(call));
  }),

  'POST /consignments/:id/cancel': ofConsignment(RECEIVE, (call) =>
    cancelConsignment(call.cloud, call.actor, consignmentOf(call)),
  ),

  // A plan of which outlet gets what. The goods themselves move by transfers.
  'POST /consignments/:id/allocate': ofConsignment(RECEIVE, (call) => {
    const { cloud, actor } = call;
    const consignment = consignmentOf(call);
    const { merchant_id } = actor.store;
    // Keeps three fields and drops what else was sent, since the result is stored as it is. An
    // outlet must belong to the same business.
    const allocations = asRecords(call.body.allocations).map((each) => ({
      product_id: requireText(each, 'product_id'),
      store_id: found(cloud.db.find('stores', { id: requireText(each, 'store_id'), merchant_id }), 'Outlet').id,
      quantity_base: requirePositive(each, 'quantity_base'),
    }));
    const lines = linesOf(cloud, consignment.id);
    // Sums are compared by product, over several lines and several outlets. With 240 on order, 100
    // for one outlet and 150 for another make 250 and are refused. A product that is not on the
    // consignment has 0 delivered, so no amount of it passes.
    for (const { product_id } of allocations) {
      const delivered = sumBy(lines, (line) => (line.product_id === product_id ? line.base_quantity : 0));
      const allocated = sumBy(allocations, (each) => (each.product_id === product_id ? each.quantity_base : 0));
      if (withoutDust(allocated - delivered) > 0) throw invalid('allocations', 'More is allocated than was ordered.');
    }
    // Replaces the former plan as a whole; nothing of it is merged. It is reached after each
    // product has passed, so a refused plan leaves the old one standing.
    save(cloud, 'consignments', { id: consignment.id, allocations });
    return { allocations };
  }),

  'GET /consignments/:id/allocations': ofConsignment('inventory:read', (call) => ({
    allocations: parseJson(consignmentOf(call).allocations),
  })),
});
