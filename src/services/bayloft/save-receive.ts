/*
 * Saves a delivery as one or more consignments, each created first and then booked as received.
 * `groupLines` gives every consignment a `content` text, which is its key in the caller's
 * `progress`. Earlier tries with other content are withdrawn first, then each group is found again
 * or made, and booked unless that is done. A press after a failure therefore goes on with the same
 * `progress` and skips what was received. The floor is settled once, after the last booking.
 */
import { localDateString } from '#lib/dates.ts';
import { dollarsToCents } from '#lib/money.ts';
import { seededUuid } from '#lib/seeded-ids.ts';
import { nowMs } from '#lib/time.ts';
import { cancelConsignment, createConsignment, getConsignment, receiveConsignment } from '../warehouse/consignments.ts';
import { carryOut, refuse, requireNetwork, requirePlace, resolveLineUnit, settleFloor } from './command-steps.ts';
import type { BayloftLiveContext, ReceiveInput, SavedStep } from './live-types.ts';
import type { BayloftSnapshot } from './model.ts';
import { bookTry, cancelled, makeTry, openTry, withdrawOthers } from './saved-tries.ts';

export const RECEIVE_OFFLINE_REASON = 'Connect to receive stock.';
export const RECEIVE_DENIED_REASON = 'You cannot receive stock.';
export const ALREADY_RECEIVED_REASON =
  'An earlier try was already received, as it was typed then. Undo your changes, or start a new receive for the rest.';

/** One consignment for each supplier and place. */
function groupLines(snapshot: BayloftSnapshot, lines: ReceiveInput['lines']) {
  const resolved = lines.flatMap((line) => {
    // Checked before the quantity, so a line without a supplier is refused even if nothing was
    // typed for it.
    if (!line.supplierId) refuse('Supplier is required.');
    const to = { supplier_id: line.supplierId, destination_location_id: requirePlace(snapshot, line.placeId).id };
    const { item, unit, quantity, baseQty } = resolveLineUnit(snapshot, line);
    // Receiving writes the cost into the catalog, where an automatic one must stay automatic.
    const isAuto = unit.costIsAuto && line.unitCostGhs === unit.buyCostGhs;
    // Only a missing cost or an unchanged automatic one is sent as null. A typed 0 is a cost like
    // any other and is sent.
    const cost_per_unit = line.unitCostGhs == null || isAuto ? null : dollarsToCents(line.unitCostGhs);
    return baseQty > 0 ? { to, item: { ...item, quantity_ordered: quantity, cost_per_unit } } : [];
  });
  // The key is text because `Map.groupBy` compares objects by identity, and each line has built
  // its own `to`. Grouped by the object, every line would become a consignment of its own.
  return [...Map.groupBy(resolved, ({ to }) => JSON.stringify(to))].map(([where, group]) => {
    const items = group.map(({ item }) => item);
    // Without the costs: receiving changes them in the catalog.
    const goods = items.map((item) => `${item.product_id}:${item.uom_id}:${item.quantity_ordered}`).sort();
    // The goods are sorted above, so the same lines typed in another order find the same try
    // again. Another supplier, place, unit or quantity makes a new one.
    return { content: where + goods.join(), form: { ...group[0]?.to, items } };
  });
}

/**
 * Returns only if the consignment was cancelled. One noted as received is refused without asking
 * the cloud, and one whose goods turn out to have moved is refused after asking.
 */
async function withdraw(id: string, done?: SavedStep['done']): Promise<void> {
  if (done === 'received' || !(await cancelled(() => cancelConsignment(id))))
    refuse(ALREADY_RECEIVED_REASON, { id, stage: 'receive' });
}

const RECEIPT = {
  book: receiveConsignment,
  read: getConsignment,
  failure: 'Receive was created but not posted.',
  stage: 'receive',
  done: 'received',
} as const;

/** For a delivery without a waybill. A second try must name the same, or the cloud would take it for another paper. */
const numberOf = (paper?: string): string =>
  `RCV-${String(paper ? Number.parseInt(seededUuid(paper).slice(0, 8), 16) : nowMs()).slice(-6)}`;

/**
 * A bare date is kept as typed: `Date` would read it as midnight UTC, which is still the day
 * before in zones west of it. A full time is turned into the local day, and a missing or empty
 * value means today.
 */
function deliveryDate(receivedAt?: string): string {
  if (receivedAt?.length === 'YYYY-MM-DD'.length) return receivedAt;
  return localDateString(new Date(receivedAt || nowMs()));
}

export function saveReceive(context: BayloftLiveContext, snapshot: BayloftSnapshot, input: ReceiveInput) {
  return carryOut(context, async () => {
    if (!context.can('warehouse', 'update')) refuse(RECEIVE_DENIED_REASON);
    await requireNetwork(RECEIVE_OFFLINE_REASON);
    const { progress } = input;
    const groups = groupLines(snapshot, input.lines);
    const contents = groups.map(({ content }) => content);
    // Has to come before anything is made, or changed lines would be received on top of those
    // typed earlier.
    await withdrawOthers(progress, contents, withdraw);

    let firstId: string | undefined;
    for (const { content, form } of groups) {
      // A typed reference is shared by all consignments of the delivery. Otherwise the number is
      // seeded with the key and the content, so a retry gets the same one: hex 12345678 is
      // 305419896 and gives RCV-419896.
      const consignment = {
        ...form,
        store_id: context.storeId,
        reference_number: input.referenceNumber?.trim() || numberOf(input.key && input.key + content),
        expected_delivery_date: deliveryDate(input.receivedAt),
      };
      const creation = { form: consignment, create: createConsignment, withdraw, failure: 'Could not create receive.' };
      // A cancelled try counts as none, so it is made anew. `firstId` lets a failure at a later
      // group name the consignment that this press already has.
      const { id, done } = openTry(progress, content) ?? (await makeTry(input, content, { ...creation, firstId }));
      firstId ??= id;
      if (!done) await bookTry(progress, content, id, RECEIPT);
    }
    if (!firstId) refuse('Add at least one qty.');
    await settleFloor(
      snapshot,
      input.lines.map(({ placeId }) => placeId),
    );
    return { id: firstId };
  });
}
