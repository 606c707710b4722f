// Completes a packing page: what is supplied, then the stage and the stock of all its orders at once.
import { withDbTransaction } from '#db/transaction.ts';
import { attempt } from '#lib/attempt.ts';
import { isAtOrPast } from '#lib/trade/orders/fulfillment-stage.ts';
import { UserError } from '#lib/user-error.ts';
import { errorMessage } from '#lib/values.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { NO_FULFIL_PERMISSION_MESSAGE } from '../delivery/delivery.ts';
import { isMarketplaceChannel } from '../delivery/handover.ts';
import { isCalledOff, readOrderRows, stageOf } from '../orders/order-rows.ts';
import { saleIdsOfBatch } from '../stages/batch-rows.ts';
import { getFulfillmentBatch, markBatchPacked } from '../stages/batches.ts';
import { writeSaleTransition } from '../stages/transition.ts';
import {
  buildFullSupplyLines,
  commitShortPick,
  isDecidedAlready,
  type ShortPickLine,
  type ShortPickRefund,
} from '../stock/short-pick.ts';
import { orderHasFulfillmentDecision, type PackingOrder } from './pages.ts';

/** Its message is for the packer. */
export class PackingRefusal extends UserError {}

export interface Packer {
  storeId: string;
  actorId: string | null;
  canFulfil: boolean;
  online: boolean;
}

/** The page may have been open for a while, and a colleague may have moved the order on. */
async function isStillToPack(saleId: string): Promise<boolean> {
  const rows = await readOrderRows(saleId);
  const stage = stageOf(rows);
  return stage !== null && !isCalledOff(rows) && !isAtOrPast(stage, 'packed');
}

/** Null when the order was decided or packed already. */
export async function shortPickOrder(order: PackingOrder, lines: readonly ShortPickLine[], packer: Packer) {
  if (!packer.canFulfil) throw new PackingRefusal(NO_FULFIL_PERMISSION_MESSAGE);
  if (!(await isStillToPack(order.id))) return null;
  try {
    const isMarketplace = isMarketplaceChannel(order.saleChannel);
    return (await commitShortPick({ ...packer, saleId: order.id, lines, isMarketplace })).quote;
  } catch (cause) {
    if (isDecidedAlready(cause)) return null;
    throw new PackingRefusal(errorMessage(cause, 'Could not record fulfilled quantities.'), { cause });
  }
}

interface PackRequest extends Packer {
  pageId: string;
  orders: readonly PackingOrder[];
  expectedDeliveryAt: string;
  linesByOrderId?: Readonly<Record<string, readonly ShortPickLine[]>>;
}

export async function packOrders({ pageId, orders, expectedDeliveryAt, linesByOrderId, ...packer }: PackRequest) {
  const { storeId, actorId } = packer;
  if (!packer.canFulfil) throw new PackingRefusal(NO_FULFIL_PERMISSION_MESSAGE);
  await assertCanMutateOffline();
  const undecided = orders.filter((order) => !orderHasFulfillmentDecision(order));
  if (!packer.online && undecided.some((order) => isMarketplaceChannel(order.saleChannel)))
    throw new PackingRefusal('Connect to short-pick a marketplace order.');

  const result = { packed: 0, cancelled: 0, refunds: [] as ShortPickRefund[] };
  for (const order of undecided) {
    const quote = await shortPickOrder(order, linesByOrderId?.[order.id] ?? buildFullSupplyLines(order.items), packer);
    if (quote?.anythingShips === false) result.cancelled++;
    if (quote?.refund) result.refunds.push(quote.refund);
  }

  await withDbTransaction(
    async (db) => {
      for (const { id: saleId } of orders) {
        if (isCalledOff(await readOrderRows(saleId, db))) continue;
        const step = { saleId, storeId, actorId, expectedDeliveryAt, deliveryDate: { kind: 'proposed' } } as const;
        await writeSaleTransition({ ...step, stage: 'packed', push: { kind: 'outbox' } }, db);
        result.packed++;
      }
    },
    { label: `packing:completePage:${pageId}` },
  );
  if (result.packed + result.cancelled === 0) throw new PackingRefusal('No eligible orders could be marked as packed.');
  return result;
}

async function closeIfFinished(storeId: string, batchId: string): Promise<void> {
  // Marking a batch packed packs every order in it, so an order that is not known here must keep it open.
  if ((await saleIdsOfBatch(batchId)).length === 0) await getFulfillmentBatch(storeId, batchId);
  const open = await Promise.all((await saleIdsOfBatch(batchId)).map(isStillToPack));
  if (!open.includes(true)) await markBatchPacked(storeId, batchId);
}

/** Never fails. The orders go up first: the cloud would pack them with the batch, without their quantities and date. */
export async function closeFinishedBatches(storeId: string, orders: readonly PackingOrder[]): Promise<void> {
  await attempt('[usePackingQueue] Failed to trigger sync after packing completion', () => triggerForegroundSync());
  for (const batchId of new Set(orders.flatMap((order) => order.fulfillmentBatchId ?? [])))
    await attempt('[usePackingQueue] markBatchPacked failed', () => closeIfFinished(storeId, batchId));
}
