// The stock has moved on the cloud by the time these read the answer. Nothing that goes wrong here may look like a
// failed move, or the storekeeper would make it again: it is logged, and a sync closes the gap.
import * as v from 'valibot';
import { withDbTransaction } from '#db/transaction.ts';
import { nowIso } from '#lib/time.ts';
import { countMetadata } from '#lib/trade/goods/stock-count.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, asRecords, firstNumber, firstText, type JsonRecord, statusWord } from '#lib/values.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { apiClient } from '../cloud/api-client.ts';
import { isClockMeasured, toCloudTime } from '../cloud/clock.ts';
import { apiHooks } from '../cloud/hooks.ts';
import { checked, numericOrNull, orNull, textOrNull } from '../cloud/reply.ts';
import { adoptServerLocationBalances, type ConfirmedMovement, knownMovements } from '../inventory/server-movements.ts';
import { requestSync } from '../outbox/triggers.ts';

const LEDGER_TYPES = ['sale', 'restock', 'manual', 'transfer', 'consignment', 'correction', 'return', 'received'];

/** All of them, or false. */
export async function mirrorServerMovements(movements: readonly ConfirmedMovement[]): Promise<boolean> {
  if (movements.length === 0) return true;
  try {
    await withDbTransaction(async (db) => {
      const known = await knownMovements(movements, db);
      const fresh = movements.filter(({ adjustmentId }) => !known.has(adjustmentId));
      // A repeated call gets its first answer again, whose balance may be out of date by now.
      if (fresh.length < movements.length) requestSync(db);
      await adoptServerLocationBalances(fresh, db);
    });
    return true;
  } catch (error) {
    console.warn('[warehouseService] ledger write failed', movements[0]?.adjustmentId, error);
    requestSync();
    return false;
  }
}

/** How an adjustment as the cloud answers it moved the stock. */
export const readStockChange = (row: JsonRecord) => ({
  locationId: firstText(row.location_id),
  quantityBefore: firstNumber(row.quantity_before) ?? 0,
  quantityAfter: firstNumber(row.quantity_after) ?? 0,
  quantityChange: firstNumber(row.quantity_change) ?? 0,
  reason: firstText(row.reason),
  timestamp: firstText(row.created_at),
});

function readMovement(row: JsonRecord, adjustedBy: string | null): ConfirmedMovement | null {
  const [id, productId, storeId] = [firstText(row.id), firstText(row.product_id), firstText(row.store_id)];
  const adjustmentType = statusWord(row.adjustment_type);
  if (!id || !productId || !storeId || !LEDGER_TYPES.includes(adjustmentType)) return null;
  return {
    adjustmentId: id,
    productId,
    storeId,
    adjustmentType,
    adjustedBy,
    ...readStockChange(row),
    referenceType: firstText(row.reference_type),
    referenceId: firstText(row.reference_id),
  };
}

export async function applyServerAdjustmentRows(adjustments: unknown, userId: string | null) {
  const movements = asRecords(adjustments).flatMap((row) => readMovement(row, userId) ?? []);
  const isApplied = await mirrorServerMovements(movements);
  return { applied: isApplied ? movements.length : 0, failed: isApplied ? 0 : movements.length };
}

/** It may be only the answer that was lost: a count made against the old balance would then move the stock again. */
export async function postStockMove(path: string, body: object, idempotencyKey?: string): Promise<unknown> {
  try {
    return await apiClient.post(path, body, onceWith(idempotencyKey));
  } catch (error) {
    requestSync();
    throw error;
  }
}

/** A receive or a shipment. Anything but `success` true is a refusal, which the caller must show as one. */
export async function moveOnServer(path: string): Promise<{ success: boolean }> {
  const { success, adjustments } = asRecord(await postStockMove(path, {}));
  await applyServerAdjustmentRows(adjustments, useAuthStore.getState().user?.id ?? null);
  return { success: success === true };
}

/** Waits for a receive or a shipment, and fails unless the stock has moved. */
export async function requireMoved(move: Promise<{ success: boolean }>): Promise<void> {
  if (!(await move).success) throw new UserError('The stock was not moved.');
  // An outlet that is not on balances learns its new floor stock only from a pull.
  requestSync();
}

export const onceWith = (idempotencyKey?: string) =>
  idempotencyKey ? { 'Idempotency-Key': idempotencyKey } : undefined;

export interface StockAdjustment {
  product_id: string;
  store_id?: string | null;
  location_id?: string | null;
  location_type?: string;
  adjustment_type: string;
  /** Signed, in base units. */
  quantity_change: number;
  reason?: string | null;
  /** What somebody found there, if it is a count. */
  count?: { quantity: number; at: string };
  /** Of a line of a count that was left at the record: how long it had stood on the sheet. */
  openMs?: number;
  /** Of such a line: the record of this device. */
  shown?: number;
  /** The same for all that was counted together. */
  countId?: string;
  /** When somebody made the change, from `changeTime`. */
  changed_at?: string;
}

/**
 * A device's time by the cloud's clock. Nothing where that is unknown: too early a time would put the change before a
 * count that has not seen it. Ask once for all tries of a request, since an `Idempotency-Key` takes no other details.
 */
export async function changeTime(at: string): Promise<string | undefined> {
  await apiHooks.measureClock();
  return isClockMeasured() ? toCloudTime(at) : undefined;
}

const figure = v.fallback(numericOrNull, null);

const Adjusted = v.fallback(
  v.looseObject({
    adjustment: orNull(v.looseObject({ id: textOrNull, adjustment_type: textOrNull })),
    location_balance: orNull(
      v.looseObject({
        ...v.entriesFromList(['store_id', 'updated_at'], textOrNull),
        ...v.entriesFromList(['quantity_before', 'quantity_after'], figure),
      }),
    ),
  }),
  { adjustment: null, location_balance: null },
);

/**
 * Give a retry the `idempotencyKey` of the first attempt, and a lost answer cannot move the stock twice. A count goes
 * without: sent again it says the same once more, but bears a later time, and a key takes no other details.
 *
 * Answers how the stock has moved, too. The device's own figures are the caller's to set, with `mirrorServerMovements`.
 */
export async function sendAdjustment(
  { count, openMs, shown, countId, ...request }: StockAdjustment,
  { idempotencyKey }: { idempotencyKey?: string } = {},
) {
  if (count) await apiHooks.measureClock();
  const counted = count && { ...count, at: toCloudTime(count.at) };
  const found = counted && countMetadata(counted);
  const metadata = found || countId ? { ...found, open_ms: openMs, shown_quantity: shown, count_id: countId } : null;
  const key = count ? undefined : idempotencyKey;
  // Where nothing could be measured, the cloud works out itself how wrong this clock is.
  const sent_at = count && !isClockMeasured() ? nowIso() : undefined;
  const body = { ...request, metadata, sent_at };
  const reply = await checked(Adjusted, postStockMove('/inventory/adjust', body, key));
  const balance = reply.location_balance;
  const moved: ConfirmedMovement[] = [];
  if (request.store_id && request.location_id && balance?.quantity_after != null) {
    moved.push({
      adjustmentId: reply.adjustment?.id,
      storeId: balance.store_id ?? request.store_id,
      productId: request.product_id,
      locationId: request.location_id,
      quantityBefore: balance.quantity_before ?? 0,
      quantityAfter: balance.quantity_after,
      quantityChange: request.quantity_change,
      adjustmentType: reply.adjustment?.adjustment_type ?? request.adjustment_type,
      reason: request.reason ?? null,
      adjustedBy: useAuthStore.getState().user?.id ?? null,
      referenceType: metadata && 'count',
      referenceId: countId,
      timestamp: balance.updated_at,
      countedAt: counted?.at,
    });
  }
  return { reply, moved };
}

export async function adjustStock(...request: Parameters<typeof sendAdjustment>) {
  const { reply, moved } = await sendAdjustment(...request);
  await mirrorServerMovements(moved);
  return reply;
}
