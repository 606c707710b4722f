import { expect, test } from 'vitest';
import { DEMO_BUSINESS, demoProductId } from '#tests/cloud.ts';
import { goTo, press, scan, sees } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum' });
const { warehouseId } = DEMO_BUSINESS;
const [noodles, milk] = [demoProductId('NP-137'), demoProductId('NP-125')];

const stored = async (product_id: string) =>
  (await shop.cloud.rows('inventory_balances', { product_id, location_id: warehouseId }))[0]?.quantity_base;

test('a delivery note is typed with scanner and keyboard, arrives once after a lost answer, and is counted', async () => {
  const page = await shop.openAs('abena', `/bayloft/receive?placeId=${warehouseId}`);
  const type = (text: string) => page.keyboard.type(text, { delay: 150 });
  const barcodeOf = async (id: string) => (await shop.cloud.row('products', id)).barcode;
  await page.getByLabel('Supplier').selectOption({ label: 'Tema Dry Goods' });

  await page.getByLabel('Supplier').press('/');
  await type('milk powder 14\n12');
  // The next scan arrives while the count still has the focus.
  await scan(page, await barcodeOf(noodles));
  await type('60\n');
  expect(await page.getByLabel(/^Receive Milk powder/).inputValue()).toBe('12');

  // Every time, since the browser itself repeats a request whose connection broke.
  await shop.cloud.addRule({
    when: { method: 'POST', path: '*/consignments/*/receive' },
    times: 0,
    do: { drop: 'after' },
  });
  await press(page, 'Accept Delivery & Stock In');
  await page.getByRole('button', { name: 'Dismiss' }).waitFor();
  await shop.cloud.clearRules();
  await press(page, 'Accept Delivery & Stock In');
  await sees(page, 'This receive is in Movements for this outlet.');
  expect([await stored(noodles), await stored(milk)]).toEqual([3200 + 60 * 40, 12 * 160]);

  await goTo(page, `/bayloft/count?placeId=${warehouseId}&productId=${noodles}`);
  await sees(page, 'Variance: Perfect Match');
  await page.getByLabel(/^Counted Instant noodles/).fill('139');
  await sees(page, /Variance: 1 \w+ short/);
  await press(page, 'Post Stock Reconciliation');
  await sees(page, 'Saved count on Oforikrom Store.');
  expect(await stored(noodles)).toBe(139 * 40);
});
