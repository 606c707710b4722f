/*
 * Sells at the register in many ways, by mouse, keys, touch, offline, on two tills and through a
 * sudden death of the page, and then checks what the cloud holds. Each test calls watchCloud
 * before its first sale, so sales and stock are compared as differences from that moment. Customer
 * balances are compared as absolute figures, so each test needs the customers to start from their
 * demo balances. Cloud figures are in cents and are polled where they depend on a sync.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { DEMO_OUTLETS, DEMO_PEOPLE, demoCustomerId, demoProductId } from '#tests/cloud.ts';
import {
  addToCart,
  chooseCustomer,
  chooseTender,
  finishSale,
  goTo,
  openPayment,
  payCash,
  press,
  scan,
  sees,
  signIn,
  typePasscode,
} from '#tests/steps.ts';
import { goOffline, goOnline, useShop } from '#tests/till.ts';
import { barcodeOf, demoGood } from '../cloud/demo/goods.ts';

/**
 * Both people belong to the same outlet, so the test with two tills draws on one stock.
 */
const shop = useShop({ akosua: 'adum', kwabena: 'adum' });

/** ₵32.00 and ₵42.00; the floor holds 240 and 144. */
const RICE = 'Perfumed rice 1 kg';
const OIL = 'Vegetable oil 1 L';

/** What the cloud has gained since this was called. */
async function watchCloud() {
  const store_id = DEMO_OUTLETS.adum.id;
  // Remembering ids instead of a count lets the new sales themselves be picked out and compared.
  const before = new Set((await shop.cloud.rows('sales')).map(({ id }) => id));
  // A product may have several balance rows at the outlet, so they are added up; with no rows the
  // sum is 0.
  const stockOf = async (sku: string): Promise<number> =>
    (await shop.cloud.rows('inventory_balances', { store_id, product_id: demoProductId(sku) })).reduce(
      (sum, row) => sum + row.quantity_base,
      0,
    );
  const [rice, oil] = [await stockOf('NP-101'), await stockOf('NP-113')];
  return {
    /** Oldest first: method, total, tax, lines. */
    sales: async () =>
      (await shop.cloud.rows('sales'))
        .filter(({ id }) => !before.has(id))
        .toSorted((a, b) => a.created_at.localeCompare(b.created_at))
        .map((sale) => [sale.payment_method, sale.total_cents, sale.tax_cents, sale.items.length]),
    // Goods that left the shelf count as positive: 240 at the start and 236 now gives 4.
    taken: async () => ({ rice: rice - (await stockOf('NP-101')), oil: oil - (await stockOf('NP-113')) }),
    // The figures come back in the order of the keys. Above zero the customer owes money, below
    // zero the shop holds credit for them.
    async balances(...keys: string[]) {
      const customers = await Promise.all(keys.map((key) => shop.cloud.row('customers', demoCustomerId(key))));
      return customers.map((customer) => customer.credit_balance_cents);
    },
  };
}

/**
 * A locator is looked up afresh at each use, so it can be made before the dialog is open.
 */
const payment = (page: Page) => page.getByRole('dialog', { name: 'Payment' });
const emptyCart = (page: Page) => page.getByText('Ready for the next sale');

async function startSale(page: Page, goods: string[], customer?: string): Promise<void> {
  // Naming a product twice raises the quantity of its line; two bottles of oil are expected as one
  // line of 8400. Without a customer the sale belongs to a walk-in.
  for (const name of goods) await addToCart(page, name);
  if (customer) await chooseCustomer(page, customer);
}

test('the plain road: sign in, one product, cash, and the cloud has the sale', async () => {
  const cloud = await watchCloud();
  const page = await shop.openTill('/auth/login');
  await signIn(page);
  await addToCart(page, RICE);
  await openPayment(page);
  await payment(page).getByRole('radio', { name: '₵50 note' }).click();
  // A double click must complete the sale once; the single row expected from the cloud proves it.
  await payment(page).getByRole('button', { name: 'Complete sale' }).dblclick();

  const receipt = page.getByRole('dialog', { name: 'Sale complete' });
  expect(await receipt.getByRole('status', { name: 'Change' }).textContent()).toContain('18.00');
  await finishSale(page);
  await emptyCart(page).waitFor();
  // The tax is contained in the price and is a sixth of it, rounded to the cent: 3200 / 6 gives
  // 533. The ₵50 note less ₵32.00 gave the 18.00 of change.
  await expect.poll(cloud.sales).toEqual([['cash', 3200, 533, 1]]);
  await expect.poll(cloud.taken).toEqual({ rice: 1, oil: 0 });
});

test('a new till that loses its line at once knows its customers and tenders, prints soon after, and syncs later', async () => {
  const cloud = await watchCloud();
  const page = await shop.openTill('/auth/login');
  // The listener is set before signing in so that the event cannot be missed, and the promise is
  // awaited much later. It lives in the page, so a full reload in between would break it.
  const isWhole = page.evaluate(
    () => new Promise<void>((resolve) => addEventListener('workspace-up', () => resolve(), { once: true })),
  );
  const REST = '**/assets/at-work*';
  // While these requests fail, the till has what it needs to sell but not the later parts, such as
  // printing.
  await page.context().route(REST, (route) => route.abort());
  const partsOfSale = page.waitForResponse('**/assets/selling*.js');
  await signIn(page);
  // The response event comes before the body is complete. Going offline without waiting for the
  // end could cut off the very code that sells.
  await (await partsOfSale).finished();
  await page.context().setOffline(true);
  await startSale(page, [OIL], 'Kofi Asante');
  await openPayment(page);
  await chooseTender(page, 'Cheque');
  // The cheque field shows that another tender works without a network; the sale is then paid in
  // cash after all.
  await payment(page).getByRole('textbox', { name: 'Cheque number' }).waitFor();
  await chooseTender(page, 'Cash');
  await payment(page).getByRole('button', { name: 'Complete sale' }).click();
  await press(page, 'Print receipt');
  await sees(page, 'Printing is not on the device yet.');
  await finishSale(page);
  // A phone sells from there.
  await goTo(page, '/cart');
  await page.getByRole('heading', { name: 'Cart', exact: true }).waitFor();
  await press(page, 'Go back');

  await page.context().unroute(REST);
  await goOnline(page);
  // The till announces that the rest has loaded. Only then may the network go again, or printing
  // would still be absent.
  await isWhole;
  // The worker has not fetched the other screens.
  await page.context().setOffline(true);
  await addToCart(page, RICE);
  await openPayment(page);
  await payment(page).getByRole('button', { name: 'Complete sale' }).click();
  await press(page, 'Print receipt');
  // This opens offline, where the same button said before that printing was not on the device.
  await page.getByRole('dialog', { name: 'Set up a printer' }).waitFor();
  await goOnline(page);
  await expect.poll(async () => (await cloud.sales()).length).toBe(2);
});

test('by keyboard alone: scan, Enter, Enter, and the next scan starts the next sale', async () => {
  const cloud = await watchCloud();
  const page = await shop.openRegister('akosua');
  const code = (sku: string) => barcodeOf(demoGood(sku)) ?? '';
  const receipt = page.getByRole('dialog', { name: 'Sale complete' });
  async function scanAndOpen(sku: string, name: string) {
    await scan(page, code(sku));
    await page.getByRole('list', { name: 'Cart lines' }).getByText(name).waitFor();
    // The key goes down without coming up. A second down then arrives as a repeat of the held key,
    // which must not confirm the payment that the first one opened.
    await page.keyboard.down('Enter');
    await payment(page).waitFor();
    // A key that is still held takes no money.
    await page.keyboard.down('Enter');
    await page.keyboard.up('Enter');
  }
  // The goods must be on screen before the first scan, or the code might find no product.
  await page.getByRole('button', { name: /^Add / }).first().waitFor();

  await scanAndOpen('NP-101', RICE);
  // Nor does an item that is scanned too late.
  await scan(page, code('NP-113'));
  // The digits of the late scan must not become the amount received. The following Enter pays the
  // plain ₵32.00.
  await page.getByText('That looks like a barcode').waitFor();
  await page.keyboard.press('Enter');
  await receipt.waitFor();

  await scanAndOpen('NP-113', OIL);
  // ₵20 does not cover ₵42.00, and a walk-in may not owe the rest. The 0 typed afterwards turns it
  // into 200, so the change is 200 - 42 = 158.
  await page.keyboard.type('20', { delay: 100 });
  await page.keyboard.press('Enter');
  await payment(page).getByText('Partial payments are not allowed for this customer').waitFor();
  await page.keyboard.type('0', { delay: 100 });
  // Two presses sent together must still give one sale.
  await Promise.all([page.keyboard.press('Enter'), page.keyboard.press('Enter')]);
  expect(await receipt.getByRole('status', { name: 'Change' }).textContent()).toContain('158.00');

  await expect.poll(cloud.sales).toEqual([
    ['cash', 3200, 533, 1],
    ['cash', 4200, 700, 1],
  ]);
});

test('on a phone: the keypad, another tender, and back at the register', async () => {
  const cloud = await watchCloud();
  const page = await shop.openRegister('akosua', { viewport: { width: 390, height: 844 }, hasTouch: true });
  const search = page.getByRole('searchbox', { name: 'Search products' });
  await search.fill(RICE);
  await page.getByRole('button', { name: `Add ${RICE}` }).tap();
  await page.getByRole('button', { name: 'Open cart' }).tap();
  await page.getByRole('button', { name: 'Take payment' }).tap();
  const button = (name: string) => payment(page).getByRole('button', { name, exact: true });
  await button('Change method').tap();
  await chooseTender(page, 'Cash');
  // Delete takes back the 7, which leaves 40.5, and 40.50 - 32.00 is the 8.50 of change.
  for (const key of ['4', '0', '.', '7', 'Delete', '5']) await button(key).tap();
  expect(await payment(page).getByRole('status', { name: 'Change' }).textContent()).toContain('8.50');
  await button('Complete sale').tap();
  await finishSale(page);
  await search.waitFor();
  // The search that found the rice must be gone, so that the next customer starts with the full
  // list.
  expect(await search.inputValue()).toBe('');
  await expect.poll(cloud.sales).toEqual([['cash', 3200, 533, 1]]);
});

test('in the sheet: a customer is named for a part payment, a delivery asks for one, a sale is paused', async () => {
  const cloud = await watchCloud();
  const page = await shop.openRegister('akosua');
  const sheet = payment(page);
  // Enter takes the match, so the match has to be listed first. Waiting for the picker to go makes
  // sure that later keys reach the sheet beneath it.
  async function pick(title: string, name: string) {
    const picker = page.getByRole('dialog', { name: title });
    await picker.getByRole('searchbox').fill(name);
    await picker.getByRole('button', { name }).waitFor();
    await page.keyboard.press('Enter');
    await picker.waitFor({ state: 'detached' });
  }

  await addToCart(page, RICE);
  await openPayment(page);
  await sheet.getByRole('button', { name: /^Change customer/ }).click();
  await pick('Select Customer', 'Kofi Asante');
  // Credit is applied unless this is switched off. Without it, ₵25 towards ₵32.00 leaves ₵7.00 to
  // be booked on the customer.
  await sheet.getByRole('switch', { name: 'Apply credit' }).click();
  await page.keyboard.type('25', { delay: 100 });
  await page.keyboard.press('Enter');
  await page.getByText('₵7.00 added to customer debit').waitFor();
  await finishSale(page);

  await addToCart(page, OIL);
  await openPayment(page);
  await sheet.getByRole('radio', { name: 'Deliver later' }).click();
  // No customer was named, so choosing a delivery asks for one by itself.
  await pick('Who is the delivery for?', 'Akua Donkor');
  await chooseTender(page, 'On account');
  await sheet.getByRole('button', { name: 'Book on account' }).click();
  await finishSale(page);

  // A walk-in takes the goods along.
  await addToCart(page, OIL);
  await openPayment(page);
  await sheet.getByRole('radio', { name: 'Deliver later' }).click();
  await pick('Who is the delivery for?', 'Akua Donkor');
  // The sheet is closed to change the customer from the cart. As a walk-in the sale can no longer
  // be a delivery, and it is then paused from the reopened sheet.
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: /^Akua Donkor/ }).click();
  await pick('Select Customer', 'Walk-in');
  await openPayment(page);
  await sheet.getByRole('button', { name: 'Pause sale' }).click();
  await sheet.waitFor({ state: 'detached' });
  await emptyCart(page).waitFor();

  // The paused sale must not show up here; only the two finished ones count.
  await expect.poll(cloud.sales).toEqual([
    ['cash', 3200, 533, 1],
    ['on_account', 4200, 700, 1],
  ]);
  // Kofi starts with ₵22.00 of credit and uses none of it, so the missing 700 brings him to -1500.
  // Akua owes the whole delivery.
  await expect.poll(() => cloud.balances('kofi', 'akua')).toEqual([-2200 + 700, 4200]);
  // Neither the oil to be delivered nor the paused one has left the shelf.
  expect(await cloud.taken()).toEqual({ rice: 1, oil: 0 });
});

test('a morning offline with every tender reaches the cloud once, with its stock, tax and balances', async () => {
  const cloud = await watchCloud();
  const page = await shop.openRegister('akosua');
  const sheet = payment(page);
  // Hides the imported helper of the same name, so that each press in this test stays within the
  // payment sheet.
  const press = (name: string) => sheet.getByRole('button', { name, exact: true }).click();
  // Ends both cheque sales. The number, the bank and the date are all entered before recording,
  // and the receipt is closed for the next customer.
  async function fillCheque(number: string) {
    await sheet.getByLabel('Cheque number').fill(number);
    await sheet.getByLabel('Bank').selectOption({ index: 1 });
    await sheet.getByLabel('Cheque date').fill('2026-12-01');
    await press('Record cheque');
    await finishSale(page);
  }
  await goOffline(page);

  await startSale(page, [RICE, OIL]);
  await payCash(page, '100');

  // Part payment: 22.00 stay owed.
  await startSale(page, [RICE], 'Akua Donkor');
  await payCash(page, '10');

  // Her next change pays that off.
  await startSale(page, [RICE], 'Akua Donkor');
  await openPayment(page);
  await sheet.getByRole('radio', { name: 'Clear debt too' }).click();
  // Akua owes 22.00 from the sale before, and this clears it along with the new 32.00. The sale
  // itself still counts as 3200; only her balance falls to 0.
  await press('Complete sale');
  await finishSale(page);

  // 22.00 of store credit and 20.00 in cash.
  await startSale(page, [OIL], 'Kofi Asante');
  await payCash(page);

  await startSale(page, [OIL, OIL], 'Mama Adwoa');
  await openPayment(page);
  // The shortcut picks the tender without the mouse, and the heading confirms which one before
  // Enter books it.
  await page.keyboard.press('Alt+4');
  await sheet.getByRole('heading', { name: 'Charge on account' }).waitFor();
  await page.keyboard.press('Enter');
  await finishSale(page);

  await startSale(page, [RICE], 'Suame Cold Store');
  await openPayment(page);
  await chooseTender(page, 'Cheque');
  // Recording without a number must be refused and leave the sheet open for the photo and the
  // details.
  await press('Record cheque');
  await sheet.getByText('Enter the cheque number').waitFor();
  await sheet
    .getByLabel('Photo')
    .setInputFiles({ name: 'cheque.png', mimeType: 'image/png', buffer: await page.screenshot() });
  // The photo has to be attached before the cheque is recorded, or it would not go with it.
  await sheet.getByRole('button', { name: 'Remove photo' }).waitFor();
  await fillCheque('000451');

  // 12.00 in cash, the balance by cheque.
  await startSale(page, [OIL], 'Yaa Ofori');
  await openPayment(page);
  await sheet.getByLabel('Amount received').fill('12');
  await sheet.getByRole('switch', { name: 'Balance by cheque' }).click();
  await press('Continue to cheque');
  await fillCheque('000452');

  // Card and cash on delivery need the network; the sale waits with all that was entered.
  await startSale(page, [RICE], 'Bantama Mini Mart');
  await openPayment(page);
  await chooseTender(page, 'Card');
  await sheet.getByText('Card payments require internet.').waitFor();
  await press('Choose another method');
  await sheet.getByRole('radio', { name: 'Deliver later' }).click();
  await chooseTender(page, 'Create CoD order');
  await sheet.getByRole('alert').getByText('No internet connection.').waitFor();
  // Nothing may have reached the cloud so far, which shows that all the sales above were really
  // made offline.
  expect(await cloud.sales()).toEqual([]);

  await goOnline(page);
  // The page must itself have noticed the network, or the order would be refused once more.
  await page.waitForFunction(() => navigator.onLine);
  await chooseTender(page, 'Create CoD order');
  await finishSale(page);

  // The order is that of the sales at the till, not of their arrival. Rice leaves the shelf in the
  // first, second, third and sixth sale, which makes 4; oil is 1 + 1 + 2 + 1 = 5.
  await expect.poll(cloud.sales).toEqual([
    ['cash', 7400, 1233, 2],
    ['cash', 3200, 533, 1],
    ['cash', 3200, 533, 1],
    ['cash', 4200, 700, 1],
    ['on_account', 8400, 1400, 1],
    ['cheque', 3200, 533, 1],
    ['cheque', 4200, 700, 1],
    ['cod', 3200, 533, 1],
  ]);
  // The delivery takes its rice when it is packed.
  await expect.poll(cloud.taken).toEqual({ rice: 4, oil: 5 });
  // Kofi's 22.00 of credit is used up. A cheque leaves its amount owed while it is pending: all
  // 3200 for Suame, and 4200 - 1200 = 3000 for Yaa. The delivery adds its 3200 to what Bantama
  // owed.
  await expect
    .poll(() => cloud.balances('akua', 'kofi', 'adwoa', 'suame', 'yaa', 'bantama'))
    .toEqual([0, 0, 26000 + 8400, 3200, 3000, 31600 + 3200]);
  const ofSuame = { customer_id: demoCustomerId('suame'), type: 'cheque' };
  // The photo goes up with the cheque, and soon after to an address of its own.
  await expect
    .poll(async () => (await shop.cloud.rows('credit_transactions', ofSuame))[0].cheque_details)
    .toMatchObject({
      cheque_number: '000451',
      due_date: '2026-12-01',
      status: 'pending',
      photo_url: expect.stringContaining('/cheques/'),
    });
});

test('two tills sell the same goods to the same customer offline, and all agree afterwards', async () => {
  const cloud = await watchCloud();
  const tills = await Promise.all([shop.openRegister('akosua'), shop.openRegister('kwabena')]);
  await Promise.all(
    tills.map(async (page, index) => {
      await goOffline(page);
      await startSale(page, [RICE, RICE, OIL]);
      await payCash(page);
      await startSale(page, [RICE], 'Akua Donkor');
      // Different amounts make the two debts tell apart: 32 - 10 leaves 22.00 and 32 - 25 leaves
      // 7.00. Neither till may overwrite the other's share, so Akua ends at 29.00.
      await payCash(page, index === 0 ? '10' : '25');
    }),
  );
  await Promise.all(tills.map(goOnline));

  // The clock does not settle which till sold first, so the rows are sorted again. Without a
  // comparator they compare as text, which puts 10600 before 3200.
  await expect
    .poll(async () => (await cloud.sales()).toSorted())
    .toEqual([
      ['cash', 10600, 1767, 2],
      ['cash', 10600, 1767, 2],
      ['cash', 3200, 533, 1],
      ['cash', 3200, 533, 1],
    ]);
  await expect.poll(cloud.taken).toEqual({ rice: 6, oil: 2 });
  await expect.poll(() => cloud.balances('akua')).toEqual([2200 + 700]);
  for (const page of tills) {
    // Its last pull may have come just before the other till's push, and its next poll can be a minute away.
    await page.keyboard.press('Control+Shift+KeyS');
    // Each till sold 3 bags, so 240 - 6 = 234, which is 11 bales and 14 bags. A till that knew
    // only its own sales would show 237.
    await page.getByRole('searchbox', { name: 'Search products' }).fill(RICE);
    // 234 bags, in bales of twenty.
    await page.getByRole('button', { name: new RegExp(`Add ${RICE}.* 11 .* 14 `) }).waitFor();
    await chooseCustomer(page, 'Akua Donkor');
    await page.getByText('Owes ₵29.00').waitFor();
  }
});

/** From the chosen moment on nothing that the page does reaches its database or its storage. */
function dieAt(moment: string): void {
  // Writes to storage and messages to workers become empty calls, while the page itself runs on.
  // The title is the sign that the test waits for.
  const die = () => {
    Storage.prototype.setItem = Storage.prototype.removeItem = Worker.prototype.postMessage = () => {};
    document.title = 'dead';
  };
  // The originals are kept before they are replaced, so that traffic up to the chosen moment still
  // goes through.
  const { postMessage } = Worker.prototype;
  const { setItem } = Storage.prototype;
  let selling = false;
  Worker.prototype.postMessage = function (this: Worker, message: unknown, options?: any) {
    const text = JSON.stringify(message);
    // Once a message carries this text the flag stays set, so earlier messages and cart writes
    // pass untouched. It is set before the next check, so one message can both start the sale and
    // end the page.
    selling ||= text.includes('Partial payment for transaction');
    // Returning here drops the message itself, so the commit never reaches the worker.
    if (moment === 'before the commit' && selling && /"op":"(commit|transaction)"/.test(text)) return die();
    postMessage.call(this, message, options);
  };
  Storage.prototype.setItem = function (this: Storage, key: string, value: string) {
    // The other moment: the sale went to the worker, but the cart's next write is lost, so the
    // stored cart still holds goods that are already sold.
    if (selling && key === 'pos-cart-storage') return die();
    setItem.call(this, key, value);
  };
}

// Both moments must end alike, with one sale of 7400, one of each product taken and one debt.
test.each(['before the commit', 'after the commit'])('a page killed %s sells once', async (moment) => {
  const cloud = await watchCloud();
  const dying = await shop.openRegister('akosua');
  await goOffline(dying);
  await startSale(dying, [RICE, OIL], 'Akua Donkor');
  await openPayment(dying);
  // A part payment is needed here, because its text is what dieAt watches for. 74.00 - 50.00
  // leaves the 2400 that Akua owes at the end.
  await payment(dying).getByLabel('Amount received').fill('50');
  await dying.evaluate(dieAt, moment);
  await payment(dying).getByRole('button', { name: 'Complete sale' }).click();
  await dying.waitForFunction(() => document.title === 'dead');
  const address = dying.url();
  await dying.close();

  // A new page in the same context finds the storage and the database as the dead one left them.
  const page = await dying.context().newPage();
  await page.goto(address);
  await typePasscode(page, DEMO_PEOPLE.akosua.passcode);
  // Before the commit nothing was sold, so the cart is back and is paid again. After it, the till
  // has to find the finished sale and empty the cart without another payment.
  if (moment === 'before the commit') await payCash(page, '50');
  await emptyCart(page).waitFor();

  await goOnline(page);
  await expect.poll(cloud.sales).toEqual([['cash', 7400, 1233, 2]]);
  await expect.poll(cloud.taken).toEqual({ rice: 1, oil: 1 });
  await expect.poll(() => cloud.balances('akua')).toEqual([2400]);
});
