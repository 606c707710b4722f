/*
 * Puts two people on the same unit form to see how their changes meet. The owner keeps the form
 * open while the manager saves prices from another till. A field the owner has not touched must
 * follow the manager's save, while one the owner has typed in keeps the typed value and wins when
 * saved. The cloud's row is checked after each of the owner's saves.
 */
import { expect, test } from 'vitest';
import { demoProductId } from '#tests/cloud.ts';
import { goTo, press, sees } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum', kwabena: 'adum' });

const margarine = demoProductId('NP-116');

test('what a colleague saves while a form is open shows in it, is not put back, and they read what was typed over it', async () => {
  const [owner, manager] = [await shop.openAs('abena', `/warehouse/units/${margarine}`), await shop.openAs('kwabena')];
  const cartonOf = (page: typeof owner) => page.getByRole('group', { name: 'Carton' });
  const field = (name: string) => cartonOf(owner).getByRole('textbox', { name });
  // Left unsaved on purpose, so the manager's price arrives while the form holds an edit of its
  // own.
  await field('Display name').fill('Big carton');

  async function setPrice(price: string) {
    await goTo(manager, `/warehouse/units/${margarine}`);
    await cartonOf(manager).getByRole('textbox', { name: 'Sell price' }).fill(price);
    await press(manager, 'Save');
    await sees(manager, 'Unit settings saved successfully.');
    await press(manager, 'OK');
  }
  await setPrice('1170');
  // The price was untouched here, so it takes the manager's 1170, while the typed display name
  // stays.
  await expect.poll(() => field('Sell price').inputValue()).toBe('1,170.00');
  expect(await field('Display name').inputValue()).toBe('Big carton');
  await press(owner, 'Save');
  await press(owner, 'OK');
  const cartons = () => shop.cloud.rows('product_uom_stacks', { product_id: margarine, display_name: 'Big carton' });
  // Saving the name must not put the old price back: 1,170.00 is stored as 117000.
  await expect.poll(cartons).toMatchObject([{ sell_price_cents: 117_000 }]);

  // Now both change the same field. The owner types 1180 before the manager saves 1190, and the
  // owner's later save leaves 118000.
  await field('Sell price').fill('1180');
  await setPrice('1190');
  await press(owner, 'Save');
  await press(owner, 'OK');
  await expect.poll(cartons).toMatchObject([{ sell_price_cents: 118_000 }]);
  await goTo(manager, '/messages');
  await sees(manager, 'a later change counts');
});
