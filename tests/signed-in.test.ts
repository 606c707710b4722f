/*
 * Checks tills that start out signed in, at the outlets given to `useShop`: they sell and sync
 * without a bootstrap request, and open on the address asked for.
 */
import { expect, test } from 'vitest';
import { DEMO_OUTLETS } from '#tests/cloud.ts';
import { addToCart, payCash, syncByKey } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ akosua: 'adum', abena: 'tafo', yaw: 'adum' });

test.each([1, 2])('copy %i of a signed-in till sells and syncs without downloading its outlet again', async () => {
  // Counted first, so that the check asks for one sale more and not for a total that depends on
  // what the cloud held already.
  const before = (await shop.cloud.rows('sales')).length;
  const page = await shop.openAs('akosua');
  await addToCart(page, 'Gari, loose');
  await payCash(page);
  await syncByKey(page);
  await expect.poll(async () => (await shop.cloud.rows('sales')).length).toBe(before + 1);
  expect(await shop.cloud.requests('/stores/*/bootstrap')).toEqual([]);
});

test('each person has their own device, which opens on the address asked for', async () => {
  const owner = await shop.openAs('abena', '/store');
  await owner.getByRole('article').first().waitFor();
  expect((await syncByKey(owner)).headers()['x-store-id']).toBe(DEMO_OUTLETS.tafo.id);
  const rep = await shop.openAs('yaw', '/profile');
  expect(new URL(rep.url()).pathname).toBe('/profile');
});
