import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { countMetadata } from '#lib/trade/stock-count.ts';
import {
  carryOut,
  postFloorMovement,
  postWarehouseAdjustment,
  readLivePlaceQty,
  refuse,
  requireNetwork,
  requirePlace,
  step,
} from './command-steps.ts';
import type { BayloftLiveContext, CountDraft } from './live-types.ts';
import { type BayloftPlace, type BayloftSnapshot, byId } from './model.ts';
import { resolveCountPostQuantities } from './pack-quantities.ts';
import { readMovedSince } from './since-count.ts';

export const COUNT_OFFLINE_REASON = 'Connect to update warehouse stock.';

/** A van is counted with a warehouse's right. */
export function countDeniedReason(can: BayloftLiveContext['can'], place: BayloftPlace): string | null {
  if (place.locationType !== 'floor') return can('warehouse', 'update') ? null : 'You cannot count warehouse stock.';
  return can('inventory', 'count') || can('inventory', 'adjust') ? null : 'Cashiers cannot post a count.';
}

export function postCount(context: BayloftLiveContext, snapshot: BayloftSnapshot, draft: CountDraft) {
  return carryOut(context, async () => {
    const place = requirePlace(snapshot, draft.placeId);
    const denied = countDeniedReason(context.can, place);
    if (denied) refuse(denied);
    const products = Object.keys(draft.counted).flatMap((id) => byId(snapshot.products, id) ?? []);
    if (products.length === 0) refuse('Add at least one product to post.');
    const isFloor = place.locationType === 'floor';
    if (!isFloor) await requireNetwork(COUNT_OFFLINE_REASON, { stage: 'warehouse' });
    else if (!snapshot.floor) refuse('This outlet has no Floor location yet.');
    const id = newSyncUuid();

    // A count that is sent again, after an answer was lost or another line failed, says the same once more.
    for (const product of products) {
      const [counted, countedAt] = [draft.counted[product.id] ?? 0, draft.countedAt?.[product.id]];
      const live = await readLivePlaceQty(snapshot, product.id, place);
      const at = countedAt ?? nowIso();
      const since = await readMovedSince(snapshot.storeId, place, { [product.id]: at });
      const now = countedAt === null ? live : counted + (since.get(product.id)?.change ?? 0);
      const { countedBase, variance: delta } = resolveCountPostQuantities(product, now, live);
      // What nobody touched says nothing of the shelf, unless the record cannot be right.
      const isFollowed = countedAt === null && delta === 0;
      const count = isFollowed ? undefined : { quantity: countedAt === null ? countedBase : counted, at };
      const change = { productId: product.id, locationId: place.id, delta, reason: 'Physical count' };
      if (!isFloor) {
        await postWarehouseAdjustment(context, { ...change, type: 'recount', count, countId: id }, { id });
        continue;
      }
      const adjustmentType = delta > 0 ? 'restock' : 'manual';
      const metadata = count && countMetadata(count);
      const movement = { ...change, adjustmentType, referenceType: 'count', referenceId: id, metadata } as const;
      await step(() => postFloorMovement(context, movement), 'Could not post Floor count.', { id, stage: 'floor' });
    }
    return { id };
  });
}
