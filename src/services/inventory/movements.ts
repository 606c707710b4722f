/*
 * Moves stock on the device: reads the figures that a movement starts from, works out what is
 * left, and writes the result with its ledger, audit and outbox rows in one transaction. The
 * outlet's stock authority decides whether a location balance or the outlet's own stock row is the
 * starting point. Planning and writing are separate steps, so that a caller can put other changes
 * ahead of the movements in the outbox; the recording functions do both steps in one call.
 */
import { getRow, insertRows } from '#db/rows.ts';
import type { WordOf } from '#db/schema/index.ts';
import { inOneGo, withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { withoutDust } from '#lib/quantity.ts';
import { nowIso } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import type { JsonRecord } from '#lib/values.ts';
import { toLikelyCloudTime } from '#services/cloud/clock.ts';
import { enqueueAll } from '#services/outbox/enqueue.ts';
import { upsertMetadata } from '#services/outbox/metadata.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import type { OutboxEntry } from '#services/outbox/types.ts';
import { assertCanMutateOffline } from '../auth/session/offline-read-only.ts';
import { BALANCES_STOCK_AUTHORITY, findFloorLocationId, readStockAuthority } from './floor-stock.ts';
import {
  readBalances,
  readFloorBalances,
  readOutletStocks,
  readShownLegacyStocks,
  STOCK_TABLES,
  writeBalances,
  writeOutletStock,
} from './stock-rows.ts';

type AdjustmentType = WordOf<'inventory_adjustments', 'adjustment_type'>;

/** Why stock moves, and where. */
interface MovementCause {
  storeId: string;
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

interface MovedProduct {
  /** For a movement that several devices may make, and that must count once. */
  adjustmentId?: string;
  productId: string;
  /** Signed, in base units. */
  delta: number;
  /** Where it is not the same for all that move together. */
  adjustmentType?: AdjustmentType;
  metadata?: JsonRecord | null;
}

export type StockMovementInput = MovementCause & MovedProduct;

export interface StockMovementResult {
  adjustmentId: string;
  quantityBefore: number;
  quantityAfter: number;
  timestamp: string;
}

/** One product's part in a movement, as it was made. */
interface Movement extends Required<MovedProduct> {
  adjustmentType: AdjustmentType;
  locationId: string | null;
  before: number;
  after: number;
}

type Cause = MovementCause & { timestamp: string };

/**
 * Only sales from a named location are checked, so isolated stock can still move under another
 * type. A location that the device doesn't know passes.
 */
async function assertSellableFrom(db: LocalDb, locationId: string): Promise<void> {
  const location = await getRow('inventory_locations', locationId, db);
  if (location?.location_type === 'isolation') {
    throw new UserError('Cannot sell from Isolation Depot. Isolated stock is not sellable.');
  }
}

/**
 * The figures are settled when the plan is made. `writeFigures` stores them without reading again,
 * so a movement made in between would be overwritten.
 */
interface Plan {
  movements: Movement[];
  writeFigures(): Promise<unknown>;
}

/** All that is read is asked for at once, since a sale waits for each answer. */
async function planMovements(db: LocalDb, cause: Cause, moved: readonly MovedProduct[]): Promise<Plan> {
  const { storeId, skipFloorInventory, timestamp } = cause;
  // The product's own type comes first, then that of the cause, and last the sign decides. A delta
  // of 0 counts as a restock.
  const typeOf = ({ adjustmentType = cause.adjustmentType, delta }: MovedProduct) =>
    adjustmentType ?? (delta < 0 ? 'sale' : 'restock');
  // One sale among the products is enough to have the location checked for all of them.
  const isSale = moved.some((each) => typeOf(each) === 'sale');
  const productIds = moved.map(({ productId }) => productId);
  const [authority, floor, balances] = await Promise.all([
    readStockAuthority(db, storeId),
    findFloorLocationId(db, storeId),
    cause.locationId ? readBalances(db, cause.locationId, productIds) : readFloorBalances(db, storeId, productIds),
    cause.locationId && isSale && assertSellableFrom(db, cause.locationId),
  ]);
  const onBalances = authority === BALANCES_STOCK_AUTHORITY;
  // A legacy outlet's movement names a location only if the caller gave one.
  const floorId = onBalances ? floor : null;
  const locationId = cause.locationId || floorId;

  // The location whose balance this movement changes, or null for the outlet's own stock row. A
  // legacy outlet gets null even when the floor is named, unless `skipFloorInventory` is set; the
  // name then only goes into the records. An outlet on balances that has no floor location also
  // falls back to its row.
  const shelf = onBalances || skipFloorInventory ? locationId : null;
  // A legacy outlet starts from the figure that its lists show, which may come from the product
  // itself when there is no stock row yet.
  const readOutlet = onBalances ? readOutletStocks : readShownLegacyStocks;
  const stock = shelf ? balances : await readOutlet(db, storeId, productIds);
  const movements = moved.map((each): Movement => {
    const { adjustmentId = newSyncUuid(), productId, delta, metadata = cause.metadata ?? null } = each;
    const before = stock.get(productId) ?? 0;
    // Clears the tiny remainder that binary fractions leave, so that goods sold to the last gram
    // end at 0.
    const after = withoutDust(before + delta);
    // With 3 in a warehouse, taking 5.5 gives 0 here, while `delta` stays -5.5. Before plus change
    // therefore need not equal after. Other movements may go below 0.
    const shown = shelf && skipFloorInventory ? Math.max(0, after) : after;
    return { adjustmentId, productId, delta, metadata, adjustmentType: typeOf(each), locationId, before, after: shown };
  });

  async function writeFigures(): Promise<void> {
    const figures = movements.map(({ productId, after }) => ({ storeId, productId, quantity: after, timestamp }));
    if (!shelf) return writeOutletStock(db, figures, 'truth');
    const located = figures.map((figure) => ({ ...figure, locationId: shelf }));
    const writes = [writeBalances(db, located, 'device')];
    // The outlet's row follows the floor balance, so that both say the same. A movement at a
    // warehouse or van must not touch it, or the outlet would show that place's quantity as its
    // own.
    if (shelf === floorId && !skipFloorInventory) writes.push(writeOutletStock(db, located, 'mirror'));
    await inOneGo(...writes);
  }
  return { movements, writeFigures };
}

/** What the ledger row and the outbox entry both say. */
const describe = (cause: Cause, movement: Movement) => ({
  adjustment_type: movement.adjustmentType,
  store_id: cause.storeId,
  product_id: movement.productId,
  location_id: movement.locationId,
  quantity_before: movement.before,
  quantity_after: movement.after,
  quantity_change: movement.delta,
  reason: cause.reason ?? null,
  adjusted_by: cause.adjustedBy ?? null,
  reference_type: cause.referenceType ?? null,
  reference_id: cause.referenceId ?? null,
});

async function writeAudit(db: LocalDb, cause: Cause, movements: readonly Movement[]): Promise<void> {
  // A movement with neither a reference nor metadata gets no audit row. If one product has
  // metadata, all products of the movement are written.
  if (!cause.referenceId && movements.every(({ metadata }) => !metadata)) return;
  await insertRows(
    'inventory_audit',
    movements.map(({ productId, delta, adjustmentType, metadata }) => ({
      id: newSyncUuid(),
      product_id: productId,
      store_id: cause.storeId,
      change_amount: delta,
      reason: cause.reason || adjustmentType,
      metadata: JSON.stringify({ ...metadata, referenceId: cause.referenceId ?? null }),
      created_at: cause.timestamp,
    })),
    db,
  );
}

async function queueMovements(
  db: LocalDb,
  cause: Cause,
  movements: readonly Movement[],
  first: readonly OutboxEntry[],
): Promise<void> {
  const { storeId, timestamp, adjustedBy } = cause;
  // The entity id joins outlet and product, the form by which the ledger repairs recognise an
  // unsent movement and leave its product alone.
  const entries = movements.map((movement) => ({
    entityType: 'inventory',
    entityId: `${storeId}:${movement.productId}`,
    operation: movement.delta < 0 ? ('update' as const) : ('upsert' as const),
    payload: {
      type: 'inventory_adjustment',
      adjustment_id: movement.adjustmentId,
      ...describe(cause, movement),
      metadata: movement.metadata,
      timestamp,
    },
    assertPolicy: false,
  }));
  const changed = entries.map(({ entityType, entityId }) => ({
    entityType,
    entityId,
    lastModifiedAt: timestamp,
    lastModifiedBy: adjustedBy,
  }));
  await inOneGo(enqueueAll([...first, ...entries], db), upsertMetadata(changed, db));
  requestSync(db);
}

interface MovementOptions {
  enqueue?: boolean;
}

/** `first` are changes that the cloud must know before the movements, which go up with them. */
export type WriteMovements = (first?: readonly OutboxEntry[]) => Promise<StockMovementResult[]>;

/**
 * Reads what the movements start from, and answers how to write them: in the same transaction, and before anything else
 * moves this stock.
 */
export async function planInventoryAdjustments(
  db: LocalDb,
  input: MovementCause,
  moved: readonly MovedProduct[],
  { enqueue = true }: MovementOptions = {},
): Promise<WriteMovements> {
  // The whole set is checked before anything is read, so one bad product refuses them all. NaN or
  // Infinity would otherwise carry over into the stored figure.
  for (const { productId, delta } of moved) {
    if (!productId) throw new Error('[inventoryService] productId is required to record an adjustment');
    if (!Number.isFinite(delta)) throw new Error('[inventoryService] delta must be a number');
  }
  await assertCanMutateOffline(db);

  // One time serves all products of the call. Figures, audit and outbox use it as it is; only the
  // ledger's date is adjusted to the cloud's clock.
  const timestamp = input.timestamp ?? nowIso();
  const cause = { ...input, timestamp };
  const { movements, writeFigures } = await planMovements(db, cause, moved);
  // This `db` is the handle of the writing transaction, while `writeFigures` keeps the one that
  // the plan was made with. Both have to belong to the same transaction for all of it to stand or
  // fall together.
  const write = async (db: LocalDb, first: readonly OutboxEntry[]) => {
    const ledgerRows = movements.map((movement) => ({
      id: movement.adjustmentId,
      ...describe(cause, movement),
      // As the feed dates all others.
      created_at: toLikelyCloudTime(timestamp),
    }));
    const writes = [
      writeFigures(),
      insertRows('inventory_adjustments', ledgerRows, db),
      writeAudit(db, cause, movements),
    ];
    // Without `enqueue`, the entries in `first` are not queued either.
    if (enqueue) writes.push(queueMovements(db, cause, movements, first));
    await inOneGo(...writes);
    return movements.map(({ adjustmentId, before, after }) => ({
      adjustmentId,
      quantityBefore: before,
      quantityAfter: after,
      timestamp,
    }));
  };
  return (first = []) =>
    withDbTransaction((db) => write(db, first), { db, changed: STOCK_TABLES, reason: 'inventory-adjustment' });
}

/**
 * The only way stock changes on the device: the figures, their ledger rows and their outbox entries, all or none.
 * Names each product once.
 */
export function recordInventoryAdjustments(
  input: MovementCause,
  moved: readonly MovedProduct[],
  { db, ...options }: MovementOptions & { db?: LocalDb } = {},
): Promise<StockMovementResult[]> {
  const label = `inventory:adjust:${moved.map(({ productId }) => productId)}`;
  // Planning takes place inside the transaction too, so that of two movements made at once the
  // second starts from what the first left.
  const record = async (db: LocalDb) => (await planInventoryAdjustments(db, input, moved, options))();
  return withDbTransaction(record, { db, label });
}

/** What a product's first stock is filed under. */
export const OPENING_STOCK = { adjustmentType: 'received', reason: 'Opening stock', referenceType: 'opening' } as const;

/** One product's movement. */
export async function recordInventoryAdjustment(
  { adjustmentId, productId, delta, ...cause }: StockMovementInput,
  options?: MovementOptions & { db?: LocalDb },
): Promise<StockMovementResult> {
  // One product in gives one result out, which the cast below relies on. Type and metadata stay in
  // `cause` and reach the movement from there.
  const results = await recordInventoryAdjustments(cause, [{ adjustmentId, productId, delta }], options);
  const [result] = results as [StockMovementResult];
  return result;
}
