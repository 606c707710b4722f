/*
 * Checks what a till does when something happens while its work is half done: the customer pays
 * late, a colleague takes the same money or the same goods back, or the page reloads. Each test
 * first brings a page into the open state, often with a cloud rule or a second signed-in page, and
 * then lets the other side act. The order of the steps is therefore the point of each test.
 */
import { expect, test } from 'vitest';
import {
  addToCart,
  chooseCustomer,
  chooseTender,
  finishSale,
  goTo,
  openPayment,
  payCash,
  press,
  sees,
  unlockAs,
} from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum', kwabena: 'adum' });
const RICE = 'Perfumed rice 1 kg';

test('a sale stands as its customer was asked to pay it, until that payment is paid or given up', async () => {
  await shop.cloud.configure({ wallet_outcomes: true });
  const page = await shop.openRegister('kwabena');
  await addToCart(page, RICE);
  await addToCart(page, RICE);
  await chooseCustomer(page, 'Kofi Asante');
  await openPayment(page);
  const sheet = page.getByRole('dialog', { name: 'Payment' });
  await chooseTender(page, 'Mobile Money');
  await page.getByRole('textbox', { name: 'MoMo number' }).fill('0244000000');
  await page.keyboard.press('Enter');
  // Verification fails until clearRules below, which keeps the payment waiting for as long as the
  // test needs.
  await shop.cloud.addRule({ when: { path: '/payments/verify/*' }, times: 0, do: { status: 503 } });
  await press(page, 'Prompt customer');
  await sees(page, 'Waiting for customer');
  // With force Playwright skips its own check that the button can be used, so the click is made
  // even on a disabled one and the refusal can be read.
  await sheet.getByRole('button', { name: /^Change customer/ }).click({ force: true });
  await sees(page, /Customer can’t be changed while a payment is in progress/);
  expect(await sheet.getByRole('radio', { name: 'Deliver later' }).isDisabled()).toBe(true);
  expect(await sheet.getByRole('switch', { name: 'Apply credit' }).isDisabled()).toBe(true);

  await chooseTender(page, 'Cash');
  await sees(page, 'Earlier payment still open');
  await press(page, 'Cancel');
  await shop.cloud.clearRules();
  // The rule goes first and the clock moves second, so the next verification can bring the
  // outcome.
  await shop.cloud.advanceClock(4000);
  await sees(page, 'Paid');
  // Whoever is about to press it would else press the tender that moves up.
  await sheet.getByRole('button', { name: 'Serve the next customer' }).waitFor();
  await chooseTender(page, 'Cash');
  await sees(page, 'Already paid');
  await press(page, 'OK');
  expect(await sheet.getByText('store credit has changed').count()).toBe(0);

  await sheet.getByRole('button', { name: 'Pause sale' }).click();
  await press(page, 'Paused sales, 1');
  const paused = page.getByRole('dialog', { name: 'Paused sales' });
  // The payment stays with the sale while it is paused: the list calls it paid, and after resuming
  // it is finished without a new tender.
  await paused.getByText('Paid').waitFor();
  await paused.getByRole('button', { name: /^Resume/ }).click();
  await press(page, 'Finish sale');
  await press(page, 'Continue');
  await finishSale(page);
});

test('the register says when the customer of a paused sale has paid', async () => {
  await shop.cloud.configure({ wallet_outcomes: true });
  const page = await shop.openRegister('kwabena');
  await addToCart(page, RICE);
  await openPayment(page);
  await chooseTender(page, 'Mobile Money');
  await page.getByRole('textbox', { name: 'MoMo number' }).fill('0244000000');
  await page.keyboard.press('Enter');
  await shop.cloud.addRule({ when: { path: '/payments/verify/*' }, times: 0, do: { status: 503 } });
  await press(page, 'Prompt customer');
  // This pauses the sale while its payment is still open, so the outcome comes in when the sale is
  // no longer on the screen.
  await press(page, 'Serve the next customer');
  await page.getByRole('button', { name: 'Paused sales, 1' }).waitFor();
  await shop.cloud.clearRules();
  await shop.cloud.advanceClock(4000);
  await sees(page, /1 paid/);
});

test('two people take one customer’s money: what each was asked for is recorded, and nothing twice unasked', async () => {
  const [page, colleague] = [await shop.openAs('kwabena', '/serve'), await shop.openAs('abena')];
  // In cents; a balance below zero means that the customer has paid more than was owed.
  const balanceOf = async (name: string) => (await shop.cloud.rows('customers', { name }))[0].credit_balance_cents;
  // Stops before the last button, so that a test can change the account between the filled form
  // and confirmOn.
  async function recordOnAccount(name: string, amount: string, by = colleague): Promise<void> {
    await goTo(by, '/payment-follow-up-report');
    await by.getByRole('listitem').filter({ hasText: name }).click();
    await press(by, 'Record payment');
    await by.getByLabel('Payment amount').fill(amount);
    await press(by, 'Next');
    await sees(by, 'What does this pay?');
  }
  const confirmOn = (by: typeof page) => by.getByRole('dialog').getByRole('button', { name: 'Record payment' }).click();

  await page
    .getByRole('button', { name: /Bantama Mini Mart/ })
    .first()
    .click();
  await press(page, 'Record ₵316.00');
  await sees(page, '₵316.00 in cash from Bantama Mini Mart.');
  await recordOnAccount('Bantama Mini Mart', '100');
  await confirmOn(colleague);
  // Waits for the button to be in the document, visible or not. Its amount has followed the
  // colleague's payment: 316 − 100 = 216.
  await page.getByText('Record ₵216.00').waitFor({ state: 'attached' });
  await press(page, 'Cash received');
  await sees(page, /owes ₵216\.00\. You have asked for ₵316\.00\./);
  await press(page, '₵316.00 received');
  await sees(page, /^Recorded ₵316/);
  // ₵216.00 was owed and ₵316.00 received, so ₵100.00 stays on the account as −10000 cents.
  await expect.poll(() => balanceOf('Bantama Mini Mart')).toBe(-10000);

  // Both forms are filled with the same ₵260 before either is confirmed.
  await recordOnAccount('Mama Adwoa', '260', page);
  await sees(page, /will owe ₵0/);
  await recordOnAccount('Mama Adwoa', '260');
  await confirmOn(colleague);
  await expect.poll(() => balanceOf('Mama Adwoa Provisions')).toBe(0);
  // Once the old forecast is gone, this page has taken in the colleague's payment. Confirming
  // earlier would make the result depend on which came first.
  await page.getByText(/will owe ₵0/).waitFor({ state: 'detached' });
  await confirmOn(page);
  await sees(page, 'The account has changed');
  await press(page, 'Cancel');
  // A second ₵260 would have brought the balance to −26000.
  expect(await balanceOf('Mama Adwoa Provisions')).toBe(0);
});

test('a return that is being typed follows what a colleague takes back of the same sale', async () => {
  const [page, colleague] = [await shop.openRegister('kwabena'), await shop.openAs('abena')];
  await addToCart(page, RICE);
  await payCash(page);
  // Both pages get the same return filled in before either records it, so that the later one has
  // something to lose.
  for (const till of [page, colleague]) {
    await goTo(till, '/sales');
    await till
      .getByRole('row')
      .filter({ hasText: /Cash.*₵32\.00/ })
      .first()
      .getByRole('button')
      .click();
    await press(till, 'Return items');
    await press(till, 'Yes, Return Items');
    await till.getByRole('button', { name: /^Increase/ }).click();
    await till.getByRole('dialog').getByLabel('Reason').selectOption('wrong_item');
    await sees(till, 'Hand back ₵32.00 in cash.');
  }
  await press(colleague, 'Record return');
  await sees(colleague, 'Return recorded');
  await sees(page, 'All items from this order have already been returned.');
  expect(await page.getByText('Hand back ₵32.00 in cash.').count()).toBe(0);
});

test('a till that dies behind a sale says that it is recorded, and which change its customer waits for', async () => {
  const page = await shop.openRegister('kwabena');
  // A reload stands in for the till that dies, and the page has to be unlocked afterwards.
  const dieAndReturn = async () => {
    await page.reload();
    await unlockAs(page, 'kwabena');
  };
  await addToCart(page, RICE);
  await openPayment(page);
  await page.getByRole('textbox', { name: 'Amount received' }).fill('50');
  await press(page, 'Complete sale');
  await sees(page, 'Sale complete');
  await dieAndReturn();
  // ₵50.00 received for ₵32.00 leaves ₵18.00 to hand back.
  await sees(page, 'The last sale is recorded: ₵32.00, change ₵18.00.');
  await addToCart(page, RICE);
  await payCash(page);
  await dieAndReturn();
  await sees(page, 'Scan a barcode or tap a product.');
});
