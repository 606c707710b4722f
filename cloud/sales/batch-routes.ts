// Pick batches. Their steps move orders forward, and leave later and cancelled ones where they are.

import { newSyncUuid } from '#lib/ids.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { OPEN_STAGES } from '#lib/trade/orders/fulfillment-stage.ts';
import { newBatchCode } from '#lib/trade/orders/order-reference.ts';
import { PICK_LINES_SQL, type PickRow, pickLinesOf } from '#lib/trade/orders/pick-lines.ts';
import { personName } from '#lib/trade/people/person-name.ts';
import { PACKS_ALONE } from '#lib/trade/people/rights.ts';
import { firstText } from '#lib/values.ts';
import { type Call, described } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { requireText, textList } from '../core/input.ts';
import { conflict, found, invalid, Refusal } from '../core/refusal.ts';
import { remove, save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { type Actor, membershipOf } from '../members/access.ts';
import { atOutlet, type WorkCall } from '../members/entries.ts';
import { batchCalls } from './calls.ts';
import { FULFIL, updateFulfillment } from './fulfillment.ts';
import { isCalledOff, type Sale } from './sale-state.ts';
import { laterStage } from './stages.ts';

/**
 * Groups an outlet's orders into pick batches, hands each batch to a member and moves its orders
 * on with it. A batch's stage is stored, but its being closed is worked out from its orders
 * whenever it is read. Creating and marking first save the batch and then call bringAlong, which
 * finds the orders through the saved items and raises them to the batch's stage. Reassigning
 * changes the batch row alone. Answers are read back from the tables, so they show the state after
 * the change.
 */
type Batch = Row<'fulfillment_batches'>;

/**
 * The inner join leaves out an item whose sale has no row here, so callers get whole sales and
 * need no check for null.
 */
const salesOf = (cloud: Cloud, { id }: Batch): Sale[] =>
  cloud.db.all<Sale>(
    'SELECT sale.* FROM fulfillment_batch_items item JOIN sales sale ON sale.id = item.sale_id WHERE item.batch_id = ?',
    id,
  );

/**
 * The left joins keep a batch that has no orders. For it count(sale.id) is 0, and total() answers
 * 0 where sum() would answer NULL when there is nothing to add up.
 */
const BATCHES = `SELECT batch.*, count(sale.id) AS order_count,
    total(NOT ${CALLED_OFF.sql('sale.lifecycle_status')} AND ${OPEN_STAGES.sql('sale.fulfillment_status')}) AS open_count
  FROM fulfillment_batches batch LEFT JOIN fulfillment_batch_items item ON item.batch_id = batch.id
  LEFT JOIN sales sale ON sale.id = item.sale_id`;

/** A batch is closed once none of its orders waits to be delivered. */
const batchRecords = (cloud: Cloud, column: 'id' | 'store_id', value: string) =>
  cloud.db
    .all<Batch & { order_count: number; open_count: number }>(
      // e.g. column = 'id'
      `${BATCHES} WHERE batch.${column} = ? GROUP BY batch.id ORDER BY batch.rowid`,
      value,
    )
    .map(({ synced, open_count, ...batch }) => ({ ...batch, status: open_count > 0 ? batch.status : 'closed' }));

/**
 * Takes nothing but the id from the batch it is given and does not look at the outlet, so the
 * caller must have checked that the batch belongs there.
 */
const batchRecord = (cloud: Cloud, { id }: Batch) => found(batchRecords(cloud, 'id', id)[0], 'Batch');

function detailOf(cloud: Cloud, batch: Batch) {
  return {
    batch: batchRecord(cloud, batch),
    items: salesOf(cloud, batch).map((sale) => ({
      sale_id: sale.id,
      status: sale.fulfillment_status,
      customer_name: cloud.db.get('customers', sale.customer_id)?.name ?? null,
      total_cents: sale.total_cents,
    })),
    pick_lines: pickLinesOf(cloud.db.all<PickRow>(PICK_LINES_SQL, batch.id)),
  };
}

/**
 * Looks for id and outlet together: a batch of another outlet is answered just like one that does
 * not exist.
 */
const batchOf = (call: WorkCall): Batch =>
  found(call.cloud.db.find('fulfillment_batches', { id: call.params.batchId, store_id: call.actor.store.id }), 'Batch');

/**
 * Checks who is to get the batch and answers the columns to save. Creating and reassigning both
 * spread the result into their row before saving, so a refusal here leaves the batch as it was.
 */
function assignmentOf({ cloud, body }: Call, actor: Actor) {
  const assigned_to = requireText(body, 'assigned_to');
  if (membershipOf(cloud, actor.store.id, assigned_to)?.status !== 'active')
    throw invalid('assigned_to', 'Choose somebody who works at this outlet.');
  // It is the role of whoever asks that counts, not that of the member chosen.
  if (assigned_to !== actor.userId && PACKS_ALONE.includes(actor.member.role))
    throw new Refusal(403, 'You can only assign orders to yourself.');
  const user = cloud.db.get('users', assigned_to);
  const assigned_to_name = personName(user);
  return { assigned_to, assigned_to_name, assigned_to_username: user?.username, assigned_at: cloud.nowIso() };
}

/**
 * Expects a batch that is saved already, with its new status and its items. Orders further along
 * keep their stage: one that is packed stays so when its batch comes to packing.
 */
function bringAlong(cloud: Cloud, batch: Batch): void {
  const { id, code } = batch;
  const details = {
    fulfillmentBatchId: id,
    fulfillment_batch_id: id,
    fulfillmentBatchCode: code,
    fulfillment_batch_code: code,
  };
  for (const sale of salesOf(cloud, batch)) {
    // A cancelled order remains an item of the batch, but gets neither its stage nor its code.
    if (isCalledOff(sale)) continue;
    const fulfillment_status = laterStage(sale.fulfillment_status, batch.status);
    updateFulfillment(cloud, sale, {
      fulfillment_status,
      fulfillment_batch_id: id,
      metadata: details,
      source: details,
    });
  }
}

/** A batch that a device made offline brings its own id and code, and may come again. */
function createBatch(call: WorkCall) {
  const { cloud, body, actor } = call;
  const { store } = actor;
  // An order named twice counts once.
  const sale_ids = [...new Set(textList(body.sale_ids))];
  if (sale_ids.length === 0) throw invalid('sale_ids', 'Choose at least one order.');
  // An id without a sale gives undefined here and is refused too. One wrong order refuses the
  // whole batch, before anything is written.
  if (sale_ids.some((id) => cloud.db.get('sales', id)?.store_id !== store.id))
    throw new Refusal(404, 'Some orders were not found.', { code: 'sales_not_found' });
  const id = firstText(body.id) ?? newSyncUuid();
  const known = cloud.db.get('fulfillment_batches', id);
  if (known && known.store_id !== store.id) throw conflict('This batch belongs to another outlet.');
  const isNew = (sale_id: string) => !cloud.db.find('fulfillment_batch_items', { batch_id: id, sale_id });
  // Sending a colleague's batch again with the orders it already has passes this check; a single
  // order that is new to it does not.
  if (known && known.created_by !== actor.userId && PACKS_ALONE.includes(actor.member.role) && sale_ids.some(isNew))
    throw new Refusal(403, "This batch is a colleague's. Make another one for these orders.");

  const code = firstText(body.code) ?? newBatchCode(store.name, cloud.nowIso());
  const batch = save(cloud, 'fulfillment_batches', {
    id,
    store_id: store.id,
    code,
    notes: firstText(body.notes) ?? undefined,
    created_by: known?.created_by ?? actor.userId,
    ...assignmentOf(call, actor),
  });
  for (const sale_id of sale_ids) {
    // Removes by order alone, whatever batch it was in. So an order moves over from another batch,
    // and sending the same batch again makes no second item. Orders that were in this batch but
    // are not named now stay in it.
    remove(cloud, 'fulfillment_batch_items', { sale_id });
    save(cloud, 'fulfillment_batch_items', { batch_id: id, sale_id });
  }
  bringAlong(cloud, batch);
  return { batch: batchRecord(cloud, batch), sale_ids };
}

/**
 * Compares with the stored stage, not with the worked out one that may read closed. Marking a
 * packed batch as picked leaves it packed. The saved row is passed on rather than the patch, as
 * bringAlong also needs its code.
 */
const markAs = (stage: string) => (call: WorkCall) => {
  const { id, status } = batchOf(call);
  const batch = save(call.cloud, 'fulfillment_batches', { id, status: laterStage(status, stage) });
  bringAlong(call.cloud, batch);
  return detailOf(call.cloud, batch);
};

export const batchRoutes = described(batchCalls, {
  'POST /stores/:storeId/fulfillment-batches': atOutlet(FULFIL, createBatch),

  'GET /stores/:storeId/fulfillment-batches': atOutlet('orders:read', (call) => {
    const { cloud, query } = call;
    // A status that is asked for wins over active and may be closed itself. Without one, closed
    // batches are left out unless active is 0. This can't be a condition on the stored column,
    // because batchRecords works out closed after the query.
    const isAsked = (status: string) =>
      query.status ? status === query.status : query.active === '0' || status !== 'closed';
    return { batches: batchRecords(cloud, 'store_id', call.actor.store.id).filter(({ status }) => isAsked(status)) };
  }),

  'GET /stores/:storeId/fulfillment-batches/:batchId': atOutlet('orders:read', (call) =>
    detailOf(call.cloud, batchOf(call)),
  ),

  'POST /stores/:storeId/fulfillment-batches/:batchId/mark-picked': atOutlet(FULFIL, markAs('packing')),

  'POST /stores/:storeId/fulfillment-batches/:batchId/mark-packed': atOutlet(FULFIL, markAs('packed')),

  'PATCH /stores/:storeId/fulfillment-batches/:batchId/reassign': atOutlet(FULFIL, (call) => {
    const patch = { id: batchOf(call).id, ...assignmentOf(call, call.actor) };
    return detailOf(call.cloud, save(call.cloud, 'fulfillment_batches', patch));
  }),
});
