// A stock change that was refused and is undone under Review leaves nothing behind, with or without a network.
import { expect, test } from 'vitest';
import { getRow } from '#db/rows.ts';
import { loadProductDetails } from '#services/catalog/products/product-details.ts';
import { recordInventoryAdjustment } from '#services/inventory/movements.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { resolveReviewKeepServer } from '#services/sync/review/decisions.ts';
import { listReviewCards } from '#services/sync/review/review-cards.ts';
import { DEMO_OUTLETS, demoProductId } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { movement } from '../../../../cloud/testing/operations.ts';

const { db, cloud, newDevice, setOnline } = useSyncedDevice();

// Runs at two outlets, because the stock shown and the stock stored with the product must agree at
// either.
test.each(['tafo', 'adum'] as const)('at %s the stock goes back, and follows the cloud again', async (outlet) => {
  await newDevice('abena', outlet);
  const [storeId, productId] = [DEMO_OUTLETS[outlet].id, demoProductId('NP-101')];
  // Asks the way the product page does, for one outlet, so the test sees the figure that a person
  // would see.
  const stock = async () => (await loadProductDetails(productId, storeId))?.product.current_stock;
  const before = Number(await stock());
  await recordInventoryAdjustment({ storeId, productId, delta: -5, adjustmentType: 'damage' });
  // The refusal is written straight into the queue, so the cloud never receives this change.
  await db.run(`UPDATE sync_queue SET sync_status = 'failed', retry_policy_reason = 'needs_review', last_error = 'No.'
    WHERE entity_type = 'inventory'`);
  // A sync in between must not bring the cloud's figure over the local one while the change awaits
  // a decision.
  await triggerForegroundSync();
  expect(await stock()).toBe(before - 5);

  // Undoing happens offline, so the old figure has to come from what the device itself holds.
  setOnline(false);
  const [card] = await listReviewCards();
  await resolveReviewKeepServer(card!.item.id);
  expect(await stock()).toBe(before);

  setOnline(true);
  const till = await cloud.signIn('kwabena', outlet);
  // Another till takes two away. The stock ends at two below the start, not seven, which shows
  // that the undone five are gone.
  const damage = movement(-2, { store_id: storeId, product_id: productId, adjustment_type: 'damage' });
  expect(await till.push({ ...damage, entity_id: `${storeId}:${productId}` })).toMatchObject([{ success: true }]);
  await triggerForegroundSync();
  expect(await stock()).toBe(before - 2);
  expect(await getRow('products', productId)).toMatchObject({ stock_quantity: before - 2 });
});
