/*
 * Has one person work for two businesses and checks which business or outlet each new row lands
 * in, and what each window shows. `WRITES` makes records through the pages under a given name, and
 * `businessesOf` looks for that name in the same tables, so its keys must be table names of the
 * cloud. The later tests open several windows in one browser context: the choice of business
 * belongs to a window, while the open outlet is shared. Each test opens the second business before
 * its first page.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { DEMO_BUSINESS, DEMO_OUTLETS, demoProductId } from '#tests/cloud.ts';
import { openSecondBusiness, SPICES } from '#tests/second-business.ts';
import { addToCart, finishSale, goTo, lockOf, openPayment, press, sees, unlockAs } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum' });
const { adum, tafo } = DEMO_OUTLETS;
/**
 * Exact, since 'Name' would otherwise match 'Warehouse Name' too.
 */
const fill = (page: Page, name: string, text: string) => page.getByRole('textbox', { name, exact: true }).fill(text);
/**
 * Screens visited earlier may remain in the document, hidden, so the first visible match is taken.
 */
const choose = (page: Page, text: string | RegExp) => page.getByText(text).filter({ visible: true }).first().click();

/** What is made under a name on each page, and there alone. */
const WRITES = {
  async suppliers(page: Page, name: string, path = '/merchant/suppliers/new') {
    await goTo(page, path);
    await fill(page, 'Name', name);
    await press(page, 'Save supplier');
    await sees(page, 'Supplier saved');
  },
  async inventory_locations(page: Page, name: string) {
    await goTo(page, '/merchant/warehouses/create');
    await fill(page, 'Warehouse Name', name);
    await press(page, 'Create Warehouse');
    // Leaving the form is the sign that the warehouse was made; without this wait the next page
    // could be opened too soon.
    await page.waitForURL((url) => !url.pathname.endsWith('/create'));
  },
  async institutions(page: Page, name: string) {
    await goTo(page, '/merchant/institutions');
    await press(page, 'New');
    await fill(page, 'Name', name);
    await fill(page, 'Slug', name);
    await press(page, 'Create');
    await page.getByRole('dialog').waitFor({ state: 'hidden' });
  },
  async price_books(page: Page, name: string) {
    await goTo(page, '/merchant/price-books');
    await press(page, 'New price book');
    await fill(page, 'Name', name);
    await press(page, 'Save');
    // The button bears the new book's name, so pressing it waits until the book is listed.
    await press(page, `Open prices for ${name}`);
  },
  // The default address is the Control Centre's; the till's '/partners/create' can be given
  // instead, as the labels used here are the same there.
  async partners(page: Page, name: string, path = '/merchant/partners/create') {
    await goTo(page, path);
    await fill(page, 'Name', name);
    await press(page, 'Save partner');
    await page.getByRole('tab', { name: 'Members' }).waitFor();
  },
};

/**
 * Looks the name up in the tables side by side and maps each table to the business of the row
 * found, as in { suppliers: id, partners: id }. A table without such a row is left out, so the
 * comparison with `everywhere` fails. Of several rows the last would count, so a name must be new
 * for each round.
 */
async function businessesOf(name: string): Promise<Record<string, string>> {
  const tables = Object.keys(WRITES);
  const rows = await Promise.all(tables.map((table) => shop.cloud.rows(table, { name })));
  return Object.fromEntries(rows.flatMap((found, at) => found.map((row) => [tables[at], row.merchant_id])));
}

const everywhere = (merchantId: string) => Object.fromEntries(Object.keys(WRITES).map((table) => [table, merchantId]));

test('with two businesses of two outlets each, everything lands where its owner stands', async () => {
  openSecondBusiness(shop.cloud);
  const page = await shop.openAs('abena', '/merchant');
  for (const { id, name } of [SPICES, DEMO_BUSINESS]) {
    await goTo(page, '/merchant');
    await page.getByRole('group', { name: 'Business' }).getByRole('button', { name }).click();
    for (const write of Object.values(WRITES)) await write(page, `From ${name}`);
    // The name carries the business, so rows of the first round can't pass for those of the
    // second.
    expect(await businessesOf(`From ${name}`)).toEqual(everywhere(id));
  }

  // The Control Centre stays with the other business, and the till with its own.
  await goTo(page, '/merchant');
  await page.getByRole('group', { name: 'Business' }).getByRole('button', { name: SPICES.name }).click();
  await choose(page, 'Back to the till');
  await WRITES.partners(page, 'Adum Hotel', '/partners/create');
  await goTo(page, '/store/field-stock');
  await page.getByRole('button', { name: 'Create Van Inventory' }).first().click();
  await fill(page, 'Name', 'Adum van 4');
  await press(page, 'Create');
  await page.getByRole('dialog').waitFor({ state: 'hidden' });
  // Both were made from the till's own pages, so they belong to its business and outlet although
  // the Control Centre was switched just before.
  expect(await shop.cloud.rows('partners', { name: 'Adum Hotel' })).toMatchObject([{ merchant_id: DEMO_BUSINESS.id }]);
  expect(await shop.cloud.rows('inventory_locations', { name: 'Adum van 4' })).toMatchObject([{ store_id: adum.id }]);
  await goTo(page, '/merchant');
  await page.getByRole('heading', { name: SPICES.name }).waitFor();

  // What is opened from the till is about its business, and the guided set-up about the outlet that it sets up.
  await choose(page, 'Back to the till');
  await press(page, 'More');
  await choose(page, 'Partners');
  await choose(page, 'Price books');
  // This book was made in the loop above; finding it shows that the list is of the till's
  // business, not of the one last chosen in the Control Centre.
  await page.getByRole('button', { name: `Open prices for From ${DEMO_BUSINESS.name}` }).waitFor();
  // The address names Tafo while the till stands at Adum, so the new depot shows which of the two
  // the set-up obeys.
  await goTo(page, `/merchant/merchant-hub/outlets?storeId=${tafo.id}&wizard=1`);
  await page.getByRole('button', { name: /^Warehouse\./ }).click();
  await press(page, 'Create warehouse');
  await fill(page, 'Warehouse Name', 'Tafo depot');
  await press(page, 'Create Warehouse');
  await page.getByRole('button', { name: /^Warehouse\. .*Tafo depot/ }).waitFor();
  const [depot] = await shop.cloud.rows('inventory_locations', { name: 'Tafo depot' });
  expect(shop.cloud.cloud.db.where('outlet_warehouses', { location_id: depot.id })).toMatchObject([
    { store_id: tafo.id },
  ]);
});

test('two windows work for a business each, also after a reload and beside a new window', async () => {
  openSecondBusiness(shop.cloud);
  const first = await shop.openAs('abena', '/merchant');
  const choice = (page: Page, name: string) =>
    page.getByRole('group', { name: 'Business' }).getByRole('button', { name });
  const menu = (page: Page) => page.getByRole('navigation', { name: 'Workspace' });
  // The heading, the menu and the pressed button must agree. The waits come first, so that the
  // other name is counted once the page has changed.
  async function says(page: Page, { name }: { name: string }, other: { name: string }) {
    await page.getByRole('heading', { name, exact: true }).waitFor();
    await menu(page).getByText(name, { exact: true }).first().waitFor();
    expect(await menu(page).getByText(other.name, { exact: true }).count()).toBe(0);
    expect(await choice(page, name).getAttribute('aria-pressed')).toBe('true');
  }
  await choice(first, DEMO_BUSINESS.name).click();
  await says(first, DEMO_BUSINESS, SPICES);
  const second = await first.context().newPage();
  await second.goto('/merchant');
  await unlockAs(second, 'abena');
  await choice(second, SPICES.name).click();
  await says(second, SPICES, DEMO_BUSINESS);

  // Both windows have chosen before either writes, so a choice shared between them would send the
  // first supplier to the wrong business.
  for (const [page, business, other] of [
    [first, DEMO_BUSINESS, SPICES],
    [second, SPICES, DEMO_BUSINESS],
  ] as const) {
    await WRITES.suppliers(page, `Windows of ${business.name}`);
    await goTo(page, '/merchant');
    await says(page, business, other);
    await page.reload();
    await unlockAs(page, 'abena');
    await says(page, business, other);
    const [supplier] = await shop.cloud.rows('suppliers', { name: `Windows of ${business.name}` });
    expect(supplier.merchant_id).toBe(business.id);
  }

  // The till is the device's: the way back to it names the outlet that another window has opened.
  await goTo(second, '/store-selection');
  await second.getByRole('button', { name: `Open ${SPICES.outlets.bantama.name}` }).click();
  await press(second, 'Download');
  // The first window is neither touched nor reloaded here, so it has to learn of the new outlet by
  // itself.
  await menu(first).getByRole('button', { name: 'Back to the till' }).getByText(SPICES.outlets.bantama.name).waitFor();
  await says(first, DEMO_BUSINESS, SPICES);
});

test('a tab that opens an outlet of the other business takes the other tabs there, those with half-typed work later', async () => {
  openSecondBusiness(shop.cloud);
  const tab = await shop.openRegister('abena');
  const office = await tab.context().newPage();
  await office.goto('/merchant/suppliers/new');
  await unlockAs(office, 'abena');
  await fill(office, 'Name', 'Half typed');
  const desk = await tab.context().newPage();
  await desk.goto('/product/create');
  await unlockAs(desk, 'abena');
  await fill(desk, 'Product name', 'Half typed');
  const third = await tab.context().newPage();
  await third.goto('/store-selection');
  await unlockAs(third, 'abena');
  await third.getByRole('button', { name: `Open ${SPICES.outlets.bantama.name}` }).click();
  await press(third, 'Download');

  // Nothing is typed in this tab, so it shows the new outlet's lock without being touched.
  const lock = lockOf(tab, 'abena');
  await lock.getByText(SPICES.outlets.bantama.name).waitFor();
  for (const [page, name] of [
    [office, 'Name'],
    [desk, 'Product name'],
  ] as const) {
    // The typed text is still there after the outlet has changed elsewhere; leaving the form lets
    // the change through, and the lock appears.
    expect(await page.getByRole('textbox', { name, exact: true }).inputValue()).toBe('Half typed');
    await goTo(page, `/product/${demoProductId('NP-101')}`);
    await lockOf(page, 'abena').getByText(SPICES.outlets.bantama.name).waitFor();
  }
});

test('a receipt stays on the screen while another tab opens an outlet elsewhere, and Back leads to no prices of the last one', async () => {
  openSecondBusiness(shop.cloud);
  // Opens a product page at the first outlet, so the tab has an earlier screen that could still
  // hold its prices.
  const till = await shop.openAs('abena', `/product/${demoProductId('NP-101')}/units`);
  await till.getByRole('button', { name: 'Save units' }).waitFor();
  await goTo(till, '/store');
  await addToCart(till, 'Perfumed rice 1 kg');
  await openPayment(till);
  await till.getByRole('textbox', { name: 'Amount received' }).fill('100');
  await press(till, 'Complete sale');
  await sees(till, 'Sale complete');

  const other = await till.context().newPage();
  await other.goto('/store-selection');
  await unlockAs(other, 'abena');
  await other.getByRole('button', { name: `Open ${SPICES.outlets.bantama.name}` }).click();
  await press(other, 'Download');
  await other.getByRole('heading', { name: 'Offline snapshot ready' }).waitFor();
  await other.waitForURL((url) => url.pathname !== '/store-selection');

  await sees(till, 'Sale complete');
  // Finishing the sale ends the hold: the tab then locks for the outlet opened elsewhere.
  await finishSale(till);
  await lockOf(till, 'abena').getByText(SPICES.outlets.bantama.name).waitFor();
  await unlockAs(till, 'abena');
  await goTo(till, `/product/${demoProductId('NP-101')}/units`);
  // The address is the one opened at the start; at the new outlet it must give this message and no
  // form.
  await sees(till, 'This outlet does not have this product');
  expect(await till.getByRole('button', { name: 'Save units' }).count()).toBe(0);
});
