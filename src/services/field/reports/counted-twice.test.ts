/*
 * Checks that a rep's takings count goods sold on account and money collected for them once, over
 * several days and between two reps. The first test plays a seeded series of sales, payments,
 * cheques, cancellations and voids on a synced device, keeps its own simple totals, and compares
 * them with the own report. The second follows one debt that one rep sells and another collects.
 * Both run real services against the device's database, so each step must finish before the next
 * begins.
 */
import { afterEach, expect, test } from 'vitest';
import { updateRow } from '#db/rows.ts';
import { businessDateInTimezone } from '#lib/calendar/index.ts';
import { createDice } from '#lib/dice.ts';
import { DAY_MS, nowMs, setClock } from '#lib/time.ts';
import { sumBy } from '#lib/values.ts';
import { updateChequeStatus } from '#services/customers/cheques/status.ts';
import { recordCustomerPaymentWithAllocations } from '#services/sales/allocations/customer-payments.ts';
import { cancelUnpaidOrder } from '#services/sales/cancellation/cancel-order.ts';
import { voidSaleWithAccount } from '#services/sales/cancellation/void-with-account.ts';
import { paymentService } from '#services/sales/payments/payment-service.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { DEMO_PEOPLE, demoMemberId, demoProductId } from '../../../../cloud/demo/business.ts';
import { beginVisit, endVisit } from '../agent-visit-service.ts';
import { startDutySession } from '../duty-session-service.ts';
import { loadFieldOwnReport } from './own-report.ts';

const { cloud, db, storeId, sync } = useSyncedDevice('yaw');
const YAW = DEMO_PEOPLE.yaw.id;
/**
 * Handed to the duty and visit calls, which take the same store, rep and position.
 */
const rep = { storeId, agentUserId: YAW, coords: { latitude: 6.7, longitude: -1.62 } };

// The first test moves the clock up to four days ahead, and the next one must not start from
// there.
afterEach(() => setClock());

/**
 * A customer with a balance or an earlier credit entry would draw part of the collected money to
 * old debts and upset the expected sums.
 */
const WITHOUT_ACCOUNT = `SELECT id FROM customers c WHERE NOT is_default AND credit_balance_cents = 0
  AND NOT EXISTS (SELECT 1 FROM credit_transactions WHERE customer_id = c.id)`;

const today = () => businessDateInTimezone(nowMs());

/**
 * With one date it reads a single day; the rep can be replaced for the test with two of them.
 */
const takings = async (fromDate: string, toDate = fromDate, userId = YAW) =>
  (await loadFieldOwnReport({ storeId, userId, fromDate, toDate })).takingsCents;

type Stop = Record<'customerId' | 'visitId', string>;

/**
 * Sells on account, so the whole amount is owed until collect brings money in. What is passed as
 * more is spread after the ids and sums, which is how an order for later delivery is made.
 */
async function sell({ customerId, visitId }: Stop, cents: number, more = {}) {
  const saleId = crypto.randomUUID();
  const sums = { subtotal_cents: cents, tax_cents: 0, total_cents: cents };
  // Two pieces at half the amount each: 900 is sold as 2 at 450. The amounts used here are
  // multiples of 100, so the halves are whole cents.
  const cartItems = [{ ...sums, product_id: demoProductId('NP-137'), quantity: 2, unit_price_cents: cents / 2 }];
  const ids = { store_id: storeId, cashier_id: YAW, customer_id: customerId, visit_id: visitId };
  const metadata = { ...ids, ...sums, ...more, cartItems };
  const sale = loosePayment({ saleId, method: 'on_account', amount: cents, currency: 'GHS', metadata });
  // Stops at a refused sale, which would otherwise show up later as a wrong total.
  expect((await paymentService.processPayment(sale)).success).toBe(true);
  return { id: saleId, cents };
}

/** For the oldest sales that are owed, as the till has it. */
async function collect(stop: Stop, cents: number, type: 'payment' | 'cheque' = 'payment') {
  const [cheque_date, due_date] = [today(), today()];
  const cheque = { cheque_number: '1', bank_code: 'GCB', cheque_date, due_date };
  const money = { amountCents: cents, type, chequeDetails: type === 'cheque' ? cheque : undefined };
  const { id } = await recordCustomerPaymentWithAllocations({ ...stop, ...money, storeId, recordedBy: YAW });
  return { id, cents };
}

async function newCustomer(): Promise<string> {
  const found = await db.first<{ id: string }>(WITHOUT_ACCOUNT);
  return found!.id;
}

/** All that a customer has bought from the van or paid, whichever is more: none of it is counted twice, and none lost. */
test.each([2, 10])(
  'whatever is sold, paid and undone, all days come to a plain count and add up (%i)',
  async (seed) => {
    const dice = createDice(seed);
    // Who collects and voids here.
    const id = demoMemberId('yaw');
    // The new role is set in the cloud and reaches the device with the first sync in the loop
    // below, before any step is played.
    await cloud.change('store_members', 'update', { ...(await cloud.row('store_members', id)), role: 'manager' });
    // Shared by all the steps, which read it when they run. Each day writes its new visit into it.
    const stop = { customerId: await newCustomer(), visitId: '' };
    const log: string[] = [];
    // Counts money that has really come in: payments at once, cheques when they clear.
    let collected = 0;
    type Sale = { id: string; cents: number };
    const [sales, orders, cheques]: [Sale[], Sale[], Sale[]] = [[], [], []];
    // Takes the drawn entry out of its list, so nothing is settled, cancelled or voided twice.
    // From an empty list it gives undefined, for which those steps do nothing.
    const drawn = (from: Sale[]) => from.splice(dice.between(0, from.length - 1), 1)[0];

    async function settle(cheque: Sale | undefined, end: 'cleared' | 'bounced') {
      if (!cheque) return;
      // Each cheque is deposited before it clears or bounces. A bounced one adds nothing to
      // collected.
      for (const step of ['deposited', end] as const) await updateChequeStatus(cheque.id, step);
      if (end === 'cleared') collected += cheque.cents;
    }
    async function cancel(order: Sale | undefined) {
      if (!order) return;
      await cancelUnpaidOrder({ saleId: order.id, storeId, reason: 'Moved away', marketplace: false, online: true });
      await sync();
    }
    // Selling and collecting are listed twice under different names, which makes them come up more
    // often than the other steps.
    const steps: Record<string, (cents: number) => Promise<unknown>> = {
      sell: async (cents) => sales.push(await sell(stop, cents)),
      'sell again': async (cents) => sales.push(await sell(stop, cents)),
      // Kept apart from sales because every order is cancelled by the end, so none of them may
      // count in the expected total.
      book: async (cents) => orders.push(await sell(stop, cents, { fulfillment_mode: 'deliver_later' })),
      collect: async (cents) => (collected += (await collect(stop, cents)).cents),
      'collect again': async (cents) => (collected += (await collect(stop, cents)).cents),
      'take a cheque': async (cents) => cheques.push(await collect(stop, cents, 'cheque')),
      'settle a cheque': () => settle(drawn(cheques), dice.pick(['cleared', 'bounced'])),
      cancel: () => cancel(drawn(orders)),
      void: async () => {
        // Drawing the sale also removes it from sales, so the expected total falls by its amount.
        const sale = drawn(sales);
        if (sale) await voidSaleWithAccount(sale.id);
      },
    };

    const days: { date: string; cents: number }[] = [];
    for (let day = 0; day < 5; day++) {
      // Adds whole days to the running clock, so time still passes within a day.
      setClock(() => Date.now() + day * DAY_MS);
      await sync();
      await startDutySession(rep);
      stop.visitId = (await beginVisit({ ...rep, customerId: stop.customerId })).id;
      for (let step = 0; step < 5; step++) {
        // The log records what was drawn even if the step then finds nothing to work on.
        const [what, cents] = [dice.pick(Object.keys(steps)), dice.between(1, 9) * 100];
        log.push(`${day}: ${what} ${cents}`);
        await steps[what]?.(cents);
      }
      // On the last day all open cheques clear and all open orders are cancelled. Nothing is left
      // pending, and the expected total needs only sales and collected.
      if (day === 4) {
        while (cheques.length > 0) await settle(drawn(cheques), 'cleared');
        while (orders.length > 0) await cancel(drawn(orders));
      }
      await endVisit({ ...rep, visitId: stop.visitId, unproductiveReason: 'other' });
      // Notes what the day showed that evening, to be held against the same day once later steps
      // have changed its sales.
      days.push({ date: today(), cents: await takings(today()) });
    }
    const [first, last] = [days[0]!.date, today()];
    const sold = sumBy(sales, ({ cents }) => cents);
    // With 1200 still sold and 900 collected the answer is 1200; with 300 sold and 900 collected
    // it is 900. The log stands on both sides so that a failure prints the steps that led to it.
    expect([log, await takings(first, last)]).toEqual([log, Math.max(sold, collected)]);
    // The evening figures must add up to the same total, so a later void has to show on the day it
    // happens.
    expect([log, sumBy(days, ({ cents }) => cents)]).toEqual([log, Math.max(sold, collected)]);
    // Read again at the end, a past day must still show its old figure.
    for (const { date, cents } of days) expect([log, date, await takings(date)]).toEqual([log, date, cents]);
  },
);

test('what one rep has sold and another collects counts for the first, until the sale is voided', async () => {
  const AKOSUA = DEMO_PEOPLE.akosua.id;
  const customerId = await newCustomer();
  await startDutySession(rep);
  const { id: visitId } = await beginVisit({ ...rep, customerId });
  // The sale of 900 comes first because collect pays the oldest debt first, so the 900 collected
  // later covers exactly this one.
  const [sold, other] = [await sell({ customerId, visitId }, 900), await sell({ customerId, visitId }, 300)];
  await endVisit({ ...rep, visitId });
  // Hands the first visit to the other rep, which makes both sales hers although the same cashier
  // rang them up.
  await updateRow('agent_visits', visitId, { agent_user_id: AKOSUA });
  const seen = [];
  // The second visit stays with the first rep, so the collection is his.
  const stop = { customerId, visitId: (await beginVisit({ ...rep, customerId })).id };
  for (const work of [
    () => collect(stop, 900),
    // Its money pays the other sale, and 600 of it none.
    () => voidSaleWithAccount(sold.id),
    () => voidSaleWithAccount(other.id),
  ]) {
    await work();
    // Each pair holds the seller's takings first, then the collector's.
    seen.push([await takings(today(), today(), AKOSUA), await takings(today())]);
  }
  // Paying 900 of the 1200 adds nothing for the collector. Once the sale of 900 is voided, 300 of
  // his money covers the sale that remains and the other 600 counts for him. With that sale voided
  // too, the full 900 is his.
  expect(seen).toEqual([
    [1200, 0],
    [300, 600],
    [0, 900],
  ]);
});
