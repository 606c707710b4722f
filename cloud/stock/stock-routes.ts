/*
 * Serves the calls that list and edit warehouses, adjust stock at a place, and empty an isolation
 * place. A wrapper such as `atOutlet` or `atHome` takes the rights a call needs, and the handler
 * then works from `call.actor`. Stock changes run inside `oncePerKey` and go through `moveStock`,
 * with the checks against the present balance made just before it. Writing off and releasing share
 * one way of taking goods out of isolation, and differ in whether a second movement puts them on
 * the floor.
 */
import { splitsNoUnit } from '#lib/quantity.ts';
import { isSoldInParts } from '#lib/trade/goods/sold-in-parts.ts';
import { readOpenMs, readStockCount } from '#lib/trade/goods/stock-count.ts';
import { readStockReason } from '#lib/trade/goods/stock-reasons.ts';
import { asRecord, firstNumber, firstText } from '#lib/values.ts';
import { type Call, described, oncePerForm, oncePerKey } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { clockAheadOf, timeHere } from '../core/device-clock.ts';
import { pick, pickTyped, requireNumber, requireOneOf, requirePositive, requireText } from '../core/input.ts';
import { conflict, found, invalid } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import { wire } from '../core/wire.ts';
import { type Actor, actorOf, businessActorOf, can, outletMadeFor, requireRight } from '../members/access.ts';
import { ANY_MEMBER, atOutlet, entry, inBusiness } from '../members/entries.ts';
import { noteCalled } from '../members/members.ts';
import { tellOfEarlierStock } from '../messages/earlier-work.ts';
import { stockCalls } from './calls.ts';
import {
  createWarehouse,
  floorId,
  isolationId,
  type Location,
  requireLocation,
  WAREHOUSE_DETAILS,
} from './locations.ts';
import { assertEnoughStock, moveStock, type NewMovement, requireProduct, stockAt } from './movements.ts';
import { noteShown } from './other-record.ts';
import { SEND } from './transfers.ts';

/**
 * Later spreads win: a field in the details row replaces one of the same name from the place, and
 * `scope_tag` is fixed. A warehouse without a details row just lacks those fields.
 */
const warehouseRecord = (cloud: Cloud, { id }: Location) => ({
  ...wire(cloud.db, 'inventory_locations', { id }),
  ...cloud.db.get('warehouse_details', id),
  scope_tag: 'merchant',
});

/**
 * Looks the product up under the outlet's merchant, so callers go on with the id of the row found
 * and not with the text that was sent.
 */
const productIdOf = ({ cloud, body }: Call, { store }: Actor): string =>
  requireProduct(cloud, store.merchant_id, requireText(body, 'product_id')).id;

/**
 * Call it inside `oncePerKey`, as both of its callers do, since each run moves stock. The quantity
 * is sent as a positive number and booked as a negative one: 4 sent becomes a change of -4. Notes
 * from the form replace the reason of the cause.
 */
function takeFromIsolation(
  call: Call,
  actor: Actor,
  cause: Pick<NewMovement, 'adjustment_type' | 'reference_type' | 'reason'>,
) {
  const { cloud, body } = call;
  const isolation = requireLocation(cloud, actor.store, isolationId(actor.store.id));
  const [product_id, quantity] = [productIdOf(call, actor), requirePositive(body, 'quantity_base')];
  assertEnoughStock(cloud, isolation, product_id, quantity);
  const takesParts = isSoldInParts(cloud.db.where('product_uom_stacks', { product_id, deleted_at: null }));
  // The test takes what is held as well as the quantity, so it has to come before `moveStock`
  // changes that balance. Products sold in parts skip it.
  if (!takesParts && !splitsNoUnit(quantity, stockAt(cloud, isolation, product_id)))
    throw invalid('quantity_base', 'Enter a whole number.');
  const reason = firstText(body.notes, cause.reason);
  return moveStock(cloud, isolation, {
    ...cause,
    reason,
    product_id,
    quantity_change: -quantity,
    adjusted_by: actor.userId,
  });
}

/**
 * Off the floor an opening is added to what lies there, so only the first may count. Tills name it by the key that they
 * repeat it with.
 */
function assertFirstStock(call: Call, location: Location, product_id: string): void {
  // Without the header this is undefined, and the check ends there like any change that is no
  // opening.
  const isOpening = call.header('Idempotency-Key')?.startsWith('opening:') && location.location_type !== 'floor';
  // Any earlier adjustment of the product here is enough, even if the balance is back at zero. It
  // must stay inside `oncePerKey`: a repeat that got this far would find the row of its own first
  // run and be refused.
  if (!isOpening || !call.cloud.db.find('inventory_adjustments', { product_id, location_id: location.id })) return;
  throw conflict(
    `${location.name} already has stock or a stock record for this product. Use Physical Count.`,
    'ALREADY_STOCKED',
  );
}

/** At the business that the form names, else at the caller's outlet. */
const atHome = entry((call, ...needs) => {
  // The needed rights are passed on either way, so naming a business does not get round them.
  const named = firstText(call.body.merchant_id);
  return named ? businessActorOf(call, named, ...needs) : actorOf(call, ...needs);
});

/**
 * The type is part of the search, so the id of a floor or an isolation place is answered as not
 * found.
 */
const warehouseOf = ({ cloud, params }: Call): Location =>
  found(cloud.db.find('inventory_locations', { id: params.id, location_type: 'warehouse' }), 'Warehouse');

/** At an outlet of the business that the warehouse of the path belongs to. */
const ofWarehouse = entry((call, ...needs) => businessActorOf(call, warehouseOf(call).merchant_id, ...needs));

export const stockRoutes = described(stockCalls, {
  'GET /warehouses': atOutlet(ANY_MEMBER, (call) => {
    const { db } = call.cloud;
    const { actor } = call;
    // Asked last in the filter below, so the assignments are searched only for someone with
    // neither warehouse right. Such a member sees just the warehouses with an active assignment.
    const isAssigned = ({ id }: Location) =>
      db.find('location_assignments', { location_id: id, user_id: actor.userId, is_active: 1 });
    return db
      .where('inventory_locations', {
        merchant_id: actor.store.merchant_id,
        location_type: 'warehouse',
        deleted_at: null,
      })
      .filter((warehouse) => can(actor, 'warehouse:read') || can(actor, 'warehouse:create') || isAssigned(warehouse))
      .map((warehouse) => warehouseRecord(call.cloud, warehouse));
  }),

  'GET /merchants/:merchantId/warehouses': inBusiness(['warehouse:read', 'warehouse:create'], (call) => {
    const { cloud } = call;
    const { merchant_id } = call.actor.store;
    // Run once for each warehouse, with its id as the parameter. One that serves no outlet gets an
    // empty list.
    const outlets = `SELECT id, name FROM stores
      WHERE id IN (SELECT store_id FROM outlet_warehouses WHERE location_id = ?) ORDER BY name`;
    return cloud.db
      .where('inventory_locations', { merchant_id, location_type: 'warehouse', deleted_at: null })
      .map((each) => ({ ...warehouseRecord(cloud, each), assigned_stores: cloud.db.all(outlets, each.id) }));
  }),

  'POST /warehouses': atHome('warehouse:create', (call) => {
    const { cloud, body } = call;
    const { merchant_id } = call.actor.store;
    const outlet = outletMadeFor(call, merchant_id, 'warehouse:create');
    const owner = { merchant_id, location_type: 'warehouse' };
    return oncePerForm(call, 'inventory_locations', owner, (id) => {
      // The checked name stands after the spread, so it replaces whatever the body had there.
      const warehouse = createWarehouse(cloud, merchant_id, { ...body, name: requireText(body, 'name') }, id);
      // This link is what puts the outlet among the `assigned_stores` of the warehouse. Where no
      // outlet comes with the call, the warehouse starts without one.
      if (outlet) save(cloud, 'outlet_warehouses', { store_id: outlet.id, location_id: warehouse.id });
      return warehouseRecord(cloud, warehouse);
    });
  }),

  // Goods go to each outlet of the business, also to one where their sender does not work.
  'GET /warehouses/outlets': atOutlet(SEND, ({ cloud, actor }) =>
    cloud.db
      .where('stores', { merchant_id: actor.store.merchant_id, deleted_at: null })
      .map(({ id, name }) => ({ id, name })),
  ),

  'GET /warehouses/outlet-suppliers': atOutlet('inventory:read', (call) =>
    call.cloud.db.all(
      `SELECT id, name AS vendor_name, contact_name, contact_phone, contact_email, NULL AS store_url, created_at
       FROM suppliers
       WHERE is_active AND deleted_at IS NULL AND id IN (SELECT supplier_id FROM outlet_suppliers WHERE store_id = ?)
       ORDER BY name`,
      call.actor.store.id,
    ),
  ),

  'PATCH /warehouses/:id': ofWarehouse('warehouse:update', (call) => {
    const { cloud, body } = call;
    const { id } = warehouseOf(call);
    // Saved before the place itself, because `warehouseRecord` reads the details back for the
    // answer. The id comes last in both saves, so a body cannot point them at another row.
    save(cloud, 'warehouse_details', { ...pickTyped(body, WAREHOUSE_DETAILS), id });
    return warehouseRecord(cloud, save(cloud, 'inventory_locations', { ...pickTyped(body, ['name', 'code']), id }));
  }),

  'POST /inventory/adjust': atOutlet(['inventory:adjust', 'warehouse:update'], (call) => {
    const { cloud, body, actor } = call;
    const location = requireLocation(cloud, actor.store, body.location_id);
    // `warehouse:update` alone does not do for a floor or isolation place. As this stands before
    // `oncePerKey`, a repeat has to pass it too.
    if (['floor', 'isolation'].includes(location.location_type)) requireRight(actor, 'inventory:adjust');
    return oncePerKey(call, () => {
      // Null or undefined where the metadata holds no count. Such a change takes its time from
      // `changed_at` and is held to the stock on record, unless it has a `count_id` or is at a
      // floor.
      const count = readStockCount(body.metadata);
      const reference_id = firstText(asRecord(body.metadata).count_id);
      const [product_id, quantity_change] = [productIdOf(call, actor), requireNumber(body, 'quantity_change')];
      assertFirstStock(call, location, product_id);
      // A floor may owe goods that were sold before they were received. Elsewhere only a count corrects below what is held.
      if (!count && !reference_id && quantity_change < 0 && location.location_type !== 'floor')
        assertEnoughStock(cloud, location, product_id, -quantity_change);
      const correctedAs = requireOneOf(body, 'adjustment_type', ['recount', 'damage', 'correction']);
      const reason = firstText(body.reason);
      // Has to be read before the movement. The difference taken afterwards is what the balance
      // really did, from 10 to 7 being -3, whatever change was sent.
      const before = stockAt(cloud, location, product_id);
      // The time is that of the count, else of the change, corrected by how far the device's clock
      // is ahead. A negative change whose reason is known takes the kind of that reason; a
      // positive one with the same reason keeps the type that was sent. Without a `count_id`,
      // `reference_type` stays as empty as `reference_id`.
      const movement = moveStock(cloud, location, {
        counted: count?.quantity,
        openMs: readOpenMs(body.metadata),
        created_at: timeHere(
          cloud,
          count ? count.at : body.changed_at,
          clockAheadOf(cloud, { sentAt: body.sent_at }, call.arrivedMs),
        ),
        product_id,
        // What was taken away is of the kind that it would be on a floor.
        adjustment_type: (quantity_change < 0 && readStockReason(reason ?? '')?.kind) || correctedAs,
        quantity_change,
        reason,
        adjusted_by: actor.userId,
        reference_type: reference_id && 'count',
        reference_id,
      });
      noteCalled(cloud, 'inventory', movement.id);
      // Needs the movement to exist, since it finds the line by its id. It does nothing if no
      // shown quantity was sent or the line was not left at the record.
      noteShown(cloud, movement, firstNumber(asRecord(body.metadata).shown_quantity));
      tellOfEarlierStock(cloud, actor, movement, stockAt(cloud, location, product_id) - before);
      // `quantity_before` is what the movement noted, while `quantity_after` is read afresh, so
      // the two need not differ by just the change that was sent.
      return {
        adjustment: wire(cloud.db, 'inventory_adjustments', movement),
        location_balance: {
          ...pick(movement, ['store_id', 'location_id', 'quantity_before']),
          quantity_after: stockAt(cloud, location, movement.product_id),
          updated_at: cloud.nowIso(),
        },
      };
    });
  }),

  'GET /stores/:storeId/isolation': atOutlet('inventory:read', (call) =>
    call.cloud.db.all(
      `SELECT p.id AS product_id, p.name AS product_name, p.sku, p.barcode, b.quantity_base,
         u.name AS packaging_type, 1 AS units_per_package
       FROM inventory_balances b JOIN products p ON p.id = b.product_id LEFT JOIN global_units u ON u.id = p.base_uom_id
       WHERE b.location_id = ? AND b.quantity_base > 0 ORDER BY p.name`,
      isolationId(call.actor.store.id),
    ),
  ),

  'POST /stores/:storeId/isolation/write-off': atOutlet('inventory:adjust', (call) => {
    const { actor } = call;
    return oncePerKey(call, () => {
      // The reason sent becomes the type of the movement, so nothing but damage or loss can be
      // booked here.
      const adjustment_type = requireOneOf(call.body, 'reason_type', ['damage', 'loss']);
      const taken = takeFromIsolation(call, actor, {
        adjustment_type,
        reference_type: 'isolation_write_off',
        reason: 'Written off',
      });
      return { adjustment: wire(call.cloud.db, 'inventory_adjustments', taken) };
    });
  }),

  'POST /stores/:storeId/isolation/release': atOutlet('inventory:adjust', (call) => {
    const { cloud, actor } = call;
    return oncePerKey(call, () => {
      // Both movements of a release share this, so they carry the same type and reference type.
      const cause = {
        adjustment_type: 'transfer',
        reference_type: 'isolation_release',
        reason: 'Released to the floor',
      };
      // Goes first: if the isolation place holds too little, this throws and nothing is added to
      // the floor.
      const taken = takeFromIsolation(call, actor, cause);
      // Turns the sign round, so -4 in isolation becomes 4 on the floor. The reason is copied from
      // the first movement because notes may have replaced the one in `cause`, and `reference_id`
      // ties the second to the first.
      const given = moveStock(cloud, requireLocation(cloud, actor.store, floorId(actor.store.id)), {
        ...cause,
        ...pick(taken, ['reason', 'adjusted_by']),
        product_id: taken.product_id,
        quantity_change: -taken.quantity_change,
        reference_id: taken.id,
      });
      return {
        isolation_adjustment: wire(cloud.db, 'inventory_adjustments', taken),
        floor_adjustment: wire(cloud.db, 'inventory_adjustments', given),
      };
    });
  }),
});
