/*
 * Moves stock between two places of one store in three steps: create, ship, receive.
 * `saveTransfer` first checks the route, then uses the form's JSON as the key in `progress` to
 * withdraw other tries and find its own. A new try is checked against the source's balance, while
 * a known one goes on from the step it reached. `progress` has to be kept between presses, since
 * it alone tells that goods have been shipped. The floor is settled last.
 */
import { sumBy } from '#lib/values.ts';
import { cancelTransfer, createTransfer, getTransfer, receiveTransfer, shipTransfer } from '../warehouse/transfers.ts';
import { getWarehouses } from '../warehouse/warehouses.ts';
import { carryOut, refuse, requireNetwork, resolveLineUnit, settleFloor, step } from './command-steps.ts';
import type { BayloftLiveContext, SavedStep, TransferInput } from './live-types.ts';
import { type BayloftPlace, type BayloftSnapshot, byId, qtyAt } from './model.ts';
import { bookTry, cancelled, makeTry, openTry, withdrawOthers } from './saved-tries.ts';
import { notEnoughInSource, transferRouteError } from './transfer-lines.ts';

export const TRANSFER_OFFLINE_REASON = 'Connect to transfer stock.';
export const TRANSFER_DENIED_REASON = 'You cannot transfer stock.';
export const ALREADY_TRANSFERRED_REASON =
  'An earlier try already moved this stock, as it was typed then. Undo your changes, or start a new transfer.';

/** Whoever manages the reps may load and unload their vans. */
export const mayTransfer = (can: BayloftLiveContext['can'], ends: readonly (BayloftPlace | undefined)[]): boolean =>
  can('warehouse', 'transfer_out') ||
  (can('agents', 'manage') && ends.some((end) => end?.locationType === 'agent_bag'));

async function requireRoute({ can }: BayloftLiveContext, snapshot: BayloftSnapshot, input: TransferInput) {
  const { fromPlaceId, toPlaceId } = input;
  // An id that is not in the snapshot drops out here, which is why fewer than two ends later means
  // that a place is still to be picked.
  const ends = [fromPlaceId, toPlaceId].flatMap((id) => byId(snapshot.locations, id) ?? []);
  if (!mayTransfer(can, ends)) refuse(TRANSFER_DENIED_REASON);
  await requireNetwork(TRANSFER_OFFLINE_REASON);
  const problem = transferRouteError(fromPlaceId, toPlaceId);
  if (problem) refuse(problem);
  if (ends.length < 2) refuse('Pick Floor, a warehouse, or Van Inventory.');

  const warehouses = ends.filter(({ locationType }) => locationType === 'warehouse');
  // A move between the floor and a van ends here without asking for the warehouse list.
  if (warehouses.length === 0) return;
  const ask = () => getWarehouses({ suppressPermissionDenied: true });
  const listed = await step(ask, 'Could not verify warehouse access.');
  if (warehouses.some(({ id }) => !byId(listed, id))) refuse('Warehouse is not assigned to this outlet.');
}

const receive = (id: string) =>
  step(() => receiveTransfer(id), 'Transfer shipped but was not received.', { id, stage: 'receive' });

/**
 * Goods that an earlier try shipped are brought to their end, and changed lines are not sent on top of them. What has not
 * left must not wait to be shipped as well.
 */
async function withdraw(id: string, done?: SavedStep['done']): Promise<void> {
  // A try that was only created is cancelled, and the save goes on. If that fails because the
  // goods moved, or if it is noted as shipped, it is received first and then refused. One noted as
  // received is refused at once.
  if (!done && (await cancelled(() => cancelTransfer(id)))) return;
  if (done !== 'received') await receive(id);
  refuse(ALREADY_TRANSFERRED_REASON, { id, stage: 'receive' });
}

/**
 * Booking a transfer means shipping it only. `saveTransfer` receives it in a step of its own, so a
 * failure there leaves the try noted as shipped.
 */
const SHIPMENT = {
  book: shipTransfer,
  read: getTransfer,
  failure: 'Transfer was created but not shipped.',
  stage: 'ship',
  done: 'shipped',
} as const;

export function saveTransfer(context: BayloftLiveContext, snapshot: BayloftSnapshot, input: TransferInput) {
  return carryOut(context, async () => {
    await requireRoute(context, snapshot, input);
    const { fromPlaceId, toPlaceId, progress } = input;
    const lines = input.lines.map((line) => resolveLineUnit(snapshot, line)).filter(({ baseQty }) => baseQty > 0);
    if (lines.length === 0) refuse('Add at least one qty.');
    const form = {
      source_store_id: context.storeId,
      destination_store_id: context.storeId,
      source_location_id: fromPlaceId,
      destination_location_id: toPlaceId,
      items: lines.map(({ item, quantity }) => ({ ...item, quantity })),
    };
    // The whole form is the key, so another place, product, unit or quantity counts as another
    // transfer.
    const content = JSON.stringify(form);
    await withdrawOthers(progress, [content], withdraw);

    // A retry skips the check, since its goods may have left the source already.
    let tried = openTry(progress, content);
    if (!tried) {
      // Lines of the same product are added up in base units before the comparison. With 10 in the
      // source, lines of 6 and 5 would each pass alone, but together they make 11 and are refused.
      for (const [productId, own] of Map.groupBy(lines, ({ item }) => item.product_id)) {
        const available = qtyAt(snapshot.balances, productId, fromPlaceId);
        if (sumBy(own, ({ baseQty }) => baseQty) > available) {
          refuse(notEnoughInSource(available));
        }
      }
      const creation = { form, create: createTransfer, withdraw, failure: 'Could not create transfer.' };
      tried = await makeTry(input, content, creation);
    }
    const { id, done } = tried;
    // Skipped for a try that was shipped by an earlier press, so its goods do not leave the source
    // twice.
    if (!done) await bookTry(progress, content, id, SHIPMENT);
    await receive(id);
    // Noted only after receiving has succeeded. From then on `withdraw` refuses changed lines
    // without receiving this transfer again.
    progress.set(content, { id, done: 'received' });
    await settleFloor(snapshot, [fromPlaceId, toPlaceId]);
    return { id, status: 'received' };
  });
}
