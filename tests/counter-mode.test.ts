/*
 * Takes two orders from the shop's data to their payment, one through the counter screen by card
 * and one through the serving screen by mobile wallet. After each, the till is made to sync and
 * the customer's ledger in the cloud must hold the payment as a negative amount equal to the
 * order's total.
 */
import { expect, test } from 'vitest';
import { goTo, press, sees, syncByKey } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum' });

test('the counter sends an order out and takes a card for it; Serve takes a wallet payment for another', async () => {
  const [booked] = await shop.cloud.rows('sales', { fulfillment_status: 'placed' });
  const [packed] = await shop.cloud.rows('sales', { fulfillment_status: 'packed' });
  const page = await shop.openAs('abena', '/counter-mode');
  // Matches the beginning of a button's name, since more text may follow, and takes the first when
  // several fit.
  const button = (name: string) => page.getByRole('button', { name: new RegExp(`^${name}`) }).first();

  await button('Bantama').click();
  // A second click must do no harm: the order still has to go on to its payment, and the ledger
  // below may hold one payment only.
  await button('Send it out').dblclick();
  await button('Take payment').click();
  await button('Take payment by Card').click();
  await press(page, 'Approved');
  await button('Confirm delivered').click();
  await button('Next customer').waitFor();
  await syncByKey(page);
  await expect
    .poll(() => shop.cloud.rows('credit_transactions', { transaction_id: packed.id, type: 'payment' }))
    .toMatchObject([{ amount_cents: -packed.total_cents, notes: 'Paid by card' }]);

  await goTo(page, `/serve?saleId=${booked.id}`);
  await press(page, 'MoMo');
  await page.getByRole('textbox', { name: 'MoMo number' }).fill('0244000000');
  await page.keyboard.press('Enter');
  await sees(page, 'Registered wallet name');
  await press(page, 'Prompt customer');
  // The cloud learns of the wallet payment first. The sync after it brings the news to the till,
  // which can then show the order as paid.
  await expect.poll(() => shop.cloud.row('sales', booked.id)).toMatchObject({ buyer_payment_status: 'paid' });
  await syncByKey(page);
  await sees(page, /^Paid · mobile money · /);
  await press(page, 'Continue');
  await sees(page, 'MoMo paid — held in escrow');
  const ledger = await shop.cloud.rows('credit_transactions', { customer_id: booked.customer_id });
  // The customer may have other entries, so the ledger has only to contain this one.
  expect(ledger).toContainEqual(expect.objectContaining({ type: 'mobile_money', amount_cents: -booked.total_cents }));
});
