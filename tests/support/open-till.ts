/*
 * Prepares a signed-in till before each test and gives the test the means to sell rice and read
 * its stock. One till object is returned when the hooks are registered, and its device is filled
 * in only by beforeEach, so read till.device inside a test. The steps build on each other: device
 * and session are reset first, then sign-in, download and a first sync follow.
 */
import { beforeEach } from 'vitest';
import { newSyncUuid } from '#lib/ids.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { recordLocalSale } from '#services/sales/transactions/record-sale.ts';
import { downloadAndBootstrapStore } from '#services/sync/download/store/download-store.ts';
import { wireSyncEngine } from '../../src/start/sync.ts';
import { DEMO_OUTLETS, demoProductId, useTestCloud } from './cloud.ts';
import { useTestDatabase } from './database.ts';
import { resetDevice, type TestDevice } from './device.ts';
import { resetSession, signInAs } from './session.ts';
import { milkSale } from './stocked-outlet.ts';

/** For each test a till that is signed in at Adum, downloaded and in step with a cloud of its own. */
export function useOpenTill() {
  const storeId = DEMO_OUTLETS.adum.id;
  const riceId = demoProductId('NP-101');
  const till = {
    db: useTestDatabase(),
    cloud: useTestCloud(),
    device: {} as TestDevice,
    storeId,
    async sellRice(): Promise<string> {
      const transactionId = newSyncUuid();
      const items = [{ productId: riceId, productName: 'Rice', quantity: 1, unitPriceCents: 1e4, subtotalCents: 1e4 }];
      await recordLocalSale(milkSale({ transactionId, storeId, cashierId: undefined, items }));
      return transactionId;
    },
    // Reads the cloud's row, not the till's own database.
    riceInCloud: async (): Promise<number> =>
      (await till.cloud.rows('inventory', { product_id: riceId, store_id: storeId }))[0].quantity,
  };
  beforeEach(async () => {
    till.device = resetDevice(till.cloud.apiUrl);
    resetSession();
    wireSyncEngine();
    await signInAs('abena');
    await downloadAndBootstrapStore(storeId);
    await triggerForegroundSync();
  });
  return till;
}
