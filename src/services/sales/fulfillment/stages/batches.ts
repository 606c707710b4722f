// Orders that are picked and packed together. The cloud makes a batch of uploaded orders, the device one of its own.
import * as v from 'valibot';
import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { createChain } from '#lib/async.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { isAtOrPast, parseStage } from '#lib/trade/orders/fulfillment-stage.ts';
import { newBatchCode } from '#lib/trade/orders/order-reference.ts';
import { PICK_LINES_SQL, type PickRow, pickLinesOf } from '#lib/trade/orders/pick-lines.ts';
import { personName } from '#lib/trade/people/person-name.ts';
import { UserError } from '#lib/user-error.ts';
import { firstText } from '#lib/values.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { isSalesNotFound } from '#services/cloud/api-failures.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { checked, listOf, numeric, numericOrNull, textOrNull } from '#services/cloud/reply.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { captureDeliverySaleStock } from '../stock/stock-capture.ts';
import {
  applyLocalFulfillmentBatchUpdates,
  closeBatch,
  type FulfillmentBatch,
  getSaleSyncState,
  listLocalFulfillmentBatches,
  saleIdsOfBatch,
  storeBatch,
} from './batch-rows.ts';

/**
 * Checks a batch as the cloud sends it and lets further fields through. A missing version becomes
 * 1 and missing times become the present. Whatever passes here is stamped `synced: 1`, which is
 * how the rest of the code tells the cloud's batches from the device's own.
 */
const Batch = v.pipe(
  v.looseObject({
    id: v.string(),
    store_id: v.string(),
    code: v.string(),
    status: v.string(),
    assigned_to: textOrNull,
    assigned_to_name: textOrNull,
    assigned_to_username: textOrNull,
    assigned_at: textOrNull,
    notes: textOrNull,
    created_by: textOrNull,
    order_count: numericOrNull,
    version: v.nullish(numeric, 1),
    created_at: v.nullish(v.string(), nowIso),
    updated_at: v.nullish(v.string(), nowIso),
  }),
  v.transform((batch) => ({ ...batch, synced: 1 })),
);

const Item = v.looseObject({
  sale_id: v.string(),
  status: textOrNull,
  customer_name: textOrNull,
  total_cents: numericOrNull,
});
const PickLine = v.looseObject({
  product_id: textOrNull,
  product_name: textOrNull,
  total_base_qty: numeric,
  packs: textOrNull,
  order_count: numeric,
});
const Detail = v.looseObject({ batch: Batch, items: listOf(Item), pick_lines: listOf(PickLine) });
const Created = v.looseObject({ batch: Batch, sale_ids: listOf(v.string()) });

export interface BatchDetail {
  batch: FulfillmentBatch;
  items: v.InferOutput<typeof Item>[];
  pick_lines: v.InferOutput<typeof PickLine>[];
}

interface BatchRequest {
  storeId: string;
  saleIds: readonly string[];
  assignedTo: string;
  cashierId?: string | null;
  notes?: string;
  capturePosStock?: boolean;
}

interface CreatedBatch {
  batch: FulfillmentBatch;
  sale_ids: readonly string[];
  createdLocally?: true;
}

const batchesPath = (storeId: string) => apiPath`/stores/${storeId}/fulfillment-batches`;
const batchPath = (storeId: string, batchId: string) => apiPath`/stores/${storeId}/fulfillment-batches/${batchId}`;

/** Stores the batch and brings its orders to `stage`, all or none. */
const keep = (
  batch: FulfillmentBatch,
  saleIds: readonly string[],
  stage?: 'processing' | 'packing' | 'packed',
  db?: LocalDb,
) =>
  withDbTransaction(
    async (db) => {
      // The items go in together with the orders' new stage, so a failure in either leaves the
      // batch as it was.
      await storeBatch(batch, saleIds, db);
      // Without a stage only the batch and its items are written, as on a reassignment or a plain
      // read.
      if (!stage) return;
      const step = { saleIds, fulfillmentStatus: stage, batchId: batch.id, batchCode: batch.code };
      const actorId = useAuthStore.getState().user?.id;
      // A batch with `synced: 0` sends its orders' steps through the outbox. One with `synced: 1`
      // writes them on the device only.
      await applyLocalFulfillmentBatchUpdates({ ...step, actorId, upload: !batch.synced }, db);
    },
    { db, label: `fulfillment-batch:${batch.id}` },
  );

/**
 * Only builds the batch; `createFulfillmentBatch` stores it through `keep`. `synced: 0` is what
 * later makes `publishAll` pick it up.
 */
async function makeOnDevice({ storeId, saleIds, assignedTo, cashierId, notes }: BatchRequest): Promise<CreatedBatch> {
  const at = nowIso();
  const batch = {
    id: newSyncUuid(),
    store_id: storeId,
    code: newBatchCode((await getRow('stores', storeId))?.name, at),
    status: 'processing',
    ...(await assignment(assignedTo, at)),
    notes: firstText(notes),
    created_by: cashierId ?? assignedTo,
    synced: 0,
    version: 1,
    created_at: at,
    updated_at: at,
  };
  return { batch, sale_ids: saleIds, createdLocally: true };
}

/**
 * The names are copied onto the batch beside the user's id, so a list can show them without a
 * lookup. The username is null if the device has no row for that user.
 */
async function assignment(assigned_to: string, assigned_at: string) {
  const user = await getRow('users', assigned_to);
  return { assigned_to, assigned_at, assigned_to_name: personName(user), assigned_to_username: user?.username ?? null };
}

/**
 * Decides who makes the batch. Orders that are all unsent get one on the device, a mixture is
 * refused, and both 'all_synced' and 'unknown' go to the cloud.
 */
async function makeBatch(request: BatchRequest): Promise<CreatedBatch> {
  const { storeId, saleIds, assignedTo, notes } = request;
  const state = await getSaleSyncState(storeId, saleIds);
  if (state === 'mixed') {
    throw new UserError(
      'Some selected orders have uploaded and some have not. Select only uploaded orders, or only orders still on this device.',
    );
  }
  if (state === 'all_unsynced') return makeOnDevice(request);
  try {
    const body = { sale_ids: saleIds, assigned_to: assignedTo, notes };
    const { batch, sale_ids } = await checked(Created, apiClient.post(batchesPath(storeId), body));
    // An empty list in the reply falls back to the ids that were asked for, since `storeBatch`
    // writes no items for an empty list.
    return { batch, sale_ids: sale_ids.length > 0 ? sale_ids : saleIds };
  } catch (error) {
    // 'all_unsynced' was ruled out before the request, so it can only turn up here if the rows
    // changed while the request ran. Any other failure goes on to the caller.
    if (isSalesNotFound(error) && (await getSaleSyncState(storeId, saleIds)) === 'all_unsynced')
      return makeOnDevice(request);
    throw error;
  }
}

export async function createFulfillmentBatch(request: BatchRequest): Promise<CreatedBatch> {
  await assertCanMutateOffline();
  const created = await makeBatch(request);
  // Must come before the stock capture below: the batch and its orders' stage are then stored, and
  // a failed capture can't undo them.
  await keep(created.batch, created.sale_ids, 'processing');
  if (request.capturePosStock !== true) return created;

  const { storeId, cashierId = request.assignedTo } = request;
  const failure = `[fulfillment-batch] ${created.createdLocally ? 'local ' : ''}stock capture skipped/failed`;
  // One order after another, each with its own catch, so an order that fails doesn't stop those
  // behind it.
  for (const saleId of created.sale_ids) {
    // Packing the order tries again.
    await captureDeliverySaleStock({ saleId, storeId, cashierId }).catch((error) =>
      console.warn(failure, saleId, error),
    );
  }
  return created;
}

/**
 * The path endings by the stage they lead to. 'processing' has none, because a new batch starts
 * there.
 */
const STEP_PATHS = { packing: 'mark-picked', packed: 'mark-packed' };

/** Makes a device's batch in the cloud, once its orders are there. It keeps its id and code where the cloud allows. */
async function publish(made: FulfillmentBatch, db?: LocalDb): Promise<void> {
  // A snapshot from before the requests. `status` and `assigned_to` are compared with the stored
  // row once the cloud has answered.
  const { id, store_id, code, status, assigned_to, notes } = made;
  const sale_ids = await saleIdsOfBatch(id, db);
  // A single order that is still unsent holds the whole batch back. It stays at `synced: 0` and
  // the next run tries again.
  if ((await getSaleSyncState(store_id, sale_ids, db)) !== 'all_synced') return;
  const body = { id, code, sale_ids, assigned_to, notes };
  let { batch } = await checked(Created, apiClient.post(batchesPath(store_id), body));
  // One call takes the batch to where it stands: 'packed' sends just 'mark-packed', with no
  // 'mark-picked' before it, and 'processing' sends nothing. The reply replaces `batch`, so the
  // later state is what gets stored.
  const step = Object.entries(STEP_PATHS).find(([stage]) => stage === status)?.[1];
  if (step) ({ batch } = await checked(Detail, apiClient.post(`${batchPath(store_id, batch.id)}/${step}`, {})));
  await withDbTransaction(
    async (db) => {
      // A step that was taken here meanwhile goes up with the next try.
      const latest = await getRow('fulfillment_batches', id, db);
      // If the row was changed or removed during the requests, nothing is stored. Writing the
      // reply would put the old status or assignee back and mark the batch as synced, and the
      // newer step would never go up.
      if (batch.id === id && (latest?.status !== status || latest.assigned_to !== assigned_to)) return;
      // Under another id the device's own row would stay active and be made in the cloud again on
      // the next run. Closing it prevents that, and `storeBatch` then moves the orders to the
      // cloud's batch.
      if (batch.id !== id) await closeBatch(id, db);
      await storeBatch(batch, sale_ids, db);
    },
    { db },
  );
}

const inTurn = createChain();

/** One run at a time, or a sync and the warehouse list would each make the same batch. */
export const publishDeviceBatches = (storeId: string, db?: LocalDb): Promise<void> =>
  inTurn(() => publishAll(storeId, db));

/**
 * Goes through the active batches in turn. A failure is logged and leaves that batch for the next
 * run, while the others still go up.
 */
async function publishAll(storeId: string, db?: LocalDb): Promise<void> {
  for (const batch of await listLocalFulfillmentBatches(storeId, db)) {
    if (batch.synced) continue;
    await publish(batch, db).catch((error) =>
      console.warn('[fulfillment-batch] Could not upload batch', batch.code, error),
    );
  }
}

export async function listFulfillmentBatches(
  storeId: string,
  options: { status?: string; activeOnly?: boolean } = {},
  db?: LocalDb,
) {
  // Has to come before the request, so that batches made here can be in the answer.
  await publishDeviceBatches(storeId, db);
  // Read before the request. A batch that is stored while it runs is not among these and can't be
  // mistaken for an ended one.
  const known = await listLocalFulfillmentBatches(storeId, db);
  // `active` is sent only if `activeOnly` is explicitly false. `{ status: 'packed' }` gives
  // `?status=packed`, and no options give no query at all.
  const query = new URLSearchParams({
    ...(options.status && { status: options.status }),
    ...(options.activeOnly === false && { active: '0' }),
  });
  const reply = apiClient.get(`${batchesPath(storeId)}${query.size > 0 ? `?${query}` : ''}`);
  const { batches } = await checked(v.looseObject({ batches: listOf(Batch) }), reply);
  await withDbTransaction(
    async (db) => {
      // The empty list leaves the items that are already stored as they are.
      for (const batch of batches) await storeBatch(batch, [], db);
      // An answer filtered by status also lacks batches that are merely in another status, so
      // absence says nothing about an end.
      if (options.status) return;
      // An ended batch is simply no longer listed. Left open here, it would be back whenever the network is gone.
      const ended = known.filter(({ id, synced }) => synced && !batches.some((batch) => batch.id === id));
      // If the device knows A and B as synced and C as its own, and the cloud lists only A, then B
      // is closed here and C is left alone.
      for (const batch of ended) await storeBatch({ ...batch, status: 'closed' }, [], db);
    },
    { db },
  );
  return batches;
}

/**
 * Gives a device's batch the same shape as the cloud's reply. An item whose sale row is not on the
 * device is left out, while a sale without a customer stays with a null name.
 */
export const readOnDevice = (batch: FulfillmentBatch, db?: LocalDb): Promise<BatchDetail> =>
  withLocalDb(
    async (db) => ({
      batch,
      items: await db.all(
        `SELECT item.sale_id, sale.fulfillment_status AS status, customer.name AS customer_name, sale.total_cents
       FROM fulfillment_batch_items item JOIN sales sale ON sale.id = item.sale_id
       LEFT JOIN customers customer ON customer.id = sale.customer_id WHERE item.batch_id = ?`,
        [batch.id],
      ),
      pick_lines: pickLinesOf(await db.all<PickRow>(PICK_LINES_SQL, [batch.id])),
    }),
    db,
  );

/**
 * Null means that the cloud is to be asked, whether the batch is synced or not on the device at
 * all.
 */
async function deviceBatch(batchId: string, db?: LocalDb): Promise<FulfillmentBatch | null> {
  const batch = await getRow('fulfillment_batches', batchId, db);
  return batch?.synced === 0 ? batch : null;
}

/**
 * Stores what the cloud answered before handing it on. With a stage the orders are brought along
 * too; without one they keep theirs.
 */
async function keepReply(reply: Promise<unknown>, stage?: keyof typeof STEP_PATHS, db?: LocalDb): Promise<BatchDetail> {
  const detail = await checked(Detail, reply);
  await keep(
    detail.batch,
    detail.items.map((item) => item.sale_id),
    stage,
    db,
  );
  return detail;
}

/**
 * Stores first and reads afterwards, so the returned items show the stages that the orders have
 * now.
 */
async function changeOnDevice(batch: FulfillmentBatch, stage?: keyof typeof STEP_PATHS): Promise<BatchDetail> {
  const changed = { ...batch, updated_at: nowIso() };
  await keep(changed, await saleIdsOfBatch(batch.id), stage);
  return readOnDevice(changed);
}

export async function getFulfillmentBatch(storeId: string, batchId: string, db?: LocalDb): Promise<BatchDetail> {
  const own = await deviceBatch(batchId, db);
  return own ? readOnDevice(own, db) : keepReply(apiClient.get(batchPath(storeId, batchId)), undefined, db);
}

/**
 * The device's own batch is advanced here and goes up later. For any other, the cloud takes the
 * step first and the device follows its reply.
 */
async function advance(storeId: string, batchId: string, stage: keyof typeof STEP_PATHS): Promise<BatchDetail> {
  await assertCanMutateOffline();
  const own = await deviceBatch(batchId);
  if (!own) return keepReply(apiClient.post(`${batchPath(storeId, batchId)}/${STEP_PATHS[stage]}`, {}), stage);
  // The batch's status doesn't go back: marking a 'packed' batch as picked leaves it 'packed',
  // while a 'processing' one becomes 'packing'. The orders are still offered the stage, and those
  // that lag behind take it.
  return changeOnDevice({ ...own, status: isAtOrPast(parseStage(own.status), stage) ? own.status : stage }, stage);
}

export const markBatchPicked = (storeId: string, batchId: string) => advance(storeId, batchId, 'packing');

export const markBatchPacked = (storeId: string, batchId: string) => advance(storeId, batchId, 'packed');

export async function reassignBatch(storeId: string, batchId: string, assignedTo: string): Promise<BatchDetail> {
  await assertCanMutateOffline();
  const own = await deviceBatch(batchId);
  // No stage is passed, so only the assignee changes and the orders stay where they are.
  if (own) return changeOnDevice({ ...own, ...(await assignment(assignedTo, nowIso())) });
  return keepReply(apiClient.patch(`${batchPath(storeId, batchId)}/reassign`, { assigned_to: assignedTo }));
}
