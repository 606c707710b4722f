import type { LocalDb } from '#db/types.ts';
import { withoutDust } from '#lib/quantity.ts';
import { asRecord, firstNumber, sumBy } from '#lib/values.ts';
import { selectOutboxRows } from '../outbox/queries.ts';
import { SQL_OPEN } from '../outbox/rules.ts';
import { floorLocationMatchSql } from './floor-stock.ts';

interface CloudFigure {
  storeId: string;
  productId: string;
  /** Without one it is a legacy outlet's floor, which no van, depot or warehouse moves. */
  locationId?: string;
  quantity: number;
}

/** What the shelf holds: the cloud's figure, plus the movements there that this device has not sent. */
export async function withUnsentStock(figure: CloudFigure, db: LocalDb): Promise<number> {
  const { storeId, productId, locationId, quantity } = figure;
  // A warehouse's balance stands under one outlet, and all of them move it.
  const where = `entity_type = 'inventory' AND ${SQL_OPEN}
    AND entity_id IN (SELECT ? UNION SELECT id || ? FROM stores WHERE ?)`;
  const params = [`${storeId}:${productId}`, `:${productId}`, locationId ? 1 : 0];
  const offFloor = `SELECT l.id FROM inventory_locations l WHERE (${floorLocationMatchSql('l')}) IS NOT TRUE`;
  const elsewhere = locationId ? [] : (await db.all<{ id: unknown }>(offFloor)).map(({ id }) => id);
  const unsent = (await selectOutboxRows(where, params, db))
    .map((row) => asRecord(row.payload))
    .filter(({ type }) => (type ?? 'inventory_adjustment') === 'inventory_adjustment')
    .filter(({ location_id }) => (locationId ? location_id === locationId : !elsewhere.includes(location_id)));
  return withoutDust(
    quantity + sumBy(unsent, (movement) => firstNumber(movement.quantity_change, movement.delta) ?? 0),
  );
}
