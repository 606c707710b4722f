// What the commands share. A step that cannot go on throws a `Refused`, which `carryOut` turns into the result.
import { withLocalDb } from '#db/connection.ts';
import { listOf } from '#db/json-sql.ts';
import type { LocalDb } from '#db/types.ts';
import { withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { UserError } from '#lib/user-error.ts';
import { errorMessage, type JsonRecord } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import {
  BALANCES_STOCK_AUTHORITY,
  CANONICAL_FLOOR_STOCK_EXPR,
  floorStockJoinsSql,
  readStockAuthority,
} from '../inventory/floor-stock.ts';
import { recordInventoryAdjustments } from '../inventory/movements.ts';
import type { ConfirmedMovement } from '../inventory/server-movements.ts';
import { isSyncInProgress, requestSync, triggerThrottledSync } from '../outbox/triggers.ts';
import { mirrorServerMovements, type StockAdjustment, sendAdjustment } from '../warehouse/server-adjustments.ts';
import type { BayloftLiveContext, BayloftRefusal, CommandOutcome, InputLine } from './live-types.ts';
import { type BayloftPlace, type BayloftSnapshot, baseUom, byId, qtyAt, uomById } from './model.ts';
import { wholeQty } from './pack-quantities.ts';
import { loadSnapshot } from './snapshot.ts';

type Stop = Pick<BayloftRefusal, 'id' | 'stage'> & { reload?: boolean };

class Refused extends UserError {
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
  SELECT p.id AS productId, ${CANONICAL_FLOOR_STOCK_EXPR} AS quantity
  FROM products p ${floorStockJoinsSql('?2')} WHERE p.id IN (SELECT value FROM json_each(?1))`;
const BALANCE_SQL = `
  SELECT product_id AS productId, TOTAL(quantity_base) AS quantity FROM inventory_balances
  WHERE product_id IN (SELECT value FROM json_each(?1)) AND location_id = ?2 GROUP BY 1`;

/** What a place holds of each product by now. */
export async function readLivePlaceQtys(
  { storeId, balances }: BayloftSnapshot,
  productIds: readonly string[],
  place: BayloftPlace,
  db?: LocalDb,
) {
  const isFloor = place.locationType === 'floor';
  const [sql, where] = isFloor ? [FLOOR_QTY_SQL, storeId] : [BALANCE_SQL, place.id];
  const query = (db: LocalDb) => db.all<{ productId: string; quantity: number }>(sql, [listOf(productIds), where]);
  const found = new Map((await withLocalDb(query, db)).map(({ productId, quantity }) => [productId, quantity]));
  return (productId: string): number => found.get(productId) ?? (isFloor ? qtyAt(balances, productId, place.id) : 0);
}

interface Cause {
  locationId: string;
  reason: string;
}

/** All lines or none. Never a transfer or a consignment: those are the cloud's to make. */
export const postFloorMovements = (
  { storeId, actorUserId }: BayloftLiveContext,
  cause: Cause & { referenceType: 'opening' | 'count'; referenceId: string },
  lines: readonly { productId: string; delta: number; adjustmentType: 'restock' | 'manual'; metadata?: JsonRecord }[],
  db?: LocalDb,
) => recordInventoryAdjustments({ ...cause, storeId, adjustedBy: actorUserId }, lines, { db });

export interface WarehouseLine extends Cause {
  productId: string;
  delta: number;
  type: 'correction' | 'recount';
  idempotencyKey?: string;
  count?: StockAdjustment['count'];
  openMs?: number;
  shown?: number;
  countId?: string;
}

/** Answers how the stock has moved. */
async function postWarehouseLine({ storeId }: BayloftLiveContext, line: WarehouseLine, stop: Stop) {
  await requireNetwork('Connect to update warehouse stock.', stop);
  const request = {
    product_id: line.productId,
    store_id: storeId,
    location_id: line.locationId,
    location_type: 'warehouse',
    adjustment_type: line.type,
    quantity_change: line.delta,
    reason: line.reason,
    count: line.count,
    openMs: line.openMs,
    shown: line.shown,
    countId: line.countId,
  };
  return (await step(() => sendAdjustment(request, line), 'Warehouse adjust failed.', stop)).moved;
}

/** A browser has six connections to the cloud. One stays free for the sales. */
const LINES_AT_ONCE = 5;

/**
 * The cloud takes one line a call. Each failure ends one of the rows that they go up in: a single lost answer holds up no
 * other line, and a dead line is soon given up.
 */
export async function postWarehouseLines<Line extends WarehouseLine>(
  context: BayloftLiveContext,
  lines: readonly Line[],
  where: Stop,
  onPosted?: (line: Line) => void,
): Promise<void> {
  const waiting = lines.values();
  const moved: ConfirmedMovement[] = [];
  async function postInTurn(): Promise<void> {
    for (const line of waiting) {
      moved.push(...(await postWarehouseLine(context, line, { ...where, stage: 'warehouse' })));
      onPosted?.(line);
    }
  }
  const rows = Array.from({ length: LINES_AT_ONCE }, postInTurn);
  await Promise.allSettled(rows);
  // Together, as every screen reads the stock again after each change.
  await mirrorServerMovements(moved);
  await Promise.all(rows);
}
