/*
 * Plays a rep's working day on a phone-sized page, mostly without a network, and checks what
 * reaches the cloud once it is back. The rep's page syncs first, so that it has its data before it
 * goes offline; what is done there waits for the next sync. Results are read from the cloud's
 * database as well as from the rep's and the manager's own screens. Syncing takes a moment, so the
 * database checks poll.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { addToCart, chooseTender, finishSale, goTo, payCash, press, sees, syncByKey } from '#tests/steps.ts';
import { goOffline, goOnline, useShop } from '#tests/till.ts';
import { DEMO_BUSINESS, demoCustomerId, demoProductId } from '../cloud/demo/business.ts';
import { AT_DOOR, sale } from '../cloud/testing/operations.ts';

const shop = useShop({ yaw: 'adum', abena: 'adum' });
/**
 * The position is granted and fixed beforehand, so no browser prompt can halt a visit.
 */
const ON_THE_ROAD = {
  viewport: { width: 390, height: 800 },
  permissions: ['geolocation'],
  geolocation: { latitude: 6.7, longitude: -1.62 },
};
const [PASTE, NOODLES] = ['Tomato paste 70 g', 'Instant noodles 70 g'];

/** The topmost of that name: a question often repeats the button that raised it. */
const tap = (page: Page, name: string) => page.getByRole('button', { name }).last().click();

/**
 * Needs a day that was started and a visit that is open. It ends on Continue, which stays at the
 * visit, so that another sale or order can follow at the same shop.
 */
async function sellOne(page: Page, way: 'Van sale' | 'Take order', product: string) {
  await press(page, way);
  await addToCart(page, product);
  await press(page, 'Open cart');
  if (way === 'Van sale') await payCash(page);
  else {
    await press(page, 'Book order');
    // Without a network it can't be paid at the door, and how else is for the rep to say.
    await chooseTender(page, 'Cash');
    await tap(page, 'Complete sale');
    await finishSale(page);
  }
  // The question shows that the sale is finished; going on earlier could leave the cart half done.
  await sees(page, 'Still at this visit?');
  await press(page, 'Continue');
}

async function photographShelf(page: Page) {
  await press(page, 'Merchandising');
  await page.getByRole('checkbox').first().click();
  await press(page, 'Next');
  await press(page, 'Add photo');
  const chooser = page.waitForEvent('filechooser');
  await press(page, 'Choose photo');
  // A screenshot serves as the photo because it is a real PNG that the page can show.
  await (await chooser).setFiles({ name: 'shelf.png', mimeType: 'image/png', buffer: await page.screenshot() });
  // Saving waits until the picture stands in the form, or the activity could be saved without it.
  await page.getByRole('img', { name: 'Shop, 1 of 1' }).waitFor();
  await press(page, 'Save');
  await sees(page, '1 activity recorded at this visit');
}

/**
 * Reads the balance afresh at each call, so it can be polled. It is undefined while the van has no
 * row for the product.
 */
const inVan = (sku: string) =>
  shop.cloud.cloud.db.find('inventory_balances', { location_id: DEMO_BUSINESS.vanId, product_id: demoProductId(sku) })
    ?.quantity_base;

// By hand: a tin of paste at 3.50 and a pack of noodles at 4.50 leave the van, and 10.00 is paid on the account.
test("a rep's day without a network adds up in his own report and on the manager's map, ledger and van", async () => {
  const rep = await shop.openAs('yaw', '/home', ON_THE_ROAD);
  await syncByKey(rep);
  await goOffline(rep);
  // By its link: whom the home offers first depends on the weekday.
  await goTo(rep, `/agents?startSale=1&customerId=${demoCustomerId('efua')}`);
  await sees(rep, 'Start day first');
  await tap(rep, 'Start day');
  await sellOne(rep, 'Van sale', PASTE);
  await sellOne(rep, 'Take order', NOODLES);
  // Narrowed to the noodles, as other orders may be listed. The card goes away once the order is
  // delivered, which is what the next wait relies on.
  const order = rep.getByRole('region', { name: /^Order/ }).filter({ hasText: NOODLES });
  await order.getByRole('button', { name: 'Deliver' }).click();
  await order.waitFor({ state: 'detached' });
  await press(rep, 'Stock count');
  await sees(rep, 'Tick Van Inventory SKUs to count at this shop.');
  // A Back in the form's first moment is taken as meant for the stop.
  await rep.waitForTimeout(200);
  await rep.goBack();
  await press(rep, 'Take order');
  // The van has never carried it.
  await rep.getByRole('button', { name: 'Add Cola 350 ml' }).first().waitFor();
  await goTo(rep, '/stop-hub');
  await press(rep, 'Collect');
  await rep.getByLabel('Payment amount').fill('10');
  await press(rep, 'Next');
  await press(rep, 'Record payment');
  await sees(rep, '375.00');

  // Only the shelf photo is taken with a network; the end of the visit and of the day are again
  // recorded offline.
  await goOnline(rep);
  await photographShelf(rep);
  await goOffline(rep);

  await tap(rep, 'End visit');
  // Scoped to the dialog, because the button that opened it has the same name.
  await rep.getByRole('dialog', { name: 'End this visit?' }).getByRole('button', { name: 'End visit' }).click();
  await tap(rep, 'End day');
  // Waiting for the question makes sure that the second tap lands on its button and not again on
  // the one that raised it.
  await sees(rep, 'End day?');
  await tap(rep, 'End day');
  await sees(rep, 'Undo end day');

  await goOnline(rep);
  await syncByKey(rep);
  // One tin and one pack have left the van, the first by a van sale, the second by the delivered
  // order. A sale synced twice would take the paste to 98.
  await expect.poll(() => [inVan('NP-117'), inVan('NP-137')]).toEqual([99, 79]);
  // The day was ended offline, so the session closes in the cloud only once that has been synced.
  await expect.poll(() => shop.cloud.cloud.db.where('agent_duty_sessions', { status: 'open' })).toEqual([]);
  await goTo(rep, '/field-own-reports');
  await rep.getByRole('radiogroup', { name: 'Date range' }).getByRole('radio', { name: 'Today' }).click();
  // 3.50 for the paste and 4.50 for the delivered noodles make 8.00 from the van. The noodles
  // count under Booked as well, and the 10.00 is a payment, not a sale. The bare dot before each
  // amount stands for any one character.
  for (const name of [/^Stops 1$/, /^Van .8\.00/, /^Booked .4\.50/, /^Collected .10\.00/])
    await rep.getByRole('listitem', { name }).waitFor();
  await rep.context().close();

  const manager = await shop.openAs('abena', '/agent-map');
  await syncByKey(manager);
  const stops = manager.getByRole('complementary', { name: 'Stops' });
  await stops.filter({ hasText: /1 stop.*Efua.*8\.00.*Completed/ }).waitFor();
  await manager.getByRole('region', { name: 'Map of the stops' }).getByText('1', { exact: true }).waitFor();
  // She leaves while the map is still zooming.
  await manager.getByRole('button', { name: 'Zoom in' }).click();
  await goTo(manager, '/store/field-ledger');
  // The noodles fill two rows, one as the booked order and one as the delivered van sale. With the
  // paste, the payment and the visit that makes five, and the count after the loop would catch a
  // row too many.
  for (const name of [
    /Van sale.*3\.50/,
    /Van sale.*Delivered.*4\.50/,
    /Booked order.*4\.50/,
    /Collection.*10\.00/,
    /Visit.*Efua/,
  ])
    await manager.getByRole('row', { name }).waitFor();
  await sees(manager, '5 FIELD ROWS');
  await goTo(manager, '/store/today-roster');
  await manager.getByRole('row', { name: /Yaw.*Out/ }).waitFor();
  await goTo(manager, '/store/field-stock');
  await tap(manager, "Yaw's stock");
  await sees(manager, '6 SKUs / 506 units');
});

// Paste is rung up at Suame and noodles at Adwoa, and both are paused. At Adwoa the rep first
// resumes the wrong sale, is asked about it and leaves it paused, then sells the noodles. The
// paste is paid for on a second visit to Suame.
test('each shop pays for the goods that were rung up for it, though the rep paused both sales', async () => {
  const rep = await shop.openAs('yaw', '/home', ON_THE_ROAD);
  await syncByKey(rep);
  await goOffline(rep);
  const begin = (customer: string) => goTo(rep, `/agents?startSale=1&customerId=${demoCustomerId(customer)}`);
  const resume = async (label: string) => {
    await rep.getByRole('button', { name: /^Paused sales/ }).click();
    await press(rep, `Resume ${label}`);
  };
  // The Paused sales button appears once the sale is put away; moving on before that could lose
  // it.
  async function ringUpAndPause(product: string) {
    await press(rep, 'Van sale');
    await addToCart(rep, product);
    await press(rep, 'Pause sale');
    await rep.getByRole('button', { name: /^Paused sales/ }).waitFor();
  }
  const [forSuame, forAdwoa] = ['Suame Cold Store · 1 item', 'Mama Adwoa Provisions · 1 item'];

  await begin('suame');
  await sees(rep, 'Start day first');
  await tap(rep, 'Start day');
  await ringUpAndPause(PASTE);
  await goTo(rep, '/stop-hub');
  await press(rep, 'End visit');
  // A locator looks again at each use, so this one serves the dialogs of both visits.
  const end = rep.getByRole('dialog', { name: 'End this visit?' });
  // Nothing was sold on this visit, so an outcome is chosen. The visit to Adwoa ends without one,
  // after a paid sale.
  await end.getByRole('radio', { name: 'Owner absent' }).click();
  await end.getByRole('button', { name: 'End visit' }).click();
  await end.waitFor({ state: 'detached' });

  await begin('adwoa');
  await ringUpAndPause(NOODLES);
  await resume(forSuame);
  await sees(rep, 'Sell this to Mama Adwoa Provisions?');
  await press(rep, 'Keep it paused');
  await resume(forAdwoa);
  await press(rep, 'Open cart');
  await payCash(rep);
  await press(rep, 'Continue');
  await press(rep, 'End visit');
  await end.getByRole('button', { name: 'End visit' }).click();
  await end.waitFor({ state: 'detached' });

  await begin('suame');
  await press(rep, 'Van sale');
  await resume(forSuame);
  await press(rep, 'Open cart');
  await payCash(rep);
  await press(rep, 'Continue');
  await goOnline(rep);
  await syncByKey(rep);
  const { db } = shop.cloud.cloud;
  // Counts a sale only if its visit belongs to the same customer, so goods paid for on the wrong
  // shop's visit drop out of the list. The last hour keeps out older sales; the times compare as
  // text because both sides are written in the same order, year first.
  const paidBy = (customer: string) =>
    db.all<{ name: string }>(
      `SELECT i.product_name AS name FROM sales s JOIN sale_items i ON i.sale_id = s.id JOIN agent_visits v ON v.id = s.visit_id
       WHERE s.customer_id = ? AND v.customer_id = s.customer_id AND s.placed_at > strftime('%FT%TZ', 'now', '-1 hour')`,
      demoCustomerId(customer),
    );
  // Exactly one item each: a swapped or doubled sale would change one of the lists.
  await expect.poll(() => [paidBy('suame'), paidBy('adwoa')]).toEqual([[{ name: PASTE }], [{ name: NOODLES }]]);
});

test('whoever is paid off a visit learns whose cash that is, and can begin one for it', async () => {
  const rep = await shop.openAs('yaw', `/customer/${demoCustomerId('adwoa')}`, ON_THE_ROAD);
  const note = rep.getByText("belongs in the shop's drawer");
  await press(rep, 'Record payment');
  await note.waitFor();
  await tap(rep, 'Begin visit');
  await sees(rep, 'Start day first');
  await tap(rep, 'Start day');
  // Filling the field waits until the form is back after the day has started. The count below it
  // doesn't wait, so it must come second.
  await rep.getByLabel('Payment amount').fill('10');
  expect(await note.count()).toBe(0);
});

test('a Sales Rep who packs an order from their list says whether its goods leave the shop floor or their van', async () => {
  const customer = { customer_id: demoCustomerId('suame') };
  const phone = await shop.cloud.signIn('yaw');
  // The order is pushed straight to the cloud, with paste in place of its first item's product, so
  // the page later gets it by syncing like any other.
  const { payload, ...row } = sale('order', 2, { ...AT_DOOR, ...customer });
  const items = [{ ...payload.items[0], product_id: demoProductId('NP-117'), product_name: PASTE }];
  expect(await phone.push({ ...row, payload: { ...payload, items } })).toMatchObject([{ success: true }]);
  // The van's stock is compared with what it was, so the test doesn't depend on what was sold
  // before.
  const before = inVan('NP-117') ?? 0;

  const page = await shop.openAs('yaw', '/orders', ON_THE_ROAD);
  await syncByKey(page);
  await goTo(page, '/serve?saleId=order');
  // The shop floor is chosen beforehand. Without the next click the goods would leave the shop and
  // the van's balance would not move.
  await page.getByRole('radio', { name: 'Shop floor', checked: true }).waitFor();
  await page.getByRole('radio', { name: "Yaw's stock" }).click();
  await press(page, 'Got everything');
  await sees(page, 'Stock deducted');
  await syncByKey(page);
  await expect.poll(() => inVan('NP-117')).toBe(before - 2);
});
