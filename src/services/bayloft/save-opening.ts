/*
 * Records the first stock of products at places where they have none yet. A single product typed
 * in packs and a bulk list typed by place both become `Line`s in base units, and
 * `writeOpeningLines` posts them. Permission and network are checked before the input is read.
 * Every place is then checked before the first one is written, so an unfit place stops the save
 * while nothing has been posted. Floor lines go out as movements and all other places as
 * corrections.
 */
import { newSyncUuid } from '#lib/ids.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { nowIso } from '#lib/time.ts';
import { countMetadata } from '#lib/trade/goods/stock-count.ts';
import { sumBy } from '#lib/values.ts';
import {
  carryOut,
  catchUp,
  postFloorMovements,
  postWarehouseLines,
  readLivePlaceQtys,
  refuse,
  requireNetwork,
  requirePlace,
  requireProduct,
  step,
} from './command-steps.ts';
import type { BayloftLiveContext, BulkOpeningRow, CommandOutcome, OpeningInput } from './live-types.ts';
import type { BayloftPlace, BayloftSnapshot } from './model.ts';
import { isOpeningEligibleAtPlace, OPENING_OFFLINE_REASON } from './opening-rules.ts';
import { toBaseQty } from './pack-quantities.ts';

interface Line {
  productId: string;
  place: BayloftPlace;
  baseQty: number;
}

async function requireMayOpen({ can }: BayloftLiveContext): Promise<void> {
  if (!can('inventory', 'adjust')) refuse('Cashiers cannot record opening stock.');
  await requireNetwork(OPENING_OFFLINE_REASON);
}

async function writeOpeningLines(context: BayloftLiveContext, snapshot: BayloftSnapshot, lines: Line[]) {
  // Another till may have opened the product since the last pull.
  await catchUp();
  const byPlace = [...Map.groupBy(lines, ({ place }) => place)];
  // This loop only checks. It must finish for all places before the next loop posts, or a refusal
  // at the second place would come after the first was written.
  for (const [place, own] of byPlace) {
    const ids = own.map(({ productId }) => productId);
    const liveOf = await readLivePlaceQtys(snapshot, ids, place);
    // Both the snapshot's records and the live quantity have to agree. A live quantity below zero
    // still counts as open.
    const isOpen = (id: string) =>
      isOpeningEligibleAtPlace(id, place.id, snapshot.balances, snapshot.stockRecords) && liveOf(id) <= 0;
    if (ids.every(isOpen)) continue;
    refuse(`${place.name} already has stock or a stock record for this product. Use Physical Count.`, { reload: true });
  }
  // One id for the whole save: the floor movements carry it as their reference, and the failures
  // of both kinds of posting name it.
  const id = newSyncUuid();
  const stop = { id, reload: true };
  for (const [place, own] of byPlace) {
    const cause = { locationId: place.id, reason: 'Opening stock' };
    if (place.locationType === 'floor') {
      if (!snapshot.floor) refuse('This outlet has no Floor location yet. Sync and try again.', { stage: 'floor' });
      // A count, as somebody else's opening of the same shelf may still be on its way to the cloud.
      const movements = own.map(({ productId, baseQty: delta }) => {
        const metadata = countMetadata({ quantity: delta, at: nowIso() });
        return { productId, delta, adjustmentType: 'restock' as const, metadata };
      });
      const post = () =>
        postFloorMovements(context, { ...cause, referenceType: 'opening', referenceId: id }, movements);
      await step(post, 'Could not save opening on Floor.', { ...stop, stage: 'floor' });
    } else {
      const openings = own.map(({ productId, baseQty: delta }) => ({
        ...cause,
        productId,
        delta,
        type: 'correction' as const,
        // After a lost answer the device still reads 0 there, and only the cloud can tell that this is a repeat.
        idempotencyKey: `opening:${place.id}:${productId}:${nowIso().slice(0, 10)}`,
      }));
      await postWarehouseLines(context, openings, stop);
    }
  }
  return { id };
}

/** One line a place, whatever packs it was typed in. */
function validateOpeningInput(snapshot: BayloftSnapshot, { productId, lines }: OpeningInput): Line[] {
  const product = requireProduct(snapshot, productId);
  const filled = [...Map.groupBy(lines, ({ placeId }) => requirePlace(snapshot, placeId))]
    .map(([place, packs]) => {
      // Packs are summed before rounding, and the zero check comes after that. With a carton of
      // 12, 2 cartons and 5 pieces make one line of 29.
      const baseQty = roundQuantity(sumBy(packs, ({ uomId, qty }) => toBaseQty(product, uomId, qty)));
      return { productId, place, baseQty };
    })
    .filter(({ baseQty }) => baseQty > 0);
  return filled.length > 0 ? filled : refuse('Enter qty on Floor or a warehouse.');
}

/**
 * Saves that are still running, by store and product. A second press for the same product gets the
 * promise of the first, and its own input is not read.
 */
const inFlight = new Map<string, Promise<CommandOutcome>>();

export function saveOpening(context: BayloftLiveContext, snapshot: BayloftSnapshot, input: OpeningInput) {
  const key = `${context.storeId}:${input.productId}`;
  // The entry is removed on success and on failure alike, so a later press starts afresh.
  // `finally` runs its callback asynchronously, which means the `set` below has always happened
  // before the delete.
  const save =
    inFlight.get(key) ??
    carryOut(context, async () => {
      await requireMayOpen(context);
      return writeOpeningLines(context, snapshot, validateOpeningInput(snapshot, input));
    }).finally(() => inFlight.delete(key));
  inFlight.set(key, save);
  return save;
}

export function saveBulkOpening(
  context: BayloftLiveContext,
  snapshot: BayloftSnapshot,
  rows: readonly BulkOpeningRow[],
) {
  return carryOut(context, async () => {
    await requireMayOpen(context);
    // Quantities are in base units already, so no pack is converted here. An amount that rounds to
    // 0 is dropped before its place is looked up, but the product of each row is looked up even if
    // nothing was typed for it.
    const lines = rows.flatMap((row) => {
      const productId = requireProduct(snapshot, row.productId).id;
      return Object.entries(row.qtyByPlace)
        .filter(([, qty]) => roundQuantity(qty) > 0)
        .map(([placeId, qty]) => ({ productId, place: requirePlace(snapshot, placeId), baseQty: roundQuantity(qty) }));
    });
    if (lines.length === 0) refuse('Enter qty for at least one product.');
    return writeOpeningLines(context, snapshot, lines);
  });
}
