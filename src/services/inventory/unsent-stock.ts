import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { deleteRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { withoutDust } from '#lib/quantity.ts';
import { nowIso } from '#lib/time.ts';
import { asRecord, firstNumber, firstText, type JsonRecord, sumBy } from '#lib/values.ts';
import { selectOutboxRows } from '../outbox/queries.ts';
import { SQL_OPEN } from '../outbox/rules.ts';
import type { OutboxRow } from '../outbox/types.ts';
import {
  BALANCES_STOCK_AUTHORITY,
  findFloorLocationId,
  floorLocationMatchSql,
  readStockAuthority,
} from './floor-stock.ts';
import { readBalances, readOutletStocks, STOCK_TABLES, writeBalances, writeOutletStock } from './stock-rows.ts';

interface CloudFigure {
  storeId: string;
  productId: string;
  /** Without one it is a legacy outlet's floor, which no van, depot or warehouse moves. */
  locationId?: string;
  quantity: number;
}

const isMovement = ({ type }: JsonRecord) => (type ?? 'inventory_adjustment') === 'inventory_adjustment';

const changeOf = (movement: JsonRecord) => firstNumber(movement.quantity_change, movement.delta) ?? 0;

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
      .filter(isMovement)
      .filter(({ location_id }) => (locationId ? location_id === locationId : !elsewhere.includes(location_id)));
    const change = sumBy(movements, changeOf);
    return { ...figure, quantity: withoutDust(quantity + change) };
  });
}

/** Takes back a movement that will never go up, so that the shelf holds the cloud's figure again. */
export async function takeBackUnsentMovement({ entity_id, payload }: OutboxRow, db: LocalDb): Promise<void> {
  const movement = asRecord(payload);
  const [storeId = '', productId = ''] = entity_id.split(':');
  if (!isMovement(movement)) return;
  const [authority, floorId] = [await readStockAuthority(db, storeId), await findFloorLocationId(db, storeId)];
  const onBalances = authority === BALANCES_STOCK_AUTHORITY;
  const locationId = firstText(movement.location_id) ?? floorId;
  const isOnFloor = locationId === floorId;
  const without = (stock: ReadonlyMap<string, number>) => ({
    ...{ storeId, productId, timestamp: nowIso() },
    quantity: withoutDust((stock.get(productId) ?? 0) - changeOf(movement)),
  });

  async function takeBack(db: LocalDb): Promise<void> {
    if (locationId && (onBalances || !isOnFloor)) {
      const figure = without(await readBalances(db, locationId, [productId]));
      await writeBalances(db, [{ ...figure, locationId }], 'device');
    }
    if (isOnFloor) await writeOutletStock(db, [without(await readOutletStocks(db, storeId, [productId]))], 'mirror');
    // The movement counted as a version, and the cloud's next figure would pass for an old one.
    if (isOnFloor && !onBalances) {
      const sql = 'UPDATE inventory SET version = max(version - 1, 0) WHERE product_id = ? AND store_id = ?';
      await db.run(sql, [productId, storeId]);
    }
    await deleteRow('inventory_adjustments', String(movement.adjustment_id), db);
  }
  await withDbTransaction(takeBack, { db, changed: STOCK_TABLES, reason: 'inventory-movement-taken-back' });
}
