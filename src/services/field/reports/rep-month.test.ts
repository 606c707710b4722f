/*
 * Plays a month of work by three reps on a clock that the test moves, and checks that the phone's
 * own report, the cloud's reports and sums done by hand agree. The steps of a rep come from repOf
 * and run inside a visit through at. onPhoneOf swaps the live device, since one process plays the
 * phones and the manager's till. Ids of sales and cheques go into kept, from which later days
 * settle, return, deliver or void. The days have to be played in order, because later sums rest on
 * earlier money. A shorter test follows one sale through return and void.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { HOUR_MS, setClock } from '#lib/time.ts';
import { daysInMonthKey, isoDateOf, isoWeekdayOf, shiftIsoDate, shiftMonthKey } from '#lib/trade/field/calendar.ts';
import { type JsonRecord, sumBy } from '#lib/values.ts';
import { updateChequeStatus } from '#services/customers/cheques/status.ts';
import { recordCustomerPaymentWithAllocations } from '#services/sales/allocations/customer-payments.ts';
import { voidSaleWithAccount } from '#services/sales/cancellation/void-with-account.ts';
import { writeSaleTransition } from '#services/sales/fulfillment/stages/transition.ts';
import { paymentService } from '#services/sales/payments/payment-service.ts';
import { salesService } from '#services/sales/records/sales-service.ts';
import { returnItems } from '#services/sales/returns/return-items.ts';
import { addToCart } from '#services/till/cart/quantities.ts';
import { pauseLiveTill } from '#services/till/session/pause.ts';
import { resumeParkedTill } from '#services/till/session/resume.ts';
import { effectiveCartCustomerId, useCartStore } from '#state/cart-store.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { milk, resetTill } from '#tests/sample-cart.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import {
  DEMO_BUSINESS,
  DEMO_PEOPLE,
  type DemoPersonKey,
  demoCustomerId,
  demoMemberId,
  demoProductId,
} from '../../../../cloud/demo/business.ts';
import { wireAllocations } from '../../../start/allocations.ts';
import { wireReturns } from '../../../start/returns.ts';
import { beginVisit, endVisit, getActiveVisit } from '../agent-visit-service.ts';
import { startDutySession } from '../duty-session-service.ts';
import { loadFieldLedger } from '../ledger/ledger-rows.ts';
import { followOpenVisit } from '../visits/cart-visit.ts';
import { loadFieldOwnReport } from './own-report.ts';

/**
 * Two months past the current one, as "YYYY-MM", read before a test moves the clock. In January it
 * is March.
 */
const MONTH = shiftMonthKey(isoDateOf().slice(0, 7), 2);
const day = (number: number) => `${MONTH}-${String(number).padStart(2, '0')}`;
const LAST = day(daysInMonthKey(MONTH));
/**
 * Keeps the gap to the real time instead of freezing the clock, so time goes on running from the
 * given hour, UTC, and later steps of a day come later on the clock.
 */
const goTo = (date: string, hour = 9) => {
  const start = Date.parse(`${date}T00:00:00Z`) + hour * HOUR_MS - Date.now();
  setClock(() => Date.now() + start);
};
const eve = shiftIsoDate(day(1), -1);
// Before the device signs in, so that its session and the demo's past lie before the month.
beforeEach(() => goTo(eve));
afterEach(() => {
  setClock();
  resetTill();
});

const { cloud, storeId, sync, newDevice, layAside } = useSyncedDevice('abena');
const PASTE = demoProductId('NP-117');
const REPS = ['yaw', 'akosua', 'kwabena'] as const satisfies DemoPersonKey[];

/** The demo has one rep. */
async function makeRep(person: DemoPersonKey): Promise<void> {
  // Three things make a member a rep here: the role, a stock location of their own, and goods in
  // it. The largest need is Kwabena's: 48 units at size 3 make 144 pieces, within the 200.
  const id = demoMemberId(person);
  await cloud.change('store_members', 'update', { ...(await cloud.row('store_members', id)), role: 'agent' });
  const assigned_user_id = DEMO_PEOPLE[person].id;
  const owner = await cloud.signIn('abena');
  const { data } = await owner.succeed('POST', `/stores/${storeId}/field-stock`, { name: person, assigned_user_id });
  const goods = { store_id: storeId, location_id: data.id, product_id: PASTE, quantity_base: 200 };
  await cloud.change('inventory_balances', 'create', goods);
}

/** To a manager, who pays cash back. */
async function bringBack(saleId: string, quantity?: number) {
  const [line] = (await salesService.getSaleDetail(storeId, saleId))?.items ?? [];
  const items = [{ itemId: line?.id ?? '', returnQuantity: quantity ?? line?.quantity ?? 0 }];
  const how = { cashierId: DEMO_PEOPLE.abena.id, refundMethod: 'original', reason: 'Other' } as const;
  await returnItems({ storeId, saleId, items, ...how });
}

/** What each rep does in the month; `size` tells their amounts apart. */
function repOf(person: (typeof REPS)[number], size: number) {
  const userId = DEMO_PEOPLE[person].id;
  const who = { storeId, agentUserId: userId, coords: { latitude: 6.7, longitude: -1.62 } };
  // At 350 a piece, 2 units are 700 for size 1, 1400 for size 2 and 2100 for size 3, so money
  // counted for the wrong rep shows up as a wrong sum.
  const cents = (units: number) => units * size * 350;

  async function sell(units: number, method: string, mode = 'take_now') {
    // The customer and the visit are taken from the cart, so this has to run inside at, after
    // followOpenVisit has put the visit there.
    const { activeVisit } = useCartStore.getState();
    const [saleId, total] = [crypto.randomUUID(), cents(units)];
    const sums = { subtotal_cents: total, tax_cents: 0, total_cents: total };
    const line = { product_id: PASTE, product_name: 'Paste', quantity: units * size, unit_price_cents: 350 };
    // With applyStoreCredit a sale on account can use up money that the customer left there
    // earlier, which the sale of 8 on the last day depends on.
    const metadata: JsonRecord = {
      applyStoreCredit: true,
      ...sums,
      store_id: storeId,
      cashier_id: userId,
      fulfillment_mode: mode,
      customer_id: effectiveCartCustomerId(),
      visit_id: activeVisit?.visitId,
      cartItems: [{ ...line, ...sums }],
    };
    const request = loosePayment({ saleId, method, amount: total, currency: 'GHS', metadata });
    expect(await paymentService.processPayment(request)).toMatchObject({ success: true });
    return saleId;
  }

  /** Without a sale it stays on the account. */
  async function collect(units: number, saleId: string | null, type: 'payment' | 'cheque') {
    // The open visit gives both the customer and the visit id, so this too belongs between
    // beginVisit and endVisit. The allocation covers the full amount or is empty.
    const open = await getActiveVisit(storeId, userId);
    const cheque = { cheque_number: '1', bank_code: 'GCB', cheque_date: isoDateOf(), due_date: isoDateOf() };
    const { id } = await recordCustomerPaymentWithAllocations({
      storeId,
      type,
      customerId: open?.customer_id ?? '',
      amountCents: cents(units),
      recordedBy: userId,
      visitId: open?.id,
      allocationLines: saleId ? [{ saleId, amountCents: cents(units) }] : [],
      ...(type === 'cheque' && { chequeDetails: cheque }),
    });
    return id;
  }

  // A rejected start of duty is let pass, because the last day has two stops and nothing here ends
  // the session in between. followOpenVisit runs before the work so that the sales find their
  // visit, and again after endVisit so that the cart does not keep it. The sync comes last and
  // carries the finished visit.
  async function at(customer: string, work: () => Promise<void>) {
    await startDutySession(who).catch(() => {});
    const { id: visitId } = await beginVisit({ ...who, customerId: demoCustomerId(customer) });
    await followOpenVisit(storeId, userId);
    await work();
    await endVisit({ ...who, visitId });
    await followOpenVisit(storeId, userId);
    await sync();
  }

  const report = (fromDate: string, toDate = LAST) => loadFieldOwnReport({ storeId, userId, fromDate, toDate });
  return { userId, cents, sell, collect, at, report };
}

test('the phones, the manager and a plain sum agree on a month of three reps, also after what comes later', async () => {
  const reps = REPS.map((person, index) => ({ person, ...repOf(person, index + 1) }));
  const weekday = isoWeekdayOf(day(2));
  for (const person of REPS.slice(1)) await makeRep(person);
  const manager = async () => cloud.signIn('abena');
  async function plan(stops: number, weekdays: number[]) {
    const till = await manager();
    for (const { userId: agent_user_id } of reps)
      for (const each of weekdays)
        await till.succeed('PUT', `/stores/${storeId}/field-plan/routes`, {
          agent_user_id,
          weekday: each,
          stops: ['adwoa', 'suame', 'efua', 'bantama']
            .slice(0, stops)
            .map((key) => ({ customer_id: demoCustomerId(key) })),
        });
  }
  // Empties the route of each rep on all seven weekdays, so that the stops counted later come from
  // the two plans below alone.
  await plan(0, [1, 2, 3, 4, 5, 6, 7]);

  const phones = new Map<string, () => Promise<void>>();
  const kept: Record<
    string,
    Record<'cheque' | 'bad' | 'order' | 'late' | 'bounced' | 'voided' | 'broughtBack', string>
  > = {};
  // The first time a person gets a new device, later the one that was laid aside. It syncs before
  // the work to see what others did, and afterwards so that others see this. The till is reset
  // before the next person takes over, who would otherwise start with this cart.
  async function onPhoneOf(person: DemoPersonKey, work: () => Promise<void>) {
    const takeUp = phones.get(person);
    await (takeUp ? takeUp() : newDevice(person));
    wireAllocations();
    wireReturns();
    await sync();
    await work();
    await sync();
    resetTill();
    phones.set(person, layAside());
  }
  async function onEachPhone(work: (rep: (typeof reps)[number]) => Promise<void>) {
    for (const rep of reps) await onPhoneOf(rep.person, () => work(rep));
  }

  goTo(day(1));
  // Set the day before it is first needed. Two stops hold for the 2nd and the 9th, and the plan of
  // the 15th has four from the 16th on.
  await plan(2, [weekday]);
  goTo(day(2));
  await onEachPhone((rep) =>
    rep.at('adwoa', async () => {
      await rep.sell(2, 'cash');
      // Paid the same day: one sale, not two.
      await rep.collect(4, await rep.sell(4, 'on_account'), 'payment');
    }),
  );
  goTo(day(9));
  await onEachPhone((rep) =>
    rep.at('bantama', async () => {
      const cheque = await rep.collect(3, await rep.sell(6, 'on_account'), 'cheque');
      kept[rep.person] = { cheque, bad: '', order: '', late: '', bounced: '', voided: '', broughtBack: '' };
    }),
  );
  goTo(day(15));
  await plan(4, [weekday]);
  goTo(day(16));
  await onEachPhone((rep) =>
    rep.at('suame', async () => {
      // Paid towards no sale, so the 8 stay on the account until the sale of 8 on the last day
      // uses them up. They count as takings today and not again then.
      await rep.collect(8, null, 'payment');
      const product = { ...milk(), id: PASTE, base_uom_id: null };
      addToCart({ product, sellOption: null, quantityToAdd: 1 });
      // Parking and resuming the cart in mid-visit must not lose the visit, because sell reads it
      // from the cart for the next sale.
      const paused = pauseLiveTill();
      expect(paused.ok && (await resumeParkedTill(paused.session.id))).toMatchObject({ ok: true });
      Object.assign(kept[rep.person]!, { bad: await rep.sell(5, 'cash') });
    }),
  );
  async function settle(cheque: string, end: 'cleared' | 'bounced') {
    for (const step of ['deposited', end] as const) await updateChequeStatus(cheque, step);
  }
  goTo(day(23));
  await onPhoneOf('abena', async () => {
    for (const { cheque, bad } of Object.values(kept)) {
      await settle(cheque, 'cleared');
      await bringBack(bad);
    }
  });
  goTo(LAST);
  await onEachPhone(async (rep) => {
    await rep.at('suame', async () => {
      // Paid with what was left on the account a fortnight ago: one sale, not two.
      await rep.sell(8, 'on_account');
    });
    await rep.at('efua', async () => {
      // Paid at once but delivered later, so its 7 are booked and not a van sale. The two cheques
      // on the sale of 9 are still open when the month ends and must not count as collected.
      const order = await rep.sell(7, 'cash', 'deliver_later');
      const owed = await rep.sell(9, 'on_account');
      const [late, bounced] = [await rep.collect(2, owed, 'cheque'), await rep.collect(1, owed, 'cheque')];
      const [voided, broughtBack] = [await rep.sell(3, 'cash'), await rep.sell(4, 'cash')];
      Object.assign(kept[rep.person]!, { order, late, bounced, voided, broughtBack });
    });
  });

  const MONEY = ['van', 'booked', 'collected', 'returned', 'takings'] as const;
  /** In units, by hand. */
  async function agreeOn(from: string, to: string, sums: Record<(typeof MONEY)[number], number>) {
    // An amount is reached in up to four ways: the phone's report, the cloud's totals for one rep,
    // the sum of that rep's scoreboard rows and, for a single day, the lines of the ledger on the
    // phone.
    const till = await manager();
    const path = `/merchants/${DEMO_BUSINESS.id}/reports/agent_visits/data?from=${from}&to=${to}`;
    const scoreboard = await till.succeed('GET', path);
    await onEachPhone(async ({ userId, cents, report }) => {
      const phone = await report(from, to);
      const ofRep = scoreboard.rows.filter((row: JsonRecord) => row.agent_id === userId);
      const { totals } = await till.succeed('GET', `${path}&agent_id=${userId}`);
      const byHand = MONEY.map((what) => cents(sums[what]));
      const { vanSaleCents, bookedCents, collectedCents, returnedCents, takingsCents } = phone;
      expect([vanSaleCents, bookedCents, collectedCents, returnedCents, takingsCents]).toEqual(byHand);
      const fields = MONEY.map((what) => (what === 'van' ? 'van_sale_cents' : `${what}_cents`));
      expect(fields.map((field) => totals[field])).toEqual(byHand);
      const lines =
        from === to ? (await loadFieldLedger(storeId, from)).filter((row) => row.agentUserId === userId) : [];
      // Lines marked as clearing are left out: on the last day two cheques are taken, yet the sum
      // of collections must be 0.
      const ofKind = (kind: string) =>
        sumBy(lines, (row) => (row.kind === kind && !row.clearing ? row.amountCents : 0));
      if (from === to) expect(['van_sale', 'booked_order', 'collection'].map(ofKind)).toEqual(byHand.slice(0, 3));
      const days = fields.map((field) => sumBy(ofRep, (row: JsonRecord) => Number(row[field])));
      expect(days).toEqual(byHand);
    });
  }
  async function agreeOnMonth() {
    // Van sales are 6 on the 2nd, 6 on the 9th, 5 on the 16th and 24 on the last day. Collected
    // are 4, 3 and 8. Takings are 6, 6, 13 and 16, where the 13 are 5 sold and 8 left on the
    // account. The return of 5 does not lower them.
    await agreeOn(day(1), LAST, { van: 41, booked: 7, collected: 15, returned: 5, takings: 41 });
    // 8 of it had been paid before, and counted then.
    await agreeOn(LAST, LAST, { van: 24, booked: 7, collected: 0, returned: 0, takings: 16 });
    // Sold on the 16th, and back on the 23rd. The cheque pays a sale that has counted.
    await agreeOn(day(23), day(23), { van: 0, booked: 0, collected: 3, returned: 5, takings: 0 });
    const till = await manager();
    const path = `/merchants/${DEMO_BUSINESS.id}/reports/field_target_attainment/data?from=${day(1)}&to=${LAST}`;
    const targets = await till.succeed('GET', path);
    await onEachPhone(async ({ userId, report }) => {
      // Two stops on the first two of these weekdays, four on the others: the later plan changes no past day.
      const planned = 2 * 2 + 4 * (LAST < day(30) ? 2 : 3);
      const target = targets.rows.find((row: JsonRecord) => row.agent_id === userId);
      const { visitsPct } = await report(day(1));
      // Five visits were made. With a 30th in the month 16 were planned, and 5 / 16 gives 31.3; in
      // February 12 were, which gives 41.7.
      expect([visitsPct, target.visits_pct]).toEqual(Array(2).fill(Math.round((5 / planned) * 1000) / 10));
    });
  }
  await agreeOnMonth();

  const payday = shiftIsoDate(LAST, 2);
  goTo(payday);
  await onEachPhone(async ({ person, userId: actorId }) => {
    const saleId = kept[person]!.order;
    await writeSaleTransition({ saleId, storeId, actorId, stage: 'delivered', push: { kind: 'outbox' } });
  });
  await onPhoneOf('abena', async () => {
    for (const { late, bounced, voided, broughtBack } of Object.values(kept)) {
      await settle(late, 'cleared');
      await settle(bounced, 'bounced');
      await voidSaleWithAccount(voided);
      await bringBack(broughtBack);
    }
  });
  // Payday lies in the next month, so the same sums must come out as before: a void or a return
  // counts on the day it happens, not on the day of the sale.
  await agreeOnMonth();
  // 7 were delivered, and 3 voided. The cheque for 2 pays a sale of the month before.
  await agreeOn(payday, payday, { van: 4, booked: 0, collected: 2, returned: 4, takings: 4 });
});

test('goods that came back are taken off "Returned" again when their sale is voided', async () => {
  const { userId, cents, at, sell } = repOf('yaw', 1);
  let saleId = '';
  goTo(day(2));
  await newDevice('yaw');
  await at('adwoa', async () => {
    saleId = await sell(4, 'cash');
  });
  await newDevice('abena');
  wireReturns();
  goTo(day(3));
  await sync();
  // One of the four pieces comes back on the 3rd, and the void on the 4th takes it off again: 350,
  // then -350, and 0 over the month.
  await bringBack(saleId, 1);
  goTo(day(4));
  await sync();
  await voidSaleWithAccount(saleId);
  await sync();
  const returnedOn = async (from: string, to = from) =>
    (await loadFieldOwnReport({ storeId, userId, fromDate: from, toDate: to })).returnedCents;
  expect([await returnedOn(day(3)), await returnedOn(day(4)), await returnedOn(day(1), LAST)]).toEqual([
    cents(1),
    -cents(1),
    0,
  ]);
});
