// What consignments and transfers share: their lines, and moving all of them at one location.

import { withoutDust } from '#lib/quantity.ts';
import { seededUuid } from '#lib/seeded-ids.ts';
import { asRecords, firstNumber, firstText } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { requirePositive, requireText } from '../core/input.ts';
import { invalid } from '../core/refusal.ts';
import { create } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { wire } from '../core/wire.ts';
import type { Location } from './locations.ts';
import { assertEnoughStock, moveStock, requireProduct } from './movements.ts';

export const linesOf = (cloud: Cloud, shipmentId: string): Row<'shipment_lines'>[] =>
  cloud.db.where('shipment_lines', { shipment_id: shipmentId });

function conversionFactor(cloud: Cloud, product: Row<'products'>, uom_id: string | null): number {
  if (!uom_id || uom_id === product.base_uom_id) return 1;
  const unit = cloud.db.find('product_uom_stacks', { product_id: product.id, uom_id, deleted_at: null });
  if (!unit) throw invalid('uom_id', `${product.name} does not come in this unit.`);
  return unit.conversion_factor;
}

export function addLines(
  cloud: Cloud,
  store: Row<'stores'>,
  shipment_id: string,
  items: unknown,
  quantityField: string,
) {
  if (asRecords(items).length === 0) throw invalid('items', 'Add at least one product.');
  for (const item of asRecords(items)) {
    const id = requireText(item, 'product_id');
    const product = requireProduct(cloud, store.merchant_id, id);
    const uom_id = firstText(item.uom_id, product.base_uom_id);
    const quantity = requirePositive(item, quantityField);
    const base_quantity = withoutDust(quantity * conversionFactor(cloud, product, uom_id));
    const cost_per_unit = firstNumber(item.cost_per_unit);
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
}

/** The movements have ids that follow from their lines, so a repeat answers the first ones and moves nothing. */
export function moveLines(
  cloud: Cloud,
  location: Location,
  { shipmentId, kind, direction, reason, userId }: ShipmentMove,
) {
  const adjustments = linesOf(cloud, shipmentId).map(({ id: lineId, product_id, base_quantity }) => {
    const id = seededUuid(`shipment:${lineId}:${direction}`);
    const isNew = !cloud.db.get('inventory_adjustments', id);
    if (isNew && direction < 0) assertEnoughStock(cloud, location, product_id, base_quantity);
    moveStock(cloud, location, {
      id,
      product_id,
      quantity_change: direction * base_quantity,
      adjustment_type: kind === 'consignment' ? 'received' : 'transfer',
      reason,
      adjusted_by: userId,
      reference_type: kind,
      reference_id: shipmentId,
    });
    return wire(cloud.db, 'inventory_adjustments', { id });
  });
  return { success: true, adjustments };
}
