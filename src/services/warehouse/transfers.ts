// Goods on their way from one place of the business to another.
import * as v from 'valibot';
import { apiClient } from '../cloud/api-client.ts';
import { apiPath, withQuery } from '../cloud/api-request.ts';
import { checked, listOf, numeric, numericOrNull, textOrNull } from '../cloud/reply.ts';
import { uploadFirst } from '../outbox/upload-first.ts';
import { moveOnServer, onceWith } from './server-adjustments.ts';
import { Cancelled, SHIPMENT_LINE } from './shipment-line.ts';

/**
 * The schema is loose, so fields that are not named here stay on the transfer. Its lines are the
 * common shipment line plus a quantity.
 */
const Transfer = v.looseObject({
  id: v.string(),
  reference_number: textOrNull,
  /** draft, pending, shipped, received or cancelled */
  status: textOrNull,
  source_store_id: textOrNull,
  source_store_name: textOrNull,
  source_location_id: textOrNull,
  source_location_name: textOrNull,
  destination_store_id: textOrNull,
  destination_store_name: textOrNull,
  destination_location_id: textOrNull,
  destination_location_name: textOrNull,
  notes: textOrNull,
  item_count: numericOrNull,
  created_at: textOrNull,
  items: listOf(v.looseObject({ ...SHIPMENT_LINE, quantity: numericOrNull })),
});

/**
 * These are held to `numeric`, while a transfer's own figures may be null: a preview has to tell
 * all three.
 */
const figures = { quantity_before: numeric, quantity_change: numeric, quantity_after: numeric };
const Preview = v.looseObject({ items: listOf(v.looseObject({ product_id: v.string(), ...figures })) });

export type Transfer = v.InferOutput<typeof Transfer>;

export interface NewTransfer {
  source_store_id: string;
  destination_store_id: string;
  source_location_id?: string | null;
  destination_location_id?: string | null;
  notes?: string | null;
  /** The quantity counts the line's unit. */
  items: { product_id: string; uom_id?: string | null; quantity: number }[];
}

export function getTransfers(storeId: string, filter: { type?: string; status?: string } = {}, signal?: AbortSignal) {
  const path = withQuery('/transfers', { store_id: storeId, type: filter.type, status: filter.status });
  return checked(listOf(Transfer), apiClient.get(path, undefined, { signal }));
}

export const getTransfer = (id: string, signal?: AbortSignal) =>
  checked(Transfer, apiClient.get(apiPath`/transfers/${id}`, undefined, { signal }));

/**
 * Give a retry the key of the first attempt, or a lost answer can lead to a second transfer.
 * Without a key no such header is sent.
 */
export async function createTransfer(transfer: NewTransfer, idempotencyKey?: string): Promise<Transfer> {
  const productIds = transfer.items.map((item) => item.product_id);
  // Stock is named by store and product: store `s1` and product `p1` give `s1:p1`. Only the source
  // store is named, where the goods leave.
  const stockIds = productIds.map((id) => `${transfer.source_store_id}:${id}`);
  // Has to end before the post, because the transfer refers to these products and this stock. If
  // it throws, no transfer is made.
  await uploadFirst(['products', 'inventory'], [...productIds, ...stockIds]);
  return checked(Transfer, apiClient.post('/transfers', transfer, onceWith(idempotencyKey)));
}

/**
 * A refusal comes back as `success` false and does not throw, so the caller has to look at it or
 * hand the promise to `requireMoved`.
 */
export const shipTransfer = (id: string) => moveOnServer(apiPath`/transfers/${id}/ship`);

/** Fails for one that was shipped. */
export const cancelTransfer = (id: string) => checked(Cancelled, apiClient.post(apiPath`/transfers/${id}/cancel`));

export const previewReceiveTransfer = (id: string, signal?: AbortSignal) =>
  checked(Preview, apiClient.get(apiPath`/transfers/${id}/preview-receive`, undefined, { signal }));

/**
 * This one moves the stock and writes the answered adjustments on the device, whereas
 * `previewReceiveTransfer` only reads.
 */
export const receiveTransfer = (id: string) => moveOnServer(apiPath`/transfers/${id}/receive`);
