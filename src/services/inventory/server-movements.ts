import { getRow, insertRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { BALANCES_STOCK_AUTHORITY, isFloorLocation, readStockAuthority } from './floor-stock.ts';
import { STOCK_TABLES, writeBalance, writeOutletStock } from './stock-rows.ts';
import { withUnsentStock } from './unsent-stock.ts';

/** A movement that the cloud has carried out already. Applying it queues nothing. */
export interface ConfirmedMovement {
  storeId: string;
  productId: string;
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
}

const EVENT = { source: 'background-sync', reason: 'inventory-server-movement' } as const;

/** The ledger only grows: a movement that is known already, as every acknowledged own one is, stays as it is. */
export function recordInventoryAdjustmentLedger(
  movement: ConfirmedMovement & { id: string },
  db?: LocalDb,
): Promise<void> {
  return withDbTransaction(
    async (db) => {
      if (await getRow('inventory_adjustments', movement.id, db)) return;
      await insertRow(
        'inventory_adjustments',
        {
          id: movement.id,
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
          created_at: movement.timestamp ?? nowIso(),
        },
        db,
      );
    },
    { db, changed: ['inventory_adjustments'], ...EVENT },
  );
}

/** Sets the location's balance to the cloud's figure; never adds to it. */
export function applyServerLocationBalance(
  movement: ConfirmedMovement & { locationId: string; adjustmentId?: string | null },
  db?: LocalDb,
): Promise<void> {
  const { storeId, productId, locationId, adjustmentId } = movement;
  const figure = { storeId, productId, quantity: movement.quantityAfter, timestamp: movement.timestamp ?? nowIso() };
  return withDbTransaction(
    async (db) => {
      await writeBalance(db, locationId, figure);
      const isTruth = (await readStockAuthority(db, storeId)) === BALANCES_STOCK_AUTHORITY;
      if (isTruth && (await isFloorLocation(db, storeId, locationId))) await writeOutletStock(db, figure, 'mirror');
      if (adjustmentId) await recordInventoryAdjustmentLedger({ ...movement, id: adjustmentId }, db);
    },
    { db, changed: STOCK_TABLES, ...EVENT },
  );
}

/** The ledger takes the movement as the cloud made it; the balance also counts what is still unsent here. */
export function adoptServerLocationBalance(
  movement: ConfirmedMovement & { locationId: string; adjustmentId?: string | null },
  db?: LocalDb,
): Promise<void> {
  return withDbTransaction(
    async (db) => {
      if (movement.adjustmentId) await recordInventoryAdjustmentLedger({ ...movement, id: movement.adjustmentId }, db);
      const quantityAfter = await withUnsentStock({ ...movement, quantity: movement.quantityAfter }, db);
      await applyServerLocationBalance({ ...movement, adjustmentId: null, quantityAfter }, db);
    },
    { db, ...EVENT },
  );
}
