/*
 * Tests what a rep does at a shop, against a local database and a cloud that it syncs with:
 * delivering booked orders from the van, collecting money, and how the brief, the ledger and the
 * cash figures show it afterwards. atStop sets the scene by starting duty and a visit while
 * offline, and hands back sell, deliver and collect, which are tied to that visit. Tests that need
 * the cloud go online and sync themselves. Where a second person takes part, newDevice replaces
 * the live device, and layAside keeps the old one to be taken up again.
 */
import { describe, expect, test, vi } from 'vitest';
import { withLocalDb } from '#db/connection.ts';
import { getRow, updateRow } from '#db/rows.ts';
import { businessDateInTimezone } from '#lib/calendar/business-dates.ts';
import { DAY_MS, nowIso, nowMs, setClock } from '#lib/time.ts';
import * as alerts from '#platform/alerts.ts';
import { listLocalBagStock } from '#services/inventory/van-stock.ts';
import { loadCashDrawer } from '#services/reports/till/cash-drawer.ts';
import { loadHandIn } from '#services/reports/till/hand-in.ts';
import { recordCustomerPaymentWithAllocations } from '#services/sales/allocations/customer-payments.ts';
import { listUnpaidCustomerOrders } from '#services/sales/allocations/debt-lines.ts';
import { voidSaleWithAccount } from '#services/sales/cancellation/void-with-account.ts';
import { writeSaleTransition } from '#services/sales/fulfillment/stages/transition.ts';
import { moneyBackInWords } from '#services/sales/money-back/words.ts';
import { paymentService } from '#services/sales/payments/payment-service.ts';
import { returnItems } from '#services/sales/returns/return-items.ts';
import { loadReturnableSale } from '#services/sales/returns/returned-so-far.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { DEMO_PEOPLE, demoCustomerId, demoProductId } from '../../../../cloud/demo/business.ts';
import { wireReturns } from '../../../start/returns.ts';
import { beginVisit, getVisitBreakdown, visitHasWork } from '../agent-visit-service.ts';
import { checkoutDutySession, startDutySession } from '../duty-session-service.ts';
import { fieldLedgerHref, parseFieldLedgerDrill, runLedgerHref, scoreboardLedgerHref } from '../ledger/ledger-drill.ts';
import { loadFieldLedger } from '../ledger/ledger-rows.ts';
import { readMyVan } from '../van/my-van.ts';
import { isBlankVisitBreakdown } from '../visits/productivity.ts';
import { loadStopHubCustomerBrief } from './customer-brief.ts';
import { fulfillTicketFromFieldBag, listCustomerOpenTickets, loadCustomerTickets } from './field-tickets.ts';

const { cloud, storeId, sync, setOnline, newDevice, layAside } = useSyncedDevice('yaw');
const [YAW, SHOP, PASTE] = [DEMO_PEOPLE.yaw.id, demoCustomerId('adwoa'), demoProductId('NP-117')];
const rep = { storeId, agentUserId: YAW, coords: { latitude: 6.7, longitude: -1.62 } };

const inVan = async () =>
  (await listLocalBagStock(storeId, YAW)).find((l) => l.product_id === PASTE)?.quantity_base ?? 0;

/**
 * Goes offline before duty starts, so what follows is written on the device first and reaches the
 * cloud when a test goes online and syncs. The van's location is read once duty and visit are
 * open, since deliver needs it.
 */
async function atStop() {
  setOnline(false);
  const day = await startDutySession(rep);
  const { id: visitId } = await beginVisit({ ...rep, customerId: SHOP });
  const bagLocationId = (await readMyVan(storeId, YAW)).gate.locationId as string;

  async function sell(method: string, fulfillment_mode = 'deliver_later') {
    const saleId = crypto.randomUUID();
    // Four pieces at 350 make 1400, the amount that the tests below count with.
    const sums = { subtotal_cents: 1400, tax_cents: 0, total_cents: 1400 };
    const cartItems = [{ ...sums, product_id: PASTE, product_name: 'Paste', quantity: 4, unit_price_cents: 350 }];
    const who = { store_id: storeId, cashier_id: YAW, customer_id: SHOP, visit_id: visitId };
    const metadata = { ...sums, ...who, fulfillment_mode, cartItems };
    // Just a 'cod' sale is made online, and the device is offline again before the result is
    // looked at.
    setOnline(method === 'cod');
    const result = await paymentService.processPayment(
      loosePayment({ saleId, method, amount: 1400, currency: 'GHS', metadata }),
    );
    setOnline(false);
    expect(result).toMatchObject({ success: true });
    return saleId;
  }
  // The extra values are spread last, so a test can change the job role or add a reason for an
  // override.
  const deliver = (saleId: string, more = {}) =>
    fulfillTicketFromFieldBag({
      saleId,
      storeId,
      visitId,
      bagLocationId,
      actorId: YAW,
      online: false,
      jobRole: 'agent',
      ...more,
    });
  const collect = (amountCents: number, saleId?: string) =>
    recordCustomerPaymentWithAllocations({
      customerId: SHOP,
      storeId,
      amountCents,
      type: 'payment',
      recordedBy: YAW,
      visitId,
      allocationLines: saleId ? [{ saleId, amountCents }] : [],
    });
  return { visitId, sessionId: day.id, sell, deliver, collect };
}

describe('delivering from the van', () => {
  test('a booked order is delivered in one go, and the cloud agrees', async () => {
    const { sell, deliver, visitId } = await atStop();
    const before = await inVan();
    const saleId = await sell('cash');
    expect(await deliver(saleId)).toEqual({ ok: true });
    // Checked before the sync, so the ticket has to be closed by what the device itself has
    // written.
    expect((await listCustomerOpenTickets(storeId, SHOP)).map(({ id }) => id)).not.toContain(saleId);
    expect(await getVisitBreakdown(visitId)).toMatchObject({ fulfilledCount: 1 });
    setOnline(true);
    await sync();
    expect(await cloud.row('sales', saleId)).toMatchObject({
      fulfillment_status: 'delivered',
      fulfillment_visit_id: visitId,
    });
    expect(await inVan()).toBe(before - 4);
  });

  // Both tills pack the same order while offline, and the one that syncs second is told. For 'rep'
  // the shop's packing goes up first. For 'shop' the rep syncs first and hears nothing, then the
  // shop takes up its till again and hears of it.
  test.each(['rep', 'shop'])(
    'an order that leaves the van and the floor: the %s, who comes second, hears of it',
    async (second) => {
      const told = vi.spyOn(alerts, 'showInfo').mockReturnValue(undefined).mockClear();
      const { sell, deliver } = await atStop();
      // The second order is handled by the rep alone and must cause no notice, which is why
      // exactly one is expected at the end.
      const [saleId, other] = [await sell('cash'), await sell('cash')];
      setOnline(true);
      await sync();
      const takeUpPhone = layAside();
      await newDevice('kwabena');
      const pack = () => {
        const step = { storeId, actorId: DEMO_PEOPLE.kwabena.id, stage: 'packed', push: { kind: 'outbox' } } as const;
        return writeSaleTransition({ ...step, saleId });
      };
      // Offline, so that the packing waits in the outbox until this till is taken up again.
      setOnline(false);
      await pack();
      const takeUpTill = layAside();
      if (second === 'rep') {
        await takeUpTill();
        await sync();
      }
      await takeUpPhone();
      setOnline(false);
      for (const id of [saleId, other]) expect(await deliver(id)).toEqual({ ok: true });
      setOnline(true);
      await sync();
      if (second === 'shop') {
        expect(told).not.toHaveBeenCalled();
        await takeUpTill();
        await sync();
      }
      expect(told.mock.calls.map(([title]) => title)).toEqual([expect.stringContaining('packed at another till too')]);
    },
  );

  test.each(['payment', 'override'])(
    'unpaid cash on delivery goes through after a %s, the goods taken once',
    async (way) => {
      const { sell, deliver, collect } = await atStop();
      const before = await inVan();
      const saleId = await sell('cod');
      // A rep as 'agent' may not override, and the refusal comes before anything is packed, so the
      // van holds as much as before.
      expect(await deliver(saleId)).toMatchObject({ ok: false, codOverride: { allowed: false, owedCents: 1400 } });
      expect(await inVan()).toBe(before);
      expect(await listUnpaidCustomerOrders(storeId, SHOP)).toContainEqual(
        expect.objectContaining({ saleId, pickable: true }),
      );
      if (way === 'payment') await collect(1400, saleId);
      // For 'payment' this is false, which spreads to nothing, and deliver runs with its usual
      // rep.
      const override = way === 'override' && { jobRole: 'manager', codOverrideReason: 'Pays on Friday' };
      expect(await deliver(saleId, override)).toEqual({ ok: true });
      expect(await inVan()).toBe(before - 4);
    },
  );

  test('a ticket tells what is paid from what is on the account', async () => {
    const { sell } = await atStop();
    const ids = [await sell('cash'), await sell('on_account')];
    const tickets = await loadCustomerTickets(storeId, SHOP, { actorId: YAW, online: false });
    expect(ids.map((id) => tickets.find((ticket) => ticket.id === id)?.money)).toMatchObject([
      { kind: 'settled' },
      { kind: 'owing', onAccount: true },
    ]);
  });

  test('an order for more than the van holds is refused, and stays as it was booked', async () => {
    const { sell, deliver } = await atStop();
    const saleId = await sell('cash');
    // Written straight into the device's table, past the services: 3 held against 4 ordered gives
    // "(3 of 4)", as a single piece is the unit here.
    await withLocalDb((db) => db.run('UPDATE inventory_balances SET quantity_base = 3 WHERE product_id = ?', [PASTE]));
    expect(await deliver(saleId)).toEqual({ ok: false, message: expect.stringContaining('(3 of 4)') });
    expect(await inVan()).toBe(3);
    expect(await getRow('sales', saleId)).toMatchObject({ fulfillment_status: 'placed' });
  });

  test('a read-only device moves no stock', async () => {
    const { sell, deliver } = await atStop();
    const [saleId, before] = [await sell('cash'), await inVan()];
    // Moved two days on, the offline device counts as read-only. finally calls setClock without an
    // argument, which puts the clock back also when the delivery throws.
    setClock(() => Date.now() + 2 * DAY_MS);
    const result = await deliver(saleId).finally(setClock);
    expect(result).toEqual({ ok: false, message: 'Device is read-only until sync catches up.' });
    expect(await inVan()).toBe(before);
  });
});

test('the brief leaves out voided payments and sales that only carry money', async () => {
  const { sell, collect } = await atStop();
  const [order, carrier] = [await sell('cod'), await sell('cash', 'take_now')];
  // The nested key and the capitals try two parts of the query, which also looks under source.type
  // and compares in lower case.
  await updateRow('sales', carrier, { source: JSON.stringify({ source: { type: 'ACCOUNT_COLLECT' } }) });
  await collect(123);
  const brief = await loadStopHubCustomerBrief(storeId, SHOP);
  expect(brief.orders[0]).toMatchObject({ id: order, itemCount: 1 });
  expect(brief.orders.map(({ id }) => id)).not.toContain(carrier);
  const paid = brief.payments[0]?.id as string;
  // A payment lowers what the shop owes and is stored with a minus sign, so 123 collected is -123.
  expect(await getRow('credit_transactions', paid)).toMatchObject({ amount_cents: -123 });
  await updateRow('credit_transactions', paid, { deleted_at: nowIso() });
  expect((await loadStopHubCustomerBrief(storeId, SHOP)).payments.map(({ id }) => id)).not.toContain(paid);
});

test('the ledger has what the figures of a visit are made of, and a visit that sold is no no-sale', async () => {
  const { sell, deliver, collect, visitId, sessionId } = await atStop();
  await sell('cash', 'take_now');
  // One order gives two rows, booked_order for the sale and van_sale for the handover. With the
  // cash sale and the collection that makes four rows of money, and the stop is the fifth.
  await deliver(await sell('on_account'));
  await collect(500);
  await checkoutDutySession({ ...rep, sessionId });
  const today = await loadFieldLedger(storeId, businessDateInTimezone(nowMs()));
  // Sorted by kind so that the expected list can be written down in a fixed order. The two van
  // sales keep the order in which they were loaded, as the sort is stable.
  const rows = today.filter((row) => row.visitId === visitId).sort((a, b) => a.kind.localeCompare(b.kind));
  expect(rows).toMatchObject([
    { kind: 'booked_order', amountCents: 1400, lines: [{ quantity: 4 }] },
    { kind: 'collection', amountCents: 500, collectionTender: 'cash' },
    { kind: 'stop', noSale: false, agentUserId: YAW },
    { kind: 'van_sale', amountCents: 1400, isDelivered: true },
    { kind: 'van_sale', amountCents: 1400, isDelivered: false },
  ]);
});

test('a visit whose sale came to nothing has work, so it is ended and not discarded', async () => {
  const { sell, visitId } = await atStop();
  expect(await visitHasWork(visitId)).toBe(false);
  // A total of 0 makes the figures of the visit look blank, yet a sale was made, so visitHasWork
  // has to go by more than the sums.
  await updateRow('sales', await sell('cash', 'take_now'), { total_cents: 0 });
  expect(isBlankVisitBreakdown(await getVisitBreakdown(visitId))).toBe(true);
  expect(await visitHasWork(visitId)).toBe(true);
});

test("the shop voids a van sale out of the rep's cash, and pays for returned goods from the drawer, as the questions say", async () => {
  const { sell } = await atStop();
  const [undone, returned] = [await sell('cash', 'take_now'), await sell('cash', 'take_now')];
  setOnline(true);
  await sync();
  await newDevice('abena');
  wireReturns();
  const today = businessDateInTimezone(nowMs());
  // Syncs first so that the figures include what the cloud has by then. The two amounts are kept
  // apart to show whose cash a step lowers.
  const cash = async () => {
    await sync();
    const { totalCents, withRepsCents } = await loadCashDrawer(storeId, today, today, 'UTC');
    return { totalCents, withRepsCents };
  };
  const before = await cash();

  const voided = await voidSaleWithAccount(undone);
  expect(moneyBackInWords(voided, 'GHS')).toContain(
    'Hand back ₵14.00 in cash from what Yaw Darko has collected, not from the drawer.',
  );
  // The 1400 come out of what the rep holds, and the total stays as it was.
  expect(await cash()).toEqual({ ...before, withRepsCents: before.withRepsCents - 1400 });

  // Two of the four pieces at 350 are 700, paid from the drawer, so totalCents falls by 700 while
  // the rep's cash does not move again.
  const items = [{ itemId: (await loadReturnableSale(storeId, returned))?.items[0]?.id, returnQuantity: 2 }];
  const request = { storeId, saleId: returned, cashierId: DEMO_PEOPLE.abena.id, items, reason: 'Other' };
  expect(moneyBackInWords(await returnItems(request), 'GHS')).toContain('Hand back ₵7.00 in cash from the drawer.');
  expect(await cash()).toEqual({
    totalCents: before.totalCents - 700,
    withRepsCents: before.withRepsCents - 1400,
  });
});

test('a new device names the cash of a Sales Rep who has left since', async () => {
  const { sell } = await atStop();
  await sell('cash', 'take_now');
  setOnline(true);
  await sync();
  const owner = await cloud.signIn('abena');
  const [member] = await cloud.rows('store_members', { store_id: storeId, user_id: YAW });
  await owner.succeed('DELETE', `/stores/${storeId}/staff/${member.id}`);
  // The device is new after the member was removed, so the name has to come from what the cloud
  // still hands out and not from an older copy.
  await newDevice('abena');
  await sync();
  const today = businessDateInTimezone(nowMs());
  expect((await loadHandIn(storeId, today, today, 'UTC')).reps.map(({ name }) => name)).toEqual(['Yaw Darko']);
});

test('a ledger link drops what is malformed, and leads to no other outlet’s day', () => {
  // A date without leading zeros is dropped, not repaired, and the link opens the ledger without
  // filters.
  expect(fieldLedgerHref({ kind: 'all', dateYmd: '2024-1-5' })).toBe('/store/field-ledger');
  expect(runLedgerHref({ id: 'v', agent_id: 'a', date: '2026-03-05' })).toBe(
    '/store/field-ledger?visitId=v&agentUserId=a&date=2026-03-05',
  );
  // A row of another outlet gets null, not a link that leaves the outlet out.
  const links = ['here', 'there'].map((store_id) => scoreboardLedgerHref({ agent_id: 'a', store_id }, 'here'));
  expect(links).toEqual(['/store/field-ledger?agentUserId=a', null]);
  // Month 13 has the right shape but is no date, and gives null. A kind that comes as an array of
  // one is read as that one.
  expect(parseFieldLedgerDrill({ date: '2026-13-45', kind: ['stop'] })).toMatchObject({ dateYmd: null, kind: 'stop' });
});
