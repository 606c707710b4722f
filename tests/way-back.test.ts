/*
 * Changes one order and cancels it, then delivers another and takes part of it back, with
 * everything from the cancellation on done offline. The cloud's rows are compared after the till
 * is online again and has synced, and the day close must show the delivery fee that was returned.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { goTo, press, sees, syncByKey } from '#tests/steps.ts';
import { goOffline, goOnline, useShop } from '#tests/till.ts';
import { change } from '../cloud/testing/operations.ts';

const shop = useShop({ abena: 'adum' });

async function choose(page: Page, item: string) {
  await press(page, 'More for this order');
  await page.getByRole('menuitem', { name: item }).click();
}

test('a booking is changed and then cancelled offline; another order is delivered and partly returned', async () => {
  const [booked] = await shop.cloud.rows('sales', { fulfillment_status: 'placed' });
  const [packed] = await shop.cloud.rows('sales', { fulfillment_status: 'packed' });
  // These 1500 cents, marked as collected, are the ₵15.00 that the cancellation later has to hand
  // back.
  const fee = { shipping_cents: 1500, delivery_settlement: 'store_collect', delivery_payment_status: 'collected' };
  await (await shop.cloud.signIn('yaw')).push(change(booked.id, fee));
  const page = await shop.openAs('abena', '/orders');
  const dialog = page.getByRole('dialog');
  // Matches the start of a button's name, so the label may go on after it. The name becomes a
  // pattern as it stands, so characters with a meaning in regular expressions would act as such.
  const step = (name: string) =>
    page
      .getByRole('button', { name: new RegExp(`^${name}`) })
      .first()
      .click();

  await step('Boadi Guest House');
  await choose(page, 'Edit order');
  await step('Increase');
  await dialog.getByPlaceholder('Add a product').pressSequentially('milk');
  await dialog.getByRole('button', { name: /milk/i }).last().click();
  await dialog.getByRole('checkbox').check();
  await press(page, 'Save changes');
  await page.getByText(/^Order updated/).waitFor();
  expect((await shop.cloud.row('sales', booked.id)).total_cents).toBeGreaterThan(booked.total_cents);

  // From here to goOnline the till works from its own data, and each later step builds on one that
  // the cloud has not seen.
  await goOffline(page);
  await choose(page, 'Cancel order');
  await press(page, 'Give it back');
  await sees(page, 'Hand back ₵15.00 for the delivery.');
  await dialog.getByLabel('Reason').pressSequentially('Event called off');
  await dialog.getByLabel('Reason').press('Enter');
  await page.getByText(/^Order cancelled\..*It will sync when online\.$/).waitFor();

  await step('Bantama Mini Mart');
  await page.getByRole('heading', { name: /^Bantama/ }).waitFor();
  await choose(page, 'Take payment');
  await press(page, 'Cash received');
  await page.getByText(/ received$/).waitFor();
  await choose(page, 'Mark delivered');
  await step('Return items');
  await press(page, 'Yes, Return Items');
  await step('Increase');
  await step('Record return');
  // Without a reason the return is refused, and the same button works once one is chosen.
  await sees(page, 'Choose a reason');
  await dialog.getByLabel('Reason').selectOption('damaged');
  await step('Record return');
  await sees(page, 'Return recorded');
  await press(page, 'OK');

  await goOnline(page);
  await syncByKey(page);
  await expect.poll(() => shop.cloud.row('sales', booked.id)).toMatchObject({ lifecycle_status: 'cancelled' });
  await expect
    .poll(() => shop.cloud.row('sales', packed.id))
    .toMatchObject({ buyer_payment_status: 'partially_refunded' });
  await goTo(page, '/day-close');
  await sees(page, /^Fees given back, Abena/);
});
