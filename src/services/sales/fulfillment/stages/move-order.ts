import { orderStatusForStage } from '#lib/trade/orders/fulfillment-stage.ts';
import { type StatusUpdate, sendOrderStatus } from '../orders/order-api.ts';
import { type TransitionOutcome, type TransitionRequest, writeSaleTransition } from './transition.ts';

interface Move extends Omit<TransitionRequest, 'push'> {
  /** Any other order is the cloud's, which hears of it first. */
  isPos: boolean;
}

/** Brings an order to the next stage. `queued` says that the cloud has yet to hear of it. */
export async function moveOrder(
  { isPos, ...request }: Move,
  alsoSaid: Partial<StatusUpdate> = {},
): Promise<{ queued: boolean; transition: TransitionOutcome }> {
  const { saleId, storeId, stage } = request;
  const update = { store_id: storeId, status: orderStatusForStage(stage), fulfillment_status: stage, ...alsoSaid };
  const queued = isPos || !(await sendOrderStatus(saleId, update));
  const transition = await writeSaleTransition({ ...request, push: { kind: queued ? 'outbox' : 'none' } });
  return { queued, transition };
}
