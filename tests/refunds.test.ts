/*
 * Takes back goods and money in four ways and checks that the till tells the cashier exactly what
 * to hand over. A wallet sale is returned and refunded in cash under the payment issues, a cash
 * sale is voided, and an order that can't be fully supplied turns into store credit. The pages
 * build on each other: the return raises the issue that is settled next, and only after a sync is
 * the cash looked up in the cloud.
 */
import { expect, test } from 'vitest';
import { goTo, press, sees, syncByKey } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum' });

test('a wallet sale that was paid out comes back, and its customer is paid in cash; a void and missing goods say what to hand back', async () => {
  // Only a wallet sale whose money the store has received leads to the decision about a refund
  // below.
  const sales = await shop.cloud.rows('sales', { payment_method: 'mobile_money', store_funds_status: 'received' });
  const sale = sales.find(({ lifecycle_status }) => lifecycle_status === 'completed');
  const customer = await shop.cloud.row('customers', sale.customer_id);
  const page = await shop.openAs('abena', '/sales');
  const dialog = page.getByRole('dialog');
  const openTicket = (text: string | RegExp) =>
    page.getByRole('row').filter({ hasText: text }).first().getByRole('button').click();
  const choose = async (item: string) => {
    await press(page, 'More for this ticket');
    await page.getByRole('menuitem', { name: item }).click();
  };
  await press(page, 'Date range');
  await page.getByRole('menuitem', { name: 'All time' }).click();
  await page.getByPlaceholder('Search customer, product or order').fill(customer.name);
  // The wallet may be written either way, but "Paid out" has to be in the same row.
  await openTicket(/Mobile Money.*Paid out|MoMo.*Paid out/);
  await press(page, 'Return items');
  await press(page, 'Yes, Return Items');
  await page
    .getByRole('button', { name: /^Increase/ })
    .first()
    .click();
  await dialog.getByLabel('Reason').selectOption('wrong_item');
  // The return records the goods only. How the money goes back is decided separately.
  await sees(page, /decide under Payment issues/);
  await page.getByRole('button', { name: /^Record return/ }).click();
  await sees(page, 'Return recorded');
  await press(page, 'OK');

  await goTo(page, '/payment-issues');

  await press(page, 'Pay in cash');
  await press(page, 'Refund in cash');
  await sees(page, /^Hand back ₵.* in cash\.$/);
  await press(page, 'OK');
  // With the button gone, the same refund can't be paid a second time.
  await page.getByRole('button', { name: 'Pay in cash' }).waitFor({ state: 'detached' });
  await page.getByText('Resolved', { exact: true }).click();
  await sees(page, 'Refunded in cash');
  await syncByKey(page);
  await expect
    .poll(() => shop.cloud.rows('transactions', { payment_ref: sale.id }))
    .toMatchObject([{ payment_method: 'cash' }]);

  await goTo(page, '/sales');
  await page.getByPlaceholder('Search customer, product or order').fill('walk-in');
  // The row's text runs its cells together without a space.
  await openTicket(/CashPaid/);
  await choose('Void sale');
  await sees(page, /cannot be undone\. Hand back ₵.* in cash\./);
  await press(page, 'Void Transaction');
  await sees(page, /^Transaction voided successfully\. Hand back ₵.* in cash\./);
  await press(page, 'OK');
  await sees(page, /^Given back: ₵.* · Cash$/);

  await goTo(page, '/serve');
  await page.getByRole('button', { name: /^Record ₵/ }).click();
  await press(page, 'Cash received');
  await sees(page, /^Recorded ₵/);
  await page
    .getByRole('button', { name: /^Decrease/ })
    .first()
    .click();
  await press(page, "Can't supply some");
  // The order was paid in cash just above, and still the missing part becomes credit and no cash
  // is handed back.
  await sees(page, /goes to the customer's store credit\. Hand back no cash\./);
});
