import { listOf, SQL_LIST } from '#db/json-sql.ts';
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

/** What the shelves hold: the cloud's figures, plus the movements there that this device has not sent. */
export async function withUnsentStock<Figure extends CloudFigure>(
  figures: readonly Figure[],
  db: LocalDb,
): Promise<Figure[]> {
  const stores = await db.all<{ id: string }>('SELECT id FROM stores');
  // A warehouse's balance stands under one outlet, and all of them move it.
  const outboxIdsOf = ({ storeId, locationId, productId }: Figure) => {
    const movers = locationId ? [storeId, ...stores.map((store) => store.id)] : [storeId];
    return [...new Set(movers)].map((id) => `${id}:${productId}`);
  };
  const where = `entity_type = 'inventory' AND ${SQL_OPEN} AND entity_id IN ${SQL_LIST}`;
  const unsent = Map.groupBy(
    await selectOutboxRows(where, [listOf(figures.flatMap(outboxIdsOf))], db),
    (row) => row.entity_id,
  );
  if (unsent.size === 0) return [...figures];

  const offFloor = `SELECT l.id FROM inventory_locations l WHERE (${floorLocationMatchSql('l')}) IS NOT TRUE`;
  const elsewhere = (await db.all<{ id: unknown }>(offFloor)).map(({ id }) => id);
  return figures.map((figure) => {
    const { locationId, quantity } = figure;
    const movements = outboxIdsOf(figure)
      .flatMap((id) => unsent.get(id) ?? [])
      .map((row) => asRecord(row.payload))
      .filter(({ type }) => (type ?? 'inventory_adjustment') === 'inventory_adjustment')
      .filter(({ location_id }) => (locationId ? location_id === locationId : !elsewhere.includes(location_id)));
    const change = sumBy(movements, (movement) => firstNumber(movement.quantity_change, movement.delta) ?? 0);
    return { ...figure, quantity: withoutDust(quantity + change) };
  });
}
