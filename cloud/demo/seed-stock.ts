/*
 * Gives each demo place an opening stock and plans the deliveries, transfers and theft that
 * follow. The opening count is worked out backwards from what a place should hold today, so that
 * the planned movements end at exactly that figure. This holds as long as each planned movement is
 * also counted in the opening sums, which is why both sides share the same line constants and
 * placeOf. Opening stock is written at once, while the later movements wait for the timeline.
 */
import { withoutDust } from '#lib/quantity.ts';
import { sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { found } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import { activeActor } from '../members/access.ts';
import { orderConsignment, receiveConsignment } from '../stock/consignments.ts';
import { createVanInventory, createWarehouse, floorId, isolationId } from '../stock/locations.ts';
import { moveStock, type NewMovement } from '../stock/movements.ts';
import { planTransfer, receiveTransfer, shipTransfer } from '../stock/transfers.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, DEMO_PEOPLE, demoId, demoProductId, demoUnitId } from './business.ts';
import { DEMO_GOODS, demoGood, packOf, TAFO_GOODS } from './goods.ts';
import {
  baseQuantity,
  MARKETPLACE_LINES,
  PAST_SALES,
  type PastSale,
  RETURNED_LINE,
  type SoldLine,
} from './past-sales.ts';
import type { Timeline } from './timeline.ts';
import type { PastDelivery, Trade } from './trade.ts';

const { adum, tafo } = DEMO_OUTLETS;
const { warehouseId, vanId } = DEMO_BUSINESS;

/**
 * `key` is not stored; it yields the supplier id, both when the supplier is saved and when an
 * order names it.
 */
const SUPPLIERS = [
  {
    key: 'ashanti',
    name: 'Ashanti Grains & Oils',
    contact_name: 'Kwame Frimpong',
    contact_phone: '+233244812731',
    contact_email: 'orders@ashantigrains.example',
  },
  { key: 'tema', name: 'Tema Dry Goods', contact_name: 'Naa Lamptey', contact_phone: '+233244812732' },
];

/**
 * The rice passes through the warehouse and on to the first outlet's floor, so it is listed as
 * arriving there and cancels out in the warehouse. The oil stays in the warehouse, and the noodles
 * have left it without arriving anywhere.
 */
const DELIVERED_RICE: SoldLine = ['NP-103', 30];
const DELIVERED_OIL: SoldLine = ['NP-113', 20, 'Carton'];
const NOODLES_ON_THE_WAY: SoldLine = ['NP-137', 10, 'Carton'];

/**
 * Counted as gone out in PLACES and taken off by planLoss; both read this line, so changing it
 * here keeps them in step.
 */
const STOLEN_AT_TAFO: SoldLine = ['NP-146', 3];

/** Where the goods of a sale left; an order that is only placed has taken none yet. */
export const placeOf = ({ from, outlet = 'adum' }: PastSale): string | null =>
  from && { floor: floorId(DEMO_OUTLETS[outlet].id), van: vanId }[from];

/** What each place holds today, and what has gone out and come in since it opened. */
const PLACES: { id: string; today: Record<string, number>; out?: SoldLine[]; in?: SoldLine[] }[] = [
  {
    id: floorId(adum.id),
    today: Object.fromEntries(DEMO_GOODS.map(({ sku, stock }) => [sku, stock])),
    in: [RETURNED_LINE, DELIVERED_RICE],
  },
  {
    id: floorId(tafo.id),
    today: Object.fromEntries(TAFO_GOODS.map(([sku, , stock]) => [sku, stock])),
    out: [...MARKETPLACE_LINES, STOLEN_AT_TAFO],
  },
  {
    id: warehouseId,
    today: {
      'NP-101': 600,
      'NP-102': 150,
      'NP-113': 480,
      'NP-117': 4000,
      'NP-119': 1500,
      'NP-124': 1920,
      'NP-137': 3200,
      'NP-150': 960,
      'NP-156': 400,
    },
    out: [NOODLES_ON_THE_WAY],
    in: [DELIVERED_OIL],
  },
  {
    id: vanId,
    today: { 'NP-117': 100, 'NP-124': 48, 'NP-125': 160, 'NP-127': 100, 'NP-137': 80, 'NP-156': 20 },
  },
  { id: isolationId(adum.id), today: { 'NP-148': 3, 'NP-121': 2 } },
];

const linesOf = (goods: { lines: SoldLine[] }[]): SoldLine[] => goods.flatMap(({ lines }) => lines);

/**
 * The location must already exist, since its row is looked up before the movement is made.
 */
export function moveDemoStock(cloud: Cloud, locationId: string, movement: NewMovement): void {
  moveStock(cloud, found(cloud.db.get('inventory_locations', locationId), 'Location'), movement);
}

/**
 * Outlets and staff must be seeded first. The warehouse and the van are created before the loop
 * because their stock is moved in right after.
 */
export function seedOpeningStock(cloud: Cloud, trade: Trade): void {
  const { store } = activeActor(cloud, adum.id, DEMO_PEOPLE.abena.id);
  const address = { address_line1: 'Accra Road, Oforikrom', latitude: 6.6839, longitude: -1.5907 };
  createWarehouse(cloud, DEMO_BUSINESS.id, { name: 'Oforikrom Store', ...address }, warehouseId);
  createVanInventory(cloud, store, { id: vanId, name: "Yaw's stock", assigned_user_id: DEMO_PEOPLE.yaw.id });
  for (const { id } of [adum, tafo]) save(cloud, 'outlet_warehouses', { store_id: id, location_id: warehouseId });

  for (const place of PLACES) {
    // A sale without `from` has no place, matches none here and so adds nothing to an opening
    // stock.
    const sold = [...PAST_SALES, ...trade.sales].filter((sale) => placeOf(sale) === place.id);
    const out = [
      ...(place.out ?? []),
      ...linesOf([...sold, ...trade.deliveries.filter(({ from }) => from === place.id)]),
    ];
    // seedReturn puts goods back on the first outlet's floor whichever sale they came from, so
    // returns count as arrivals there alone.
    const back = place.id === floorId(adum.id) ? trade.returns.map(({ line }) => line) : [];
    const arrived = [...(place.in ?? []), ...linesOf(trade.deliveries.filter(({ to }) => to === place.id)), ...back];
    // Only goods listed under `today` get an opening movement. Anything sold from or delivered to
    // a place must be listed there, if need be with 0, or its movements start from nothing.
    for (const [sku, today] of Object.entries(place.today)) {
      // Sums in base units, so that cartons and single pieces of the same goods add up.
      const total = (lines: SoldLine[]) => sumBy(lines, (line) => (line[0] === sku ? baseQuantity(line) : 0));
      // Today's count plus what left minus what came: a place holding 600 now, after selling 50
      // and receiving 200, opens with 450. Arrivals larger than the other two together would make
      // the opening negative.
      moveDemoStock(cloud, place.id, {
        product_id: demoProductId(sku),
        quantity_change: withoutDust(today + total(out) - total(arrived)),
        adjustment_type: 'received',
        reason: 'Opening stock',
        reference_type: 'opening',
        adjusted_by: DEMO_PEOPLE.abena.id,
      });
    }
  }
}

export function planLoss(cloud: Cloud, time: Timeline): void {
  time.plan(time.daysAgo(2, 17), () =>
    moveDemoStock(cloud, floorId(tafo.id), {
      product_id: demoProductId(STOLEN_AT_TAFO[0]),
      quantity_change: -baseQuantity(STOLEN_AT_TAFO),
      adjustment_type: 'loss',
      reason: 'theft',
      adjusted_by: DEMO_PEOPLE.abena.id,
    }),
  );
}

/**
 * The quantity stays in the line's own unit, which is the good's base unit when none is given.
 * Transfers leave out the cost; supplier orders pass it per that same unit.
 */
function item([sku, quantity, unit = demoGood(sku).unit]: SoldLine, cost_per_unit?: number) {
  return {
    product_id: demoProductId(sku),
    uom_id: demoUnitId(unit),
    quantity,
    quantity_ordered: quantity,
    cost_per_unit,
  };
}

/** A rep's own loading, which needs no transfer. */
function loadVan(cloud: Cloud, { from = '', to, lines }: PastDelivery): void {
  const cause = { reason: 'Loaded into Van Inventory', reference_type: 'transfer', adjusted_by: DEMO_PEOPLE.yaw.id };
  // Each line makes two opposite movements in base units, so the goods of the business as a whole
  // stay the same.
  for (const line of lines) {
    const [product_id, quantity] = [demoProductId(line[0]), baseQuantity(line)];
    moveDemoStock(cloud, from, { ...cause, product_id, quantity_change: -quantity, adjustment_type: 'transfer_out' });
    moveDemoStock(cloud, to, { ...cause, product_id, quantity_change: quantity, adjustment_type: 'transfer_in' });
  }
}

export function planShipments(cloud: Cloud, time: Timeline, trade: Trade): void {
  const manager = activeActor(cloud, adum.id, DEMO_PEOPLE.kwabena.id);
  // Suppliers are saved straight away rather than planned, so they exist before any order is
  // carried out.
  for (const { key, ...supplier } of SUPPLIERS) {
    const { id } = save(cloud, 'suppliers', {
      ...supplier,
      id: demoId('suppliers', key),
      merchant_id: DEMO_BUSINESS.id,
    });
    for (const outlet of [adum, tafo]) save(cloud, 'outlet_suppliers', { store_id: outlet.id, supplier_id: id });
  }
  // The due date counts from the day of the first start: -10 is ten days before it and 1 is the
  // day after. Whatever the order, the goods are bound for the warehouse.
  const order = (supplier: string, dueInDays: number, items: unknown[]) =>
    orderConsignment(cloud, manager, {
      supplier_id: demoId('suppliers', supplier),
      expected_delivery_date: time.dateIn(dueInDays),
      destination_location_id: warehouseId,
      items,
    });
  // Plans a transfer out of the warehouse and ships it, but does not receive it; a caller that
  // wants the goods to arrive passes the result to receiveTransfer.
  const ship = (lines: SoldLine[], outlet = adum) => {
    const { id } = planTransfer(cloud, manager, {
      source_location_id: warehouseId,
      destination_store_id: outlet.id,
      items: lines.map((line) => item(line)),
    });
    // A function rather than a value, so that the row is read again after shipping and the caller
    // gets its current state.
    const transfer = () => found(cloud.db.get('transfers', id), 'Transfer');
    shipTransfer(cloud, transfer(), manager.userId);
    return transfer();
  };
  // Chooses by destination first: the van is loaded directly, goods without a supplier come by
  // transfer from the warehouse, and the rest are ordered and received in one go.
  const deliver = (delivery: PastDelivery) => {
    const { supplier, to, lines, daysAgo } = delivery;
    if (to === vanId) return loadVan(cloud, delivery);
    const outlet = to === floorId(tafo.id) ? tafo : adum;
    if (!supplier) return receiveTransfer(cloud, ship(lines, outlet), manager.userId);
    // The cost of a base unit times the units in a pack: at 500 cents each, a carton of 24 costs
    // 12000.
    const items = lines.map((line) => item(line, demoGood(line[0]).costCents * packOf(demoGood(line[0]), line[2])[1]));
    return receiveConsignment(cloud, manager, order(supplier, -daysAgo, items));
  };

  time.plan(time.daysAgo(10), () =>
    receiveConsignment(
      cloud,
      manager,
      order('ashanti', -10, [item(DELIVERED_RICE, 65500), item(DELIVERED_OIL, 43800)]),
    ),
  );
  time.plan(time.daysAgo(9), () => receiveTransfer(cloud, ship([DELIVERED_RICE]), manager.userId));
  // Ordered but not received, so it adds no stock and stays expected for tomorrow.
  time.plan(time.daysAgo(2), () => order('tema', 1, [item(['NP-119', 40, 'Carton'], 66000)]));
  // Shipped without being received, which is why the noodles appear in the warehouse's `out` and
  // in no place's `in`.
  time.plan(time.daysAgo(1, 16), () => ship([NOODLES_ON_THE_WAY]));
  for (const delivery of trade.deliveries)
    time.plan(time.daysAgo(delivery.daysAgo, delivery.hour), () => deliver(delivery));
}
