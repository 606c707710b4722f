import { syncCycleEnded } from '#services/sync/signals.ts';

/** A pick batch that was made offline follows its orders to the cloud, or colleagues could not work on it. */
export function wireOrders(): void {
  syncCycleEnded.subscribe(async ({ result, storeId, mayCall }) => {
    if (!storeId || !mayCall || (result.status !== 'success' && result.status !== 'partial')) return;
    await (await import('#services/sales/fulfillment/stages/batches.ts')).publishDeviceBatches(storeId);
  });
}
