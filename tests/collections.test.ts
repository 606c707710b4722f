/*
 * Collects a customer's debt by cash, cheque and mobile wallet, and checks when the amount due
 * goes down. The first test works offline and reads only the screen; the others also look up what
 * the cloud has booked. Each test expects the customer to start at 260.00, so payments made in one
 * must not be there in the next.
 */
import { expect, test } from 'vitest';
import { goTo, press, sees } from '#tests/steps.ts';
import { goOffline, useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum' });

test('offline, a payment is recorded once however often it is saved, and a cheque lowers no debt until it clears', async () => {
  const page = await shop.openAs('abena', '/payment-follow-up-report');
  await page.getByRole('button', { name: /Mama Adwoa/ }).click();
  const row = page.getByRole('listitem').filter({ hasText: 'Mama Adwoa' });
  await expect.poll(() => row.innerText()).toContain('260.00');
  await goOffline(page);

  await press(page, 'Record payment');
  await page.getByLabel('Payment amount').pressSequentially('60');
  await press(page, 'Next and print');
  // Listening starts before the payment is recorded, as the receipt may open at once.
  const opened = page.waitForEvent('popup');
  // 260 owed less 60 paid.
  await sees(page, /will owe ₵200\./);
  await page
    .getByRole('dialog')
    .getByRole('button', { name: 'Record payment' })
    .evaluate((button: HTMLElement) => {
      // Both clicks happen in one script inside the page, with no return to the test between them.
      // A payment recorded twice would leave 140.00 due where 200.00 is expected.
      button.click();
      button.click();
    });
  await sees(page, 'Payment of ₵60.00 recorded');
  const receipt = await opened;
  await sees(receipt, /Due: .*200\.00/);
  await receipt.close();
  await expect.poll(() => row.innerText()).toContain('200.00');

  await press(page, 'Record payment');
  await press(page, 'Full amount');
  await press(page, 'Cheque');
  // Going on without a cheque number must be refused, which is why the same button is pressed
  // again once the details are filled in.
  await press(page, 'Next');
  await sees(page, 'Enter the cheque number');
  await page.getByLabel('Cheque number').fill('000777');
  await page.getByRole('combobox', { name: 'Bank' }).selectOption({ label: 'GCB Bank' });
  await page.getByRole('textbox', { name: 'Cheque date' }).pressSequentially('01022027');
  await press(page, 'Next');
  await sees(page, 'What does this pay?');
  await page.getByRole('dialog').getByRole('button', { name: 'Record payment' }).click();
  await sees(page, 'Cheque of ₵200.00 recorded');
  // The cheque covers the full 200.00 and is recorded, yet the customer still owes it all: a
  // cheque is a promise until it clears.
  expect(await row.innerText()).toContain('200.00');
});

test('a wallet payment lowers the Due once, and a cheque lowers it when a manager clears it', async () => {
  const page = await shop.openAs('abena', '/payment-follow-up-report');
  const row = page.getByRole('listitem').filter({ hasText: 'Mama Adwoa' });
  await row.click();
  await press(page, 'Record payment');
  await page.getByLabel('Payment amount').pressSequentially('60');
  await press(page, 'MoMo');
  await page.getByLabel('MoMo number').fill('0244000000');
  await press(page, 'MoMo prompt');
  // The number is confirmed here, and the wallet's registered name has to appear before the
  // customer is prompted.
  await page.getByRole('textbox', { name: 'MoMo number' }).press('Enter');
  await sees(page, 'Registered wallet name');
  await press(page, 'Prompt customer');
  await press(page, 'Continue');
  await sees(page, 'Payment of ₵60.00 recorded');
  await expect.poll(() => row.innerText()).toContain('200.00');

  await goTo(page, '/cheques-report');
  // Another cheque, already in the shop's data. It passes through deposited to cleared, and only
  // the last step may lower the debt.
  await page.getByRole('button', { name: /#004512/ }).click();
  await press(page, 'Mark deposited');
  await press(page, 'Mark cleared');
  // The confirmation's button has the same name as the one that opened it, so it is looked for
  // inside the dialog.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Mark cleared' }).click();
  await sees(page, 'Cheque cleared');
  // Money received is stored as a negative amount in cents, here 2,280.00. The entry also leads to
  // the customer whose balance must reach zero.
  const [cheque] = await shop.cloud.rows('credit_transactions', { type: 'cheque', amount_cents: -228000 });
  const owed = async () => (await shop.cloud.row('customers', cheque!.customer_id)).credit_balance_cents;
  await expect.poll(owed).toBe(0);
});

test('a customer who has paid her whole account by phone is asked for it on no screen', async () => {
  const page = await shop.openAs('abena', '/payment-follow-up-report');
  await page.getByText('Orders', { exact: true }).first().click();
  await page.getByRole('searchbox').fill('Mama Adwoa');
  // The figures are those of the orders shown, and only what is open on them.
  await sees(page, /of ₵760\.00/);
  // Of 760.00 ordered, 260.00 is still open; the 500.00 already paid must not be counted as
  // outstanding.
  await expect.poll(() => page.locator('body').innerText()).toMatch(/Outstanding\s+₵260\.00/);
  // The search is emptied so that it cannot be what hides the customer from the lists later.
  await page.getByRole('searchbox').fill('');
  await page.getByText('Customers', { exact: true }).first().click();
  await page.getByRole('listitem').filter({ hasText: 'Mama Adwoa' }).click();
  await press(page, 'Record payment');
  await press(page, 'Full amount');
  await press(page, 'MoMo');
  await page.getByLabel('MoMo number').fill('0244000000');
  await press(page, 'MoMo prompt');
  await page.getByRole('textbox', { name: 'MoMo number' }).press('Enter');
  await sees(page, 'Registered wallet name');
  await press(page, 'Prompt customer');
  await press(page, 'Continue');
  await sees(page, 'Payment of ₵260.00 recorded');

  const listed = page.getByRole('listitem').filter({ hasText: 'Mama Adwoa' });
  await expect.poll(() => listed.count()).toBe(0);
  // Both views are checked, as a paid account could vanish from one and linger in the other.
  for (const list of ['Orders', 'Customers']) {
    await page.getByText(list, { exact: true }).first().click();
    await expect.poll(() => listed.count()).toBe(0);
  }
  await goTo(page, '/debtors-report');
  // Waits for the report's figures first; on a page still loading, a count of zero would prove
  // nothing.
  await sees(page, /Customer account due/);
  expect(await page.getByText('Mama Adwoa').count()).toBe(0);
  // The payment of 260.00 is looked up only to learn the customer's number for the address below.
  const [payment] = await shop.cloud.rows('credit_transactions', { type: 'mobile_money', amount_cents: -26000 });
  await goTo(page, `/customer/${payment!.customer_id}`);
  await page.getByRole('tab', { name: 'Credit' }).click();
  await sees(page, /Owes nothing/);
  expect(await page.getByText(/before debt tracking/).count()).toBe(0);
});
