/*
 * Follows an outlet from its creation to its first sale, mixing steps on screen with direct reads
 * and writes in the test cloud. In the first test the owner's page sets up the outlet, its price
 * and a cashier, and then a separate till signs in as that cashier and sells. The helpers build on
 * each other: the outlet must exist before it can be stocked, priced or staffed. The second test
 * covers the shorter way in from the home page and the guard on a trade outlet.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { DEMO_OUTLETS } from '#tests/cloud.ts';
import { addToCart, finishSale, goTo, openPayment, press, sees, typePasscode } from '#tests/steps.ts';
import { goOffline, goOnline, useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum' });

const RICE = 'Perfumed rice 1 kg';
const EFUA = { phone: '0244000111', passcode: '135790' };

/** Detours and a lost network cost her nothing typed. */
async function addAndSetUpBantama(page: Page) {
  await page.getByRole('textbox', { name: 'Outlet name' }).fill('Bantama');
  for (const name of ['Use selected outlet phone number', 'Standalone', 'Next']) await press(page, name);
  await sees(page, 'Copy what another outlet sells');
  await press(page, 'Next');
  await sees(page, 'Link existing warehouses');
  await press(page, 'Next');
  await press(page, 'Create outlet');
  await sees(page, '"Bantama" is ready');

  await press(page, 'Guided setup');
  await page.getByRole('textbox', { name: 'Store Email' }).fill('bantama@example.com');
  await page.getByRole('button', { name: /^Products\./ }).click();
  // A detour in the middle of the setup: the email typed above must still be there on return, as
  // the stored row shows after the save.
  await press(page, 'Import products');
  await page.getByRole('heading', { name: 'Bulk upload' }).waitFor();
  await press(page, 'Go back');
  await page.getByRole('button', { name: /^Payments\./ }).click();
  await page.getByRole('switch', { name: 'Visa / Mastercard' }).check();
  // A second detour, this time left by the browser's Back. The card switch must still be on for
  // the summary to read "Cash, Visa / Mastercard".
  await press(page, 'Create supplier');
  await page.waitForURL('**/suppliers/new*');
  await page.goBack();
  await press(page, 'Continue');
  await sees(page, 'Cash, Visa / Mastercard');

  // The connection drops while nothing is saved yet, so the save below also proves that the draft
  // outlived it.
  await goOffline(page);
  await sees(page, 'Connect to the internet to refresh or save this.');
  await goOnline(page);
  await press(page, 'Save outlet');
  await sees(page, 'Outlet settings saved.');
  const [store] = await shop.cloud.rows('stores', { name: 'Bantama' });
  expect(store.email).toBe('bantama@example.com');
  const [settings] = await shop.cloud.rows('store_settings', { store_id: store.id });
  // Cash was never switched on here, so it comes with the outlet; the card tender is stored as
  // "card".
  expect(settings.pos_payment_methods.methods).toEqual(['cash', 'card']);

  const name = page.getByRole('textbox', { name: 'Outlet Display Name' });
  // One letter is too short a name. The save is pressed from the Tax tab, and the next fill needs
  // the name field in view, so the refusal must lead back to it.
  await name.fill('B');
  await page.getByRole('tab', { name: 'Tax' }).click();
  await press(page, 'Save outlet');
  await name.fill('Bantama');
  await page.getByRole('tab', { name: 'Tax' }).click();
  await press(page, 'Turn on EVAT');
  await press(page, 'Save outlet');
  // Discard goes away once nothing is left unsaved. Without this wait the caller could move on in
  // the middle of the save.
  await page.getByRole('button', { name: 'Discard' }).waitFor({ state: 'hidden' });
  return store.id as string;
}

async function priceRiceAtBantama(page: Page, price: string) {
  const [rice] = await shop.cloud.rows('products', { name: RICE });
  // The address carries the product's id, which is read from the cloud because only the name is
  // known here.
  await goTo(page, `/merchant/catalog-listings?product=${rice.id}`);
  await page.getByRole('group', { name: 'Bantama' }).first().getByRole('textbox').fill(price);
  // What is typed must outlive its row's scrolling away.
  await page.getByRole('searchbox', { name: 'Search products' }).scrollIntoViewIfNeeded();
  // Seeing the first item shows that the list has scrolled back to its top, away from the row just
  // edited.
  await page.getByRole('list', { name: 'Products' }).locator('[aria-posinset="1"]').waitFor();
  await press(page, 'Save branch listings');
  await sees(page, 'Store listings updated');
}

async function hireEfuaAtBantama(page: Page) {
  await goTo(page, '/merchant');
  await page.getByRole('button', { name: 'Open outlet Bantama' }).click();
  // The people page opened next belongs to the current outlet, so the switch has to finish first.
  await page.waitForURL((url) => !url.pathname.startsWith('/merchant'));
  await goTo(page, '/users');
  await press(page, 'Add member');
  await page.getByRole('textbox', { name: 'Phone number' }).fill(EFUA.phone);
  await press(page, 'Continue');
  await page.getByLabel('First name').fill('Efua');
  await page.getByLabel('Last name').fill('Sarpong');
  // Exact, because "Confirm passcode" contains the same word.
  await page.getByLabel('Passcode', { exact: true }).fill(EFUA.passcode);
  await page.getByLabel('Confirm passcode').fill(EFUA.passcode);
  await press(page, 'Create member');
  // The job is given in a second step, after the member has been created.
  await press(page, 'Choose their job');
  await page.getByRole('radio', { name: /^Cashier/ }).click();
  await press(page, 'Save');
  await sees(page, 'Efua Sarpong is now Cashier');
  await press(page, 'OK');
}

/** A new outlet's shelves are empty. */
async function stockRice(store_id: string) {
  const [floor] = await shop.cloud.rows('inventory_locations', { store_id, location_type: 'floor' });
  const [rice] = await shop.cloud.rows('products', { name: RICE });
  // A recount on an empty shelf, so a change of 10 leaves ten in stock.
  const count = { location_id: floor.id, product_id: rice.id, adjustment_type: 'recount', quantity_change: 10 };
  const owner = await shop.cloud.signIn('abena');
  // The header names the outlet, as the owner signs in with another one. Checking the status here
  // makes a refused count fail at once and not later as a missing product at the till.
  expect((await owner.call('POST', '/inventory/adjust', count, { 'X-Store-Id': store_id })).status).toBe(200);
}

test('a new cashier sells at a new outlet with its taxes, tenders and prices, until she is suspended', async () => {
  const office = await shop.openAs('abena', '/merchant/outlets/create');
  const store_id = await addAndSetUpBantama(office);
  await stockRice(store_id);
  await priceRiceAtBantama(office, '24.00');
  // Last of the office steps, because the page must stay on the new member for the suspension at
  // the end.
  await hireEfuaAtBantama(office);

  const till = await shop.openTill('/auth/login');
  await till.getByRole('textbox', { name: 'Mobile number' }).fill(EFUA.phone);
  await till.keyboard.press('Enter');
  await typePasscode(till, EFUA.passcode);
  await till.waitForURL('**/store');
  await addToCart(till, RICE);
  await openPayment(till);
  const tenders = till.getByRole('button', { name: /Works offline|Requires internet/ });
  // Exactly the two tenders chosen during setup, in that order and no others.
  expect(await tenders.allInnerTexts()).toEqual([expect.stringMatching(/^Cash/), expect.stringMatching(/^Card/)]);
  await press(till, 'Complete sale');
  await finishSale(till);
  // Polled, since the rows may reach the cloud only after the till has finished the sale.
  const inCloud = (table: 'sales' | 'fiscal_events') => expect.poll(() => shop.cloud.rows(table, { store_id }));
  // The price of 24.00 already contains the tax: 2000 net plus 20 percent, 400, makes 2400 cents.
  // The total also shows that the outlet's own price was used.
  await inCloud('sales').toMatchObject([{ total_cents: 2400, tax_cents: 400, payment_method: 'cash' }]);
  await inCloud('fiscal_events').toMatchObject([{ doc_type: 'sale', mode: 'simulator' }]);

  await office.getByRole('button', { name: /Suspend access/ }).click();
  await press(office, 'Suspend');
  // The till is not touched between the suspension and this message, so the news has to reach it
  // by itself.
  await sees(till, 'Access Suspended');
  await press(till, 'OK');
  await till.waitForURL('**/auth/login');
});

test('an outlet added from the home sells what its neighbour does; a trade outlet does not become a shop unasked', async () => {
  const page = await shop.openAs('abena', '/merchant');
  for (const name of ['Add outlet', 'Yes, Continue', 'Continue']) await press(page, name);
  await sees(page, 'Copy what another outlet sells');
  await page.getByLabel('Store name', { exact: true }).fill('Suame');
  await page.getByLabel('Address', { exact: true }).fill('Container opposite Total');
  await page.getByLabel('Town/Area', { exact: true }).fill('Kasoa');
  await press(page, 'Standalone');
  await press(page, 'Create store');
  await page.waitForURL('**/business-verification');
  // Sorted, because the rows of two outlets need not come back in the same order.
  const soldAt = async (store_id: string) =>
    (await shop.cloud.rows('store_products', { store_id, is_active: 1 })).map((row) => row.product_id).sort();
  const [suame] = await shop.cloud.rows('stores', { name: 'Suame' });
  expect(await soldAt(suame.id)).toEqual(await soldAt(DEMO_OUTLETS.adum.id));

  await press(page, 'Continue setup');
  await press(page, 'Skip for now');
  // Waits for the step to be drawn, since counting does not wait and a zero on an empty page would
  // prove nothing.
  await page.getByRole('radio').first().waitFor();
  expect(await page.getByText('Where do you operate?').count()).toBe(0);

  await goTo(page, `/merchant/merchant-hub/outlets?storeId=${DEMO_OUTLETS.adum.id}`);
  await press(page, 'Retail (B2C)');
  await press(page, 'Save outlet');
  // Saving with Retail chosen must first raise a question. This answer keeps the outlet as it was,
  // so the stored target is still only "b2b".
  await press(page, 'Keep it wholesale');
  expect(await shop.cloud.row('stores', DEMO_OUTLETS.adum.id)).toMatchObject({ target: ['b2b'] });
});
