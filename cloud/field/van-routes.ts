// A Sales Rep's own van, and the outlet's vans as a manager keeps them.

import { newSyncUuid } from '#lib/ids.ts';
import { withoutDust } from '#lib/quantity.ts';
import { asRecords, firstText, sumBy } from '#lib/values.ts';
import { type Call, described, oncePerForm } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick, requirePositive, requireText } from '../core/input.ts';
import { conflict, found, invalid } from '../core/refusal.ts';
import { remove, save } from '../core/rows.ts';
import { type Actor, membershipOf } from '../members/access.ts';
import { ANY_MEMBER, atOutlet, entry, type WorkCall } from '../members/entries.ts';
import { holdsStock, settleFieldStock } from '../members/field-stock.ts';
import { displayName } from '../members/members.ts';
import { createVanInventory, giveVan, type Location, requireLocation } from '../stock/locations.ts';
import { assertEnoughStock, moveStock } from '../stock/movements.ts';
import { isSentTo } from '../stock/shipments.ts';
import { vanCalls } from './calls.ts';
import { atFieldOutlet, fieldActorOf } from './visits.ts';

const MANAGE = 'agents:manage';

const ofRep = entry(fieldActorOf, ({ actor, params }) => actor.userId === params.userId);

/**
 * Spread into the lookups below, this keeps them to vans of the actor's own store that are not
 * removed.
 */
const vansOf = ({ store }: Actor) => ({ store_id: store.id, location_type: 'agent_bag', deleted_at: null });

/**
 * Looks for the caller's own van unless another user is named. It may find none, which snapshotOf
 * accepts and moveOwnStock does not.
 */
const vanOfRep = (cloud: Cloud, actor: Actor, assigned_user_id = actor.userId) =>
  cloud.db.find('inventory_locations', { ...vansOf(actor), assigned_user_id });

const balancesOf = (cloud: Cloud, van: Location) =>
  cloud.db
    .where('inventory_balances', { location_id: van.id })
    .map(({ product_id, quantity_base }) => ({ product_id, quantity_base }));

/**
 * Leaves out balances of zero or less. A return of everything takes its lines from here, and
 * requirePositive would refuse such a quantity.
 */
const goodsIn = (cloud: Cloud, van: Location) => balancesOf(cloud, van).filter((line) => line.quantity_base > 0);

/** With names, for a device that holds no products of the outlet. */
const namedBalancesOf = (cloud: Cloud, van: Location) =>
  balancesOf(cloud, van).map((line) => {
    const product = cloud.db.get('products', line.product_id);
    return { ...line, product_name: product?.name ?? null, sku: product?.sku ?? null };
  });

/**
 * A rep without a van gets a null bag and no items instead of an error. Balances of zero are
 * listed too, unlike in the roster's counts.
 */
const snapshotOf = (cloud: Cloud, van: Location | undefined) => ({
  data: {
    bag: van ? pick(van, ['id', 'merchant_id', 'code', 'name', 'assigned_user_id']) : null,
    items: van ? namedBalancesOf(cloud, van) : [],
  },
});

function moveOwnStock({ cloud, body, actor }: WorkCall, way: 'loadout' | 'return') {
  const van = found(vanOfRep(cloud, actor), 'Van Inventory');
  const floor = requireLocation(cloud, actor.store, null);
  const [from, to] = way === 'loadout' ? [floor, van] : [van, floor];
  // A return without `items` empties the van, while an empty list moves nothing. A loadout has to
  // name its goods, so the next line refuses an empty list.
  const items = way === 'return' && body.items == null ? goodsIn(cloud, van) : asRecords(body.items);
  if (way === 'loadout' && items.length === 0) throw invalid('items', 'Choose what to load.');

  const reason = way === 'loadout' ? 'Loaded into Van Inventory' : 'Returned from Van Inventory';
  // Made once for the whole call, so all the lines of one transfer share a reference id.
  const cause = { reason, reference_type: 'transfer', reference_id: newSyncUuid(), adjusted_by: actor.userId };
  for (const item of items) {
    const [product_id, quantity] = [requireText(item, 'product_id'), requirePositive(item, 'quantity_base')];
    // Checked inside the loop, after the earlier lines have moved, so a product listed twice is
    // held against what is left. With 10 in stock and two lines of 6, the first leaves 4 and the
    // second is refused.
    assertEnoughStock(cloud, from, product_id, quantity);
    // The same quantity leaves one place and enters the other, so the total over both stays as it
    // was.
    moveStock(cloud, from, { ...cause, product_id, quantity_change: -quantity, adjustment_type: 'transfer_out' });
    moveStock(cloud, to, { ...cause, product_id, quantity_change: quantity, adjustment_type: 'transfer_in' });
  }
  return snapshotOf(cloud, van);
}

/**
 * Takes an id and reads the van afresh, so the routes that call it after a write answer with the
 * new name and rep and not with the van they loaded earlier.
 */
function rosterRow(cloud: Cloud, { store }: Actor, id: string) {
  const van = found(cloud.db.get('inventory_locations', id), 'Van Inventory');
  // Without a rep, `repId` is null and passes through as the name and the role below. A rep who
  // has no membership in this store any more still gets a name, with a null role.
  const [goods, repId] = [goodsIn(cloud, van), van.assigned_user_id];
  return {
    ...pick(van, ['id', 'name', 'code', 'assigned_user_id']),
    assignee_name: repId && displayName(cloud, repId),
    assignee_role: repId && (membershipOf(cloud, store.id, repId)?.role ?? null),
    sku_count: goods.length,
    unit_count: withoutDust(sumBy(goods, (line) => line.quantity_base)),
  };
}

/**
 * Looks the van up by id together with the store's own filter, so an id from another store or of
 * another kind of location is not found.
 */
function namedVan(call: WorkCall): [Actor, Location] {
  const { actor } = call;
  const van = call.cloud.db.find('inventory_locations', { ...vansOf(actor), id: requireText(call.params, 'id') });
  return [actor, found(van, 'Van Inventory')];
}

function assign({ cloud, body }: Call, actor: Actor, van: Location): void {
  const member = membershipOf(cloud, actor.store.id, requireText(body, 'assigned_user_id'));
  // A user without a membership fails the first test, as its status reads as undefined, so
  // `member` is known to exist from here on.
  if (member?.status !== 'active' || member.role !== 'agent') {
    throw invalid('assigned_user_id', 'Choose an active Sales Rep of this outlet.');
  }
  // Whether the form confirmed taking a van in use is passed on as it came; settleFieldStock gets
  // to weigh it.
  settleFieldStock(cloud, actor.store, member, { mode: 'assign', id: van.id, confirm_in_use: body.confirm_in_use });
}

function assertEmpty(cloud: Cloud, van: Location): void {
  if (holdsStock(cloud, van.id)) throw conflict('This Van Inventory still holds stock.', 'FIELD_STOCK_NOT_EMPTY');
}

export const vanRoutes = described(vanCalls, {
  'GET /stores/:storeId/agent-bags/me': atFieldOutlet(ANY_MEMBER, ({ cloud, actor }) =>
    snapshotOf(cloud, vanOfRep(cloud, actor)),
  ),

  'GET /stores/:storeId/agent-bags/:userId': ofRep([MANAGE, 'visits:read_all'], ({ cloud, actor, params }) =>
    snapshotOf(cloud, vanOfRep(cloud, actor, params.userId)),
  ),

  'POST /stores/:storeId/agent-bags/me/loadout': atFieldOutlet(['agents:loadout', MANAGE], (call) =>
    moveOwnStock(call, 'loadout'),
  ),

  'POST /stores/:storeId/agent-bags/me/return': atFieldOutlet(['agents:loadout', MANAGE], (call) =>
    moveOwnStock(call, 'return'),
  ),

  'GET /stores/:storeId/field-stock': atOutlet([MANAGE, 'staff:create', 'staff:update'], (call) => {
    const { cloud } = call;
    // Whoever gives out jobs chooses a van with the Sales Rep's.
    const { actor } = call;
    return { data: cloud.db.where('inventory_locations', vansOf(actor)).map(({ id }) => rosterRow(cloud, actor, id)) };
  }),

  'POST /stores/:storeId/field-stock': atOutlet(MANAGE, (call) => {
    const { cloud, body } = call;
    const { actor } = call;
    const name = requireText(body, 'name', 1, 100);
    const owner = { store_id: actor.store.id, location_type: 'agent_bag' };
    // `first` may be absent. When there is an earlier van for this form, its code is used again,
    // so sending the form twice does not ask for a new one.
    return oncePerForm(call, 'inventory_locations', owner, (id, first) => {
      const van = createVanInventory(cloud, actor.store, { id, name, code: first?.code, assigned_user_id: null });
      // A rep is optional here; a blank field leaves the van without one.
      if (firstText(body.assigned_user_id)) assign(call, actor, van);
      return { data: rosterRow(cloud, actor, van.id) };
    });
  }),

  'PATCH /stores/:storeId/field-stock/:id': atOutlet(MANAGE, (call) => {
    const [actor, { id }] = namedVan(call);
    // Only the name is handed over with the id, so renaming does not touch the rep or the code.
    save(call.cloud, 'inventory_locations', { id, name: requireText(call.body, 'name', 1, 100) });
    return { data: rosterRow(call.cloud, actor, id) };
  }),

  'DELETE /stores/:storeId/field-stock/:id': atOutlet(MANAGE, (call) => {
    const [, van] = namedVan(call);
    // A van goes only when no rep has it, it holds nothing and nothing is on its way to it. The
    // last needs its own check, since a van can be empty now and still have a shipment due.
    if (van.assigned_user_id) throw conflict('A Sales Rep uses this Van Inventory.', 'FIELD_STOCK_IN_USE');
    assertEmpty(call.cloud, van);
    if (isSentTo(call.cloud, van.id))
      throw conflict('Goods are on their way to this Van Inventory.', 'FIELD_STOCK_NOT_EMPTY');
    remove(call.cloud, 'inventory_locations', { id: van.id });
    return { data: { id: van.id } };
  }),

  'POST /stores/:storeId/field-stock/:id/assign': atOutlet(MANAGE, (call) => {
    const [actor, van] = namedVan(call);
    // The van may already have a rep, as nothing here asks for a free one.
    assign(call, actor, van);
    return { data: rosterRow(call.cloud, actor, van.id) };
  }),

  'POST /stores/:storeId/field-stock/:id/unassign': atOutlet(MANAGE, (call) => {
    const { cloud, body } = call;
    const [actor, van] = namedVan(call);
    // Only a literal true confirms. Without it, a van that has a rep is kept back during an active
    // visit or while it holds stock; with it, both checks are skipped. A van without a rep needs
    // neither.
    if (van.assigned_user_id && body.confirm_in_use !== true) {
      // The visit is looked up for the rep who has the van, not for the manager who calls.
      const theirVisit = { store_id: actor.store.id, agent_user_id: van.assigned_user_id, deleted_at: null };
      if (cloud.db.find('agent_visits', { ...theirVisit, status: 'active' })) {
        throw conflict('This Sales Rep is at a visit and may be selling from it.', 'FIELD_STOCK_IN_USE');
      }
      assertEmpty(cloud, van);
    }
    // Null takes the rep off and leaves the van in the store's list. Stock still in it is not
    // moved here.
    giveVan(cloud, van, null);
    return { data: rosterRow(cloud, actor, van.id) };
  }),
});
