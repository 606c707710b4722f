// What consignments and transfers share: their lines, and moving all of them at one location.

import { quantityText, withoutDust } from '#lib/quantity.ts';
import { seededUuid } from '#lib/seeded-ids.ts';
import { DAY_MS, toIso } from '#lib/time.ts';
import { SEES_COST } from '#lib/trade/money/costs.ts';
import { asRecords, firstNumber, firstText, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { requirePositive, requireText } from '../core/input.ts';
import { invalid } from '../core/refusal.ts';
import { create } from '../core/rows.ts';
import { cloudId } from '../core/signing.ts';
import type { Row } from '../core/tables.ts';
import { wire } from '../core/wire.ts';
import { type Actor, can } from '../members/access.ts';
import { noteCalled } from '../members/members.ts';
import type { Location } from './locations.ts';
import { assertEnoughStock, countedSince, knownMovement, moveStock, requireProduct } from './movements.ts';

export const linesOf = (cloud: Cloud, shipmentId: string): Row<'shipment_lines'>[] =>
  cloud.db.where('shipment_lines', { shipment_id: shipmentId });

export const goodsText = (cloud: Cloud, shipmentId: string): string =>
  linesOf(cloud, shipmentId)
    .map((line) => `${quantityText(line.base_quantity)} × ${cloud.db.get('products', line.product_id)?.name}`)
    .join(', ');

/** How much a unit of the product holds, and what it costs as far as the catalog knows. Undefined where it comes in none such. */
export function unitOf(
  cloud: Cloud,
  { id: product_id, base_uom_id, cost_cents }: Row<'products'>,
  uom_id: string | null,
) {
  const unit = cloud.db.find('product_uom_stacks', { product_id, uom_id: uom_id ?? base_uom_id, deleted_at: null });
  const isBase = !uom_id || uom_id === base_uom_id;
  if (!unit && !isBase) return undefined;
  const factor = isBase ? 1 : (unit?.conversion_factor ?? 1);
  return { factor, costCents: unit?.buy_cost_cents ?? (cost_cents === null ? null : Math.round(cost_cents * factor)) };
}

interface Route {
  /** None where goods come from a supplier. */
  from?: Location;
  to: Location;
}

/**
 * A till has the products of its outlet's catalog: of any others nobody there would see the stock, or count it. A delivery is unloaded by those
 * who ordered it, also at a depot.
 */
function requireKnownThere(cloud: Cloud, { store }: Actor, { name, catalog_id }: Row<'products'>, { from, to }: Route) {
  const outlet = from ? cloud.db.get('stores', to.store_id) : store;
  if (!outlet || from?.store_id === outlet.id || !catalog_id || catalog_id === outlet.catalog_id) return;
  throw invalid('product_id', `${name} is not in the catalog of ${outlet.name}. Take it off the list.`);
}

export function addLines(
  cloud: Cloud,
  actor: Actor,
  shipment_id: string,
  route: Route,
  items: unknown,
  quantityField: string,
) {
  if (asRecords(items).length === 0) throw invalid('items', 'Add at least one product.');
  for (const item of asRecords(items)) {
    const id = requireText(item, 'product_id');
    const product = requireProduct(cloud, actor.store.merchant_id, id);
    requireKnownThere(cloud, actor, product, route);
    const uom_id = firstText(item.uom_id, product.base_uom_id);
    const quantity = requirePositive(item, quantityField);
    const unit = unitOf(cloud, product, uom_id);
    if (!unit) throw invalid('uom_id', `${product.name} does not come in this unit.`);
    const { factor, costCents } = unit;
    const base_quantity = withoutDust(quantity * factor);
    // Rounded, it would change what one of them has cost.
    if (Math.abs(base_quantity - quantity * factor) > quantity * factor * 0.001)
      throw invalid(quantityField, 'The quantity is too small.');
    const sentCost = firstNumber(item.cost_per_unit);
    // What a delivery has cost, the product costs from then on. So only those who see costs may say it.
    const cost_per_unit = sentCost === null || can(actor, SEES_COST) ? sentCost : costCents;
    // Its goods could never be received.
    if (cost_per_unit !== null && cost_per_unit < 0) throw invalid('cost_per_unit', 'A cost cannot be below zero.');
    create(cloud, 'shipment_lines', { shipment_id, product_id: id, uom_id, quantity, base_quantity, cost_per_unit });
  }
}

export const lineRecords = (cloud: Cloud, shipmentId: string) =>
  linesOf(cloud, shipmentId).map((line) => {
    const product = cloud.db.get('products', line.product_id);
    const uom_name = cloud.db.get('global_units', line.uom_id)?.name ?? null;
    return { ...line, product_name: product?.name, sku: product?.sku, uom_name };
  });

interface ShipmentMove {
  shipmentId: string;
  kind: 'consignment' | 'transfer';
  direction: 1 | -1;
  reason: string;
  userId: string;
  /** Its paper. */
  madeAt: string;
  /** The end of the day on which they came, where that was not just now. */
  at?: string | undefined;
}

/** Whoever has forgotten to say so does it by then. What a count has found before was something else. */
const SAID_WITHIN_MS = 2 * DAY_MS;

/** What other papers say is still to come there, or to leave. */
function underWay(cloud: Cloud, { id }: Location, direction: 1 | -1): Row<'shipment_lines'>[] {
  const { db } = cloud;
  const papers =
    direction < 0
      ? db.where('transfers', { source_location_id: id, status: 'pending' })
      : [
          ...db.where('transfers', { destination_location_id: id, status: 'shipped' }),
          ...db.where('consignments', { destination_location_id: id, status: 'ordered' }),
        ];
  return papers.flatMap((paper) => linesOf(cloud, paper.id));
}

/** Somebody may have loaded or unloaded them, and counted what was there then, before anybody says so. */
function countedWith(
  cloud: Cloud,
  location: Location,
  lines: Row<'shipment_lines'>[],
  { direction, madeAt, at }: ShipmentMove,
) {
  const others = underWay(cloud, location, direction);
  const since = toIso(at ? Date.parse(at) - DAY_MS : Math.max(Date.parse(madeAt), cloud.now() - SAID_WITHIN_MS));
  return new Map(
    [...Map.groupBy(lines, (line) => line.product_id)].map(([product_id, same]) => {
      const moved = sumBy(same, (line) => line.base_quantity);
      const withOthers = moved + sumBy(others, (line) => (line.product_id === product_id ? line.base_quantity : 0));
      // Hardly a count finds just what is on record. The other papers of a day that is over may not have been made yet.
      const [least, most] = [moved * 0.75, at ? Infinity : withOthers * 1.25];
      return [
        product_id,
        countedSince(cloud, location, { product_id, quantity: direction * moved, since, least, most }),
      ];
    }),
  );
}

/** The movements have ids that follow from their lines, so a repeat answers the first ones and moves nothing. */
export function moveLines(cloud: Cloud, location: Location, move: ShipmentMove) {
  const { shipmentId, kind, direction, reason, userId } = move;
  const lines = linesOf(cloud, shipmentId);
  const countedAt = countedWith(cloud, location, lines, move);
  const adjustments = lines.flatMap(({ id: lineId, product_id, base_quantity }) => {
    const cause = { product_id, reference_type: kind, reference_id: shipmentId };
    const way = `${lineId}:${direction}`;
    const at = countedAt.get(product_id) ?? move.at;
    // Earlier ones stand where anybody could have looked for them.
    const known = [cloudId(cloud, 'shipment', way), seededUuid(`shipment:${way}`)]
      .map((id) => knownMovement(cloud, { ...cause, id }))
      .find(Boolean);
    const id = known?.id ?? cloudId(cloud, 'shipment', way);
    if (direction < 0 && !known && !at) assertEnoughStock(cloud, location, product_id, base_quantity);
    moveStock(cloud, location, {
      ...cause,
      id,
      quantity_change: direction * base_quantity,
      adjustment_type: kind === 'consignment' ? 'received' : 'transfer',
      reason,
      adjusted_by: userId,
      ...(at && { created_at: at }),
    });
    if (at && !known) noteCalled(cloud, 'inventory', id);
    // A count may have seen them, and a device shows what the last of these has left.
    const corrections = cloud.db.where('count_corrections', { movement_id: id });
    return [{ id }, ...corrections].map((moved) => wire(cloud.db, 'inventory_adjustments', { id: moved.id }));
  });
  return { success: true, adjustments };
}

/** A place that is gone could never receive what is ordered for it, or on its way there. */
export const isSentTo = (cloud: Cloud, destination_location_id: string): boolean =>
  cloud.db.find('transfers', { destination_location_id, status: 'shipped' }) !== undefined ||
  cloud.db.find('consignments', { destination_location_id, status: 'ordered' }) !== undefined;
