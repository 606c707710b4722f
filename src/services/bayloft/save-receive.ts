import { localDateString } from '#lib/dates.ts';
import { dollarsToCents } from '#lib/money.ts';
import { seededUuid } from '#lib/seeded-ids.ts';
import { nowMs } from '#lib/time.ts';
import { cancelConsignment, createConsignment, getConsignment, receiveConsignment } from '../warehouse/consignments.ts';
import { createFromPaper } from '../warehouse/create-paper.ts';
import {
  bookPaper,
  cancelled,
  carryOut,
  openTry,
  refuse,
  requireNetwork,
  requirePlace,
  resolveLineUnit,
  settleFloor,
  step,
} from './command-steps.ts';
import type { BayloftLiveContext, ReceiveInput, SaveProgress } from './live-types.ts';
import type { BayloftSnapshot } from './model.ts';

export const RECEIVE_OFFLINE_REASON = 'Connect to receive stock.';
export const RECEIVE_DENIED_REASON = 'You cannot receive stock.';
export const ALREADY_RECEIVED_REASON =
  'An earlier try was already received, as it was typed then. Undo your changes, or start a new receive for the rest.';

/** One consignment for each supplier and place. */
function groupLines(snapshot: BayloftSnapshot, lines: ReceiveInput['lines']) {
  const resolved = lines.flatMap((line) => {
    if (!line.supplierId) refuse('Supplier is required.');
    const to = { supplier_id: line.supplierId, destination_location_id: requirePlace(snapshot, line.placeId).id };
    const { item, unit, quantity, baseQty } = resolveLineUnit(snapshot, line);
    // Receiving writes the cost into the catalog, where an automatic one must stay automatic.
    const cost_per_unit = line.unitCostGhs == null || unit.costIsAuto ? null : dollarsToCents(line.unitCostGhs);
    return baseQty > 0 ? { to, item: { ...item, quantity_ordered: quantity, cost_per_unit } } : [];
  });
  return [...Map.groupBy(resolved, ({ to }) => JSON.stringify(to))].map(([where, group]) => {
    const items = group.map(({ item }) => item);
    // Without the costs: receiving changes them in the catalog.
    const goods = items.map((item) => `${item.product_id}:${item.uom_id}:${item.quantity_ordered}`).sort();
    return { content: where + goods.join(), form: { ...group[0]?.to, items } };
  });
}

async function withdraw(id: string): Promise<void> {
  if (!(await cancelled(() => cancelConsignment(id)))) refuse(ALREADY_RECEIVED_REASON, { id, stage: 'receive' });
}

/** What was typed otherwise and did not arrive must not wait to be received as well. */
async function cancelAbandonedTries(progress: SaveProgress, contents: string[]): Promise<void> {
  for (const [content, { id, done }] of progress) {
    if (contents.includes(content) || done === 'cancelled') continue;
    if (done === 'received') refuse(ALREADY_RECEIVED_REASON, { id, stage: 'receive' });
    await withdraw(id);
    progress.set(content, { id, done: 'cancelled' });
  }
}

/** For a delivery without a waybill. A second try must name the same, or the cloud would take it for another paper. */
const numberOf = (paper?: string): string =>
  `RCV-${String(paper ? Number.parseInt(seededUuid(paper).slice(0, 8), 16) : nowMs()).slice(-6)}`;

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
    await cancelAbandonedTries(
      progress,
      groups.map(({ content }) => content),
    );

    let firstId: string | undefined;
    for (const { content, form } of groups) {
      const consignment = {
        ...form,
        store_id: context.storeId,
        reference_number: input.referenceNumber?.trim() || numberOf(input.key && input.key + content),
        expected_delivery_date: deliveryDate(input.receivedAt),
      };
      const create = () =>
        createFromPaper({
          paper: input.key,
          form: consignment,
          // Lines that are changed back are a paper of their own, not the cancelled one again.
          earlier: progress.get(content)?.id,
          create: createConsignment,
          cancel: withdraw,
        });
      const tried = openTry(progress, content) ?? {
        id: (await step(create, 'Could not create receive.', { id: firstId, stage: 'create' })).id,
      };
      progress.set(content, tried);
      const { id } = tried;
      firstId ??= id;
      if (tried.done) continue;
      const book = () => bookPaper(id, receiveConsignment, getConsignment, (step) => progress.set(content, step));
      await step(book, 'Receive was created but not posted.', { id, stage: 'receive' });
      progress.set(content, { id, done: 'received' });
    }
    if (!firstId) refuse('Add at least one qty.');
    await settleFloor(
      snapshot,
      input.lines.map(({ placeId }) => placeId),
    );
    return { id: firstId };
  });
}
