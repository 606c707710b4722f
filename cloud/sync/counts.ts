import { SELLABLE_SQL } from '../catalog/listings.ts';
import { outletParams } from '../core/audiences.ts';
import type { Cloud } from '../core/cloud.ts';
import { digest } from '../core/signing.ts';
import type { Row } from '../core/tables.ts';
import { floorId } from '../stock/locations.ts';

/** What a device compares its own copy with. */
export function countsOf({ db }: Cloud, store: Row<'stores'>) {
  const productIds = db.column<string>(`SELECT id FROM products t WHERE ${SELLABLE_SQL}`, outletParams(store)).sort();
  return {
    products: productIds.length,
    products_id_digest: digest(productIds.join('\n')),
    ...db.first<Record<string, number>>(
      `SELECT * FROM
        (SELECT total(credit_balance_cents) AS customers_credit_balance_sum, total(credit_balance_cents > 0) AS customers_with_due
         FROM customers WHERE store_id = @store AND deleted_at IS NULL),
        (SELECT count(*) AS inventory, round(total(quantity), 6) AS inventory_quantity_sum
         FROM inventory WHERE store_id = @store AND deleted_at IS NULL),
        (SELECT count(*) AS inventory_balances_floor_count, round(total(quantity_base), 6) AS inventory_balances_floor_quantity_sum
         FROM inventory_balances WHERE location_id = @floor)`,
      { store: store.id, floor: floorId(store.id) },
    ),
  };
}
