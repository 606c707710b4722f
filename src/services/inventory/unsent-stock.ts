import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { deleteRow, getRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { withoutDust } from '#lib/quantity.ts';
import { nowIso } from '#lib/time.ts';
import { readStockCount } from '#lib/trade/goods/stock-count.ts';
import { asRecord, firstNumber, firstText, sumBy } from '#lib/values.ts';
import { toLikelyCloudTime } from '../cloud/clock.ts';
import { selectOutboxRows } from '../outbox/queries.ts';
import { isInDoubt, SQL_OPEN } from '../outbox/rules.ts';
import type { OutboxRow } from '../outbox/types.ts';
import {
  BALANCES_STOCK_AUTHORITY,
  findFloorLocationId,
  floorLocationIdSql,
  floorLocationMatchSql,
  readStockAuthority,
} from './floor-stock.ts';
import { readBalances, readOutletStocks, writeBalances, writeOutletStock } from './stock-rows.ts';

interface CloudFigure {
  storeId: string;
  productId: string;
  /** Without one it is a legacy outlet's floor, which no van, depot or warehouse moves. */
  locationId?: string;
  quantity: number;
  /** What the cloud has just moved there, where that is not counted here yet. */
  arriving?: number;
}

export interface UnsentMovement {
  /** Its outbox row. */
  queueId: string;
  adjustmentId: string | null;
  storeId: string;
  productId: string;
  /** Null for the outlet's floor. */
  locationId: string | null;
  /** What it adds to the cloud's figure: nothing where a count that the cloud has taken saw the goods gone already. */
  change: number;
  /** By the cloud's clock, as far as this device knows it. */
  madeAt: string;
}

type QueuedMovement = Pick<OutboxRow, 'id' | 'entity_id' | 'clock_ahead_ms' | 'clock_set_ms'> & {
  payload: string | null;
  server_timestamp?: string | null;
};

function toMovement({ id, entity_id, payload, server_timestamp, ...clock }: QueuedMovement): UnsentMovement[] {
  // The cloud has it from another till, and waits only to hear that it was made earlier.
  if (server_timestamp) return [];
  const entry = asRecord(payload);
  const at = readStockCount(entry.metadata)?.at ?? firstText(entry.timestamp) ?? nowIso();
  const change = firstNumber(entry.quantity_change, entry.delta);
  if (change === null || (entry.type ?? 'inventory_adjustment') !== 'inventory_adjustment') return [];
  const [storeId = '', productId = ''] = entity_id.split(':');
  return [
    {
      queueId: id,
      adjustmentId: firstText(entry.adjustment_id),
      storeId,
      productId: firstText(entry.product_id) ?? productId,
      locationId: firstText(entry.location_id),
      change,
      madeAt: toLikelyCloudTime(at, clock),
    },
  ];
}

/** A count that still waits here is no more than a difference from the figure before it. */
const TAKEN_COUNTS_SQL = `
  SELECT m.product_id AS productId, COALESCE(m.location_id, (${floorLocationIdSql('m.store_id')})) AS placeId,
    max(m.created_at) AS countedAt
  FROM inventory_adjustments m
  WHERE m.reference_type = 'count' AND m.created_at >= ?1 AND +m.product_id IN (SELECT value FROM json_each(?2))
    AND m.id NOT IN (SELECT value FROM json_each(?3))
    AND m.id NOT IN (SELECT payload ->> '$.adjustment_id' FROM sync_queue
      WHERE entity_type = 'inventory' AND ${SQL_OPEN} AND payload ->> '$.adjustment_id' NOTNULL)
  GROUP BY 1, 2`;

/** Of outbox rows for `inventory`. */
export async function readUnsentMovements(rows: readonly QueuedMovement[], db: LocalDb): Promise<UnsentMovement[]> {
  const movements = rows.flatMap(toMovement);
  if (movements.length === 0) return [];
  const [first] = movements.map(({ madeAt }) => madeAt).sort();
  const products = listOf(movements.map(({ productId }) => productId));
  // One of them may be a count that was refused and is undone right now.
  const own = listOf(movements.map(({ adjustmentId }) => adjustmentId));
  const counts = await db.all<{ productId: string; placeId: string | null; countedAt: string }>(TAKEN_COUNTS_SQL, [
    first,
    products,
    own,
  ]);
  if (counts.length === 0) return movements;
  const countedAt = new Map(counts.map((count) => [`${count.productId} ${count.placeId}`, count.countedAt]));
  const floors = new Map<string, string | null>();
  for (const { storeId } of movements) {
    if (!floors.has(storeId)) floors.set(storeId, await findFloorLocationId(db, storeId));
  }
  return movements.map((movement) => {
    const { productId, locationId, storeId, madeAt } = movement;
    const seenAt = countedAt.get(`${productId} ${locationId ?? floors.get(storeId)}`);
    return seenAt && seenAt >= madeAt ? { ...movement, change: 0 } : movement;
  });
}

/**
 * What the shelves hold: the cloud's figures, plus the movements there that this device has not sent. While one of these
 * may have reached the cloud, its figure can't tell, and what arrives is added to the one here.
 */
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
  const rows = await selectOutboxRows(where, [listOf(figures.flatMap(outboxIdsOf))], db);
  const unsent = Map.groupBy(await readUnsentMovements(rows, db), (moved) => `${moved.storeId}:${moved.productId}`);
  if (unsent.size === 0) return [...figures];
  const inDoubt = new Set(rows.filter((row) => row.sync_status === 'processing' || isInDoubt(row)).map(({ id }) => id));

  const offFloor = `SELECT l.id FROM inventory_locations l WHERE (${floorLocationMatchSql('l')}) IS NOT TRUE`;
  const elsewhere = (await db.all<{ id: unknown }>(offFloor)).map(({ id }) => id);
  async function shownAs(figure: Figure): Promise<Figure> {
    const { productId, locationId, quantity, arriving } = figure;
    const movements = outboxIdsOf(figure)
      .flatMap((id) => unsent.get(id) ?? [])
      .filter((moved) => (locationId ? moved.locationId === locationId : !elsewhere.includes(moved.locationId)));
    const isDoubtful = movements.some(({ queueId, change }) => change !== 0 && inDoubt.has(queueId));
    if (isDoubtful && locationId && arriving !== undefined) {
      const here = (await readBalances(db, locationId, [productId])).get(productId) ?? 0;
      return { ...figure, quantity: withoutDust(here + arriving) };
    }
    return { ...figure, quantity: withoutDust(quantity + sumBy(movements, ({ change }) => change)) };
  }
  return Promise.all(figures.map(shownAs));
}

/** Moves what the shelf shows. At a legacy outlet each unsent movement counts as a version of its own. */
async function moveShelf(movement: UnsentMovement, change: number, versions: 1 | -1, db: LocalDb): Promise<void> {
  const { storeId, productId } = movement;
  const [authority, floorId] = [await readStockAuthority(db, storeId), await findFloorLocationId(db, storeId)];
  const onBalances = authority === BALANCES_STOCK_AUTHORITY;
  const locationId = movement.locationId ?? floorId;
  const isOnFloor = locationId === floorId;
  const moved = (stock: ReadonlyMap<string, number>) => ({
    storeId,
    productId,
    timestamp: nowIso(),
    quantity: withoutDust((stock.get(productId) ?? 0) + change),
  });
  if (locationId && (onBalances || !isOnFloor)) {
    const figure = moved(await readBalances(db, locationId, [productId]));
    await writeBalances(db, [{ ...figure, locationId }], 'device');
  }
  if (isOnFloor) await writeOutletStock(db, [moved(await readOutletStocks(db, storeId, [productId]))], 'mirror');
  // Or the cloud's next figure would pass for an old one.
  if (isOnFloor && !onBalances) {
    const sql = 'UPDATE inventory SET version = max(version + ?, 0) WHERE product_id = ? AND store_id = ?';
    await db.run(sql, [versions, productId, storeId]);
  }
}

/** Takes back a movement that will never go up, so that the shelf holds the cloud's figure again. */
export async function takeBackUnsentMovement(row: OutboxRow, db: LocalDb): Promise<void> {
  const [movement] = await readUnsentMovements([row], db);
  if (!movement) return;
  const takeBack = async (db: LocalDb) => {
    await moveShelf(movement, -movement.change, -1, db);
    await deleteRow('inventory_adjustments', String(movement.adjustmentId), db);
  };
  await withDbTransaction(takeBack, { db, reason: 'inventory-movement-taken-back' });
}

/** Movements that came back from a backup. The shelf holds those that the ledger knows; a new database has no shelf yet. */
export async function putBackUnsentMovements(rows: readonly QueuedMovement[], db: LocalDb): Promise<void> {
  for (const movement of await readUnsentMovements(rows, db)) {
    const { storeId, productId, adjustmentId } = movement;
    const placeId = movement.locationId ?? (await findFloorLocationId(db, storeId)) ?? '';
    const isHere =
      (await getRow('inventory', { store_id: storeId, product_id: productId }, db)) ||
      (await readBalances(db, placeId, [productId])).has(productId);
    if (isHere && !(await getRow('inventory_adjustments', String(adjustmentId), db)))
      await moveShelf(movement, movement.change, 1, db);
  }
}
