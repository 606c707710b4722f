// Goods that a supplier delivers.
import * as v from 'valibot';
import { apiClient } from '../cloud/api-client.ts';
import { apiPath, withQuery } from '../cloud/api-request.ts';
import { checked, listOf, numeric, numericOrNull, textOrNull } from '../cloud/reply.ts';
import { moveOnServer, onceWith } from './server-adjustments.ts';
import { Cancelled, SHIPMENT_LINE } from './shipment-line.ts';

/**
 * Both the row and its items are loose objects, so fields that are not named here pass through
 * instead of failing the parse. An item is a shared shipment line with two additions: the quantity
 * ordered and the cost per unit.
 */
const Consignment = v.looseObject({
  id: v.string(),
  reference_number: textOrNull,
  vendor_name: textOrNull,
  status: textOrNull,
  total_cost: numericOrNull,
  destination_location_id: textOrNull,
  received_at: textOrNull,
  created_at: textOrNull,
  items: listOf(v.looseObject({ ...SHIPMENT_LINE, quantity_ordered: numericOrNull, cost_per_unit: numericOrNull })),
});

/**
 * One share of a product for one store, in base units. The same shape is sent by
 * `allocateConsignment` and read back from the cloud, so a change here alters both directions.
 */
const Allocation = v.looseObject({ product_id: v.string(), store_id: v.string(), quantity_base: numeric });
const Allocations = v.looseObject({ allocations: listOf(Allocation) });

export type Consignment = v.InferOutput<typeof Consignment>;
export type ConsignmentAllocation = v.InferOutput<typeof Allocation>;

/**
 * Goes out as the request body just as it is, so the field names are the cloud's and must not be
 * renamed on their own.
 */
export interface NewConsignment {
  store_id: string;
  supplier_id?: string | null;
  reference_number?: string | null;
  /** YYYY-MM-DD */
  expected_delivery_date?: string | null;
  destination_location_id?: string | null;
  /** Quantity and cost count the line's unit; the cost is in cents. */
  items: { product_id: string; uom_id?: string | null; quantity_ordered: number; cost_per_unit: number | null }[];
}

/**
 * The parameters fit `create` in `createFromPaper`, which sends an unanswered form again under the
 * key of its first try.
 */
export const createConsignment = (consignment: NewConsignment, idempotencyKey?: string) =>
  checked(Consignment, apiClient.post('/consignments', consignment, onceWith(idempotencyKey)));

export const getConsignments = (storeId: string, signal?: AbortSignal) =>
  checked(listOf(Consignment), apiClient.get(withQuery('/consignments', { store_id: storeId }), undefined, { signal }));

export const getConsignment = (id: string, signal?: AbortSignal) =>
  checked(Consignment, apiClient.get(apiPath`/consignments/${id}`, undefined, { signal }));

export const receiveConsignment = (id: string) => moveOnServer(apiPath`/consignments/${id}/receive`);

/** Fails for one that was received. */
export const cancelConsignment = (id: string) =>
  checked(Cancelled, apiClient.post(apiPath`/consignments/${id}/cancel`));

/**
 * Sends the list as given: no total is compared with the ordered quantity before the request
 * leaves.
 */
export const allocateConsignment = (id: string, allocations: ConsignmentAllocation[]) =>
  checked(Allocations, apiClient.post(apiPath`/consignments/${id}/allocate`, { allocations }));

/**
 * The cloud may answer null, which `v.nullable` lets through. Callers then get an empty list, the
 * same as for a reply without shares.
 */
export async function getConsignmentAllocations(id: string, signal?: AbortSignal): Promise<ConsignmentAllocation[]> {
  const reply = apiClient.get(apiPath`/consignments/${id}/allocations`, undefined, { signal });
  return (await checked(v.nullable(Allocations), reply))?.allocations ?? [];
}
