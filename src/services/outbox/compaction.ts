// Of one person's many unsent whole rows of a customer or order, only the newest intent needs to reach the cloud. Edits
// are joined as they are queued.

import { parseStage, stageRank } from '#lib/trade/orders/fulfillment-stage.ts';
import { asRecord, firstText, type JsonRecord } from '#lib/values.ts';
import { isEdit } from './edit-payload.ts';
import { CUSTOMER_SUPERSEDED, ORDER_SUPERSEDED } from './enqueue.ts';
import { FRESH_START, markSuperseded, patchOutboxRows, withOutboxWrite } from './marks.ts';
import { countOutboxRows, selectOutboxRows } from './queries.ts';
import { isInDoubt, isRemoval, SQL_WAITING } from './rules.ts';
import type { OutboxRow } from './types.ts';

type Edit = Pick<OutboxRow, 'id' | 'entity_id' | 'created_by_user_id' | 'sync_status' | 'last_error' | 'payload'>;

export const stageTextOf = (payload: JsonRecord): string | null =>
  firstText(payload.fulfillment_status, payload.fulfillmentStatus);

/** An edit that names no stage ranks below every stage. */
export function stageRankOf(payload: JsonRecord): number {
  // Stage ranks are compared as numbers, and -1 lets an order edit without a stage lose to one
  // that names a stage.
  const stage = stageTextOf(payload);
  return stage ? stageRank(parseStage(stage)) : -1;
}

/** `edits` come in queue order; the last one of the highest rank survives. */
function planCompaction(edits: Edit[], rankOf: (edit: Edit) => number) {
  const plan = { supersedeIds: [] as string[], requeueIds: [] as string[] };
  const named = edits.filter((edit) => edit.entity_id.trim());
  // The author is part of the key, so one person's row never replaces a colleague's for the same
  // record.
  const groups = Map.groupBy(named, (edit) => `${edit.entity_id.trim()}:${edit.created_by_user_id}`);
  for (const group of groups.values()) {
    if (group.length < 2) continue;
    // `>=` lets the later of two equals win: of the ranks 1, 3, 3, 2 the third edit survives and
    // the other three are needless.
    const survivor = group.reduce((best, edit) => (rankOf(edit) >= rankOf(best) ? edit : best));
    // An edit in doubt stays in the queue even when it has lost.
    const needless = group.filter((edit) => edit !== survivor && !isInDoubt(edit));
    plan.supersedeIds.push(...needless.map((edit) => edit.id));
    // A failed survivor gets a fresh start only if it replaces something; a failed edit on its own
    // stays as it is.
    if (needless.length > 0 && survivor.sync_status === 'failed') plan.requeueIds.push(survivor.id);
  }
  return plan;
}

async function compact(entityType: string, note: string, rankOf: (edit: Edit) => number): Promise<number> {
  const where = `entity_type = ? AND operation IN ('update', 'upsert') AND ${SQL_WAITING}`;
  // Spares the write when fewer than two rows wait, since no group could form. The rows themselves
  // are read inside the write, so the plan does not rest on this count.
  if ((await countOutboxRows(where, [entityType])) < 2) return 0;
  return withOutboxWrite(async (db) => {
    // Only whole rows may replace each other. An edit holds just its own changed fields, which
    // would be lost with it.
    const edits = (await selectOutboxRows(where, [entityType], db)).filter(
      (row) => !isRemoval(row.payload) && !isEdit(row.payload),
    );
    const { supersedeIds, requeueIds } = planCompaction(edits, rankOf);
    await patchOutboxRows(requeueIds, FRESH_START, db);
    return markSuperseded(supersedeIds, note, db);
  });
}

/**
 * Equal ranks for all make the newest row win.
 */
export const compactDuplicateCustomerUpdates = (): Promise<number> =>
  compact('customers', CUSTOMER_SUPERSEDED, () => 0);

/**
 * A further stage beats a newer row: a late edit with a lower stage can't set the order back.
 */
export const compactDuplicateOrderUpdates = (): Promise<number> =>
  compact('orders', ORDER_SUPERSEDED, (edit) => stageRankOf(asRecord(edit.payload)));
