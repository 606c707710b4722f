/*
 * Compares what the home screen, the rep's own report and the manager's cloud reports say about
 * the same fieldwork. The tests act through the app's services on a synced device: a demo rep goes
 * on duty, begins a visit, sells, collects, voids and takes goods back, and the figures are read
 * after that. atStop takes the device offline and leaves it so; a test that needs the cloud goes
 * online and syncs first. Where the demo data already feeds a figure, the test takes a reading
 * beforehand and compares the difference.
 */
import { expect, test, vi } from 'vitest';
import { insertRow, updateRow } from '#db/rows.ts';
import { businessDateInTimezone, storeLocalDayBounds } from '#lib/calendar/index.ts';
import { DAY_MS, HOUR_MS, nowIso, nowMs, toIso } from '#lib/time.ts';
import type { JsonRecord } from '#lib/values.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { updateChequeStatus } from '#services/customers/cheques/status.ts';
import { recordCustomerPaymentWithAllocations } from '#services/sales/allocations/customer-payments.ts';
import { readSaleAccount } from '#services/sales/allocations/linked-ledger.ts';
import { voidSaleWithAccount } from '#services/sales/cancellation/void-with-account.ts';
import { commitShortPick } from '#services/sales/fulfillment/stock/short-pick.ts';
import { paymentService } from '#services/sales/payments/payment-service.ts';
import { salesService } from '#services/sales/records/sales-service.ts';
import { returnItems } from '#services/sales/returns/return-items.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { DEMO_BUSINESS, DEMO_PEOPLE, demoCustomerId, demoProductId } from '../../../../cloud/demo/business.ts';
import { recordVisitActivity } from '../activities/visit-activities.ts';
import { beginVisit, endVisit } from '../agent-visit-service.ts';
import { startDutySession } from '../duty-session-service.ts';
import { loadFieldRepOutstanding } from '../home/outstanding.ts';
import { fetchCustomerRecruiting } from '../home/recruiting.ts';
import { buildFieldHome } from '../home/snapshot.ts';
import { loadFieldLedger } from '../ledger/ledger-rows.ts';
import { loadStopHubCustomerBrief } from '../stop/customer-brief.ts';
import { loadOwnMerchandisingPhotos, loadOwnMerchandisingReport, loadOwnStockCountReport } from './activity-loaders.ts';
import { loadFieldOwnReport } from './own-report.ts';

const { cloud, storeId, sync, setOnline } = useSyncedDevice('yaw');
const [YAW, SHOP, PASTE] = [DEMO_PEOPLE.yaw.id, demoCustomerId('adwoa'), demoProductId('NP-137')];
const rep = { storeId, agentUserId: YAW, coords: { latitude: 6.7, longitude: -1.62 } };
/**
 * A function and not a constant, so that the date is worked out when it is asked for.
 */
const today = () => businessDateInTimezone(nowMs());
const ownDay = () => ({ storeId, userId: YAW, fromDate: today(), toDate: today() });

/**
 * Starts the duty session and then the visit, and returns helpers whose sales and payments carry
 * that visit's id. The device is still offline when it returns.
 */
async function atStop(customerId = SHOP) {
  setOnline(false);
  await startDutySession(rep);
  const { id: visitId } = await beginVisit({ ...rep, customerId });
  // Rings up a sale through the payment service. Further fields such as fulfillment_mode go into
  // the metadata as they are.
  async function sell(cents: number, { method = 'cash', ...more }: JsonRecord = {}) {
    const saleId = crypto.randomUUID();
    const sums = { subtotal_cents: cents, tax_cents: 0, total_cents: cents };
    // One line of two units at half the sum each, so that handing over one unit halves a sale:
    // 4000 becomes 2000.
    const cartItems = [{ ...sums, product_id: PASTE, quantity: 2, unit_price_cents: cents / 2 }];
    // more comes after the sums and before the ids, so a test can override an amount but not the
    // store, the customer or the visit.
    const metadata = {
      ...sums,
      ...more,
      store_id: storeId,
      cashier_id: YAW,
      customer_id: customerId,
      visit_id: visitId,
      cartItems,
    };
    await paymentService.processPayment(
      loosePayment({ saleId, method: String(method), amount: cents, currency: 'GHS', metadata }),
    );
    return saleId;
  }
  // Without allocation lines the payment names no sale, and the tests rely on that difference when
  // they count overlaps.
  const collect = (amountCents: number, allocationLines: { saleId: string; amountCents: number }[] = []) =>
    recordCustomerPaymentWithAllocations({
      customerId,
      storeId,
      amountCents,
      type: 'payment',
      recordedBy: YAW,
      visitId,
      allocationLines,
    });
  return { visitId, sell, collect };
}

test("the home, the rep's own report and the manager's count each sale of a visit once", async () => {
  await sync();
  // The demo data already has sales in the sparkline, the mix and the focus products, so those are
  // compared with this reading. The figures for today are compared as they stand.
  const before = await buildFieldHome(rep);
  const { visitId, sell, collect } = await atStop();
  await sell(1000);
  await sell(2000, { fulfillment_mode: 'deliver_later' });
  await sell(4000, { fulfillment_mode: 'deliver_later' });
  await collect(500);
  // One product exists and one does not, and one photo is a local file while the other is on the
  // web, so the loaders have to deal with both kinds.
  const payload = { product_ids: [PASTE, 'gone'], photo_urls: ['file:///a.jpg', 'https://photos.test/b.jpg'] };
  await recordVisitActivity({ ...rep, visitId, activityType: 'merchandising', payload });
  // The reason is given although the visit had sales. It must not count: further down the strike
  // rate is 100 and there are no rows of no-sale reasons.
  await endVisit({ ...rep, visitId, unproductiveReason: 'other' });

  const home = await buildFieldHome(rep);
  // The money is the cash sale of 1000 and the 500 collected; the two orders of 2000 and 4000 are
  // booked only.
  expect(home.today).toMatchObject({ moneyCents: 1500, bookedCents: 6000 });
  expect(home.sparkline.bars.at(-1)?.valueCents).toBe(before.sparkline.bars.at(-1)!.valueCents + 1500);
  // The mix takes the cash sale and both orders, 1000 + 6000, but not the collection.
  expect(home.salesMix.totalCents).toBe(before.salesMix.totalCents + 7000);
  // Only the two units of the cash sale count here; the goods of the orders have not been
  // delivered.
  expect(home.focusProducts.items[0]).toMatchObject({
    productId: PASTE,
    actual: before.focusProducts.items[0]!.actual + 2,
  });
  const own = await loadFieldOwnReport(ownDay());
  expect(own).toMatchObject({ stops: 1, startDayCount: 1, vanSaleCents: 1000, bookedCents: 6000, collectedCents: 500 });
  // The unknown product is listed by its id. Both photos are counted, while the gallery below
  // shows only the one with a web address.
  expect(await loadOwnMerchandisingReport(ownDay())).toMatchObject([
    { products: expect.stringMatching(/^\D.*, gone$/), photoCount: 2 },
  ]);
  const [photo, ...others] = await loadOwnMerchandisingPhotos(ownDay());
  expect([photo?.photoUrl, others]).toEqual(['https://photos.test/b.jpg', []]);

  // Another rep of the same store sees none of this, and a blank id is refused instead of giving
  // an empty report.
  const stranger = { ...ownDay(), userId: DEMO_PEOPLE.kwabena.id };
  expect(await loadFieldOwnReport(stranger)).toMatchObject({ stops: 0, vanSaleCents: 0, collectedCents: 0 });
  expect(await loadOwnMerchandisingPhotos(stranger)).toEqual([]);
  await expect(loadOwnStockCountReport({ ...stranger, userId: ' ' })).rejects.toThrow('OWN_REPORT_AGENT_REQUIRED');

  // The cloud knows nothing of the work done offline until this sync, so the manager's reports can
  // only be read after it.
  setOnline(true);
  await sync();
  const path = (id: string) => `/merchants/${DEMO_BUSINESS.id}/reports/${id}/data?preset=today&agent_id=${YAW}`;
  const manager = await cloud.signIn('abena');
  const rowsOf = async (id: string) => (await manager.succeed('GET', path(id))).rows;
  const money = { van_sale_cents: 1000, booked_cents: 6000, collected_cents: 500 };
  expect(await rowsOf('agent_visits')).toMatchObject([{ ...money, visit_count: 1, strike_rate: 100 }]);
  expect(await rowsOf('field_agent_run')).toMatchObject([{ ...money, ...rep.coords, id: visitId }]);
  expect(await rowsOf('field_visit_collections')).toMatchObject([{ amount_cents: 500, tender: 'cash' }]);
  expect(await rowsOf('field_merchandising_gallery')).toMatchObject([{ photo_id: photo?.photoId }]);
  expect(await rowsOf('agent_no_sale_reasons')).toEqual([]);
  // The cloud works out these percentages itself, and they must equal the ones that the device
  // gave in own.
  expect(await rowsOf('field_target_attainment')).toMatchObject([
    { attendance_pct: own.attendancePct, visits_pct: own.visitsPct, productive_pct: 100, visits_goal_pct: 80 },
  ]);
  // The same path asked for through the device's client, where the rep is signed in, is refused.
  await expect(apiClient.get(path('agent_visits'))).rejects.toMatchObject({ statusCode: 403 });
});

test('an order that is packed short counts with what was there, on the road as in the shop', async () => {
  await sync();
  const before = await buildFieldHome(rep);
  const { sell, collect } = await atStop();
  const saleId = await sell(4000, { method: 'on_account', fulfillment_mode: 'deliver_later' });
  // The two payments cover the full 4000 before the order is packed, so the customer has paid more
  // than the goods will come to.
  for (const cents of [2500, 1500]) await collect(cents, [{ saleId, amountCents: cents }]);
  const [item] = (await salesService.getSaleDetail(storeId, saleId))!.items;
  // One of the two units is there, which brings the order from 4000 down to 2000.
  const lines = [{ itemId: item!.id, fulfilledSelectedQuantity: 1 }];
  await commitShortPick({ saleId, storeId, actorId: YAW, lines, isMarketplace: false, online: false });

  const home = await buildFieldHome(rep);
  // The booked sum follows the goods, but the money stays at 4000, because that much was
  // collected.
  expect(home.today).toMatchObject({ bookedCents: 2000, moneyCents: 4000 });
  expect(home.salesMix.totalCents).toBe(before.salesMix.totalCents + 2000);
  expect(await loadFieldOwnReport(ownDay())).toMatchObject({ bookedCents: 2000 });
  const [booked] = (await loadFieldLedger(storeId, today())).filter(({ kind }) => kind === 'booked_order');
  expect(booked).toMatchObject({ amountCents: 2000, lines: [{ quantity: 1 }] });
  const { orders } = await loadStopHubCustomerBrief(storeId, SHOP);
  expect(orders[0]).toMatchObject({ id: saleId, totalCents: 2000, moneyLabel: 'Paid' });

  // The delivery makes a van sale of 2000 out of the order. The money is still 4000: 2000 sold and
  // 4000 collected, less the 2000 of the collection that paid for the sale. Only the one unit
  // handed over is added to the focus product.
  await updateRow('sales', saleId, { fulfillment_status: 'delivered' });
  const delivered = await buildFieldHome(rep);
  expect(delivered.today).toMatchObject({ bookedCents: 0, moneyCents: 4000 });
  expect(delivered.focusProducts.items[0]?.actual).toBe(before.focusProducts.items[0]!.actual + 1);
});

// Unlike the order in the test before, this one is paid in cash when it is placed, so no
// collection takes part. The missing unit lowers the booked sum to 2000, the delivery counts as
// 2000, and the shortage is not reported as a return.
test('nobody is paid for missing goods whose money was handed back', async () => {
  const { sell } = await atStop();
  const saleId = await sell(4000, { fulfillment_mode: 'deliver_later' });
  const [item] = (await salesService.getSaleDetail(storeId, saleId))!.items;
  const lines = [{ itemId: item!.id, fulfilledSelectedQuantity: 1 }];
  await commitShortPick({ saleId, storeId, actorId: YAW, lines, isMarketplace: false, online: false });
  expect(await loadFieldOwnReport(ownDay())).toMatchObject({ bookedCents: 2000, vanSaleCents: 0 });
  await updateRow('sales', saleId, { fulfillment_status: 'delivered' });
  expect(await loadFieldOwnReport(ownDay())).toMatchObject({
    vanSaleCents: 2000,
    takingsCents: 2000,
    returnedCents: 0,
  });
});

test('money that pays a sale of the same day counts once', async () => {
  const { sell, collect } = await atStop();
  await sell(1000);
  const onAccount = await sell(2000, { method: 'on_account' });
  // A sale on account counts as soon as it is made: 1000 in cash and 2000 owed.
  expect((await buildFieldHome(rep)).today.moneyCents).toBe(3000);
  // This payment names the sale on account, which is counted already, so it adds nothing. The 300
  // after it names no sale and adds 300: 3000 + 1800 - 1500 = 3300.
  await collect(1500, [{ saleId: onAccount, amountCents: 1500 }]);
  await collect(300);
  const home = await buildFieldHome(rep);
  expect(home.today.moneyCents).toBe(3300);
  expect(home.sparkline.bars.at(-1)?.valueCents).toBe(3300);
  expect(await loadFieldOwnReport(ownDay())).toMatchObject({
    vanSaleCents: 3000,
    collectedCents: 1800,
    takingsCents: 3300,
  });
  setOnline(true);
  await sync();
  const manager = await cloud.signIn('abena');
  const path = `/merchants/${DEMO_BUSINESS.id}/reports/agent_visits/data?preset=today&agent_id=${YAW}`;
  const { rows, totals } = await manager.succeed('GET', path);
  // The totals are checked along with the rows, since they have to leave out the overlap as well.
  for (const sums of [...rows, totals])
    expect(sums).toMatchObject({ van_sale_cents: 3000, collected_cents: 1800, takings_cents: 3300 });
});

test("money on a customer's account counts when it comes in, and not again when it is spent", async () => {
  const { sell, collect } = await atStop(demoCustomerId('suame'));
  // The sale first draws on what the customer has in credit, and only the rest is owed.
  const onAccount = (cents: number) => sell(cents, { method: 'on_account', applyStoreCredit: true });
  const cheque = { chequeNumber: '1', bankCode: 'GCB', chequeDate: today(), dueDate: today() };
  // The customer hands over 1500 for a sale of 1000 and keeps the other 500 as credit.
  const keptChange = { amountReceived: 1500, changeToCredit: true, newCredit: 500 };
  const sparkline = async () => (await buildFieldHome(rep)).sparkline.bars.at(-1)!.valueCents;
  // The last bar may already hold something, so the steps are measured from here.
  const earlier = await sparkline();
  // Set by a step that sells and read by the step after it, so the steps cannot be reordered or
  // run on their own.
  let saleId = '';
  // The cheque is looked up in the sale's account and taken through deposited before cleared.
  async function clearCheque() {
    const { rows } = await readSaleAccount(saleId);
    const { id } = rows.find(({ type }) => type === 'cheque')!;
    for (const step of ['deposited', 'cleared'] as const) await updateChequeStatus(id, step);
  }
  // Both units come back and the value goes to store credit, so no cash is handed out.
  async function bringBack() {
    const [line] = (await salesService.getSaleDetail(storeId, saleId))!.items;
    const items = [{ itemId: line!.id, returnQuantity: 2 }];
    await returnItems({ storeId, saleId, items, cashierId: YAW, refundMethod: 'store_credit', reason: 'Other' });
  }

  // The number is what the step alone adds to the takings. Of the 5000 paid ahead, the first sale
  // uses 3000 and the second the remaining 2000, which leaves 1000 owed and therefore counted.
  // Paying that 1000 adds nothing. A refund as store credit takes nothing off, and the credit
  // counts like cash once it is spent. By the sale of 900 no credit is left, so all of it is new.
  // A cheque counts with its sale and not again when it clears.
  const steps: [what: string, bringsInCents: number, work: () => Promise<unknown>][] = [
    ['paid ahead', 5000, () => collect(5000)],
    ['spent', 0, () => onAccount(3000)],
    ['spent, with some left owing', 1000, async () => (saleId = await onAccount(3000))],
    ['that is paid', 0, () => collect(1000, [{ saleId, amountCents: 1000 }])],
    ['more than the sale is paid, and kept', 1500, async () => (saleId = await sell(1000, keptChange))],
    ['all of it is handed back', -1500, () => voidSaleWithAccount(saleId)],
    ['paid ahead again', 700, () => collect(700)],
    ['spent on a mistake', 0, async () => (saleId = await onAccount(700))],
    ['which is voided', 0, () => voidSaleWithAccount(saleId)],
    ['and rung up again', 0, () => onAccount(700)],
    ['sold', 800, async () => (saleId = await sell(800))],
    ['brought back for store credit', 0, bringBack],
    ['which buys something else, as cash would', 800, () => onAccount(800)],
    ['sold on account', 900, () => onAccount(900)],
    ['sold for a cheque', 600, async () => (saleId = await sell(600, { method: 'cheque', chequeDetails: cheque }))],
    ['which clears', 0, clearCheque],
  ];
  const seen: [string, number][] = [];
  let sum = 0;
  for (const [what, , work] of steps) {
    await work();
    const { today } = await buildFieldHome(rep);
    // The difference from the running sum is what this step brought in. Inside the loop, today is
    // the home's figures and hides the function of that name; ownDay still uses the function.
    seen.push([what, today.moneyCents - sum]);
    sum = today.moneyCents;
    // The sparkline and the own report must agree with the home after each step, not just at the
    // end.
    expect([(await sparkline()) - earlier, (await loadFieldOwnReport(ownDay())).takingsCents]).toEqual([sum, sum]);
  }
  // The names are compared with the amounts, so a failure shows which step went wrong.
  expect(seen).toEqual(steps.map(([what, cents]) => [what, cents]));
});

test('money of a voided van sale that pays another one counts once', async () => {
  const { sell, collect } = await atStop(demoCustomerId('suame'));
  const onAccount = (cents: number) => sell(cents, { method: 'on_account' });
  // Three sales on account, 2200 in all, made one after another.
  const [first, second, third] = [await onAccount(1000), await onAccount(600), await onAccount(600)];
  const seen = [];
  for (const work of [
    () => collect(1000, [{ saleId: first, amountCents: 1000 }]),
    // It pays the second, and 400 of the third.
    () => voidSaleWithAccount(first),
    () => collect(200, [{ saleId: third, amountCents: 200 }]),
    // The money stays on the account, and buys something else.
    () => voidSaleWithAccount(second),
    () => onAccount(600),
  ]) {
    await work();
    seen.push((await loadFieldOwnReport(ownDay())).takingsCents);
  }
  // The payment of 1000 is for the first sale and adds nothing to 2200. After the void, 1200 of
  // sales remain and the 1000 pays for part of them, so 1200. The 200 pays the rest of the third
  // sale: still 1200. Voiding the second leaves 600 sold and 1200 collected, of which 600 overlap:
  // 1200. The new sale of 600 takes up the money set free, so it adds nothing either.
  expect(seen).toEqual([2200, 1200, 1200, 1200, 1200]);
});

test("yesterday evening's sale is not among today's top accounts", async () => {
  const { sell } = await atStop();
  // An account without sales today may be absent from the list, which counts as 0.
  const salesToday = async () =>
    (await buildFieldHome(rep)).topAccountsByPreset.today.find(({ customerId }) => customerId === SHOP)?.salesCents ??
    0;
  const before = await salesToday();
  await sell(1000);
  // One hour before the store's day begins, so the second sale falls on yesterday by the store's
  // clock. Both sales are rung up now, and only placed_at tells them apart.
  const placed_at = toIso(Date.parse(storeLocalDayBounds(today()).startIso) - HOUR_MS);
  await updateRow('sales', await sell(2000), { placed_at });
  expect(await salesToday()).toBe(before + 1000);
});

test("a dated route goes before the weekday's, and one without a known shop gives way to the book", async () => {
  const stamps = { created_at: nowIso(), updated_at: nowIso() };
  await insertRow('agent_routes', { ...stamps, id: 'r', store_id: storeId, agent_user_id: YAW, route_date: today() });
  // The customer does not exist on the device. The sequence of 2 leaves room for a known shop to
  // be put in front later.
  await insertRow('agent_route_stops', { ...stamps, id: 'a', route_id: 'r', customer_id: 'unknown', sequence: 2 });
  // The stop is still listed under a substitute name and without a sum, but it cannot be the next
  // one to visit, so the suggestion comes from the book.
  const lost = await buildFieldHome(rep);
  expect(lost.route.stops).toMatchObject([{ name: 'Shop not on this device', status: 'current', soldCents: null }]);
  expect(lost.nextStop).toMatchObject({
    source: 'book',
    shops: expect.arrayContaining([expect.objectContaining({ customerId: SHOP })]),
  });

  await insertRow('agent_route_stops', { ...stamps, id: 'b', route_id: 'r', customer_id: SHOP, sequence: 1 });
  // What is voided today of an earlier visit was not sold today.
  const stamp = toIso(nowMs() - 30 * DAY_MS);
  // Sold 30 days ago and voided now. If the void were counted at today's stop, the shop would show
  // 300 and not the 1000 that is sold below.
  const earlier = { id: 'earlier', store_id: storeId, visit_id: 'last month', customer_id: SHOP, total_cents: 700 };
  const visit = { id: 'last month', store_id: storeId, agent_user_id: YAW, customer_id: SHOP, status: 'ended' };
  await insertRow('agent_visits', { ...visit, started_at: stamp, ended_at: stamp });
  await insertRow('transactions', {
    ...earlier,
    created_at: stamp,
    metadata: JSON.stringify({ void: { at: nowIso() } }),
  });
  await insertRow('sales', { ...earlier, placed_at: stamp, lifecycle_status: 'voided' });
  const { visitId, sell } = await atStop();
  await sell(1000);
  await endVisit({ ...rep, visitId, unproductiveReason: 'other' });
  const { route, nextStop } = await buildFieldHome(rep);
  // The known shop comes first by its sequence and is done; the unknown one behind it becomes the
  // current stop.
  expect(route.stops).toMatchObject([{ status: 'done', soldCents: 1000 }, { status: 'current' }]);
  // The route now has a shop the device knows, so it takes the place of the book, and that shop
  // stays listed although it was visited today.
  expect(nextStop).toMatchObject({ source: 'today', shops: [{ customerId: SHOP, lastVisitLabel: 'Today' }] });

  // The round is changed while the rep is at a shop of it.
  await beginVisit({ ...rep, customerId: SHOP });
  const elsewhere = demoCustomerId('efua');
  // The stop now points to another shop while a visit to the old one is open. The shop being
  // visited has to stay first in the list, with the new one behind it.
  await updateRow('agent_route_stops', 'b', { customer_id: elsewhere });
  const changed = await buildFieldHome(rep);
  expect(changed.nextStop.shops.map(({ customerId }) => customerId)).toEqual([SHOP, elsewhere]);
});

test('money collected offline is not asked for again before it has gone up', async () => {
  const owed = async () => (await loadFieldRepOutstanding(rep)).outstandingCents;
  const before = await owed();
  await (await atStop()).collect(500);
  // The device is offline here, so the 500 comes off by what the device itself knows.
  expect(await owed()).toBe(before - 500);
  setOnline(true);
  // Back online, but the payment has not been sent yet, so the cloud's answer cannot include it
  // and the 500 must still come off.
  expect(await owed()).toBe(before - 500);
  await sync();
  // Now the cloud has the payment as well, and it must not be taken off a second time.
  expect(await owed()).toBe(before - 500);

  // An empty list is a real answer and means that nothing is owed. A null list is no answer, so
  // the sum falls back to what was known before. The two calls are awaited in order, so each gets
  // its own reply.
  vi.spyOn(apiClient, 'get').mockResolvedValueOnce({ customers: [] }).mockResolvedValueOnce({ customers: null });
  expect([await owed(), await owed()]).toEqual([0, before - 500]);
  vi.restoreAllMocks();
});

// The empty from is left out of the query altogether, and the slash in the store id is encoded so
// that it does not split the path.
test('recruiting is asked for with only what was given', async () => {
  const get = vi.spyOn(apiClient, 'get').mockResolvedValue({ rows: [] });
  await fetchCustomerRecruiting('s/1', { month: '2025-03', from: '' });
  expect(get.mock.lastCall?.[0]).toBe('/stores/s%2F1/customers/recruiting?month=2025-03');
  get.mockRestore();
});
