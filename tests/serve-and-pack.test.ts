/*
 * Follows two seeded orders through one till page that twice loses its network, then reads the
 * cloud's rows to see what arrived. The packed order is sent out, paid in cash and delivered
 * during the first offline stretch. The placed one is assigned and picked online, then packed one
 * unit short during the second. The cloud's rows are compared after the closing sync, so those
 * polls cover the work of both stretches.
 */
import { expect, test } from 'vitest';
import { goTo, press, sees, syncByKey } from '#tests/steps.ts';
import { goOffline, goOnline, useShop } from '#tests/till.ts';

const shop = useShop({ abena: 'adum' });

test('offline, one order is served to its end and another is packed short; the cloud hears of both', async () => {
  // Both sales are taken while their statuses still tell them apart; later steps and checks go by
  // their ids.
  const [booked] = await shop.cloud.rows('sales', { fulfillment_status: 'placed' });
  const [packed] = await shop.cloud.rows('sales', { fulfillment_status: 'packed' });
  const page = await shop.openAs('abena', '/orders');
  // Anchored at the start only, so a label that goes on with a count or a name still matches.
  const button = (name: string) => page.getByRole('button', { name: new RegExp(`^${name}`) });
  async function fromDeskMenu(name: RegExp) {
    await press(page, 'More actions');
    await page.getByRole('menuitem', { name }).click();
  }

  await goTo(page, '/serve?saleId=unknown');
  await sees(page, 'This order is not on Process.');
  await page.setViewportSize({ width: 390, height: 800 });
  await goTo(page, '/orders');
  await goTo(page, `/serve?saleId=${packed.id}`);
  await button('Send it out').waitFor();
  await expect.poll(() => page.url()).not.toContain('saleId');
  await goOffline(page);
  // The second press of the double click must not upset the delivery: the flow still has to arrive
  // at Record.
  await button('Send it out').dblclick();
  await button('Record').click();
  await press(page, 'Cash received');
  await button('Confirm delivered').click();
  await sees(page, 'Ticket complete');
  await press(page, 'Go back');
  await page.waitForURL('/orders');
  await page.setViewportSize({ width: 1366, height: 768 });
  await goOnline(page);

  await goTo(page, '/serve');
  await button('Open Team flow').click();
  await fromDeskMenu(/^Team/);
  await page.getByRole('checkbox', { name: 'Select Boadi Guest House' }).check();
  await button('Batch & assign').click();
  await page.getByRole('dialog').getByRole('button', { name: 'Assign', exact: true }).click();
  await press(page, 'Open Warehouse');
  await sees(page, 'To pick');
  await button('Mark picked').click();
  await page.getByRole('button', { name: 'Packing lists', exact: true }).last().click();

  await goOffline(page);
  // This one unit is the shortage that the check on unavailable_selected_quantity looks for later.
  await button('Decrease').first().click();
  await press(page, 'Tick all');
  await button('Complete page').dblclick();
  await sees(page, 'Nothing to pack');

  await goOnline(page);
  await syncByKey(page);
  await expect
    .poll(() => shop.cloud.row('sales', packed.id))
    .toMatchObject({ fulfillment_status: 'delivered', buyer_payment_status: 'paid' });
  await expect.poll(() => shop.cloud.row('sales', booked.id)).toMatchObject({ fulfillment_status: 'packed' });
  const linesOf = () => shop.cloud.rows('sale_items', { sale_id: booked.id });
  await expect
    .poll(async () => (await linesOf()).filter((line) => line.unavailable_selected_quantity === 1))
    .toHaveLength(1);
  // One stock adjustment is expected for each line with something fulfilled. If one of three lines
  // ended at 0 fulfilled, two rows would be right.
  await expect
    .poll(() => shop.cloud.rows('inventory_adjustments', { reference_id: booked.id }))
    .toHaveLength((await linesOf()).filter((line) => line.fulfilled_selected_quantity > 0).length);
});
