/*
 * Sells one item on the first till and checks that the second, under another user's name, shows
 * one less in stock. A sync on both tills must then leave that number as it is, since a sale
 * applied twice would lower it again.
 */
import { expect, test } from 'vitest';
import { addToCart, payCash, syncByKey, syncForEventsOnly, unlockAs } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ akosua: 'adum', kwabena: 'adum' });

const RICE = 'Perfumed rice 1 kg';

test("a sale on one till shows on the other at the cloud's word, and counts once on both", async () => {
  const [seller, other] = [await shop.openAs('akosua'), await shop.openAs('kwabena')];
  await syncForEventsOnly(other);
  await other.reload();
  await unlockAs(other, 'kwabena');
  const stockOn = async (page: typeof other) => {
    const search = page.getByRole('searchbox', { name: 'Search products' });
    await search.fill(RICE);
    await search.blur();
    const label = await page
      .getByRole('button', { name: `Add ${RICE}` })
      .first()
      .getAttribute('aria-label');
    return Number(label?.match(/, (\d+)[^,]* in stock/)?.[1]);
  };
  // Waits until the cloud counts two online, so that the sale is not made before the second till
  // can hear of it.
  await expect.poll(() => shop.cloud.cloud.online.size).toBe(2);
  const before = await stockOn(other);
  await addToCart(seller, RICE);
  await payCash(seller);
  await expect.poll(() => stockOn(other)).toBe(before - 1);

  for (const page of [seller, other]) {
    await (await syncByKey(page)).response();
    expect(await stockOn(page)).toBe(before - 1);
  }
  expect(await shop.cloud.requests('/stores/*/bootstrap')).toEqual([]);
});
