import type { LocalDb } from '#db/types.ts';
import { asRecord, firstNumber, sumBy } from '#lib/values.ts';
import { selectOutboxRows } from './queries.ts';
import { SQL_OPEN } from './rules.ts';

/**
 * What the unsent movements of a product add up to: a figure from the cloud plus this is what the shelf holds.
 * With a location, only the movements that name it count.
 */
export async function sumUnsentStock(
  { storeId, productId, locationId }: { storeId: string; productId: string; locationId?: string },
  db?: LocalDb,
): Promise<number> {
  const where = `entity_type = 'inventory' AND entity_id = ? AND ${SQL_OPEN}`;
  const movements = (await selectOutboxRows(where, [`${storeId}:${productId}`], db))
    .map((row) => asRecord(row.payload))
    .filter((movement) => (movement.type ?? 'inventory_adjustment') === 'inventory_adjustment')
    .filter((movement) => !locationId || movement.location_id === locationId);
  return sumBy(movements, (movement) => firstNumber(movement.quantity_change, movement.delta) ?? 0);
}
