// One till may pack an order while another voids or cancels it, neither knowing of the other. Whatever arrives first,
// an order that was called off ends up having taken nothing.
import { seededUuid } from '#lib/ids.ts';
import type { Cloud } from '../core/cloud.ts';
import { floorId } from '../stock/locations.ts';
import { moveStock, roundQuantity } from '../stock/movements.ts';
import { returnState } from './returns.ts';
import { isCalledOff } from './sale-state.ts';

export function evenOutCalledOffStock(cloud: Cloud, saleId: string | null): void {
  const sale = cloud.db.get('sales', saleId);
  if (!sale || !isCalledOff(sale) || cloud.db.get('sale_tenders', sale.id)?.take_now !== 0) return;
  // Goods that came back with a return were restocked under the return's own name.
  if (returnState(cloud, sale.id)) return;
  const uneven = cloud.db.all<{ product_id: string; location: string; change: number }>(
    `SELECT product_id, COALESCE(location_id, ?) AS location, round(sum(quantity_change), 6) AS change
     FROM inventory_adjustments WHERE reference_id = ? GROUP BY 1, 2 HAVING change <> 0`,
    floorId(sale.store_id),
    sale.id,
  );
  for (const { product_id, location, change } of uneven) {
    // The id of a till's own restock, so that one which is still on its way counts as a repeat.
    const restockId = seededUuid(`tavo:void-stock:${sale.id}:${product_id}`);
    const shelf = cloud.db.get('inventory_locations', location);
    if (!shelf) continue;
    moveStock(cloud, shelf, {
      id: cloud.db.get('inventory_adjustments', restockId) ? undefined : restockId,
      product_id,
      quantity_change: roundQuantity(-change),
      adjustment_type: 'correction',
      reason: 'Order called off',
      reference_type: 'void',
      reference_id: sale.id,
    });
  }
}
