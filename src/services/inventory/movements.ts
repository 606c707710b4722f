import { getRow, insertRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { withoutDust } from '#lib/quantity.ts';
import { nowIso } from '#lib/time.ts';
import type { JsonRecord } from '#lib/values.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { getMetadata, upsertMetadata } from '#services/outbox/metadata.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { assertCanMutateOffline } from '../auth/session/offline-read-only.ts';
import { BALANCES_STOCK_AUTHORITY, findFloorLocationId, readStockAuthority } from './floor-stock.ts';
import {
  readBalance,
  readOutletStock,
  readShownLegacyStock,
  STOCK_TABLES,
  writeBalances,
  writeOutletStock,
} from './stock-rows.ts';

type AdjustmentType =
  'sale' | 'restock' | 'received' | 'damage' | 'loss' | 'correction' | 'manual' | 'return' | 'transfer' | 'consignment';

export interface StockMovementInput {
  /** For a movement that several devices may make, and that must count once. */
  adjustmentId?: string;
  storeId: string;
  productId: string;
  /** Signed, in base units. */
  delta: number;
  adjustmentType?: AdjustmentType;
  /** Without one: the floor. */
  locationId?: string | null;
  /** For a warehouse or a van: only that balance changes, and never to below 0. */
  skipFloorInventory?: boolean;
  reason?: string | null;
  adjustedBy?: string | null;
  referenceType?: string | null;
  referenceId?: string | null;
  metadata?: JsonRecord | null;
  timestamp?: string;
}

export interface StockMovementResult {
  adjustmentId: string;
  quantityBefore: number;
  quantityAfter: number;
  timestamp: string;
}

type Movement = StockMovementInput & { adjustmentType: AdjustmentType; timestamp: string };

interface Landing {
  locationId: string | null;
  before: number;
  after: number;
}

async function moveStock(db: LocalDb, movement: Movement): Promise<Landing> {
  const { storeId, productId, delta, skipFloorInventory, timestamp } = movement;
  const onBalances = (await readStockAuthority(db, storeId)) === BALANCES_STOCK_AUTHORITY;
  const floorId = onBalances ? await findFloorLocationId(db, storeId) : null;
  const locationId = movement.locationId || floorId;

  if (locationId && movement.adjustmentType === 'sale') {
    const location = await getRow('inventory_locations', locationId, db);
    if (location?.location_type === 'isolation') {
      throw new Error('Cannot sell from Isolation Depot. Isolated stock is not sellable.');
    }
  }

  if (!locationId || !(onBalances || skipFloorInventory)) {
    const before = await (onBalances ? readOutletStock : readShownLegacyStock)(db, storeId, productId);
    const after = withoutDust(before + delta);
    await writeOutletStock(db, [{ storeId, productId, quantity: after, timestamp }], 'truth');
    return { locationId, before, after };
  }

  const before = await readBalance(db, productId, locationId);
  const moved = withoutDust(before + delta);
  const after = skipFloorInventory ? Math.max(0, moved) : moved;
  const figure = { storeId, productId, locationId, quantity: after, timestamp };
  await writeBalances(db, [figure]);
  if (locationId === floorId && !skipFloorInventory) await writeOutletStock(db, [figure], 'mirror');
  return { locationId, before, after };
}

/** What the ledger row and the outbox entry both say. */
const describe = (movement: Movement, landing: Landing) => ({
  adjustment_type: movement.adjustmentType,
  store_id: movement.storeId,
  product_id: movement.productId,
  location_id: landing.locationId,
  quantity_before: landing.before,
  quantity_after: landing.after,
  quantity_change: movement.delta,
  reason: movement.reason ?? null,
  adjusted_by: movement.adjustedBy ?? null,
  reference_type: movement.referenceType ?? null,
  reference_id: movement.referenceId ?? null,
});

async function writeAudit(db: LocalDb, movement: Movement): Promise<void> {
  if (!movement.metadata && !movement.referenceId) return;
  await insertRow(
    'inventory_audit',
    {
      id: newSyncUuid(),
      product_id: movement.productId,
      store_id: movement.storeId,
      change_amount: movement.delta,
      reason: movement.reason || movement.adjustmentType,
      metadata: JSON.stringify({ ...movement.metadata, referenceId: movement.referenceId ?? null }),
      created_at: movement.timestamp,
    },
    db,
  );
}

async function queueMovement(db: LocalDb, adjustmentId: string, movement: Movement, landing: Landing): Promise<void> {
  const { storeId, productId, delta, metadata = null, timestamp } = movement;
  const entityId = `${storeId}:${productId}`;
  const payload = {
    type: 'inventory_adjustment',
    adjustment_id: adjustmentId,
    ...describe(movement, landing),
    metadata,
    timestamp,
  };
  await enqueue(
    { entityType: 'inventory', entityId, operation: delta < 0 ? 'update' : 'upsert', payload, assertPolicy: false },
    db,
  );
  const known = await getMetadata('inventory', entityId, db);
  await upsertMetadata(
    {
      entityType: 'inventory',
      entityId,
      version: (known?.version ?? 0) + 1,
      checksum: known?.checksum,
      lastModifiedAt: timestamp,
      lastModifiedBy: movement.adjustedBy,
    },
    db,
  );
  requestSync(db);
}

/** The only way stock changes on the device: the figure, its ledger row and its outbox entry, all or none. */
export async function recordInventoryAdjustment(
  input: StockMovementInput,
  options: { db?: LocalDb; enqueue?: boolean } = {},
): Promise<StockMovementResult> {
  if (!input.productId) throw new Error('[inventoryService] productId is required to record an adjustment');
  if (!Number.isFinite(input.delta)) throw new Error('[inventoryService] delta must be a number');
  await assertCanMutateOffline(options.db);

  const timestamp = input.timestamp ?? nowIso();
  const movement = {
    ...input,
    timestamp,
    adjustmentType: input.adjustmentType ?? (input.delta < 0 ? 'sale' : 'restock'),
  };
  return withDbTransaction(
    async (db) => {
      const adjustmentId = input.adjustmentId ?? newSyncUuid();
      const landing = await moveStock(db, movement);
      await insertRow(
        'inventory_adjustments',
        { id: adjustmentId, ...describe(movement, landing), created_at: timestamp },
        db,
      );
      await writeAudit(db, movement);
      if (options.enqueue !== false) await queueMovement(db, adjustmentId, movement, landing);
      return { adjustmentId, quantityBefore: landing.before, quantityAfter: landing.after, timestamp };
    },
    {
      db: options.db,
      changed: STOCK_TABLES,
      reason: 'inventory-adjustment',
      label: `inventory:adjust:${input.productId}`,
    },
  );
}
