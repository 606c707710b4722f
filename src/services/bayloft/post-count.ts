/*
 * Posts a physical count as the differences between what was found and what the record says now.
 * The draft is checked for its place, the person's rights and its products, then findVariances
 * works out a delta for each product. A floor count is read and written in one local transaction,
 * while other places need the network and go out as recount lines. The draft's id and its set of
 * posted lines carry over a retry, so the caller has to hand in the same ones again.
 */
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { countMetadata } from '#lib/trade/goods/stock-count.ts';
import { readCountsTypedAnew, readMovedSince } from '#services/inventory/since-count.ts';
import {
  carryOut,
  postFloorMovements,
  postWarehouseLines,
  readLivePlaceQtys,
  refuse,
  requireNetwork,
  requirePlace,
  step,
} from './command-steps.ts';
import type { BayloftLiveContext, CountDraft } from './live-types.ts';
import { type BayloftPlace, type BayloftProduct, type BayloftSnapshot, byId } from './model.ts';
import { resolveCountPostQuantities } from './pack-quantities.ts';

export const COUNT_OFFLINE_REASON = 'Connect to update warehouse stock.';

/** A van is counted with a warehouse's right. */
export function countDeniedReason(can: BayloftLiveContext['can'], place: BayloftPlace): string | null {
  if (place.locationType !== 'floor') return can('warehouse', 'update') ? null : 'You cannot count warehouse stock.';
  return can('inventory', 'count') || can('inventory', 'adjust') ? null : 'Cashiers cannot post a count.';
}

/** How far the record is off by now, and what was found. */
async function findVariances(
  snapshot: BayloftSnapshot,
  place: BayloftPlace,
  { counted, countedAt, heardAt }: CountDraft,
  products: readonly BayloftProduct[],
  db?: LocalDb,
) {
  // Read once, so that products without a time of their own share the same moment.
  const [ids, now] = [products.map(({ id }) => id), nowIso()];
  const times = Object.fromEntries(ids.map((id) => [id, countedAt?.[id] ?? now]));
  const liveOf = await readLivePlaceQtys(snapshot, ids, place, db);
  const moved = await readMovedSince(snapshot.storeId, place, times, db);
  return products.map((product) => {
    const { id: productId } = product;
    // A time of null marks a product that nobody touched. With no time at all it counts as typed,
    // and a missing quantity is then 0.
    const [typed, live] = [countedAt?.[productId] === null ? null : (counted[productId] ?? 0), liveOf(productId)];
    // Stock that moved after the count is added to it. Typed 10, a change of -3 since and 8 on
    // record: 7 should be left, so the delta is -1.
    const left = typed === null ? live : typed + (moved.get(productId)?.change ?? 0);
    // Rounding and the floor of zero can give an untouched product a delta too. A record of -4 is
    // counted as 0, which makes the delta 4, and the line is then posted as a count of 0.
    const { countedBase, variance: delta } = resolveCountPostQuantities(product, left, live);
    // What nobody touched says nothing of the shelf, unless the record cannot be right.
    const isFollowed = typed === null && delta === 0;
    const count = isFollowed ? undefined : { quantity: typed ?? countedBase, at: times[productId] ?? now };
    const heard = heardAt?.[productId];
    const openMs = isFollowed && heard ? Date.parse(now) - Date.parse(heard) : undefined;
    return { productId, delta, count, openMs, shown: isFollowed ? live : undefined };
  });
}

export function postCount(context: BayloftLiveContext, snapshot: BayloftSnapshot, draft: CountDraft) {
  return carryOut(context, async () => {
    const place = requirePlace(snapshot, draft.placeId);
    const denied = countDeniedReason(context.can, place);
    if (denied) refuse(denied);
    // An id that the snapshot does not know drops out here without an error.
    const products = Object.keys(draft.counted).flatMap((id) => byId(snapshot.products, id) ?? []);
    if (products.length === 0) refuse('Add at least one product to post.');
    const { id = newSyncUuid(), posted = new Set() } = draft;
    const ids = products.map((product) => product.id);
    const typedAnew = await readCountsTypedAnew(snapshot.storeId, place, ids);
    // A line that nobody has touched is put right by none.
    const countIdOf = ({ productId, count }: { productId: string; count?: object | undefined }) =>
      (count && typedAnew.get(productId)) ?? id;
    const countedBy = draft.countedBy.trim();
    const isByAnother = countedBy && countedBy !== context.actorName;
    const cause = { locationId: place.id, reason: isByAnother ? `Physical count by ${countedBy}` : 'Physical count' };

    if (place.locationType === 'floor') {
      if (!snapshot.floor) refuse('This outlet has no Floor location yet.');
      const post = async (db: LocalDb) => {
        // Read through the transaction's own `db`, so that the deltas and the movements made from
        // them belong to the same state of the stock.
        const variances = await findVariances(snapshot, place, draft, products, db);
        const moved = [];
        // A posting has one reference id for its lines, so products with a count id of their own
        // are posted apart from the rest.
        for (const [referenceId, same] of Map.groupBy(variances, countIdOf)) {
          const lines = same.map(({ productId, delta, count, openMs }) => {
            const adjustmentType = delta > 0 ? ('restock' as const) : ('manual' as const);
            // An untouched line carries how long it was open instead of a counted quantity.
            const metadata = count ? countMetadata(count) : { open_ms: openMs };
            return { productId, delta, adjustmentType, metadata };
          });
          const count = { ...cause, referenceType: 'count', referenceId } as const;
          moved.push(await postFloorMovements(context, count, lines, db));
        }
        return moved;
      };
      await step(() => withDbTransaction(post), 'Could not post Floor count.', { id, stage: 'floor' });
      return { id };
    }

    await requireNetwork(COUNT_OFFLINE_REASON, { stage: 'warehouse' });
    // A line whose answer was lost says the same once more. One that was typed anew since it was posted is sent again.
    const saidOf = (productId: string) => [productId, draft.counted[productId], draft.countedAt?.[productId]].join();
    // The key joins product, quantity and time, so the same number typed at another time is unsaid
    // again.
    const unsaid = products.filter((product) => !posted.has(saidOf(product.id)));
    const lines = (await findVariances(snapshot, place, draft, unsaid)).map((line) => ({
      ...cause,
      ...line,
      type: 'recount' as const,
      countId: countIdOf(line),
    }));
    // Marked through the callback rather than after the call, so that lines already through stay
    // out of a retry when a later one fails.
    await postWarehouseLines(context, lines, { id }, ({ productId }) => posted.add(saidOf(productId)));
    return { id };
  });
}
