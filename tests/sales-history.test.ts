/*
 * Works through sales that are already in the history: a partial return and its slip offline, then
 * a payment on account, a delivery and its fee online. The refund count and the packed order are
 * read from the cloud before anything is touched, and the end compares the cloud with them.
 */
import { expect, test } from 'vitest';
import { goTo, press, sees, syncByKey } from '#tests/steps.ts';
import { goOffline, goOnline, useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum' });

test('a past sale is partly returned offline and has its slip; a debt and a delivery fee are collected', async () => {
  // A refund is a transaction with a negative total, so counting those shows whether the return
  // arrived.
  const refunds = async () => (await shop.cloud.rows('transactions', {})).filter((row) => row.total_cents < 0).length;
  const refundsBefore = await refunds();
  // This must be the same order that is later opened by the name Bantama, since the last assertion
  // looks it up by id.
  const [packed] = await shop.cloud.rows('sales', { fulfillment_status: 'packed' });
  const page = await shop.openAs('abena', '/sales');
  const dialog = page.getByRole('dialog');
  const search = page.getByPlaceholder('Search customer, product or order');
  // A row's text runs its cells together without spaces, so "CashPaid" matches two neighbouring
  // cells.
  const openFirst = (text: string) =>
    page.getByRole('row').filter({ hasText: text }).first().getByRole('button').click();
  await press(page, 'Date range');
  await page.getByRole('menuitem', { name: 'All time' }).click();
  // The full history has to be on screen before the network goes.
  await sees(page, /^Paid$/);
  await goOffline(page);

  await search.pressSequentially('walk-in');
  await openFirst('CashPaid');
  await press(page, 'Return items');
  await press(page, 'Yes, Return Items');
  await page
    .getByRole('button', { name: /^Increase/ })
    .first()
    .click();
  await dialog.getByLabel('Reason').selectOption('damaged');
  await page.getByRole('button', { name: /^Record return/ }).click();
  await sees(page, 'Return recorded');
  await press(page, 'OK');

  await openFirst('RefundWalk-in CustomerAbena');
  await press(page, 'View receipt');
  await sees(page, /RETURN RECEIPT/);
  await page.keyboard.press('Escape');

  await search.fill('on account');
  await page.getByRole('button', { name: 'Show outstanding tickets' }).click();
  await openFirst('On account');
  await press(page, 'Record payment');
  await page.getByLabel('Payment amount').fill('5');
  // The amount was typed offline, and the dialog must carry on with it once the network is back.
  await goOnline(page);
  await press(page, 'Next');
  await sees(page, /₵5\.00 goes to order/);
  await dialog.getByRole('button', { name: 'Record payment' }).click();
  await sees(page, /^Recorded ₵5\.00 on the customer account/);

  await goTo(page, '/orders');
  await press(page, 'More actions');
  await page.getByRole('menuitem', { name: /^Team/ }).click();
  await goTo(page, '/delivery-schedule-report');
  await page
    .getByRole('list', { name: 'Deliveries' })
    .getByRole('button', { name: /^Bantama/ })
    .click();
  await press(page, 'Edit amount');
  // The newline presses Enter and so submits the amount; 15 becomes 1500 cents of shipping below.
  await page.keyboard.type('15\n');
  await sees(page, 'Delivery fee saved');
  await press(page, 'Confirm delivery date');
  await sees(page, /^Confirmed · /);
  await goTo(page, '/payment-follow-up-report');
  await page.getByRole('radio', { name: 'Orders' }).click();
  await page
    .getByRole('list', { name: 'Orders not paid yet' })
    .getByRole('button', { name: /^Bantama/ })
    .click();
  await sees(page, /Delivery fee unpaid/);
  await press(page, 'Collect delivery fee');
  await sees(page, 'Delivery fee marked collected');
  await press(page, 'Open in Orders');
  await page.getByRole('heading', { name: /^Bantama.* · / }).waitFor();

  await syncByKey(page);
  // One return was recorded, so exactly one more negative transaction is expected, however often
  // the sync runs.
  await expect.poll(refunds).toBe(refundsBefore + 1);
  await expect.poll(() => shop.cloud.rows('payment_allocations', { amount_cents: 500 })).toHaveLength(1);
  // The fee is kept apart from the goods: shipping becomes 1500 while the order's total stays what
  // it was at the start.
  await expect
    .poll(() => shop.cloud.row('sales', packed.id))
    .toMatchObject({
      fulfillment_status: 'shipped',
      shipping_cents: 1500,
      delivery_payment_status: 'collected',
      total_cents: packed.total_cents,
    });
});
