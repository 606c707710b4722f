// What the commands share. A step that cannot go on throws a `Refused`, which `carryOut` turns into the result.
import { withLocalDb } from '#db/connection.ts';
import { withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { errorMessage, type JsonRecord } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { ApiError, isRefusal } from '../cloud/api-error.ts';
import {
  BALANCES_STOCK_AUTHORITY,
  CANONICAL_FLOOR_STOCK_EXPR,
  floorStockJoinsSql,
  readStockAuthority,
} from '../inventory/floor-stock.ts';
import { recordInventoryAdjustment } from '../inventory/movements.ts';
import { isSyncInProgress, requestSync, triggerThrottledSync } from '../outbox/triggers.ts';
import { adjustStock, type StockAdjustment } from '../warehouse/server-adjustments.ts';
import type {
  BayloftLiveContext,
  BayloftRefusal,
  CommandOutcome,
  InputLine,
  SavedStep,
  SaveProgress,
} from './live-types.ts';
import { type BayloftPlace, type BayloftSnapshot, baseUom, byId, qtyAt, uomById } from './model.ts';
import { wholeQty } from './pack-quantities.ts';
import { loadSnapshot } from './snapshot.ts';

type Stop = Pick<BayloftRefusal, 'id' | 'stage'> & { reload?: boolean };

class Refused extends Error {
  readonly stop: Stop;

  constructor(reason: string, stop: Stop) {
    super(reason);
    this.stop = stop;
  }
}

export function refuse(reason: string, stop: Stop = {}): never {
  throw new Refused(reason, stop);
}

/** Refuses with the failure's own text, or with `fallback` where it has none or the cloud answered no success. */
export async function step<T extends object>(work: () => Promise<T>, fallback: string, stop?: Stop): Promise<T> {
  const answer = await work().catch((error) => refuse(errorMessage(error, fallback), stop));
  return 'success' in answer && answer.success !== true ? refuse(fallback, stop) : answer;
}

/** Whether an earlier try was cancelled. False where its goods have moved. */
export async function cancelled(cancel: () => Promise<unknown>): Promise<boolean> {
  try {
    await cancel();
    return true;
  } catch (error) {
    if (error instanceof ApiError && error.code === 'ALREADY_MOVED') return false;
    return refuse(errorMessage(error, 'Could not cancel the earlier try.'));
  }
}

/** One that somebody has cancelled in the list is refused, and made anew at the next press. */
export async function bookPaper<Answer>(
  id: string,
  book: (id: string) => Promise<Answer>,
  read: (id: string) => Promise<{ status: string | null }>,
  note: (step: SavedStep) => void,
): Promise<Answer> {
  try {
    return await book(id);
  } catch (error) {
    if (isRefusal(error) && (await read(id)).status === 'cancelled') note({ id, done: 'cancelled' });
    throw error;
  }
}

export function openTry(progress: SaveProgress, content: string): SavedStep | undefined {
  const tried = progress.get(content);
  return tried?.done === 'cancelled' ? undefined : tried;
}

/** What was carried out is a success, also when the snapshot cannot be read afterwards. */
export async function carryOut(
  context: BayloftLiveContext,
  command: () => Promise<{ id: string; status?: string }>,
): Promise<CommandOutcome> {
  const reloaded = () => attempt('[Bayloft] loadSnapshot failed', () => loadSnapshot(context));
  try {
    return { result: { ok: true, ...(await command()) }, snapshot: await reloaded() };
  } catch (error) {
    if (!(error instanceof Refused)) throw error;
    const { reload, ...where } = error.stop;
    return { result: { ok: false, reason: error.message, ...where }, snapshot: reload ? await reloaded() : undefined };
  }
}

export async function requireNetwork(reason: string, stop?: Stop): Promise<void> {
  if (!(await isOnline())) refuse(reason, stop);
}

const CATCH_UP_PATIENCE_MS = 8000;

/** Brings the device's figures up to the cloud's, as far as the line allows. Never fails. */
export async function catchUp(): Promise<void> {
  async function pull(): Promise<void> {
    // A cycle that is already running may have pulled before the stock moved.
    if (isSyncInProgress()) await triggerThrottledSync(0);
    await triggerThrottledSync(0);
  }
  await withTimeoutOr(pull(), CATCH_UP_PATIENCE_MS, undefined);
}

/** An outlet that is not on balances learns its new floor stock only from a pull. Until then it would show the old one. */
export async function settleFloor({ storeId, floor }: BayloftSnapshot, placeIds: readonly string[]): Promise<void> {
  const authority = await attempt('[Bayloft] stock authority unknown', () =>
    withLocalDb((db) => readStockAuthority(db, storeId)),
  );
  if (authority !== BALANCES_STOCK_AUTHORITY && floor && placeIds.includes(floor.id)) await catchUp();
  else requestSync();
}

export const requirePlace = ({ locations }: BayloftSnapshot, id: string) =>
  byId(locations, id) ?? refuse('Pick Floor or a warehouse.');

export const requireProduct = ({ products }: BayloftSnapshot, id: string) =>
  byId(products, id) ?? refuse('Pick a product.');

export function resolveLineUnit(snapshot: BayloftSnapshot, line: InputLine) {
  const product = requireProduct(snapshot, line.productId);
  const unit = line.uomId ? uomById(product, line.uomId) : { ...baseUom(product), factor: 1 };
  if (!unit) refuse('Pick a unit defined on this product.');
  const quantity = wholeQty(line.qty);
  // A product without units is given one for the screens, which the cloud would not know.
  const item = { product_id: product.id, uom_id: unit.id === 'unit' ? null : unit.id };
  return { item, unit, quantity, baseQty: quantity * unit.factor };
}

const FLOOR_QTY_SQL = `
  SELECT ${CANONICAL_FLOOR_STOCK_EXPR} AS quantity FROM products p ${floorStockJoinsSql('?2')} WHERE p.id = ?1`;
const BALANCE_SQL = `
  SELECT TOTAL(quantity_base) AS quantity FROM inventory_balances WHERE product_id = ? AND location_id = ?`;

export async function readLivePlaceQty(snapshot: BayloftSnapshot, productId: string, place: BayloftPlace) {
  const [sql, where] = place.locationType === 'floor' ? [FLOOR_QTY_SQL, snapshot.storeId] : [BALANCE_SQL, place.id];
  const row = await withLocalDb((db) => db.first<{ quantity: number }>(sql, [productId, where]));
  return row?.quantity ?? qtyAt(snapshot.balances, productId, place.id);
}

interface Change {
  productId: string;
  locationId: string;
  delta: number;
  reason: string;
}

/** Never a transfer or a consignment: those are the cloud's to make. */
export const postFloorMovement = (
  { storeId, actorUserId }: BayloftLiveContext,
  movement: Change & {
    adjustmentType: 'restock' | 'manual';
    referenceType: 'opening' | 'count';
    referenceId: string;
    metadata?: JsonRecord;
  },
) => recordInventoryAdjustment({ ...movement, storeId, adjustedBy: actorUserId });

export async function postWarehouseAdjustment(
  { storeId }: BayloftLiveContext,
  change: Change & {
    type: 'correction' | 'recount';
    idempotencyKey?: string;
    count?: StockAdjustment['count'];
    countId?: string;
  },
  where: Stop,
): Promise<void> {
  const stop = { ...where, stage: 'warehouse' } as const;
  await requireNetwork('Connect to update warehouse stock.', stop);
  const request = {
    product_id: change.productId,
    store_id: storeId,
    location_id: change.locationId,
    location_type: 'warehouse',
    adjustment_type: change.type,
    quantity_change: change.delta,
    reason: change.reason,
    count: change.count,
    countId: change.countId,
  };
  await step(() => adjustStock(request, change), 'Warehouse adjust failed.', stop);
}
