/*
 * Works the register as a cashier does, by keyboard, scanner, mouse and phone, and checks the
 * cart, the focus and the stock shown. Much of it turns on timing: a scanner is a very fast
 * keyboard, so the short waits decide whether the next key belongs to a code or to a person. Other
 * tests hold that scrolling, new products and quick presses never move the focus or a tile to the
 * wrong product. The tests look at the screen, and the cloud is used only to bring in a new
 * product.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { DEMO_PEOPLE, demoProductId } from '#tests/cloud.ts';
import {
  addToCart,
  chooseCustomer,
  openPayment,
  payCash,
  scan,
  syncByKey,
  typePasscode,
  typeUnwaited,
} from '#tests/steps.ts';
import { goOffline, useShop } from '#tests/till.ts';

const shop = useShop({ akosua: 'adum' });

const cartOf = (page: Page) => page.getByRole('complementary', { name: 'Cart' });

const expectTotal = (page: Page, amount: string) =>
  expect.poll(() => cartOf(page).getByRole('status', { name: 'Total' }).innerText()).toContain(amount);

test('a sale is rung up, paused and resumed by keyboard alone, offline, and outlives a reload', async () => {
  const page = await shop.openRegister('akosua');
  const { keyboard } = page;
  await goOffline(page);
  await addToCart(page, 'Gari, loose');
  await page.getByRole('button', { name: 'Qty Gari, loose' }).press('Space');
  // A comma with one digit behind it is a decimal mark: 2.5 at 14.00 makes 35.00.
  await page.getByRole('textbox', { name: 'Qty Gari, loose' }).fill('2,5');
  await keyboard.press('Enter');
  await expectTotal(page, '35.00');

  await keyboard.press('h');
  await page.getByText('Sale paused.').waitFor();
  await expectTotal(page, '₵0.00');
  await scan(page, 'NP-110');
  await expectTotal(page, '620.00');
  // Keys that follow each other faster than anybody types are a scan.
  await page.waitForTimeout(300);
  // The plus key adds one more of the line that came in last, from 620.00 to 1,240.00.
  await keyboard.press('+');
  await expectTotal(page, '1,240.00');

  await page.getByRole('button', { name: 'Paused sales, 1' }).press('Space');
  await page.getByRole('dialog', { name: 'Paused sales' }).waitFor();
  // Without this pause, the 1 could pass for part of a scan that began with the key before it.
  await page.waitForTimeout(300);
  await keyboard.press('1');
  await expectTotal(page, '35.00');

  // The till is still offline, so the page, the cart and the paused sale all have to come from the
  // device.
  await page.reload();
  await typePasscode(page, DEMO_PEOPLE.akosua.passcode);
  await expectTotal(page, '35.00');
  // Still one: when the gari came back, the flour took its place among the paused sales.
  await page.getByRole('button', { name: 'Paused sales, 1' }).waitFor();
});

test('the letters of a scan are no shortcuts, and its Enter takes no payment', async () => {
  const page = await shop.openRegister('akosua');
  await page.getByRole('button', { name: /^Add Bread flour 50 kg/ }).click();
  // An H by itself pauses the sale, as the test above shows, so a code with that letter must not
  // set it off.
  for (const code of ['HC-404', 'CH-404']) {
    await scan(page, code);
    await page.getByText(`No product found for the code ${code}.`).waitFor();
  }
  await page.waitForTimeout(200);
  await expectTotal(page, '620.00');
  // No other page and no payment dialog has been opened by the codes.
  expect([new URL(page.url()).pathname, await page.getByRole('dialog').count()]).toEqual(['/store', 0]);

  // The card that was tapped still has the focus, and must not take this Enter.
  await page.keyboard.press('Enter');
  await page.getByRole('dialog').waitFor();
  // The dialog hides the page behind it from role queries, hence includeHidden. A 1 means that
  // Enter didn't add a second sack.
  expect(await page.getByRole('button', { name: 'Qty Bread flour 50 kg', includeHidden: true }).innerText()).toBe('1');
});

test('a code scanned into a field is neither a quantity nor an amount, and joins no search', async () => {
  const page = await shop.openRegister('akosua');
  const search = page.getByRole('searchbox', { name: 'Search products' });
  await search.fill('rice');
  await scan(page, 'NP-110');
  await expectTotal(page, '620.00');
  // The code found its product without being added to the words already in the search.
  expect(await search.inputValue()).toBe('rice');

  await page.getByRole('button', { name: 'Qty Bread flour 50 kg' }).click();
  const quantity = page.getByRole('textbox', { name: 'Qty Bread flour 50 kg' });
  await quantity.fill('2');
  await scan(page, 'NP-101');
  await page.getByText('That looks like a barcode.').waitFor();
  // Right behind a code, Enter is the scanner's.
  await page.waitForTimeout(200);
  await page.keyboard.press('Enter');
  // Two sacks at 620.00: the quantity is still the 2 that was typed, and the refused code changed
  // nothing.
  await expectTotal(page, '1,240.00');

  // With a named customer, the 110 in the code would be a part payment and the rest a debt.
  await chooseCustomer(page, 'Akua Donkor');
  await openPayment(page);
  const amount = page.getByRole('textbox', { name: 'Amount received' });
  await amount.fill('1300');
  await scan(page, 'HU-110U');
  await page.getByText('That looks like a barcode.').waitFor();
  await page.waitForTimeout(200);
  // The amount is as it was typed, and the Enter at the end of the scan has not completed the
  // payment.
  expect([await amount.inputValue(), await page.getByRole('dialog').count()]).toEqual(['1,300', 1]);
});

test('an amount that is typed while the payment opens is the amount, and searches for nothing', async () => {
  const page = await shop.openRegister('akosua');
  await page.getByRole('button', { name: /^Add Bread flour 50 kg/ }).click();
  const search = page.getByRole('searchbox', { name: 'Search products', includeHidden: true });
  const amount = page.getByRole('textbox', { name: 'Amount received' });
  // Typing has to work the same whether the search has the focus or nothing has.
  for (const focus of [() => search.focus(), () => search.blur()]) {
    await focus();
    // The digits follow Enter without waiting for the payment field, so some may arrive before it
    // exists and must not get lost.
    await typeUnwaited(page, ['Enter', ...'700'], 100);
    await amount.waitFor();
    await page.keyboard.press('5');
    // The 5 goes behind the 700. Had the field been selected when it opened, only the 5 would be
    // left.
    await expect.poll(() => amount.inputValue()).toBe('7,005');
    expect(await search.inputValue()).toBe('');
    // Closes the payment, so that the second round starts from the same state.
    await page.keyboard.press('Escape');
    await amount.waitFor({ state: 'detached' });
  }
});

test('the keys for the drawer and for a sync are heard', async () => {
  const page = await shop.openRegister('akosua');
  await page.getByRole('button', { name: 'Keys' }).click();
  await page.getByText('Open cash drawer (No Sale)').waitFor();
  await page.keyboard.press('F8');
  // There is no printer to open the drawer with, so this message is the proof that the key was
  // heard.
  await page.getByText('No printer configured', { exact: true }).waitFor();

  // The poll can't explain two pulls this close together.
  await syncByKey(page);
  await syncByKey(page);
});

test('Tab stops at one product, the arrow keys go on from there, and the cart is near', async () => {
  const page = await shop.openRegister('akosua');
  const goods = page.getByRole('region', { name: 'Products' });
  await page.getByRole('radio', { name: 'All', exact: true }).focus();
  // Tab enters at the first product. Two steps right and one left end on the second, which Enter
  // adds.
  for (const key of ['Tab', 'ArrowRight', 'ArrowRight', 'ArrowLeft', 'Enter']) await page.keyboard.press(key);
  // Counted from 0, so this is the second product.
  const name = await goods.getByRole('heading').nth(1).innerText();
  await cartOf(page).getByRole('heading', { name }).waitFor();

  let stops = 0;
  do {
    await page.keyboard.press('Tab');
    // Ends at the first stop outside the products, which is counted as well.
    stops++;
  } while (await goods.evaluate((box) => box.contains(document.activeElement)));
  // The stepper, the units, a stock text that is cut short, and the cart.
  expect(stops).toBeLessThanOrEqual(6);
});

const focusedProduct = (page: Page) =>
  page.evaluate(() => document.activeElement?.closest('article')?.querySelector('h3')?.textContent.replace(/\s/g, ' '));

test('the focus stays on its product while others come in above it, and Tab goes on from there', async () => {
  const page = await shop.openRegister('akosua');
  const { keyboard } = page;
  const goods = page.getByRole('region', { name: 'Products' });
  await page.getByRole('radio', { name: 'All', exact: true }).focus();
  for (const key of ['Tab', 'ArrowDown', 'ArrowLeft']) await keyboard.press(key);
  const name = await focusedProduct(page);
  // A copy of a real product fills the columns that matter. Only what has to be its own is
  // replaced.
  const model = await shop.cloud.row('products', demoProductId('NP-101'));
  const newcomer = { id: crypto.randomUUID(), name: 'Aniseed 50 g', sku: 'NP-900', barcode: null };
  await shop.cloud.change('products', 'create', { ...model, ...newcomer });
  await syncByKey(page);
  await goods.getByRole('heading', { name: newcomer.name }).waitFor();
  expect(await focusedProduct(page)).toBe(name);

  // The wheel scrolls whatever lies under the pointer.
  await goods.hover();
  // Up to 4000 pixels in small steps, to carry the focused product far out of view.
  for (let step = 0; step < 20; step++) {
    await page.mouse.wheel(0, 200);
    await page.waitForTimeout(30);
  }
  await keyboard.press('Tab');
  // Tab has gone to the next control of the same product and not to one that happens to be in
  // view.
  expect(await focusedProduct(page)).toBe(name);
});

test('what scrolls into view takes over neither the focus nor a press of the product that was there', async () => {
  const page = await shop.openRegister('akosua', { viewport: { width: 390, height: 844 } });
  const goods = page.getByRole('region', { name: 'Products' });
  const scroll = async (by: number) => {
    for (let step = 0; step < 30; step++) {
      await page.mouse.wheel(0, by);
      await page.waitForTimeout(30);
    }
  };
  const first = goods.getByRole('button', { name: /^Add Baked beans/ });
  await first.hover();
  // The button stays down while the list scrolls away beneath it, and is let go over something
  // else.
  await page.mouse.down();
  await scroll(90);
  await page.mouse.up();
  expect(await focusedProduct(page)).toBe('Baked beans 400 g');
  await scroll(-90);
  await first.waitFor();
  const names = await goods.getByRole('heading').allInnerTexts();
  // A product that is kept for the sake of its focus must not be listed a second time.
  expect(names).toEqual([...new Set(names)]);
  // The phone's way into the cart is not there, so the press that was let go elsewhere added
  // nothing.
  expect(await page.getByRole('button', { name: 'Open cart' }).isVisible()).toBe(false);
});

test('two quick presses anywhere on a product add two of it, and no neighbour moves', async () => {
  const page = await shop.openRegister('akosua');
  const tiles = page.getByRole('region', { name: 'Products' }).getByRole('article');
  // The position and size of every tile as one text, so that the smallest shift of any of them
  // shows.
  const places = () =>
    tiles.evaluateAll((all) => all.map((tile) => JSON.stringify(tile.getBoundingClientRect())).join('\n'));
  const before = await places();
  const press = async (name: string, across: number, down: number) => {
    const box = (await tiles.filter({ hasText: name }).boundingBox())!;
    // The first press changes the tile's controls under the pointer, and the second must still add
    // and not hit one of them.
    await page.mouse.dblclick(box.x + across * box.width, box.y + down * box.height);
    const quantity = page.getByRole('button', { name: `Qty ${name}` });
    await expect.poll(() => quantity.innerText(), { message: `${name} at ${across}, ${down}` }).toBe('2');
    await expect.poll(places).toBe(before);
    await page.getByRole('button', { name: `Remove ${name}` }).click();
    // The next round may only start once the tile is back in its first state, or it would not
    // count from zero.
    await tiles.getByRole('button', { name: `Decrease ${name}` }).waitFor({ state: 'detached' });
  };
  for (const down of [0.15, 0.5, 0.85])
    for (const across of [0.1, 0.5, 0.9]) await press('Bread flour 50 kg', across, down);
  // Its price opens the units that it is sold in.
  for (const down of [0.15, 0.5]) await press('Cola 350 ml', 0.5, down);
});

test('a phone opens a long cart at its newest line', async () => {
  const page = await shop.openRegister('akosua', { viewport: { width: 390, height: 844 } });
  for (let n = 101; n <= 112; n++) await scan(page, `NP-${n}`);
  // All twelve scans have to be in before the cart is opened, or the last line would not yet be
  // the newest.
  await cartOf(page).getByText('12 items').waitFor();
  await page.getByRole('button', { name: 'Open cart' }).click();
  const newest = page
    .getByRole('list', { name: 'Cart lines' })
    .getByRole('button', { name: /^Increase/ })
    .last();
  const isInSight = (button: Element) => {
    const { x, y, width, height } = button.getBoundingClientRect();
    // Asks what is really on top at the button's middle. A line that is scrolled away or covered
    // fails, and an icon inside the button counts as the button.
    return button.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  };
  await expect.poll(() => newest.evaluate(isInSight)).toBe(true);
});

test('a phone reaches its cart from the bar, and scans there too', async () => {
  const page = await shop.openRegister('akosua', { viewport: { width: 390, height: 844 } });
  await page.getByRole('button', { name: 'Increase Baked beans 400 g' }).click();
  await page.getByRole('button', { name: 'Increase Tin' }).click();
  await page.getByRole('button', { name: 'Done' }).click();
  // The cart's total already shows in the bar, before the cart is opened.
  await cartOf(page).getByText('Total: ₵18.00').waitFor();
  await page.getByRole('button', { name: 'Open cart' }).click();
  await page.getByRole('button', { name: 'Remove Baked beans 400 g' }).click();
  await page.getByText('Ready for the next sale').waitFor();
  // The cart is open and empty at this point, and a scan still has to reach it.
  await scan(page, 'NP-110');
  await page.getByRole('button', { name: 'Remove Bread flour 50 kg' }).waitFor();
});

test('the big button adds one of what nobody chose, but not of what was just taken out', async () => {
  const page = await shop.openRegister('akosua');
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('Increase Baked beans 400 g').click();
  await button('Add 1 tin').click();
  await button('Remove Baked beans 400 g').waitFor();
  // The cart now has a button of the same name, and the product's own comes first on the page.
  await button('Increase Baked beans 400 g').first().click();
  await button('Add 1 tin').click();
  // Two tins at 18.00: the big button has added one more although a tin was already in the cart.
  await expectTotal(page, '36.00');
  await button('Increase Baked beans 400 g').first().click();
  await button('Decrease Tin').click();
  await button('Decrease Tin').click();
  // The tins were taken from 2 down to 0 on purpose, so the button now only closes and doesn't put
  // one back.
  await button('Done').click();
  await page.getByText('Ready for the next sale').waitFor();
});

test('a second tab shows the stock that the first one has sold', async () => {
  const first = await shop.openRegister('akosua');
  // Both tabs belong to the same context and so share the device's storage.
  const second = await first.context().newPage();
  await second.goto('/store');
  await typePasscode(second, DEMO_PEOPLE.akosua.passcode);
  const beans = (stock: string) =>
    second.getByRole('button', { name: `Add Baked beans 400 g, ₵18.00, ${stock} in stock` }).waitFor();
  await beans('7 tins');

  await addToCart(first, 'Baked beans 400 g');
  await payCash(first);
  // The second tab is neither reloaded nor touched and has to learn of the sale by itself.
  await beans('6 tins');
});
