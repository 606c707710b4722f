import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { insertRows } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { toIso } from '#lib/time.ts';
import { cloudNowMs } from '../cloud/clock.ts';
import { BALANCES_STOCK_AUTHORITY, findFloorLocationId, readStockAuthority } from './floor-stock.ts';
import { type LocatedFigure, writeBalances, writeOutletStock } from './stock-rows.ts';
import { withUnsentStock } from './unsent-stock.ts';

/** A movement that the cloud has carried out already. Applying it queues nothing. */
export interface ConfirmedMovement {
  /** Without one the ledger does not name it. */
  adjustmentId?: string | null;
  storeId: string;
  productId: string;
  /** Without one no balance is known. */
  locationId?: string | null;
  quantityBefore: number;
  quantityAfter: number;
  quantityChange: number;
  adjustmentType: string;
  reason?: string | null;
  adjustedBy?: string | null;
  referenceType?: string | null;
  referenceId?: string | null;
  timestamp?: string | null;
  /** When the goods were counted, if they were. */
  countedAt?: string | null;
}

const EVENT = { source: 'background-sync', reason: 'inventory-server-movement' } as const;

export async function knownMovements(movements: readonly ConfirmedMovement[], db: LocalDb): Promise<Set<unknown>> {
  const sql = `SELECT id FROM inventory_adjustments WHERE id IN ${SQL_LIST}`;
  const stored = await db.all<{ id: string }>(sql, [listOf(movements.map(({ adjustmentId }) => adjustmentId))]);
  return new Set(stored.map(({ id }) => id));
}

/** The ledger only grows: a movement that is known already, as every acknowledged own one is, stays as it is. */
async function recordInLedger(
  movements: readonly ConfirmedMovement[],
  known: ReadonlySet<unknown>,
  db: LocalDb,
): Promise<void> {
  const distinct = new Map(movements.map((movement) => [movement.adjustmentId, movement]));
  const rows = [...distinct].flatMap(([id, movement]) =>
    id && !known.has(id)
      ? {
          id,
          product_id: movement.productId,
          store_id: movement.storeId,
          location_id: movement.locationId,
          adjustment_type: movement.adjustmentType === 'recount' ? 'correction' : movement.adjustmentType,
          quantity_before: movement.quantityBefore,
          quantity_after: movement.quantityAfter,
          quantity_change: movement.quantityChange,
          reason: movement.reason,
          adjusted_by: movement.adjustedBy,
          reference_type: movement.referenceType,
          reference_id: movement.referenceId,
          created_at: movement.countedAt ?? movement.timestamp ?? toIso(cloudNowMs()),
        }
      : [],
  );
  await insertRows('inventory_adjustments', rows, db);
}

async function writeFigures(figures: readonly LocatedFigure[], db: LocalDb): Promise<void> {
  await writeBalances(db, figures, 'cloud');
  for (const [storeId, ofStore] of Map.groupBy(figures, (figure) => figure.storeId)) {
    if ((await readStockAuthority(db, storeId)) !== BALANCES_STOCK_AUTHORITY) continue;
    const floorId = await findFloorLocationId(db, storeId);
    const onFloor = ofStore.filter((figure) => figure.locationId === floorId);
    if (onFloor.length > 0) await writeOutletStock(db, onFloor, 'mirror');
  }
}

/** Of several movements at one place each figure holds those before it. */
function figuresOf(movements: readonly ConfirmedMovement[], known: ReadonlySet<unknown>) {
  const arrived = new Map<string, number>();
  return movements.flatMap(({ locationId, ...movement }) => {
    if (!locationId) return [];
    const timestamp = movement.timestamp ?? toIso(cloudNowMs());
    const place = `${movement.productId}:${locationId}`;
    const arriving = (arrived.get(place) ?? 0) + movement.quantityChange;
    arrived.set(place, arriving);
    const isCountedHere = known.has(movement.adjustmentId) || Boolean(movement.countedAt);
    const figure = { ...movement, locationId, quantity: movement.quantityAfter, timestamp };
    return isCountedHere ? figure : { ...figure, arriving };
  });
}

/** The ledger takes the movements as the cloud made them; the balances are set, and also count what is still unsent. */
export function adoptServerLocationBalances(movements: readonly ConfirmedMovement[], db?: LocalDb): Promise<void> {
  return withDbTransaction(
    async (db) => {
      const known = await knownMovements(movements, db);
      await recordInLedger(movements, known, db);
      await writeFigures(await withUnsentStock(figuresOf(movements, known), db), db);
    },
    { db, ...EVENT },
  );
}
