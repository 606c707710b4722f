/*
 * Works through orders on the Orders page, with part of the work offline, and compares the result
 * with the cloud's rows. The first test moves one order from placed to sent out and another from
 * packed to delivered, then syncs and checks the status, the payment and the stock movements of
 * each. The second books an order with a note through the register and expects to find it back in
 * Orders.
 */
import { expect, test } from 'vitest';
import { addToCart, finishSale, goTo, press, sees, syncByKey } from '#tests/steps.ts';
import { goOffline, goOnline, useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum' });

test('one order is batched and sent out unpacked, another is paid at the door offline; the cloud hears of both', async () => {
  const [booked] = await shop.cloud.rows('sales', { fulfillment_status: 'placed' });
  const [packed] = await shop.cloud.rows('sales', { fulfillment_status: 'packed' });
  const movementsOf = (id: string) => shop.cloud.rows('inventory_adjustments', { reference_id: id });
  // Taken before the page touches the order, so that the end of the test can show that delivery
  // moved no stock.
  const takenBefore = await movementsOf(packed.id);
  const page = await shop.openAs('abena', '/orders');
  // Matched by the start of the name, because these buttons carry more text after it.
  const step = (name: string) => page.getByRole('button', { name: new RegExp(`^${name}`) }).click();
  // Looks only inside the dialog, since the page behind it can have a button of the same name,
  // such as Send out.
  const confirmIn = (name: string) => page.getByRole('dialog').getByRole('button', { name, exact: true }).click();

  await press(page, 'More actions');
  await page.getByRole('menuitem', { name: /^Team/ }).click();
  await page.getByRole('checkbox', { name: 'Select Boadi Guest House' }).check();
  await step('Batch & assign');
  await confirmIn('Assign');
  await press(page, 'Stay here');
  await step('Boadi Guest House');
  await step('Mark picked');
  await sees(page, 'Packing · 1');

  await goOffline(page);
  await press(page, 'More for this order');
  await page.getByRole('menuitem', { name: 'Send out' }).click();
  await confirmIn('Send out');
  await sees(page, 'Out for delivery · 1');

  await step('Bantama Mini Mart');
  await page.getByRole('heading', { name: /^Bantama/ }).waitFor();
  await press(page, 'More for this order');
  await page.getByRole('menuitem', { name: 'Mark delivered' }).click();
  // An order that still has money owing is not simply marked as delivered. The test cancels here,
  // sends the order out and takes the cash before it tries again.
  await sees(page, 'Not fully paid');
  await confirmIn('Cancel');
  await step('Send out');
  await confirmIn('Send out');
  await step('Take payment');
  await press(page, 'Cash received');
  await step('Mark delivered');
  await sees(page, 'Order marked as Delivered (will sync when online)');
  await press(page, 'Print receipt');
  await sees(page, 'Set up a printer');
  await page.keyboard.press('Escape');

  await goOnline(page);
  await syncByKey(page);
  // Picked online but sent out offline, so this status can reach the cloud only through the sync.
  await expect.poll(() => shop.cloud.row('sales', booked.id)).toMatchObject({ fulfillment_status: 'shipped' });
  await expect
    .poll(() => shop.cloud.row('sales', packed.id))
    .toMatchObject({ fulfillment_status: 'delivered', buyer_payment_status: 'paid' });
  // One stock movement for each line of the order: a step that was sent twice would make the count
  // too high.
  await expect
    .poll(() => movementsOf(booked.id))
    .toHaveLength((await shop.cloud.rows('sale_items', { sale_id: booked.id })).length);
  // This order was already packed when the test began, so sending it out, taking the money and
  // delivering it must add no movement.
  expect(await movementsOf(packed.id)).toEqual(takenBefore);
});

test('an order that is begun in Orders comes back there with the note that says when it is wanted', async () => {
  const page = await shop.openAs('abena', '/orders');
  await press(page, 'New order');
  const picker = page.getByRole('dialog', { name: 'Who is the order for?' });
  await picker.getByRole('button', { name: 'Akua Donkor' }).click();
  await addToCart(page, 'Perfumed rice 1 kg');
  await press(page, 'Book order');
  await press(page, 'When? Add a note');
  // The same text is looked for on the Orders page and then in the cloud's notes column, where
  // exactly one sale may carry it.
  await page.getByLabel('When and where').fill('Tomorrow before 9');
  await press(page, 'Save note');
  await page.getByRole('button', { name: /^Book CoD order/ }).click();
  await finishSale(page);
  await goTo(page, '/orders');
  await sees(page, 'Tomorrow before 9');
  await expect.poll(() => shop.cloud.rows('sales', { notes: 'Tomorrow before 9' })).toHaveLength(1);
});
