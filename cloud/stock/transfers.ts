/*
 * Moves goods between two places of one merchant, within an outlet or from one to another.
 * Planning stores the transfer and its lines but moves no stock; shipping takes the goods out of
 * the source, and receiving adds them to the destination. The status goes from pending to shipped
 * to received, and only a pending transfer can be cancelled. The routes at the end find the
 * transfer, settle at which of its outlets the caller acts and with what rights, and hand over to
 * these functions, which announce the new status to both outlets.
 */
import { withoutDust } from '#lib/quantity.ts';
import type { Right } from '#lib/trade/people/rights.ts';
import { firstText, type JsonRecord } from '#lib/values.ts';
import { setListing } from '../catalog/listings.ts';
import { type Call, described, oncePerKey } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { conflict, found, invalid } from '../core/refusal.ts';
import { create, save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { type Actor, actorAt, currentOutletId, membershipOf } from '../members/access.ts';
import { costsFor } from '../members/costs.ts';
import { atOutlet, entry } from '../members/entries.ts';
import { tellOfMadeUp } from '../messages/made-up.ts';
import { transferCalls } from './calls.ts';
import { requireLocation } from './locations.ts';
import { stockAt } from './movements.ts';
import { tellIfMovedTwice } from './received-twice.ts';
import { addLines, goodsText, lineRecords, linesOf, moveLines } from './shipments.ts';

type Transfer = Row<'transfers'>;

export const SEND: Right[] = ['warehouse:transfer_out', 'inventory:transfer'];
/**
 * Receiving asks for rights of its own, while planning, shipping and cancelling share those in
 * SEND.
 */
const RECEIVE: Right[] = ['warehouse:transfer_in', 'warehouse:update', 'inventory:transfer'];

/**
 * The Set makes one audience of the two when a transfer stays within an outlet, which would
 * otherwise be told twice.
 */
function tell(cloud: Cloud, { id, status, source_store_id, destination_store_id }: Transfer): void {
  for (const audience of new Set([source_store_id, destination_store_id])) {
    cloud.announce({ audience, event: 'transfer:update', payload: { id, status } });
  }
}

/**
 * A name is undefined if its row is gone, so that an old transfer can still be shown. `item_count`
 * is the number of lines, not of units.
 */
const summary = (cloud: Cloud, transfer: Transfer) => ({
  ...transfer,
  source_store_name: cloud.db.get('stores', transfer.source_store_id)?.name,
  destination_store_name: cloud.db.get('stores', transfer.destination_store_id)?.name,
  source_location_name: cloud.db.get('inventory_locations', transfer.source_location_id)?.name,
  destination_location_name: cloud.db.get('inventory_locations', transfer.destination_location_id)?.name,
  item_count: linesOf(cloud, transfer.id).length,
});

const detail = (cloud: Cloud, transfer: Transfer) => ({
  ...summary(cloud, transfer),
  items: lineRecords(cloud, transfer.id),
});

/**
 * Without a destination outlet the goods stay at the sender's, as from its warehouse to its floor.
 * An outlet of another merchant is refused as not found.
 */
export function planTransfer(cloud: Cloud, actor: Actor, form: JsonRecord): Transfer {
  const { store } = actor;
  const { merchant_id } = store;
  const id = firstText(form.destination_store_id) ?? store.id;
  const destination = found(cloud.db.find('stores', { id, merchant_id }), 'Outlet');
  const from = requireLocation(cloud, store, form.source_location_id);
  const to = requireLocation(cloud, destination, form.destination_location_id);
  // Places are compared, not outlets, because a move within one outlet is allowed as long as it
  // leads somewhere else.
  if (from.id === to.id) {
    throw invalid('destination_location_id', 'Choose two different places.');
  }
  // Numbers run through all outlets of the merchant. With 41 earlier transfers the next is
  // TR-0042, and after TR-9999 the number simply grows longer.
  const number = cloud.db.number(
    'SELECT count(*) + 1 FROM transfers WHERE source_store_id IN (SELECT id FROM stores WHERE merchant_id = ?)',
    merchant_id,
  );
  const transfer = create(cloud, 'transfers', {
    reference_number: `TR-${String(number).padStart(4, '0')}`,
    source_store_id: store.id,
    destination_store_id: destination.id,
    source_location_id: from.id,
    destination_location_id: to.id,
    notes: firstText(form.notes),
  });
  // The lines need the id of the transfer, so they come second. Whether the source holds enough is
  // not asked until shipping.
  addLines(cloud, actor, transfer.id, { from, to }, form.items, 'quantity');
  // Isolated goods are put back or written off. Nobody counts them, and what goes on in time is never asked for.
  if ([from, to].some(({ location_type }) => location_type === 'isolation')) {
    // The message lists the goods by reading the stored lines, so it has to come after them.
    const way = `transfer ${transfer.reference_number} from ${from.name} to ${to.name}`;
    tellOfMadeUp(cloud, { store_id: store.id, by: actor.userId, line: `${way}, ${goodsText(cloud, transfer.id)}` });
  }
  tell(cloud, transfer);
  return transfer;
}

/**
 * The sign picks the place: -1 takes from the source, 1 adds to the destination.
 */
function moveTransfer(cloud: Cloud, transfer: Transfer, direction: 1 | -1, userId: string) {
  const locationId = direction < 0 ? transfer.source_location_id : transfer.destination_location_id;
  const location = found(cloud.db.get('inventory_locations', locationId), 'Location');
  const reason = `Transfer ${transfer.reference_number}`;
  const { id: shipmentId, created_at: madeAt } = transfer;
  return moveLines(cloud, location, { shipmentId, madeAt, kind: 'transfer', direction, reason, userId });
}

/**
 * The status changes only from pending, so a late repeat cannot set a received transfer back to
 * shipped. The move is still called, to give a repeated request its answer.
 */
export function shipTransfer(cloud: Cloud, transfer: Transfer, userId: string) {
  if (transfer.status === 'cancelled') throw conflict('This transfer was cancelled.');
  if (transfer.status === 'pending') tell(cloud, save(cloud, 'transfers', { id: transfer.id, status: 'shipped' }));
  return moveTransfer(cloud, transfer, -1, userId);
}

/**
 * Nothing has moved while a transfer is pending, so no stock needs putting back. Cancelling again
 * gives the same answer without a second announcement.
 */
function cancelTransfer(cloud: Cloud, { id, status }: Transfer) {
  if (status === 'shipped' || status === 'received')
    throw conflict('This transfer has already left its place.', 'ALREADY_MOVED');
  if (status !== 'cancelled') tell(cloud, save(cloud, 'transfers', { id, status: 'cancelled' }));
  return { id, status: 'cancelled' };
}

/** What reaches an outlet from outside is there to be sold, and a till sells only what is listed. */
function listArrivals(cloud: Cloud, transfer: Transfer): void {
  const { destination_store_id, source_store_id, source_location_id, destination_location_id } = transfer;
  const [from, to] = [source_location_id, destination_location_id].map((id) => cloud.db.get('inventory_locations', id));
  // From a van to the floor of its own outlet is not from outside, so a product taken off sale
  // there stays off. A warehouse counts as outside even within one outlet.
  const isFromOutside = source_store_id !== destination_store_id || from?.location_type === 'warehouse';
  if (!isFromOutside || !to?.is_sellable) return;
  const catalogId = cloud.db.get('stores', destination_store_id)?.catalog_id;
  for (const { product_id } of linesOf(cloud, transfer.id)) {
    const isListed = cloud.db.find('store_products', { store_id: destination_store_id, product_id })?.is_active;
    // A withdrawn product is not found here, so its arrival does not put it back on sale. The same
    // goes for goods of another catalog.
    const isInCatalog = cloud.db.find('products', { id: product_id, deleted_at: null })?.catalog_id === catalogId;
    if (isInCatalog && !isListed) setListing(cloud, destination_store_id, product_id, true);
  }
}

/**
 * `transfer` keeps the status it had on entry, and the check after the move relies on that: only
 * the first receipt may list goods or look for a double move. A repeat merely saves and announces
 * the same status again.
 */
export function receiveTransfer(cloud: Cloud, transfer: Transfer, userId: string) {
  if (!['shipped', 'received'].includes(transfer.status)) throw conflict('This transfer has not been shipped yet.');
  if (transfer.status === 'shipped') listArrivals(cloud, transfer);
  tell(cloud, save(cloud, 'transfers', { id: transfer.id, status: 'received' }));
  const moved = moveTransfer(cloud, transfer, 1, userId);
  if (transfer.status === 'shipped') tellIfMovedTwice(cloud, transfer, userId);
  return moved;
}

const transferOf = ({ cloud, params }: Call): Transfer => found(cloud.db.get('transfers', params.id), 'Transfer');

/** At one of the two outlets of the transfer of the path. */
const ofTransfer = entry((call, ...needs) => {
  const { source_store_id, destination_store_id } = transferOf(call);
  // Somebody active at both outlets acts for the source. Anybody else is judged at the
  // destination.
  const worksAtSource = membershipOf(call.cloud, source_store_id, call.caller.userId)?.status === 'active';
  return actorAt(call, worksAtSource ? source_store_id : destination_store_id, ...needs);
});

const atSource = entry((call, ...needs) => actorAt(call, transferOf(call).source_store_id, ...needs));
const atDestination = entry((call, ...needs) => actorAt(call, transferOf(call).destination_store_id, ...needs));

/** At the outlet that sends, which a new transfer names in its form. */
const atSender = entry((call, ...needs) =>
  actorAt(call, firstText(call.body.source_store_id, currentOutletId(call)) ?? '', ...needs),
);

const DIRECTIONS: Record<string, keyof Transfer> = { outgoing: 'source_store_id', incoming: 'destination_store_id' };

export const transferRoutes = described(transferCalls, {
  'GET /transfers': atOutlet('inventory:read', (call) => {
    const { id } = call.actor.store;
    const { status, type } = call.query;
    // A missing or unknown type gives undefined, and the list then holds both directions.
    const end = DIRECTIONS[type ?? ''];
    return call.cloud.db
      .all<Transfer>(
        'SELECT * FROM transfers WHERE ? IN (source_store_id, destination_store_id) ORDER BY rowid DESC',
        id,
      )
      .filter((transfer) => (!status || transfer.status === status) && (!end || transfer[end] === id))
      .map((transfer) => summary(call.cloud, transfer));
  }),

  'POST /transfers': atSender(SEND, (call) => {
    const { cloud, body, actor } = call;
    // Planning runs inside oncePerKey, so that a form sent again under the same key does not
    // create a second transfer.
    return oncePerKey(call, () => costsFor(actor, detail(cloud, planTransfer(cloud, actor, body))));
  }),

  'GET /transfers/:id': ofTransfer('inventory:read', (call) =>
    costsFor(call.actor, detail(call.cloud, transferOf(call))),
  ),

  'GET /transfers/:id/preview-receive': ofTransfer('inventory:read', (call) => {
    const { id, destination_location_id } = transferOf(call);
    const destination = found(call.cloud.db.get('inventory_locations', destination_location_id), 'Location');
    const items = linesOf(call.cloud, id).map(({ product_id, base_quantity: quantity_change }) => {
      // Stock is read as it is now and nothing is moved: 25 on the floor and 40 on the way show 65
      // afterwards. Sums of fractions can leave a remainder, as 0.1 + 0.2 does, hence
      // `withoutDust`.
      const quantity_before = stockAt(call.cloud, destination, product_id);
      return {
        product_id,
        quantity_before,
        quantity_change,
        quantity_after: withoutDust(quantity_before + quantity_change),
      };
    });
    return { items };
  }),

  'POST /transfers/:id/ship': atSource(SEND, (call) => shipTransfer(call.cloud, transferOf(call), call.caller.userId)),

  'POST /transfers/:id/cancel': atSource(SEND, (call) => cancelTransfer(call.cloud, transferOf(call))),

  'POST /transfers/:id/receive': atDestination(RECEIVE, (call) =>
    receiveTransfer(call.cloud, transferOf(call), call.caller.userId),
  ),
});
