// What the cloud refuses is left on this device, and holds there until somebody sets another value; or it is undone.
import { expect, test } from 'vitest';
import { countMetadata } from '#lib/trade/goods/stock-count.ts';
import { getLocalFloorStockByProductIds } from '#services/catalog/product-list.ts';
import { productService } from '#services/catalog/product-service.ts';
import { loadProductDetails } from '#services/catalog/products/product-details.ts';
import { recordInventoryAdjustment } from '#services/inventory/movements.ts';
import { triggerForegroundSync } from '#services/outbox/triggers.ts';
import { downloadAndBootstrapStore } from '#services/sync/download/store/download-store.ts';
import { onProductUpdate } from '#services/sync/events/goods-events.ts';
import { discardOutboundUpload, resolveReviewKeepServer, stopSending } from '#services/sync/review/decisions.ts';
import { listReviewCards, sendAllAgain } from '#services/sync/review/review-cards.ts';
import { saveProductUomStack } from '#services/warehouse/unit-stacks.ts';
import { demoProductId, demoUnitId } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { operation } from '../../../../cloud/testing/operations.ts';

const { db, cloud, storeId, sync } = useSyncedDevice();
const id = demoProductId('NP-101');

/**
 * The price on the product, the price on its base unit and the sync status, read together because
 * the two prices must not drift apart.
 */
async function shown() {
  const details = await loadProductDetails(id, storeId);
  const unit = details?.units.find(({ uom_id }) => uom_id === details.product.base_uom_id);
  return [details?.product.price_cents, unit?.sell_price_cents, details?.syncState.status];
}

/**
 * Saves the price on this device, then marks the waiting queue rows as refused by hand, before a
 * cycle can send them. The update takes in every pending row, so nothing else should be waiting
 * when this is called.
 */
async function refusePrice(price: number): Promise<void> {
  await productService.update({ id, priceCents: price });
  await db.run(`UPDATE sync_queue SET sync_status = 'failed', retry_policy_reason = 'non_retriable',
    last_error = 'Permission denied' WHERE sync_status = 'pending'`);
}

test('a price that was left here holds until a newer one is set online, or here', async () => {
  const owner = await cloud.signIn('kwabena');
  const change = async (changes: object) => {
    // The version is read afresh for each change, so that the push builds on the row as the cloud
    // now has it. The cycle afterwards brings the change to this device.
    const { version } = await cloud.row('products', id);
    await owner.push(operation('products', { id, ...changes, base_version: version }, 'update'));
    await triggerForegroundSync();
  };
  await refusePrice(3300);
  await change({ price_cents: 4300 });
  const [card] = await listReviewCards();
  expect(card!.explanation.details).toContain('the price is ₵33.00. The saved version is ₵43.00.');
  expect(card!.explanation.choices).toMatchObject([{ value: '₵33.00' }, { value: '₵33.00' }, { value: '₵43.00' }]);
  // Sending again does not settle the disagreement: the card is still there.
  await sendAllAgain();
  expect(await listReviewCards()).toHaveLength(1);
  // One card can stand for several queue rows, so its own row and the others are each stopped.
  for (const row of [card!.item, ...card!.others]) await stopSending(row.id);
  expect(await listReviewCards()).toEqual([]);
  expect(await shown()).toEqual([3300, 3300, 'kept_here']);
  // Only the name changed online. The new name comes in while the price of 3300 holds, as nobody
  // has set another price.
  await change({ name: 'Jasmine rice' });
  expect(await shown()).toEqual([3300, 3300, 'kept_here']);
  expect((await loadProductDetails(id, storeId))?.product.name).toBe('Jasmine rice');
  // The event carries a high version and a price, but 4300 is what the cloud already had when 3300
  // was left here. It is no newer price, so the hold stays.
  const event = { name: 'Basmati', price_cents: 4300, version: 999 };
  await onProductUpdate({ id, version: 999, changes: event });
  expect(await shown()).toEqual([3300, 3300, 'kept_here']);
  // 4500 differs from the 4300 known so far, so somebody has set a new price online, and that ends
  // the hold.
  await change({ price_cents: 4500 });
  expect(await shown()).toEqual([4500, 4500, 'synced']);

  // The second round leaves the price here through discarding instead of stopping, and must end in
  // the same state.
  await refusePrice(3400);
  for (const { item, others } of await listReviewCards())
    for (const row of [item, ...others]) expect(await discardOutboundUpload(row.id)).toBe(true);
  expect(await shown()).toEqual([3400, 3400, 'kept_here']);
  // A new price typed here ends the hold too: 3600 goes up, and the next online price is taken as
  // usual.
  await productService.update({ id, priceCents: 3600 });
  await sync();
  expect(await shown()).toEqual([3600, 3600, 'synced']);
  await change({ price_cents: 4500 });
  expect(await shown()).toEqual([4500, 4500, 'synced']);
});

test('a new product that was left here, with its packs, outlasts a new download of the outlet', async () => {
  const made = await productService.create({ storeId, name: 'Fufu', priceCents: 900 });
  const [bottle, carton] = [demoUnitId('Bottle'), demoUnitId('Carton')];
  // The carton has a price of its own, 10 000 instead of 12 times 900, which is 10 800.
  const stack = [
    { uom_id: bottle, conversion_factor: 1, sell_price_cents: 900 },
    { uom_id: carton, conversion_factor: 12, sell_price_cents: 10_000 },
  ];
  await saveProductUomStack(made.id, stack, bottle);
  // The product and its packs are refused together, so the cloud has none of them when the outlet
  // is downloaded again.
  await db.run(`UPDATE sync_queue SET sync_status = 'failed', retry_policy_reason = 'non_retriable',
    last_error = 'Permission denied' WHERE sync_status = 'pending'`);
  const [card] = await listReviewCards();
  await stopSending(card!.item.id);
  // Forced, so that the download runs although the device already holds this outlet. A product
  // that the cloud does not know has to survive it, still active and with both units.
  expect(await downloadAndBootstrapStore(storeId, { force: true })).toMatchObject({ status: 'updated' });
  const details = await loadProductDetails(made.id, storeId);
  expect([details?.syncState.status, details?.isActive]).toEqual(['kept_here', true]);
  expect(details?.units.map(({ uom_id }) => uom_id)).toEqual([bottle, carton]);

  // Only the name is edited, yet the cloud must end up with the price and both packs as well,
  // since it never took them before.
  await productService.update({ id: made.id, name: 'Fufu powder' });
  await sync();
  expect(await cloud.row('products', made.id)).toMatchObject({ name: 'Fufu powder', price_cents: 900 });
  expect(await cloud.rows('product_uom_stacks', { product_id: made.id, deleted_at: null })).toHaveLength(2);
  expect((await loadProductDetails(made.id, storeId))?.syncState.status).toBe('synced');
});

// Both kinds of stock authority are crossed with both kinds of adjustment. Without metadata it is
// a correction.
test.each([
  ['legacy', 'a correction', undefined],
  ['balances_v1', 'a correction', undefined],
  ['legacy', 'a count', countMetadata({ quantity: 1, at: null })],
  ['balances_v1', 'a count', countMetadata({ quantity: 1, at: null })],
])('on %s stock, undoing %s that was refused brings the figure back', async (authority, _, metadata) => {
  // Set directly in the cloud's database, so the device learns of it only through the forced
  // download that follows.
  cloud.cloud.db.run('UPDATE store_settings SET stock_authority = ? WHERE store_id = ?', authority, storeId);
  await downloadAndBootstrapStore(storeId, { force: true });
  const stock = async () => (await getLocalFloorStockByProductIds(storeId, [id])).get(id);
  const before = await stock();
  // Stays undefined for a correction and becomes 'count' when there is count metadata.
  const referenceType = metadata && 'count';
  await recordInventoryAdjustment({
    storeId,
    productId: id,
    delta: -5,
    adjustmentType: 'manual',
    referenceType,
    metadata,
  });
  await db.run(`UPDATE sync_queue SET sync_status = 'failed', retry_policy_reason = 'needs_review'
    WHERE sync_status = 'pending'`);
  // A cycle while the refused change still waits for a decision must not bring the old figure
  // back: the 5 units stay off.
  await triggerForegroundSync();
  expect(await stock()).toBe(before! - 5);
  const [card] = await listReviewCards();
  await resolveReviewKeepServer(card!.item.id);
  expect(await stock()).toBe(before);
  // The undoing must hold after another cycle, neither taking the 5 off again nor adding them a
  // second time.
  await sync();
  expect(await stock()).toBe(before);
});
