/*
 * Runs a sales rep's day through the real services, on a local database and a cloud that
 * `useSyncedDevice` sets up. A typical test starts a day and a visit with `onVisit`, works online
 * or offline, syncs, and then compares the rows on the device with those in the cloud. Managers
 * and second phones act either through `cloud.signIn`, straight on the cloud, or through
 * `newDevice`, which takes the place of the current device. The tests share one clock offset that
 * grows from test to test, and `pass` moves it on where the service must be willing to ask the
 * cloud again.
 */
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { getRow, insertRow, updateRow } from '#db/rows.ts';
import { DAY_MS, MINUTE_MS, nowIso, nowMs, setClock, toIso } from '#lib/time.ts';
import { registerActionSheet } from '#platform/alerts.ts';
import { useToastStore } from '#platform/toast.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { createCustomer } from '#services/customers/customer-records.ts';
import { recordCreditTransaction } from '#services/customers/ledger/ledger.ts';
import { isFieldStockConfirmError, listFieldStock } from '#services/inventory/field-stock-api.ts';
import { getLocalAgentBagLocationId, listLocalBagStock } from '#services/inventory/van-stock.ts';
import { listOpenQueueItems } from '#services/outbox/queries.ts';
import { recordCustomerSettlement } from '#services/sales/allocations/customer-payments.ts';
import { settleAskedPayment, settleOutstandingSalePayment } from '#services/sales/fulfillment/settlement.ts';
import { paymentService } from '#services/sales/payments/payment-service.ts';
import { backupPendingUploadsAfterSyncCycle } from '#services/sync/rescue/backup.ts';
import { noteCopiesOf } from '#services/sync/rescue/copies-note.ts';
import { takeInLostWrites } from '#services/sync/rescue/restore.ts';
import { addToCart } from '#services/till/cart/quantities.ts';
import { stepUnit } from '#services/till/register/quick-step.ts';
import { bindTillToStore } from '#services/till/session/ownership.ts';
import { pauseLiveTill, tillContext } from '#services/till/session/pause.ts';
import { resumeParkedTill } from '#services/till/session/resume.ts';
import { clearCart, clearLiveSale, effectiveCartCustomerId, useCartStore } from '#state/cart-store.ts';
import type { CartActiveVisit } from '#state/cart-types.ts';
import { sessionsFor } from '#state/parked-till-store.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { milk, resetTill, TIN } from '#tests/sample-cart.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { DEMO_BUSINESS, DEMO_PEOPLE, demoCustomerId, demoProductId } from '../../../cloud/demo/business.ts';
import { recordVisitActivity } from './activities/visit-activities.ts';
import * as visits from './agent-visit-service.ts';
import * as duty from './duty-session-service.ts';
import { listFloorProductsForLoadout, listVisitActivities } from './offered.ts';
import { requestStillAtStopAsk } from './stop/still-at-stop.ts';
import { fetchMyAgentBag } from './van/agent-bag.ts';
import * as vans from './van/field-stock-api.ts';
import { followOpenVisit, sellAtVisit, visitOrUnfinished } from './visits/cart-visit.ts';

// What is open ends at midnight, so whenever the tests run, it is noon here and in their cloud.
beforeAll(() => void vi.useFakeTimers({ toFake: ['Date'], now: new Date().setUTCHours(12), shouldAdvanceTime: true }));
afterAll(() => void vi.useRealTimers());

const { db, cloud, storeId, sync, setOnline, newDevice, layAside } = useSyncedDevice('yaw');

const [YAW, MANAGER, PASTE] = [DEMO_PEOPLE.yaw.id, DEMO_PEOPLE.kwabena.id, demoProductId('NP-117')];
/**
 * Has no accuracy. The visits to a shop without a pin show that such a fix is good enough to set
 * one.
 */
const HERE = { latitude: 6.7, longitude: -1.62 };
const rep = { storeId, agentUserId: YAW, coords: HERE };
const at = (customer: string) => ({ ...rep, customerId: demoCustomerId(customer) });

// Only ever forward, as the service remembers when it last asked the cloud.
let offsetMs = 0;
/**
 * Adds to the offset and sets the clock again. `Date.now()` keeps running underneath, so time also
 * moves on between two calls.
 */
function pass(ms: number): void {
  offsetMs += ms;
  setClock(() => Date.now() + offsetMs);
}
beforeEach(() => pass(MINUTE_MS));
afterEach(() => {
  // Puts the clock back but leaves `offsetMs` alone. The next `beforeEach` adds its minute to the
  // old sum, so no test starts with a smaller offset than the one before it.
  setClock();
  vi.restoreAllMocks();
});

/**
 * The result can be spread into calls on the visit and on the day alike, since it holds both ids.
 * The cloud is asked once here, so a test that wants a fresh answer later calls `pass` first.
 */
async function onVisit(customer = 'adwoa') {
  const day = await duty.startDutySession(rep);
  const visit = await visits.beginVisit(at(customer));
  await visits.getActiveVisit(storeId, YAW, { syncFromServer: true });
  return { ...rep, visitId: visit.id, sessionId: day.id };
}

/**
 * Sells at 350 cents apiece, so 10 pieces make 3500. Fields in the last argument replace those of
 * the request, while its `metadata` is merged into the default metadata. A null `visit_id` sells
 * outside a visit.
 */
async function sellPaste(visit_id: string | null, quantity: number, { metadata: more, ...given }: any = {}) {
  const cents = quantity * 350;
  const cartItems = [{ product_id: PASTE, quantity, unit_price_cents: 350, subtotal_cents: cents, tax_cents: 0 }];
  const sums = { subtotal_cents: cents, tax_cents: 0, total_cents: cents };
  const metadata = { ...sums, store_id: storeId, cashier_id: YAW, visit_id, cartItems, ...more };
  const request = { saleId: crypto.randomUUID(), method: 'cash', amount: cents, currency: 'GHS', metadata, ...given };
  expect(await paymentService.processPayment(loosePayment(request))).toMatchObject({ success: true });
}

/**
 * Gives undefined, not 0, when the van has no line for the product.
 */
const inVan = async (productId: string) =>
  (await listLocalBagStock(storeId, YAW)).find((line) => line.product_id === productId)?.quantity_base;

test('a day worked offline reaches the cloud whole', async () => {
  setOnline(false);
  // Without a pin of its own the shop takes the one from the check-in. That is why the distance is
  // 0 below and the cloud's customer ends up at `HERE`.
  await updateRow('customers', demoCustomerId('adwoa'), { latitude: null, longitude: null });
  const stop = await onVisit();
  await sellPaste(stop.visitId, 10);
  await recordVisitActivity({ ...stop, activityType: 'feedback', payload: { outcome: 'no_order' } });
  // The visit is still open here. End day has to close it, which the note on the cloud's visit
  // shows.
  await duty.checkoutDutySession(stop);
  // Gives up the undo, so `undo_used` is true on both sides although nothing was undone.
  await duty.confirmDutyCheckout(stop);
  setOnline(true);
  await sync();

  expect(await cloud.row('agent_visits', stop.visitId)).toMatchObject({
    status: 'ended',
    notes: 'Ended because the day ended.',
    checkin_distance_meters: 0,
  });
  expect(await cloud.row('customers', demoCustomerId('adwoa'))).toMatchObject(HERE);
  expect(await duty.getDutySession(storeId, stop.sessionId)).toMatchObject({ checkout_kind: 'self', undo_used: true });
  expect(await cloud.row('agent_duty_sessions', stop.sessionId)).toMatchObject({ undo_used: true });
  expect(await listVisitActivities(stop.visitId)).toMatchObject([{ payload: { outcome: 'no_order' } }]);
  // 10 sold out of the 100 in the van.
  expect(await inVan(PASTE)).toBe(90);
  expect(await visits.listVisits({ storeId, currentUserId: YAW, limit: 0 })).toMatchObject([
    { agent_name: 'Yaw Darko', customer_name: 'Mama Adwoa Provisions', sale_count: 1, sale_total_cents: 3500 },
  ]);
});

test('what waits on a till arrives, though somebody who can read it there has sent it for a business of their own', async () => {
  onTestFinished(resetTill);
  bindTillToStore(storeId);
  setOnline(false);
  const { visitId } = await onVisit();
  const { id: customerId } = await createCustomer({ store_id: storeId, name: 'Ama', phone: '0209999991' });
  // Payments stand in the ledger as negative amounts.
  await recordCreditTransaction(customerId, storeId, -500, 'payment');
  addToCart({ product: { ...milk(), id: PASTE }, sellOption: null });
  const { saleId } = useCartStore.getState();
  // Paid under the id of the live cart, so the payment and the cart belong to the same sale.
  await sellPaste(visitId, 2, { saleId });
  const waiting = await listOpenQueueItems();

  setOnline(true);
  const friend = await cloud.signIn('yaw');
  const form = { storeName: 'Yaw Spices', countryCode: 'GH' };
  const { store } = await friend.succeed('POST', '/stores/add-for-current-user', form);
  // Copies the waiting rows for the other business: the store id is replaced wherever it occurs,
  // also inside the payload, while the other ids stay the same. The payload is stored as text and
  // is parsed first, so that it is sent as an object.
  const theirs = waiting.map(({ entity_type, entity_id, operation, payload }) => {
    const row = { entity_type, entity_id, operation, payload: JSON.parse(payload) };
    return JSON.parse(JSON.stringify(row).replaceAll(storeId, store.id));
  });
  // The copies arrive first. The sync that follows sends the originals, whose row ids the cloud
  // has by then already met under another store.
  await friend.push(...theirs);
  await sync();
});

test('each shop pays for what was rung up for it, also after a pause and a visit elsewhere', async () => {
  onTestFinished(resetTill);
  setOnline(false);
  // The product keeps the sample's other fields but takes the id and name of the paste, without a
  // base unit.
  const ring = (quantityToAdd: number) =>
    addToCart({ product: { ...milk(), id: PASTE, name: 'Paste', base_uom_id: null }, sellOption: null, quantityToAdd });
  const pause = () => pauseLiveTill() as { session: { id: string } };
  // Customer first, then the visit id, then one quantity per line, so a single comparison covers
  // the whole till. An empty cart leaves just the first two.
  const till = () => {
    const { items, activeVisit } = useCartStore.getState();
    return [effectiveCartCustomerId(), activeVisit?.visitId, ...items.map((line) => line.quantity)];
  };
  const paused = () => sessionsFor(tillContext()).map(({ label }) => label);
  const [adwoa, efua] = [demoCustomerId('adwoa'), demoCustomerId('efua')];

  const first = await onVisit('adwoa');
  // Ties the till to the open visit, so that the cart takes over its customer.
  await sellAtVisit((await visits.getActiveVisit(storeId, YAW)) as visits.AgentVisit, 'van', 'van_sale');
  ring(2);
  const forAdwoa = pause().session.id;
  // A pause takes the lines away but leaves the till with the customer and the visit.
  expect(till()).toEqual([adwoa, first.visitId]);
  // Pausing an empty cart is refused and must not park a second, empty one.
  expect([pauseLiveTill(), paused()]).toEqual([{ ok: false, reason: 'empty' }, ['Mama Adwoa Provisions · 2 items']]);

  await visits.endVisit(first);
  const next = await visits.beginVisit(at('efua'));
  await followOpenVisit(storeId, YAW);
  ring(3);
  const forEfua = pause().session.id;
  // The cart of the first shop may not land in a visit at the second. The next line shows that the
  // refusal changed nothing: both carts are still parked.
  expect(await resumeParkedTill(forAdwoa)).toEqual({ ok: false, reason: 'other-customer' });
  expect([till(), paused().length]).toEqual([[efua, next.id], 2]);
  await resumeParkedTill(forEfua);
  expect(till()).toEqual([efua, next.id, 3]);
  clearCart();

  // A new visit at the first shop, with a new id. The cart was paused under the old visit and
  // still comes back, because the customer is the same. `toSpliced(1, 1)` leaves the visit id out
  // of the comparison.
  await visits.endThenBeginVisit(at('adwoa'));
  await followOpenVisit(storeId, YAW);
  await resumeParkedTill(forAdwoa);
  expect([till().toSpliced(1, 1), paused()]).toEqual([[adwoa, 2], []]);

  // Without a visit they stay whose they are, and a visit elsewhere lays them aside.
  useCartStore.setState({ activeVisit: null });
  // The till has a customer and two pieces but no visit at this point. Following the new visit
  // parks them under the first shop's name instead of handing them to the second.
  await visits.endThenBeginVisit(at('efua'));
  await followOpenVisit(storeId, YAW);
  expect([till().toSpliced(1, 1), paused()]).toEqual([[efua], ['Mama Adwoa Provisions · 2 items']]);
  // The last argument answers a question with yes. With that consent the first shop's cart may be
  // resumed at the second, which was refused above when nobody was asked.
  await resumeParkedTill(sessionsFor(tillContext())[0]?.id ?? '', null, async () => true);
  expect([till().toSpliced(1, 1), paused()]).toEqual([[efua, 2], []]);
});

describe('a visit', () => {
  // The refusals come in the order of the title: no day yet, another visit still open, and no fix.
  test('needs the day, a fix and no other visit; a failed change of stop loses nothing', async () => {
    await expect(visits.beginVisit(at('adwoa'))).rejects.toSatisfy(visits.isNoOpenDuty);
    const { visitId } = await onVisit();
    await expect(visits.beginVisit(at('efua'))).rejects.toMatchObject({
      code: 'ACTIVE_VISIT_EXISTS',
      visit: { id: visitId },
    });
    // The missing fix has to be noticed before the current visit is ended. Otherwise the rep would
    // be left with no visit at all.
    await expect(visits.endThenBeginVisit({ ...at('efua'), coords: null })).rejects.toSatisfy(visits.isGpsRequired);
    expect((await visits.getActiveVisit(storeId, YAW))?.id).toBe(visitId);
    const next = await visits.endThenBeginVisit(at('efua'));
    expect((await visits.listActiveStoreVisits(storeId)).map(({ id }) => id)).toEqual([next.id]);
  });

  test('is not saved without its outbox row', async () => {
    await duty.startDutySession(rep);
    // Stands in for a full disk by making inserts into the outbox fail. The day is started
    // beforehand, because its own outbox row would fail as well. The visit's row must be rolled
    // back with the outbox row, so no active visit remains.
    await db.exec(`CREATE TRIGGER full BEFORE INSERT ON sync_queue BEGIN SELECT RAISE(ABORT, 'disk full'); END`);
    await expect(visits.beginVisit(at('adwoa'))).rejects.toThrow('disk full');
    expect(await visits.listActiveStoreVisits(storeId)).toEqual([]);
  });

  test('is discarded only while blank, and stays gone', async () => {
    setOnline(false);
    const unsent = await onVisit();
    await visits.discardBlankVisit(unsent);
    // The cloud never heard of the visit, so its waiting row is withdrawn and nothing is sent
    // about it. The row of the day stays.
    expect((await listOpenQueueItems()).map((row) => row.entity_type)).toEqual(['agent_duty_sessions']);

    setOnline(true);
    const sent = await visits.beginVisit(at('adwoa'));
    await sync();
    await visits.discardBlankVisit({ ...rep, visitId: sent.id });
    // Enough time has to pass for the service to ask the cloud again. The discard has not been
    // synced yet, and the cloud's answer must not bring the visit back.
    pass(MINUTE_MS);
    expect(await visits.getActiveVisit(storeId, YAW, { syncFromServer: true })).toBeNull();
    await sync();
    // A visit that was already sent is not removed from the cloud but marked as deleted.
    expect((await cloud.row('agent_visits', sent.id)).deleted_at).toBeTruthy();

    const { id } = await visits.beginVisit(at('adwoa'));
    // One sale is enough to make the visit count as work, and it can then no longer be discarded.
    await sellPaste(id, 1);
    await expect(visits.discardBlankVisit({ ...rep, visitId: id })).rejects.toMatchObject({ code: 'VISIT_NOT_BLANK' });
  });

  test('that was discarded since the last backup stays gone when the page dies before the next one', async () => {
    setOnline(false);
    const visit = await onVisit();
    // The order matters: the backup is made while the visit still exists, and the discard comes
    // after it, so the copy is out of date.
    await backupPendingUploadsAfterSyncCycle({ cycleStatus: 'skipped' });
    await visits.discardBlankVisit(visit);
    await noteCopiesOf(storeId);
    // Takes writes back in from the copies, as after a page that died. The discarded visit must
    // not be among them.
    await takeInLostWrites();
    setOnline(true);
    await sync();
    expect(await getRow('agent_visits', visit.visitId)).toBeNull();
    // Undefined rather than a deleted row: the visit never reached the cloud.
    expect(await cloud.row('agent_visits', visit.visitId)).toBeUndefined();
  });

  test('that a second phone took for blank comes back with the sale of the first', async () => {
    const { visitId } = await onVisit();
    await sync();
    // Puts the first phone away with its data. The returned function brings it back later.
    const backToFirst = layAside();
    await newDevice();
    await sync();
    // The second phone knows the visit from its sync alone: it was not begun there, and no work on
    // it is known there. That is why the discard goes through.
    expect([await visits.visitHasWork(visitId), await visits.wasBegunHere(visitId)]).toEqual([false, false]);
    await visits.discardBlankVisit({ ...rep, visitId });
    await sync();
    const backToSecond = layAside();

    await backToFirst();
    expect(await visits.wasBegunHere(visitId)).toBe(true);
    setOnline(false);
    // The first phone is offline and does not know of the discard, so it goes on selling in the
    // visit.
    await sellPaste(visitId, 1);
    const { ended_at } = await visits.endVisit({ ...rep, visitId });
    setOnline(true);
    await sync();
    await backToSecond();
    await sync();
    // The sale outweighs the discard. The cloud and the second phone must both show the visit as
    // ended at the first phone's time and no longer deleted.
    for (const visit of [await cloud.row('agent_visits', visitId), await getRow('agent_visits', visitId)])
      expect(visit).toMatchObject({ status: 'ended', ended_at, deleted_at: null });
  });

  test('that is discarded takes back the pin that it set, and no other', async () => {
    const [adwoa, efua] = [demoCustomerId('adwoa'), demoCustomerId('efua')];
    const pinOf = async (id: string) => (await getRow('customers', id))?.latitude;
    // The second shop has a pin from the start. It is kept here to show that discarding a visit
    // there leaves it alone.
    const known = await pinOf(efua);
    await updateRow('customers', adwoa, { latitude: null, longitude: null });
    const mistaken = await onVisit('adwoa');
    await sync();
    await visits.discardBlankVisit(mistaken);
    // Taken back on the device at once, and in the cloud after the sync below.
    expect(await pinOf(adwoa)).toBeNull();
    await sync();
    expect(await cloud.row('customers', adwoa)).toMatchObject({ latitude: null, longitude: null });

    const real = await visits.beginVisit(at('adwoa'));
    // Ended with a reason, this visit is kept, and so is the pin that it set.
    await visits.endVisit({ ...rep, visitId: real.id, unproductiveReason: 'store_closed' });
    // Both shops have a pin by now, so these blank visits set none and their discard must not
    // remove any.
    for (const customer of ['adwoa', 'efua']) {
      const { id } = await visits.beginVisit(at(customer));
      await visits.discardBlankVisit({ ...rep, visitId: id });
    }
    expect([await pinOf(adwoa), await pinOf(efua)]).toEqual([HERE.latitude, known]);
  });

  test('at the wrong shop leaves neither a visit nor a pin when the rep goes straight to the right one', async () => {
    const adwoa = demoCustomerId('adwoa');
    await updateRow('customers', adwoa, { latitude: null, longitude: null });
    const wrong = await onVisit('adwoa');
    // The first visit is still blank when the rep moves on. It is dropped instead of ended, and
    // its pin goes with it.
    const right = await visits.endThenBeginVisit(at('efua'));
    expect(await getRow('agent_visits', wrong.visitId)).toBeFalsy();
    expect(await getRow('customers', adwoa)).toMatchObject({ latitude: null, longitude: null });

    // With a reason for leaving, a visit without sales counts as a real one: it stays, ended, with
    // that reason.
    await visits.endThenBeginVisit({ ...at('adwoa'), leaveReason: 'store_closed' });
    expect(await getRow('agent_visits', right.id)).toMatchObject({
      status: 'ended',
      unproductive_reason: 'store_closed',
    });
  });

  test('pins a shop only where the device knew its place well', async () => {
    const adwoa = demoCustomerId('adwoa');
    await updateRow('customers', adwoa, { latitude: null, longitude: null });
    await duty.startDutySession(rep);
    const pins: unknown[] = [];
    // Accuracy is a radius in metres. At 2000 the visit begins, but without a distance and without
    // a pin; at 20 the distance is 0 and the shop gets its pin.
    for (const accuracy of [2000, 20]) {
      const visit = await visits.beginVisit({ ...at('adwoa'), coords: { ...HERE, accuracy } });
      pins.push([visit.checkin_distance_meters, (await getRow('customers', adwoa))?.latitude]);
      // The reason makes it a finished visit, and the next round can begin its own.
      await visits.endVisit({ ...rep, visitId: visit.id, unproductiveReason: 'store_closed' });
    }
    expect(pins).toEqual([
      [null, null],
      [0, HERE.latitude],
    ]);
  });

  test("follows a manager's end in the cloud, but not an answer without a list", async () => {
    const { visitId } = await onVisit();
    await sync();
    // Ends the visit in the cloud alone; the device has yet to hear of it.
    await (await cloud.signIn('kwabena')).succeed('POST', `/stores/${storeId}/agent-visits/${visitId}/end`, {});
    pass(MINUTE_MS);
    // One answer without a list of visits. It says nothing about the visit, so it must not be read
    // as "no visit is open".
    vi.spyOn(apiClient, 'get').mockResolvedValueOnce({});
    expect(await visits.getActiveVisit(storeId, YAW, { syncFromServer: true })).toMatchObject({ id: visitId });
    // No time passes between the two calls, and still the cloud is asked again: the useless answer
    // does not count as an answer.
    expect(await visits.getActiveVisit(storeId, YAW, { syncFromServer: true })).toBeNull();
  });

  test('that a manager ended is not dropped with its cart in silence', async () => {
    const { visitId } = await onVisit();
    onTestFinished(resetTill);
    await followOpenVisit(storeId, YAW);
    // Puts goods in the cart that nobody has paid for. They make the difference between a silent
    // change and one that has to be told.
    stepUnit(milk(), TIN, 1);
    await sync();
    await (await cloud.signIn('kwabena')).succeed('POST', `/stores/${storeId}/agent-visits/${visitId}/end`, {});
    pass(MINUTE_MS);
    await visits.getActiveVisit(storeId, YAW, { syncFromServer: true });

    const notices: unknown[] = [];
    // Collects the messages of the action sheets in place of a screen.
    onTestFinished(registerActionSheet((request) => notices.push(request?.message)));
    expect(await followOpenVisit(storeId, YAW)).toBeNull();
    // The second call finds the matter settled: the notice must appear once, not on every look at
    // the open visit.
    expect(await followOpenVisit(storeId, YAW)).toBeNull();
    expect(useCartStore.getState().items).toEqual([]);
    expect(notices).toEqual([
      'Your visit at Mama Adwoa Provisions was ended for you. What was in the cart has not been sold.',
    ]);
  });

  test('that a manager ended during a sale is not gone without a word after it', async () => {
    const { visitId } = await onVisit();
    onTestFinished(resetTill);
    await followOpenVisit(storeId, YAW);
    await sync();
    await (await cloud.signIn('kwabena')).succeed('POST', `/stores/${storeId}/agent-visits/${visitId}/end`, {});
    pass(MINUTE_MS);
    await visits.getActiveVisit(storeId, YAW, { syncFromServer: true });

    const told: string[] = [];
    // Keeps the message of each state change that shows a toast, so a repeated one would appear
    // twice in `told`.
    onTestFinished(useToastStore.subscribe(({ visible, message }) => void (visible && told.push(message))));
    requestStillAtStopAsk(useCartStore.getState().activeVisit as CartActiveVisit);
    // The sale is over and the cart is empty, so nothing in it is left to warn about. The rep
    // still has to be told that the visit has ended, and a short toast does that.
    clearLiveSale();
    await followOpenVisit(storeId, YAW);
    await followOpenVisit(storeId, YAW);
    expect(told).toEqual(['Your visit at Mama Adwoa Provisions was ended for you.']);
  });

  test('that a manager ended still takes what was being written there, until the day is over', async () => {
    const { visitId } = await onVisit();
    await sync();
    await (await cloud.signIn('kwabena')).succeed('POST', `/stores/${storeId}/agent-visits/${visitId}/end`, {});
    pass(MINUTE_MS);
    await visits.getActiveVisit(storeId, YAW, { syncFromServer: true });
    // Without an unfinished piece of writing there is no visit to return. With the id of the visit
    // it was written in, the next line gets the ended visit back.
    expect(await visitOrUnfinished(storeId, YAW, null)).toBeNull();
    expect(await visitOrUnfinished(storeId, YAW, visitId)).toMatchObject({ id: visitId, status: 'ended' });
    const save = () =>
      recordVisitActivity({ storeId, visitId, agentUserId: YAW, activityType: 'feedback', payload: {} });
    // Moves the start of the visit, which decides whether its day is over.
    const begin = (ms: number) => updateRow('agent_visits', visitId, { started_at: toIso(ms) });
    await begin(nowMs());
    await save();
    await sync();
    expect(await cloud.rows('agent_visit_activities', { visit_id: visitId })).toHaveLength(1);
    // The same call that went through a moment ago is refused once the visit began a day earlier.
    await begin(nowMs() - DAY_MS);
    await expect(save()).rejects.toMatchObject({ code: 'ENDED_VISIT_ACTIVITY' });
  });

  test("is a leftover at the outlet's midnight, not at Accra's", async () => {
    setOnline(false);
    // Three hours ahead of UTC, so the outlet's midnight falls at 21:00 UTC.
    await updateRow('store_settings', storeId, { timezone: 'Africa/Nairobi' });
    const { visitId, sessionId } = await onVisit();
    // 02:30 on 2 March at the outlet, half an hour after the check-in that the next line sets.
    await updateRow('agent_visits', visitId, { started_at: '2026-03-01T23:30:00.000Z' });
    await updateRow('agent_duty_sessions', sessionId, { checkin_at: '2026-03-01T23:00:00.000Z' });
    // 03:10 on 2 March at the outlet. Midnight has passed in UTC but not there, so the visit is
    // still today's.
    setClock(() => Date.parse('2026-03-02T00:10:00Z'));
    expect(await visits.getActiveVisit(storeId, YAW)).not.toBeNull();

    // 08:00 on 3 March at the outlet, so the midnight in between has gone by.
    setClock(() => Date.parse('2026-03-03T05:00:00Z'));
    // The attempt to begin a visit first clears away what was left open. The day is then over as
    // well, so the visit is refused for want of one.
    await expect(visits.beginVisit(at('efua'))).rejects.toSatisfy(visits.isNoOpenDuty);
    const midnight = '2026-03-02T21:00:00.000Z';
    expect(await getRow('agent_visits', visitId)).toMatchObject({
      ended_at: midnight,
      notes: 'Ended by leftover visit policy.',
    });
    expect(await duty.getDutySession(storeId, sessionId)).toMatchObject({
      checkout_at: midnight,
      checkout_kind: 'inferred',
    });
    // Nobody is on the roster of a day that they have not begun.
    const roster = { storeId, currentUserId: YAW, now: Date.parse(midnight) };
    expect(await duty.listTodayDutySessions(roster)).toEqual([]);
  });

  test('gets what its rep collects from the customer, on whatever screen', async () => {
    const sale = { id: crypto.randomUUID(), method: 'on_account' };
    const door = { id: crypto.randomUUID(), method: 'cod' };
    const customerId = demoCustomerId('adwoa');
    // Two sales of 2 × 350 = 700 cents each, made before there is a visit.
    for (const { id, method } of [sale, door])
      await sellPaste(null, 2, { saleId: id, method, metadata: { customer_id: customerId } });
    const { visitId } = await onVisit();
    const taken = { storeId, recordedBy: YAW };
    const onAccount = (whose: object) =>
      recordCustomerSettlement({
        ...taken,
        customerId,
        idempotencyKey: crypto.randomUUID(),
        money: { amountCents: 100, type: 'payment' },
        ...whose,
      });
    // 300 from this payment and the 750 received in the next one make the 1050 expected below.
    await settleOutstandingSalePayment({ ...taken, saleId: sale.id, amountCents: 300 });
    await settleAskedPayment({ ...taken, saleId: door.id, askedCents: 700, receivedCents: 750 });
    // A cheque is noted on the visit but adds nothing to the money collected.
    await onAccount({ money: { amountCents: 40, type: 'cheque' } });
    // Taken by somebody other than the rep, so it is not the visit's. The next one is from another
    // customer and does not count either.
    await onAccount({ recordedBy: MANAGER });
    await onAccount({ customerId: demoCustomerId('efua') });
    expect(await visits.getVisitBreakdown(visitId)).toMatchObject({ collectedCents: 1050, chequeRecorded: true });

    // Left open overnight, it gets nothing of the next day.
    await updateRow('agent_visits', visitId, { started_at: toIso(nowMs() - DAY_MS) });
    await onAccount({});
    expect(await visits.getVisitBreakdown(visitId)).toMatchObject({ collectedCents: 1050 });
  });

  test('counts each sale and payment once', async () => {
    const { visitId: visit_id } = await onVisit();
    // The delivered sale of 1000 is the van sale, and 200 + 30 = 230 is booked. The voided one
    // adds nothing. The last was only fulfilled during this visit, so it raises `fulfilledCount`
    // but no amount.
    const sales = [
      { visit_id, total_cents: 1000, fulfillment_status: 'delivered' },
      { visit_id, total_cents: 200, fulfillment_status: 'pending' },
      { visit_id, total_cents: 30, fulfillment_status: 'packed' },
      { visit_id, total_cents: 9999, fulfillment_status: 'delivered', lifecycle_status: 'voided' },
      { fulfillment_visit_id: visit_id, total_cents: 9999, fulfillment_status: 'delivered' },
    ];
    for (const sale of sales)
      await insertRow('sales', { id: crypto.randomUUID(), store_id: storeId, placed_at: nowIso(), ...sale });
    // Collected are 5000 + 400 = 5400. The deleted payment and the cheque that is still pending
    // are left out, and the 9999 in such rows would show at once if one slipped in.
    const ledger = [
      { type: 'mobile_money', amount_cents: -5000 },
      { type: 'payment', amount_cents: -9999, deleted_at: nowIso() },
      { type: 'cheque', amount_cents: -9999, cheque_details: '{"status":"pending"}' },
      { type: 'cheque', amount_cents: -400, cheque_details: '{"status":"cleared"}' },
    ];
    const whose = { store_id: storeId, customer_id: demoCustomerId('adwoa'), visit_id };
    for (const row of ledger) await insertRow('credit_transactions', { id: crypto.randomUUID(), ...whose, ...row });

    expect(await visits.getVisitBreakdown(visit_id)).toEqual({
      vanSaleCents: 1000,
      bookedCents: 230,
      collectedCents: 5400,
      fulfilledCount: 1,
      saleCount: 2,
      activityCount: 0,
      chequeRecorded: true,
    });
    // A second visit without a sale halves the strike rate: one of two visits sold something. The
    // money is the van sale plus what was collected, 1000 + 5400 = 6400.
    await visits.endThenBeginVisit(at('efua'));
    expect(await visits.getVisitMetrics({ storeId, currentUserId: YAW })).toMatchObject({
      visitsToday: 2,
      strikeRate: 50,
      moneyCents: 6400,
      bookedCents: 230,
      activeCount: 1,
    });
  });
});

describe('the duty day', () => {
  test('starts once for two taps, and is not undone beside a newer one', async () => {
    // Both taps pass the first check before either has written. The check inside the transaction
    // is what stops the second.
    const taps = await Promise.allSettled([duty.startDutySession(rep), duty.startDutySession(rep)]);
    expect(taps.map(({ status }) => status)).toEqual(['fulfilled', 'rejected']);
    const first = { ...rep, sessionId: (await duty.findOpenDutySession(storeId, YAW))?.id ?? '' };
    await duty.checkoutDutySession(first);
    pass(MINUTE_MS);
    const second = { ...rep, sessionId: (await duty.startDutySession(rep)).id };
    // The first day is still within its undo, but reopening it would give the rep two open days.
    await expect(duty.undoDutyCheckout(first)).rejects.toMatchObject({ code: 'OPEN_DUTY_EXISTS' });

    await duty.checkoutDutySession(second);
    expect(await duty.undoDutyCheckout(second)).toMatchObject({ status: 'open', checkout_at: null });
    await duty.checkoutDutySession(second);
    // No time is let pass here, so it is the used undo that refuses and not the five minutes.
    await expect(duty.undoDutyCheckout(second)).rejects.toMatchObject({ code: 'UNDO_EXPIRED' });
    expect(await duty.findUndoableDutySession(storeId, YAW)).toBeNull();
  });

  test('that was started on two phones ends once, and comes back once', async () => {
    const { id: sessionId } = await duty.startDutySession(rep);
    // The day of the other phone. It goes straight to the cloud, and the sync below brings it to
    // this device, which then has two open days.
    const other = { id: crypto.randomUUID(), store_id: storeId, agent_user_id: YAW, status: 'open' };
    const otherPhone = await cloud.signIn('yaw');
    await otherPhone.push({
      entity_type: 'agent_duty_sessions',
      operation: 'create',
      payload: { ...other, checkin_at: nowIso() },
    });
    await sync();
    await duty.checkoutDutySession({ ...rep, sessionId });
    expect(await duty.findOpenDutySession(storeId, YAW)).toBeNull();
    // Both days have the same end. The one that the rep ended is offered for undo, as its twin was
    // closed with the undo used up.
    expect(await duty.findUndoableDutySession(storeId, YAW)).toMatchObject({ id: sessionId });
    await duty.undoDutyCheckout({ ...rep, sessionId });
    await duty.checkoutDutySession({ ...rep, sessionId });
    // After the undo and a second End day neither of the two can come back.
    expect(await duty.findUndoableDutySession(storeId, YAW)).toBeNull();
    await sync();
    expect(await cloud.rows('agent_duty_sessions', { agent_user_id: YAW, status: 'open' })).toEqual([]);
  });

  test("of somebody else is refused before the actor's own visit ends", async () => {
    const stop = await onVisit();
    const theirs = await duty.startDutySession({ ...rep, agentUserId: MANAGER });
    // The actor is on a visit and names the manager's day. The visit must still be open
    // afterwards, so the refusal has to come before any visit is ended.
    await expect(duty.checkoutDutySession({ ...stop, sessionId: theirs.id })).rejects.toMatchObject({
      code: 'FORBIDDEN',
    });
    expect(await visits.listActiveStoreVisits(storeId)).toHaveLength(1);
  });

  test("is ended from a manager's device, with its visit", async () => {
    const { visitId, sessionId } = await onVisit();
    await sync();
    await newDevice('kwabena');
    await sync();
    // `readAll` shows the manager the days of others. The name comes from the join with the users
    // on this device.
    const roster = await duty.listTodayDutySessions({ storeId, currentUserId: MANAGER, readAll: true });
    expect(roster).toMatchObject([{ id: sessionId, agent_name: 'Yaw Darko' }]);
    // The manager's device has learnt of the visit by syncing, so it can end the visit together
    // with the day.
    await duty.forceCheckoutDutySession({ storeId, sessionId, actorUserId: MANAGER });
    await sync();
    expect(await cloud.row('agent_duty_sessions', sessionId)).toMatchObject({ checkout_kind: 'manager_force' });
    expect(await cloud.row('agent_visits', visitId)).toMatchObject({ notes: 'Force-checked out by store manager.' });
  });

  test("takes the visit along that neither the manager's device nor the cloud had heard of", async () => {
    const forced = { status: 'checked_out', checkout_kind: 'manager_force' };
    const endedByManager = { status: 'ended', notes: 'Force-checked out by store manager.' };
    const { id: sessionId } = await duty.startDutySession(rep);
    await sync();
    const manager = await cloud.signIn('kwabena');
    // Writes the end of the day straight to the cloud, without a word about a visit, as from a
    // device that knows of none.
    const endDay = () =>
      manager.push({
        entity_type: 'agent_duty_sessions',
        operation: 'update',
        payload: { ...forced, id: sessionId, agent_user_id: YAW, checkout_at: nowIso() },
      });

    setOnline(false);
    // Begun offline before the manager ends the day, so neither side can connect the two until the
    // phone is back.
    const { id: unheard } = await visits.beginVisit(at('adwoa'));
    pass(MINUTE_MS);
    await endDay();
    setOnline(true);
    await sync();
    // A second round, so that what the first one changed on either side has also reached the other
    // before the two are compared.
    await sync();
    expect(await cloud.row('agent_visits', unheard)).toMatchObject(endedByManager);
    expect(await visits.getActiveVisit(storeId, YAW)).toBeNull();
    expect(await getRow('agent_visits', unheard)).toMatchObject(endedByManager);

    // The next day's visit travels ahead of its Start day, and stays open.
    pass(MINUTE_MS);
    // A new day has begun since the forced end, so the old end must not close this visit, even if
    // the cloud gets the visit before the day it belongs to.
    const next = await onVisit('efua');
    await sync();
    await sync();
    expect((await visits.getActiveVisit(storeId, YAW))?.id).toBe(next.visitId);
    expect(await cloud.row('agent_visits', next.visitId)).toMatchObject({ status: 'active' });
  });

  test('that a manager ended keeps what the rep did before, and ends the visit begun before the phone heard of it', async () => {
    const { visitId, sessionId } = await onVisit();
    await sync();
    setOnline(false);
    pass(MINUTE_MS);
    // The rep's own end, a minute before the manager's, which the cloud has not heard of yet.
    const own = await visits.endVisit({ ...rep, visitId, unproductiveReason: 'store_closed' });
    pass(MINUTE_MS);
    const manager = await cloud.signIn('kwabena');
    const forced = { status: 'checked_out', checkout_kind: 'manager_force', checkout_at: nowIso() };
    await manager.push({
      entity_type: 'agent_duty_sessions',
      operation: 'update',
      payload: { ...forced, id: sessionId, agent_user_id: YAW },
    });
    // For now the cloud dates the end of the visit by the manager's checkout, as it knows no
    // other.
    expect(await cloud.row('agent_visits', visitId)).toMatchObject({ status: 'ended', ended_at: forced.checkout_at });
    pass(MINUTE_MS);
    // Begun after the forced end, while the phone still took the day for open.
    const late = await visits.beginVisit(at('efua'));
    setOnline(true);
    await sync();
    expect(await visits.getActiveVisit(storeId, YAW)).toBeNull();
    await sync();
    // The rep's earlier end and its reason replace the time that the cloud had filled in.
    expect(await cloud.row('agent_visits', visitId)).toMatchObject({
      ended_at: own.ended_at,
      unproductive_reason: 'store_closed',
    });
    // The late visit does not outlive the day: it is ended in the cloud too.
    expect(await cloud.row('agent_visits', late.id)).toMatchObject({ status: 'ended' });
  });
});

describe('the van', () => {
  test('does not get sold goods back from a refresh, and loses what the cloud no longer lists', async () => {
    const [rice, noodles] = [demoProductId('NP-101'), demoProductId('NP-137')];
    const place = { store_id: storeId, location_id: DEMO_BUSINESS.vanId };
    // The cloud does not list this product in the van, so the refresh has to bring the 7 down to
    // 0.
    await insertRow('inventory_balances', { ...place, product_id: rice, quantity_base: 7 });
    // A wrong count with no sale waiting behind it. The refresh corrects it to the cloud's 80.
    await updateRow('inventory_balances', { ...place, product_id: noodles }, { quantity_base: 1 });
    setOnline(false);
    await sellPaste((await onVisit()).visitId, 10);
    // Even a failed upload is a sale that the cloud does not know of. The refresh must go on
    // subtracting it, or the van would show 100 again instead of 90.
    await db.run(`UPDATE sync_queue SET sync_status = 'failed'`);
    setOnline(true);
    await fetchMyAgentBag(storeId);
    expect([await inVan(PASTE), await inVan(rice), await inVan(noodles)]).toEqual([90, 0, 80]);
    // The search ignores the spaces around the code and its case.
    expect(await listFloorProductsForLoadout(storeId, ' np-117 ')).toMatchObject([
      { product_id: PASTE, quantity: 900 },
    ]);
    expect(await listFloorProductsForLoadout(storeId, 'macaroni')).toEqual([]);
  });

  test('is the one that the cloud names, also before the next sync', async () => {
    const manager = await cloud.signIn('kwabena');
    const spare = { name: 'Spare', assigned_user_id: YAW, confirm_in_use: true };
    // Gives the rep another van in the cloud alone. `confirm_in_use` is needed because the rep
    // already has one.
    await manager.succeed('POST', `/stores/${storeId}/field-stock`, spare);
    const van = await fetchMyAgentBag(storeId);
    expect(van?.bag?.name).toBe('Spare');
    // No sync has run since the change, so it is the fetch itself that has to store the new van on
    // the device.
    expect(await getLocalAgentBagLocationId(storeId, YAW)).toBe(van?.bag?.id);
  });

  test('is kept by a manager, who is asked before a rep loses theirs', async () => {
    // The device is still signed in as the rep, who may not list the vans.
    await expect(listFieldStock(storeId)).rejects.toMatchObject({ statusCode: 403 });
    await newDevice('kwabena');
    const { id } = await vans.createFieldStock(storeId, { name: 'Spare' }, 'form');
    const toYaw = { assigned_user_id: YAW };
    // Refused with a question, not for good: the same call with `confirm_in_use` goes through.
    await expect(vans.assignFieldStock(storeId, id, toYaw)).rejects.toSatisfy(isFieldStockConfirmError);
    await vans.assignFieldStock(storeId, id, { ...toYaw, confirm_in_use: true });
    // The rep's former van still holds goods, so it cannot be deleted.
    await expect(vans.deleteFieldStock(storeId, DEMO_BUSINESS.vanId)).rejects.toMatchObject({
      code: 'FIELD_STOCK_NOT_EMPTY',
    });
    await vans.unassignFieldStock(storeId, id);
    await vans.deleteFieldStock(storeId, id);
    // The spare van is gone, and the old one has not gone back to the rep by itself: it has no
    // user but still has its stock.
    expect(await listFieldStock(storeId)).toMatchObject([{ assigned_user_id: null, sku_count: 6, unit_count: 508 }]);
  });
});
