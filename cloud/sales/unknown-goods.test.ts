/*
 * Pushes an order for 50 of something doubtful, lets the days pass, and looks whether the manager
 * reads of it. The goods are judged again when the message falls due, so a product made in the
 * meantime can still clear them, if its name fits. The last test guards the outlet's own list,
 * since a product listed there counts as the outlet's whatever its catalog.
 */
import { expect, test } from 'vitest';
import { cloud, manager, pass, readBy, rep } from '#tests/adum.ts';
import { create } from '../core/rows.ts';
import { LATER, operation, RICE, sale } from '../testing/operations.ts';

const name = 'Perfumed rice 1 kg';

/** Another outlet's catalog has the same rice for less. */
async function riceElsewhere(): Promise<string> {
  const { merchant_id, base_uom_id } = await cloud.row('products', RICE);
  return cloud.cloud.write(() => {
    const { id: catalog_id } = create(cloud.cloud, 'catalogs', { merchant_id, name: 'Old Tafo' });
    // The name is that of the order's line, so only the catalog tells this product from the
    // outlet's own rice.
    return create(cloud.cloud, 'products', { name, merchant_id, base_uom_id, price_cents: 1, catalog_id }).id;
  });
}

const make = (id: string, as: string) => manager.push(operation('products', { id, name: as, price_cents: 1 }));

test.each<[string, () => Promise<string | null>, comesAs: string | null, isRead: boolean]>([
  ['without a product', async () => null, null, true],
  ['that nobody makes', async () => 'new', null, true],
  ["of another outlet's catalog", riceElsewhere, null, true],
  ['that turn out to be bags', async () => 'new', 'Paper bag', true],
  ['that their till had in Review', async () => 'new', name, false],
  ['of the outlet', async () => RICE, null, false],
])('those who run the outlet read of an order of goods %s', async (_, productOf, comesAs, isRead) => {
  const { payload, ...order } = sale('order', 50, { ...LATER, total_cents: 50 });
  const line = { product_id: await productOf(), product_name: name, unit_price_cents: 1, subtotal_cents: 50 };
  await rep.push({ ...order, payload: { ...payload, items: [{ ...payload.items[0], ...line }] } });
  await pass(24);
  if (comesAs) await make('new', comesAs);
  // Together with the first 24 hours this makes 96, past the three days within which a product may
  // still come.
  await pass(3 * 24);
  await manager.push();
  expect(await readBy(manager, 'made_up')).toEqual(
    isRead ? [expect.stringMatching(/sale #ORDER, 50 × Perfumed rice 1 kg for ₵0.50$/)] : [],
  );
});

test("no till lists another catalog's goods, nor takes them off a list that they were never on", async () => {
  const product_id = await riceElsewhere();
  const rows = [true, false].map((is_active) => operation('store_products', { product_id, is_active }, 'update'));
  expect((await manager.push(...rows)).map(({ success }) => success)).toEqual([false, false]);
  // `isOfOutlet` asks only whether a row is there, not whether it is active, so even one with
  // `is_active` false would make these goods the outlet's.
  expect(await cloud.rows('store_products', { product_id })).toEqual([]);
});
