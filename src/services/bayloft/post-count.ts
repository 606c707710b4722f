import { newSyncUuid } from '#lib/ids.ts';
import {
  carryOut,
  catchUp,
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
    if (place.locationType !== 'floor') {
      await requireNetwork(COUNT_OFFLINE_REASON, { stage: 'warehouse' });
      // Only the difference is sent, and every outlet moves a warehouse's stock.
      await catchUp();
    }
    const id = newSyncUuid();

    async function post(productId: string, { variance: delta, key }: { variance: number; key: string }) {
      const change = { productId, locationId: place.id, delta, reason: 'Physical count' };
      if (place.locationType !== 'floor') {
        return postWarehouseAdjustment(context, { ...change, type: 'recount', idempotencyKey: key }, { id });
      }
      if (!snapshot.floor) refuse('This outlet has no Floor location yet.');
      const adjustmentType = delta > 0 ? 'restock' : 'manual';
      const movement = { ...change, adjustmentType, referenceType: 'count', referenceId: id } as const;
      await step(() => postFloorMovement(context, movement), 'Could not post Floor count.', { id, stage: 'floor' });
    }

    for (const product of products) {
      const counted = draft.counted[product.id] ?? 0;
      const earlier = draft.progress.get(product.id);
      // Until an unanswered request is settled, the device's balance may lack it. Its key makes it count once.
      if (earlier && !earlier.posted) {
        await post(product.id, earlier);
        draft.progress.set(product.id, { ...earlier, posted: true });
      }
      if (earlier?.counted === counted) continue;

      const live = await readLivePlaceQty(snapshot, product.id, place);
      const line = {
        counted,
        variance: resolveCountPostQuantities(product, counted, live).variance,
        key: newSyncUuid(),
      };
      if (place.locationType !== 'floor') {
        await requireNetwork(COUNT_OFFLINE_REASON, { id, stage: 'warehouse' });
        draft.progress.set(product.id, line);
      }
      await post(product.id, line);
      draft.progress.set(product.id, { ...line, posted: true });
    }
    return { id };
  });
}
