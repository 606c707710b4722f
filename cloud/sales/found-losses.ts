// What a count has missed is lost, until somebody explains where it was. Where a late row takes a loss away and the goods are on
// record again besides, nobody would look for them.

import { quantityText } from '#lib/quantity.ts';
import { firstText, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { floorId } from '../stock/locations.ts';
import { TOLERANCE } from './returns.ts';
import { askAbout } from './taken-for-orders.ts';

const FOUND = `SELECT total(quantity_change) FROM inventory_adjustments
  WHERE reference_type = 'count' AND reference_id = ? AND product_id = ?`;

/** By nobody, for want of a word. */
const PUT_BACK = `SELECT 1 FROM inventory_adjustments
  WHERE reference_id = ? AND product_id = ? AND quantity_change > 0 AND adjusted_by IS NULL LIMIT 1`;

const placeOf = ({ product_id, location_id, store_id }: JsonRecord): string =>
  `${product_id} ${firstText(location_id) ?? floorId(String(store_id))}`;

/** Call once an upload is saved. */
export function tellOfFoundLosses(cloud: Cloud): void {
  const moved = cloud.changes.filter(({ table }) => table === 'inventory_adjustments');
  const corrected = moved.filter(
    ({ row, before }) => !before && row.reference_type === 'count' && row.reference_id !== row.id,
  );
  for (const same of Map.groupBy(corrected, ({ row }) => `${row.reference_id} ${placeOf(row)}`).values()) {
    const [{ row }] = same as [(typeof same)[number]];
    const added = same.reduce((sum, change) => sum + Number(change.row.quantity_change), 0);
    const lost = added - cloud.db.number(FOUND, String(row.reference_id), String(row.product_id));
    const balances = cloud.changes.filter(
      (change) => change.table === 'inventory_balances' && placeOf(change.row) === placeOf(row),
    );
    const risen = Number(balances.at(-1)?.row.quantity_base) - Number(balances[0]?.before?.quantity_base ?? 0);
    const quantity = Math.min(added, lost, risen);
    const product = cloud.db.get('products', String(row.product_id));
    if (!product || !(quantity > TOLERANCE)) continue;
    const cause = moved.find((change) => change.row.reference_type !== 'count' && placeOf(change.row) === placeOf(row));
    if (!cause) continue;
    const isEarlier = cause.before && String(cause.before.created_at) > String(cause.row.created_at);
    // Whoever has sold them and taken them back says so of both.
    if (!isEarlier && !cloud.db.first(PUT_BACK, String(cause.row.reference_id), product.id)) continue;
    askAbout(cloud, String(row.store_id), cause.by ?? cloud.userId, {
      at: String(row.created_at),
      line: `${quantityText(quantity)} × ${product.name}, which a count had missed, and which are on record again`,
    });
  }
}
