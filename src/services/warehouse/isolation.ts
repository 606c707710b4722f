// The Isolation Depot holds what must not be sold. Goods leave it on the cloud only, and the answer is mirrored here.
import * as v from 'valibot';
import { asRecord, firstText } from '#lib/values.ts';
import { apiClient } from '../cloud/api-client.ts';
import { apiPath } from '../cloud/api-request.ts';
import { checked, listOf, numeric, numericOrNull, textOrNull } from '../cloud/reply.ts';
import { requestSync } from '../outbox/triggers.ts';
import { mirrorServerMovements, postStockMove, readStockChange } from './server-adjustments.ts';

/**
 * The four texts share one schema, and each may be null. Product and base quantity are what a row
 * can't do without.
 */
const IsolationRow = v.looseObject({
  product_id: v.string(),
  ...v.entriesFromList(['product_name', 'sku', 'barcode', 'packaging_type'], textOrNull),
  quantity_base: numeric,
  units_per_package: numericOrNull,
});

export type IsolationRow = v.InferOutput<typeof IsolationRow>;

export const getIsolationBalances = (storeId: string, signal?: AbortSignal) =>
  checked(listOf(IsolationRow), apiClient.get(apiPath`/stores/${storeId}/isolation`, undefined, { signal }));

/**
 * What leaves the depot, counted in base units. It is sent to the cloud as it stands.
 */
interface Release {
  product_id: string;
  quantity_base: number;
  notes?: string;
}

/**
 * Copies an adjustment that the cloud has already booked into the local movements. It keeps the
 * cloud's id, which also serves as the reference id, so the local movement can be matched with the
 * one in the cloud.
 */
async function mirror(storeId: string, referenceType: string, adjustment: unknown): Promise<void> {
  const row = asRecord(adjustment);
  const [id, productId] = [firstText(row.id), firstText(row.product_id)];
  // The goods have moved on the cloud by now. An error here would report that move as failed, so a
  // reply without an adjustment is passed over.
  if (!id || !productId) return;
  await mirrorServerMovements([
    {
      adjustmentId: id,
      storeId,
      productId,
      ...readStockChange(row),
      adjustmentType: firstText(row.adjustment_type) ?? 'correction',
      adjustedBy: firstText(row.adjusted_by),
      referenceType,
      referenceId: id,
    },
  ]);
}

/** A retry with the key of the first attempt moves nothing again. */
const post = async (path: string, body: object, idempotencyKey: string) =>
  asRecord(await postStockMove(path, body, idempotencyKey));

export async function writeOffIsolationStock(
  storeId: string,
  body: Release & { reason_type: 'damage' | 'loss' },
  idempotencyKey: string,
) {
  // A failed request throws here, before anything is mirrored, so this device's stock changes only
  // after an answer.
  const reply = await post(apiPath`/stores/${storeId}/isolation/write-off`, body, idempotencyKey);
  await mirror(storeId, 'isolation_write_off', reply.adjustment);
  return reply;
}

/**
 * A release has two halves, out of the depot and onto the floor, and the reply brings an
 * adjustment for each. A write-off has only the first.
 */
export async function releaseIsolationStock(storeId: string, body: Release, idempotencyKey: string) {
  const reply = await post(apiPath`/stores/${storeId}/isolation/release`, body, idempotencyKey);
  // Both halves are mirrored in turn under one reference type; leaving one out would make goods
  // vanish or double on this device until a sync.
  await mirror(storeId, 'isolation_release', reply.isolation_adjustment);
  await mirror(storeId, 'isolation_release', reply.floor_adjustment);
  // A legacy outlet's floor is its `inventory` row, which only a sync brings.
  requestSync();
  return reply;
}
