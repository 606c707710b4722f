// What a person has decided on a change that online did not take holds through the checks against the cloud.
import { expect, test } from 'vitest';
import { getRow } from '#db/rows.ts';
import { productService } from '#services/catalog/product-service.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { demoProductId } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { runIntegrityAfterSyncCycle } from '../healers/integrity.ts';
import { stopSending } from './decisions.ts';
import { listReviewCards } from './review-cards.ts';

const { cloud, storeId, setOnline } = useSyncedDevice();
const rice = demoProductId('NP-101');

const addFufu = async () => (await productService.create({ storeId, name: 'Fufu', priceCents: 900 })).id;

async function takeOffSale(): Promise<string> {
  await productService.toggleActiveStatus(rice, false);
  return rice;
}

test.each([
  ['a new product is left here and goes on selling', addFufu, 'Leave it on this phone'],
  ['a product was taken off sale, which is undone', takeOffSale, 'Undo this change'],
])('%s', async (_, change, label) => {
  setOnline(false);
  const product_id = await change();
  setOnline(true);
  const result = { success: false, needs_review: true, error: 'No.' };
  await cloud.addRule({ when: { path: '/sync/push' }, times: 0, do: { result } });
  await triggerForegroundSync();
  const cards = await listReviewCards();
  expect(cards.flatMap(({ explanation }) => explanation.choices)).toContainEqual(expect.objectContaining({ label }));
  for (const { item } of cards) await stopSending(item.id);
  await cloud.clearRules();

  await triggerForegroundSync();
  await runIntegrityAfterSyncCycle({ pullSuccess: true, storeId });
  expect(await getRow('store_products', { store_id: storeId, product_id })).toMatchObject({ is_active: 1 });
});
