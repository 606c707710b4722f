/*
 * Follows customers between the page and the cloud: added and paid for offline, seen by a rep,
 * lent to a rep by a cover, and imported from a file. The pages are driven as a user would, while
 * the cloud is read or changed directly to check a result or to play the manager. A change made in
 * the cloud reaches an open page through a sync, so the cover test asks for one after each change.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { goTo, press, sees, syncByKey } from '#tests/steps.ts';
import { goOffline, goOnline, useShop } from '#tests/till.ts';
import { DEMO_PEOPLE, demoCustomerId } from '../cloud/demo/business.ts';

const shop = useShop({ abena: 'adum', yaw: 'adum' });
const inCloud = (name: string) => shop.cloud.cloud.db.find('customers', { name });
/**
 * The exact match keeps a short label such as Name from also matching a longer one that contains
 * it.
 */
const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true });

test('offline, a customer is added, edited and pays; the cloud then has the same', async () => {
  const page = await shop.openAs('abena', '/customer/nobody');
  await sees(page, 'Customer not found');
  await goTo(page, '/customers');
  await press(page, 'Add customer');
  await goOffline(page);
  await field(page, 'Name').pressSequentially('Esi Boateng');
  // This number belongs to a customer who is already there, and the duplicate has to be found
  // while offline, so from data the page holds itself.
  await field(page, 'Phone').pressSequentially('0244812717');
  await sees(page, 'A customer with this phone number already exists.');
  await field(page, 'Phone').fill('0551234567');
  await field(page, 'Town').fill('Tafo');
  await page.keyboard.press('Enter');
  await sees(page, 'Customer saved');

  await press(page, 'Edit');
  // An emptied town must arrive in the cloud as null, not as an empty string, which the check
  // after going online looks for.
  await field(page, 'Town').fill('');
  await press(page, 'Save');
  await sees(page, 'Customer updated');

  await page.getByRole('button', { name: /^Record payment/ }).click();
  await page.getByLabel('Payment amount').pressSequentially('25');
  await press(page, 'Next');
  await press(page, 'Continue');
  await page.getByRole('dialog').getByRole('button', { name: 'Record payment' }).click();
  await sees(page, 'Money recorded on the customer account.');
  await press(page, 'Done');
  await page.getByRole('tab', { name: 'Credit' }).click();
  // The new customer owed nothing, so a payment of 25 leaves them 2,500 cents in credit, which the
  // cloud later stores as -2500.
  await page.getByRole('img', { name: 'Reduces due ₵25.00' }).waitFor();
  expect(await page.getByText(/pay_key|View order/).count()).toBe(0);

  await goOnline(page);
  // Polled because the offline changes are sent some time after the line returns. The creation,
  // the edit and the payment must all have arrived for the three fields to match, with 0551234567
  // stored in its international form.
  await expect
    .poll(() => inCloud('Esi Boateng'))
    .toMatchObject({ town: null, phone: '+233551234567', credit_balance_cents: -2500 });

  await press(page, 'Order');
  await page.getByRole('searchbox', { name: 'Search products' }).waitFor();
  // The name may also stand in hidden parts of the page, so only a visible one proves that the
  // order was opened for this customer.
  await page.getByText('Esi Boateng').filter({ visible: true }).first().waitFor();
});

test('a rep opens their own book, the pool without its money, and nothing else, also by a typed address', async () => {
  const page = await shop.openAs('yaw', '/customer-lookup');
  await sees(page, 'Mama Adwoa Provisions');
  expect(await page.getByText('Kofi Asante').count()).toBe(0);
  await goTo(page, `/customer/${demoCustomerId('walkin')}`);
  await sees(page, 'Customer not found');
  // The address asks for the credit tab and the payment dialog at once. A customer in the pool
  // opens, but neither may appear until somebody looks after them.
  await goTo(page, `/customer/${demoCustomerId('kofi')}?tab=credit&recordPayment=1`);
  await sees(page, 'Nobody looks after this customer yet.');
  expect(
    await page
      .getByText(/Record payment|Purchases/)
      .filter({ visible: true })
      .count(),
  ).toBe(0);
  await press(page, 'Assign to me');
  await sees(page, 'Assigned to you — now in Mine');
});

test("a colleague's customer opens for a rep only while a cover lasts", async () => {
  const manager = await shop.cloud.signIn('kwabena');
  const path = `/stores/${manager.storeId}/customers/${demoCustomerId('efua')}`;
  // Giving Efua to the manager first makes her a colleague's customer, so the rep's later access
  // can come only from the cover.
  await manager.succeed('POST', `${path}/transfer`, { to_owner_id: manager.userId });
  const page = await shop.openAs('yaw', `/customer/${demoCustomerId('efua')}?tab=credit`);
  await sees(page, 'Customer not found');

  const { data: cover } = await manager.succeed('POST', `${path}/covers`, { rep_user_id: DEMO_PEOPLE.yaw.id });
  // The cover was made in the cloud behind the page's back, and the page that said not found must
  // turn into the customer once it has synced.
  await syncByKey(page);
  await page.getByRole('button', { name: /^Record payment/ }).waitFor();
  await goTo(page, `/customer-lookup?book=covering:${manager.userId}`);
  await page.getByRole('button', { name: 'Customer book scope, Covering Kwabena Owusu' }).waitFor();

  await manager.succeed('POST', `${path}/covers/${cover.id}/end`, {});
  await syncByKey(page);
  // The page stood on the book of the covered colleague. When the cover ends it must fall back to
  // a list the rep may see, not stay on the lost one.
  await sees(page, 'Mama Adwoa Provisions');
  await goTo(page, `/customer/${demoCustomerId('efua')}?tab=credit&recordPayment=1`);
  await page.getByText('Customer not found').filter({ visible: true }).waitFor();
  expect(
    await page
      .getByText(/Efua|Record payment/)
      .filter({ visible: true })
      .count(),
  ).toBe(0);
});

test('5,000 rows are imported with a count, a bad row is named, and the list finds them', async () => {
  const page = await shop.openAs('abena', '/customers');
  const choose = (name: string, text: string) =>
    page.locator('input[type=file]').setInputFiles({ name, mimeType: 'text/csv', buffer: Buffer.from(text) });
  await press(page, 'Import');
  // The type given to the browser is text/csv, so the refusal has to come from the name or the
  // content and not from that type.
  await choose('book.xlsx', 'PK\x03\x04\0');
  await sees(page, 'This is not a CSV file.');
  await goOffline(page);
  // The numbers lack their leading zero, as a spreadsheet leaves them. Row 0 gets 551100001 and
  // row 4999 gets 551105000, which the search at the end types as 055 110 5000.
  const rows = Array.from({ length: 5000 }, (_, index) => `Shop ${index};0${551100001 + index};Tafo`);
  // The separator is a semicolon and the headings are not the app's own field names, so both have
  // to be recognised. Kofi's phone number is the one row that must be reported.
  await choose('book.csv', ['Customer;Mobile;City', 'Kofi Asante;0244812717;', ...rows].join('\n'));
  await sees(page, 'Match the columns');
  await press(page, 'Next');
  await sees(page, 'Already exists as existing customer "Kofi Asante"');
  await page.getByRole('button', { name: /^Import [\d,]+ customers/ }).click();
  // The first digit may not be 0, so this passes only when the count is seen while it moves,
  // before the import is finished.
  await sees(page, /^[1-9][\d,]* of [\d,]+$/);
  await page.getByText(/^[\d,]+ customers imported/).waitFor();
  await press(page, 'Done');
  await sees(page, 'Shop 0');
  await page.getByRole('searchbox').fill('055 110 5000');
  await sees(page, 'Shop 4999');
});
