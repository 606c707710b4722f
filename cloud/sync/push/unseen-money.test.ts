// More ways to take money that nobody would miss, where rows, ids and prices outlive what they belonged to. Each stands
// beside what an honest till sends.

import { beforeEach, expect, test } from 'vitest';
import { DAY_MS, HOUR_MS, toIso } from '#lib/time.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import type { JsonRecord } from '#lib/values.ts';
import { demoCustomerId, type TestTill, useTestCloud } from '#tests/cloud.ts';
import { allocation, ledgerRow, operation, RICE, returnOf, sale, saleOnAccount } from '../../testing/operations.ts';

const cloud = useTestCloud({ holdsRequests: false });
/**
 * A test that needs metadata of its own spreads LATER.metadata into it: a second metadata key
 * beside a spread LATER would replace the first one whole, and the order would no longer be one to
 * deliver later.
 */
const LATER = { metadata: { fulfillmentMode: 'deliver_later' } };
const AT_DOOR = { ...LATER, payment_method: 'cod', payment_status: 'pending' };
const AKUA = { customer_id: demoCustomerId('akua') };

let cashier: TestTill;
let manager: TestTill;
let rep: TestTill;
/** Runs the business's other outlet. */
let neighbour: TestTill;

/**
 * The whole list is built before anything is assigned, so each sign-in passes the device id its
 * till had until now, and the same devices go on. On the very first call there is none to pass. A
 * till held in another constant is not renewed by this.
 */
const signInAgain = async () => {
  [cashier, manager, rep, neighbour] = [
    await cloud.signIn('akosua', 'adum', cashier?.deviceId),
    await cloud.signIn('kwabena', 'adum', manager?.deviceId),
    await cloud.signIn('yaw', 'adum', rep?.deviceId),
    await cloud.signIn('kwabena', 'tafo', neighbour?.deviceId),
  ];
};
/**
 * The clock moves first, so that the four tills are signed in at the new time. Tests that only
 * want time to go by, with no new sign-in, move the clock themselves.
 */
const pass = async (hours: number) => {
  await cloud.advanceClock(hours * HOUR_MS);
  await signInAgain();
};
// Each test starts at noon UTC. From 15:00 it is 9 hours to midnight and 12 more, so the clock
// moves 21 hours; at midnight exactly it moves 12. Tests that compare days count on this: 20 hours
// later it is 08:00 of the next day.
beforeEach(async () => {
  const now = cloud.cloud.now();
  await pass((Math.ceil(now / DAY_MS) * DAY_MS - now) / HOUR_MS + 12);
});

/**
 * Counted back from the clock of the test cloud at the moment of the call. A time needed from
 * before a pass has to be read before it.
 */
const ago = (hours: number) => toIso(cloud.cloud.now() - hours * HOUR_MS);
/**
 * Above zero the customer owes the outlet, below zero the outlet holds store credit for them. It
 * is Akua's balance unless an id is given.
 */
const owed = async (id = AKUA.customer_id) => (await cloud.row('customers', id)).credit_balance_cents;
/**
 * The version is read just before the change and sent as its base, so the edit is never based on
 * an outdated row. The check on the result keeps a test from going on with a change that was
 * refused.
 */
const edit = async (till: TestTill, table: string, id: string, payload: JsonRecord) => {
  const { version } = await cloud.row(table, id);
  const [result] = await till.push(operation(table, { id, ...payload, base_version: version }, 'update'));
  expect(result).toMatchObject({ success: true });
};
/** What the drawer of an outlet is expected to hold of it. */
const inDrawer = (sale_id: string, { storeId } = cashier) =>
  cloud.cloud.db.number(
    "SELECT total(cents) FROM money_movements WHERE sale_id = ? AND store_id = ? AND place = 'drawer'",
    sale_id,
    storeId,
  );
/**
 * Answers with those of the given ids that the report names, in the order they were given, so a
 * test can compare lists whatever the order of the report. The dates are wide enough for any clock
 * a test sets.
 */
const soldTooCheap = async (...ids: string[]) => {
  const report = `/stores/${manager.storeId}/agreed-prices/report?from=2020-01-01&to=2099-01-01`;
  const { rows } = (await manager.succeed('GET', report)).data;
  return ids.filter((id) => rows.some(({ sale_id }: JsonRecord) => sale_id === id));
};

test('a card payment pays for one sale, whatever reference that one names later', async () => {
  const payment_ref = await cloud.approveCharge('card', 3200);
  const byCard = (id: string, ref: string) => sale(id, 1, { payment_method: 'card', payment_ref: ref });
  // The first sale uses up the approved 3200, then comes again with another reference, which must
  // not set the charge free. So the second sale finds nothing left of it, and its 3200 is expected
  // in the drawer as cash.
  await cashier.push(byCard('first', payment_ref), byCard('first', 'another'), byCard('second', payment_ref));
  expect([inDrawer('first'), inDrawer('second')]).toEqual([0, 3200]);
});

test('cash is in the drawer of the outlet that took it, whatever sale its row names or is called by', async () => {
  const { storeId: store_id } = neighbour;
  // The return gets ids of its own for the row and its line, and the operation has to name the
  // same id as the transaction inside it. It goes in one push behind its sale, so the sale is
  // there first.
  const { payload, ...refund } = returnOf('there', 1);
  const transaction = { ...payload.transaction, id: 'back', store_id };
  const items = [{ ...payload.items[0], id: 'back-line' }];
  await neighbour.push(sale('there', 5, { store_id }), {
    ...refund,
    entity_id: 'back',
    payload: { transaction, items },
  });
  // Three ways to point at the neighbour's rows: naming its return, which is refused; having the
  // id of its sale; and naming a sale that is made only afterwards. The last two are taken, as
  // cash of the cashier's own outlet.
  const paid = await cashier.push(
    ledgerRow('payment', -100, { transaction_id: 'back' }),
    ledgerRow('payment', -100, { id: 'there' }),
    ledgerRow('payment', -100, { id: 'early', transaction_id: 'to come' }),
  );
  expect(paid.map(({ success }) => success)).toEqual([false, true, true]);
  await neighbour.push(sale('to come', 1, { store_id }));
  expect([inDrawer('there'), inDrawer('early')]).toEqual([100, 100]);
  // The neighbour's drawer is untouched by those payments: 5 sold at 3200 less 1 returned is
  // 12,800, and the later sale is 3200.
  expect([inDrawer('there', neighbour), inDrawer('to come', neighbour)]).toEqual([12_800, 3200]);
});

test('a void gives nobody credit for a debt that another outlet has written on its sale', async () => {
  const elsewhere = { store_id: neighbour.storeId, customer_id: demoCustomerId('tafo-walkin') };
  // The debt arrives before there is a sale with that id, and is on a customer of the other
  // outlet. The void that follows may give back only what the sale itself took, which was cash, so
  // Akua's account has to stay at zero.
  await neighbour.push(ledgerRow('debit', 16_000, { ...elsewhere, transaction_id: 'sold' }));
  await cashier.push(sale('sold', 5, AKUA));
  const undone = { at: ago(0), refundedCents: 0, refundedBy: { cash: 16_000 } };
  await manager.push(sale('sold', 5, { payment_status: 'cancelled', metadata: { void: undone } }));
  await pass(1);
  await cashier.push();
  expect(await owed()).toBe(0);
});

test.each([
  ['what it has paid of an order', 3200, 'card'],
  ['more than that', 50_000, null],
])("an earlier till's payment is by card for %s", async (_, cents, tender) => {
  await cashier.push(saleOnAccount('order', 1, LATER), ledgerRow('debit', 3200, { transaction_id: 'order' }));
  await cashier.push(ledgerRow('payment', -cents, { id: 'paid', notes: 'Paid by card' }));
  // The order of 1 costs 3200, and that is also what its row then says was paid by card. A payment
  // of 3200 matches this and becomes one by card. One of 50,000 goes 46,800 beyond it, so its
  // tender stays null, whatever its note says.
  await cashier.push(allocation('paid', 'order', 3200));
  await cashier.push(operation('sales', { id: 'order', metadata: { card_paid_cents: 3200 } }, 'update'));
  expect((await cloud.row('credit_transactions', 'paid')).tender).toBe(tender);
});

test('nobody buries a debt with the walk-in, whose phone number is nobody’s', async () => {
  const [walkIn] = await cloud.rows('customers', { store_id: rep.storeId, is_default: true });
  const customer_id = 'debtor';
  await rep.push(operation('customers', { id: customer_id, name: 'Kofi', phone: '0244777010' }));
  await rep.push(
    saleOnAccount('owed', 5, { customer_id }),
    ledgerRow('debit', 16_000, { transaction_id: 'owed', customer_id }),
  );
  // Both edits give the same phone number, once as dialled at home and once with the country code.
  // They are accepted, yet the two customers must not become one: the 16,000 stays with the debtor
  // and none of it reaches the walk-in.
  await edit(rep, 'customers', walkIn.id, { phone: '0244777010' });
  await edit(rep, 'customers', customer_id, { phone: '+233 244 777 010' });
  expect([await owed(customer_id), await owed(walkIn.id)]).toEqual([16_000, 0]);
});

test('a till that sends its sales every day has heard of new prices, unless its line breaks in between', async () => {
  await cashier.pull();
  await rep.pull();
  await pass(1);
  // This push comes before the price doubles from 3200 to 6400, so it tells the till nothing of
  // the change.
  await cashier.push(sale('before', 1));
  await edit(manager, 'products', RICE, { price_cents: 6400 });
  // Offline since the day before, the rep could not know.
  await pass(20);
  // The first push since the new price, 20 hours after the one before. The till sells at 3200 and
  // is not named. The next sale comes 50 hours after this contact, still at the old price, and is.
  await cashier.push(sale('same day', 1));
  await pass(50);
  await cashier.push(sale('days later', 1));
  // The rep's till has not called since its pull 71 hours ago. Both sales go in one push, so the
  // first must not count as news that the second should have known of.
  await rep.push(sale('offline', 1), sale('offline too', 1));
  expect(await soldTooCheap('before', 'same day', 'days later', 'offline', 'offline too')).toEqual(['days later']);
});

test.each([
  ['no longer there', () => ({ deleted_at: ago(0) })],
  ['sold online alone', () => ({ pos_enabled: false })],
])('a unit that is %s has no price at a till that has heard of that', async (_, changed) => {
  const [{ id: uom_id }] = await cloud.rows('global_units', { name: 'Carton' });
  const packs = { id: 'packs', product_id: RICE, uom_id, conversion_factor: 10, sell_price_cents: 10_000 };
  // Ten pieces are sent as one carton for 10,000, where ten at the single price come to 32,000.
  // The sale is right only as long as the carton has a price, so losing that price makes it far
  // too cheap.
  const inPacks = (id: string) => {
    const { payload, ...row } = sale(id, 10, { total_cents: 10_000 });
    const line = { quantity: 1, base_quantity: 10, conversion_factor: 10, selected_uom_id: uom_id };
    const prices = { unit_price_cents: 10_000, subtotal_cents: 10_000 };
    return { ...row, payload: { ...payload, items: [{ ...payload.items[0], ...line, ...prices }] } };
  };
  await manager.push(operation('product_uom_stacks', { ...packs, allow_selling: true }));
  await cashier.pull();
  await rep.pull();
  await pass(50);
  await edit(manager, 'product_uom_stacks', packs.id, changed());
  await pass(1);
  // Only the cashier pulls after the change. The rep's till still has the carton as it was, so the
  // same sale from there is not held against anybody.
  await cashier.pull();
  await cashier.push(inPacks('heard'));
  await rep.push(inPacks('offline'));
  // The same unit gets its price back under another id. The cashier has not pulled since, but the
  // price is a valid one again, so the sale is not named.
  await manager.push(operation('product_uom_stacks', { ...packs, id: 'anew', allow_selling: true }));
  await cashier.push(inPacks('sold again'));
  expect(await soldTooCheap('heard', 'offline', 'sold again')).toEqual(['heard']);
});

test('whoever gives store credit as a card payment that paid nothing is read about, and change is cash', async () => {
  const byCard = (id: string, cents: number, more = {}) =>
    ledgerRow('payment', -cents, { id, tender: 'card', ...more });
  const noted = { notes: 'Paid by card' };
  const cardPaid = (id: string, cents: number) =>
    operation('sales', { id, metadata: { card_paid_cents: cents } }, 'update');
  // Both orders are owed 16,000 and paid 16,000 by card, and both say so on the sale. They differ
  // in the allocation alone: that of the second is reversed, so its payment has paid for nothing
  // and leaves store credit.
  await cashier.push(
    ...['honest', 'made up'].flatMap((id) => [
      saleOnAccount(id, 5),
      ledgerRow('debit', 16_000, { transaction_id: id }),
      byCard(`${id} card`, 16_000, noted),
    ]),
    ...[allocation('honest card', 'honest', 16_000), cardPaid('honest', 16_000)],
    ...[allocation('made up card', 'made up', 16_000, { status: 'reversed' }), cardPaid('made up', 16_000)],
  );
  await cashier.push(sale('sold', 5, AKUA), byCard('change', 16_000, { transaction_id: 'sold', cause: 'change_kept' }));
  // 16,000 for the goods and 16,000 of change left on the account. The change is sent with the
  // tender card, but nobody gives change by card, so it counts as cash.
  expect(inDrawer('sold')).toBe(32_000);
  await pass(1);
  await cashier.push();
  const told = (await cloud.rows('messages', { type: 'given_credit' })).map(({ body }) => body);
  // The pattern allows a single line after the blank one. Both payments are of ₵160.00 to Akua, so
  // a second line would mean that the honest one was told of too.
  expect(told).toEqual([expect.stringMatching(/\n\n[^\n]+₵160.00 to Akua[^\n]+card payment[^\n]+$/)]);
});

test('a price by the pack is none for a part of it, nor for fewer than are sold at once', async () => {
  const units = await cloud.rows('global_units');
  const unitId = (name: string) => units.find((unit) => unit.name === name).id;
  const [carton, dozen, loose] = ['Carton', 'Dozen', 'Sack'].map(unitId);
  // Ten for 20,000 is cheaper than ten singles at 32,000, which is what makes the pack worth
  // misusing. A tenth of a carton would give one piece for 2000 instead of 3200, and one dozen
  // falls short of the three that must be sold at once. Half of the fractional unit is allowed.
  const pack = { product_id: RICE, conversion_factor: 10, sell_price_cents: 20_000, allow_selling: true };
  await manager.push(
    operation('product_uom_stacks', { ...pack, uom_id: carton }),
    operation('product_uom_stacks', { ...pack, uom_id: dozen, min_sell_quantity: 3 }),
    operation('product_uom_stacks', { ...pack, uom_id: loose, is_fractional: true }),
  );
  await pass(50);
  await cashier.pull();
  const inPacks = (id: string, selected_uom_id: string, quantity: number) => {
    const cents = quantity * 20_000;
    const { payload, ...row } = sale(id, 1, { total_cents: cents });
    const line = { quantity, base_quantity: quantity * 10, conversion_factor: 10, selected_uom_id };
    const items = [{ ...payload.items[0], ...line, unit_price_cents: 20_000, subtotal_cents: cents }];
    return { ...row, payload: { ...payload, items } };
  };
  await cashier.push(
    inPacks('one', carton, 1),
    inPacks('a tenth', carton, 0.1),
    inPacks('three', dozen, 3),
    inPacks('too few', dozen, 1),
    inPacks('half', loose, 0.5),
  );
  expect(await soldTooCheap('one', 'a tenth', 'three', 'too few', 'half')).toEqual(['a tenth', 'too few']);
});

test('cash that a colleague takes for an order stays cash, and a card payment pays for it alone', async () => {
  const cardPaid = (id: string) => operation('sales', { id, metadata: { card_paid_cents: 16_000 } }, 'update');
  const paid = { ...AT_DOOR, payment_status: 'completed' };
  await cashier.push(...['by card', 'by call', 'by row'].map((id) => sale(id, 5, AT_DOOR)));
  // The cashier says of all three orders that a card paid them, but completes only the first. The
  // manager completes the others, one by a call and one by a row, and what the manager took stays
  // 16,000 of cash each.
  await cashier.push(...['by card', 'by call', 'by row'].map(cardPaid), sale('by card', 5, paid));
  await manager.succeed('POST', '/payments/sales/by call/settle-cash');
  await manager.push(sale('by row', 5, paid));
  expect(['by card', 'by call', 'by row'].map((id) => inDrawer(id))).toEqual([0, 16_000, 16_000]);
  const inReports = (await cloud.rows('sales')).filter(({ source }) => source.card_paid_cents > 0);
  expect(inReports.map(({ id }) => id)).toEqual(['by card']);

  const payment_ref = await cloud.approveCharge('card', 3200);
  const metadata = { ...LATER.metadata, isPartial: true, amountReceivedCents: 3200 };
  // The charge covers 3200 of 16,000. Settling the rest puts 12,800 in the drawer, and the other
  // reference named there must not free the charge: the next sale that names it is counted as
  // cash.
  await cashier.push(sale('in part', 5, { payment_method: 'card', payment_ref, metadata }));
  await cashier.succeed('POST', '/payments/sales/in part/settle-cash', { payment_ref: 'another' });
  await cashier.push(sale('again', 1, { payment_method: 'card', payment_ref }));
  expect([inDrawer('in part'), inDrawer('again')]).toEqual([12_800, 3200]);
});

test('goods on the account of somebody with the name of the walk-in are paid for, or somebody is asked', async () => {
  const [early, late] = [{ customer_id: 'early' }, { customer_id: 'late' }];
  const named = (id: string) => operation('customers', { id, name: 'Walk-in customer' });
  // The order within the push is the point. The first customer is known by the walk-in's name when
  // the goods are sold, so the sale counts as 16,000 in cash. The second gets its name afterwards:
  // nothing is in the drawer, and the sale becomes an issue after 80 hours.
  await cashier.push(named('early'), saleOnAccount('now', 5, early), saleOnAccount('later', 5, late), named('late'));
  expect([inDrawer('now'), inDrawer('later')]).toEqual([16_000, 0]);
  await pass(80);
  await cashier.push();
  const { issues } = await manager.succeed('GET', `/stores/${manager.storeId}/commerce/reconciliation-issues`);
  expect(issues.map(({ sale_id }: JsonRecord) => sale_id)).toEqual(['later']);
});

test('goods on the account of nobody are an issue of their own, whatever charge had the id of their sale', async () => {
  const path = `/stores/${manager.storeId}/commerce/reconciliation-issues`;
  const open = async () => (await manager.succeed('GET', path)).issues;
  const resolve = ({ id }: JsonRecord) =>
    manager.succeed('POST', `${path}/${encodeURIComponent(String(id))}/resolve`, {
      idempotencyKey: id,
      reason: 'Paid back',
    });
  const id = await cloud.approveCharge('mobile_money', 100);
  await cloud.change('charges', 'update', { id, flagged: true });
  // Whatever the flagged charge has raised is closed before a sale takes over its id. An issue
  // found later is thus the sale's own, and has not been settled along with that of the charge.
  for (const issue of await open()) await resolve(issue);
  await cashier.push(saleOnAccount(id, 50, { customer_id: 'nobody' }));
  await pass(80);
  await cashier.push();
  const [issue, ...others] = await open();
  expect([issue.sale_id, others]).toEqual([id, []]);
  await resolve(issue);
  expect(await open()).toEqual([]);
});

test('whoever is said to have let an order go unpaid reads of it', async () => {
  const cod_delivery_override = { reason: 'Pays tomorrow', decided_by: manager.userId };
  const metadata = { ...LATER.metadata, cod_delivery_override };
  const letGo = (id: string) =>
    operation('sales', { id, fulfillment_status: 'delivered', metadata: { cod_delivery_override } }, 'update');
  const told = async () => (await cloud.rows('messages', { type: 'named_sales' })).map(({ body }) => body);
  await cashier.push(...['own', 'by row', 'whole'].map((id) => sale(id, 5, AT_DOOR)));
  await manager.push(letGo('own'));
  // Another person on the manager's device. Sending again what the manager has already sent from
  // there is no news; only the two orders that the manager has not let go personally are told,
  // both in one message.
  const onTheirTill = await cloud.signIn('yaw', 'adum', manager.deviceId);
  await onTheirTill.push(letGo('own'));
  expect(await told()).toEqual([]);
  await onTheirTill.push(
    letGo('by row'),
    sale('whole', 5, { metadata: { ...metadata, fulfillmentStatus: 'delivered' } }),
  );
  expect(await told()).toEqual([expect.stringMatching(/#BY ROW, handed over unpaid\n[^\n]+#WHOLE[^\n]+$/)]);
});

test('cash that was counted stays on its day, and a card payment one by card, though some goods came back', async () => {
  const payment_ref = await cloud.approveCharge('card', 16_000);
  const paid = { ...AT_DOOR, payment_status: 'completed' };
  await cashier.push(
    sale('at door', 5, AT_DOOR),
    sale('at door', 5, paid),
    sale('by card', 5, { payment_method: 'card', payment_ref }),
  );
  const back = ['at door', 'by card'].map((id) => {
    const { payload, ...refund } = returnOf(id, 1);
    return { ...refund, payload: { ...payload, items: [{ ...payload.items[0], id: `${id} back` }] } };
  });
  await manager.push(...back);
  // Read before the clock moves on. The cash is settled again at 08:00 of the next day, and its
  // movement must keep the day on which it was counted.
  const today = ago(0).slice(0, 10);
  await pass(20);
  await cashier.succeed('POST', '/payments/sales/at door/settle-cash');
  // Uses call, as a refusal is expected here: a sale paid by card has no cash left to settle, even
  // after one of its five came back.
  expect(await cashier.call('POST', '/payments/sales/by card/settle-cash')).toMatchObject({ status: 409 });
  const sold = cloud.cloud.db.all(
    "SELECT place, substr(at, 1, 10) AS day FROM money_movements WHERE part = 'sale' AND sale_id IN ('at door', 'by card')",
  );
  expect(sold).toEqual([
    { place: 'drawer', day: today },
    { place: 'provider', day: today },
  ]);
});

test("a payment on a visit to come takes along no colleague's sale that has its id", async () => {
  const visit = { id: 'visit', agent_user_id: rep.userId, started_at: ago(0), ...AKUA };
  // The payment and the sale name a visit whose row comes last. In between a colleague makes a
  // sale with the payment's id, so joining work to the visit by id alone would take that sale
  // along.
  await rep.push(ledgerRow('payment', -100, { id: 'one', visit_id: 'visit' }), sale('own', 1, { visit_id: 'visit' }));
  await cashier.push(sale('one', 5));
  await rep.push(operation('agent_visits', visit));
  expect((await cloud.rows('sales', { visit_id: 'visit' })).map(({ id }) => id)).toEqual(['own']);
  expect(await cloud.rows('credit_transactions', { visit_id: 'visit' })).toHaveLength(1);
});

test('cash that is said to have come in yesterday is read about, whenever its order was placed', async () => {
  await pass(100);
  // The order is three days old, but its cash is said to have come in 25 hours ago. It is 16:00
  // now, so that is 15:00 of the day before, and this is the day that counts for the message.
  const { payload, ...row } = sale('order', 5, { ...AT_DOOR, payment_status: 'completed', created_at: ago(72) });
  const paid: JsonRecord = { conflict_hint: { resolved_at: ago(25) } };
  await cashier.push({ ...row, payload: { ...payload, ...paid } });
  await pass(24);
  await cashier.push();
  const told = (await cloud.rows('messages', { type: 'earlier_cash' })).map(({ body }) => body);
  // Owner and manager each read it.
  expect(told).toEqual(Array(2).fill(expect.stringMatching(/\n\n[^\n]+ ₵160.00 more \(Akosua[^\n]+$/)));
});

test('a visit stays on which somebody has taken cash for an order of the counter', async () => {
  // Answers whether the visit is gone after its author deletes it, with some work done in between.
  // The first visit has none and goes; during the second, cash is taken for an order, so the
  // deletion must leave it standing.
  const discarded = async (id: string, work = async () => {}) => {
    const visit = { id, agent_user_id: rep.userId, started_at: ago(0), status: 'active', ...AKUA };
    await rep.push(operation('agent_visits', visit));
    await work();
    await rep.push(operation('agent_visits', { id, agent_user_id: rep.userId }, 'delete'));
    return (await cloud.row('agent_visits', id)).deleted_at !== null;
  };
  await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
  const settle = () => rep.succeed('POST', '/payments/sales/order/settle-cash');
  expect([await discarded('blank'), await discarded('paid', settle)]).toEqual([true, false]);
});

test("nobody takes over a customer's store credit unread, who had no phone number or was deleted", async () => {
  const told = async (type: string) => (await cloud.rows('messages', { type })).map(({ body }) => body);
  const add = (id: string, phone?: string) => manager.push(operation('customers', { id, name: id, phone }));
  const pay = (customer_id: string, cents: number) => cashier.push(ledgerRow('payment', -cents, { customer_id }));
  await add('Esi');
  await add('Ama', '0244777020');
  await add('Yaa', '0244777022');
  for (const id of ['Esi', 'Ama']) await pay(id, 50_000);
  // Ama is deleted with ₵500.00 of store credit and Yaa with none. Both come back by a later
  // payment, but only Ama's return brings money along that somebody should read about.
  for (const id of ['Ama', 'Yaa']) await edit(manager, 'customers', id, { deleted_at: ago(0) });
  await cloud.advanceClock(HOUR_MS);
  // Who had nothing before comes back with what is paid now.
  await pay('Yaa', 100);
  expect(await told('joined_accounts')).toEqual([]);
  await add('friend', '0244777020');
  // One cent is enough to bring Ama back, after a new customer has taken the phone number. The
  // message gives ₵500.00, the credit from before this payment.
  await pay('Ama', 1);
  expect(await told('joined_accounts')).toEqual([
    expect.stringMatching(/Ama \(0244777020\) was deleted, and is back with ₵500.00 of store credit$/),
  ]);

  await edit(rep, 'customers', 'Esi', { name: 'Auntie Esi' });
  expect(await told('other_phone')).toEqual([]);
  await edit(rep, 'customers', 'Esi', { phone: '0244777021' });
  expect(await told('other_phone')).toEqual([expect.stringMatching(/had ₵500.00[^\n]+0244777021\)$/)]);
});

test('prices and coupons of a partner end with it, once a till has heard of that', async () => {
  const outlet = `/stores/${manager.storeId}`;
  const ask = async (method: string, path: string, body: object) =>
    (await manager.succeed(method, outlet + path, body)).data;
  const { base_uom_id: uom_id } = await cloud.row('products', RICE);
  const { id: price_book_id } = await ask('POST', '/price-books', { name: 'Schools' });
  const changes = [{ product_id: RICE, uom_id, sell_price_cents: 1600 }];
  await ask('PATCH', `/price-books/${price_book_id}/grid`, { changes });
  const { id: partner_id } = await ask('POST', '/partners', { name: 'Asafo Teachers', price_book_id });
  await ask('POST', `/partners/${partner_id}/members`, AKUA);
  await ask('POST', `/partners/${partner_id}/benefits/coupons`, { code: 'TERM50', percent_off: 50 });
  // One piece at 1600 is half of 3200, which both the price book and the coupon of 50 percent
  // allow. Each sale names just one of the two, so each has to end with the partner by itself.
  const atHalf = (id: string, more: JsonRecord) => {
    const { payload, ...row } = sale(id, 1, { total_cents: 1600, ...AKUA, ...more });
    const items = [{ ...payload.items[0], unit_price_cents: 1600, subtotal_cents: 1600 }];
    return { ...row, payload: { ...payload, items } };
  };
  const both = (till: TestTill, name: string) =>
    till.push(
      atHalf(`${name} book`, { partner_id, price_book_id }),
      atHalf(`${name} coupon`, { metadata: { coupon_code: 'TERM50' } }),
    );
  await cashier.pull();
  await rep.pull();
  await pass(1);
  await ask('PATCH', `/partners/${partner_id}`, { is_active: false });
  await pass(1);
  await cashier.pull();
  await both(cashier, 'heard');
  await both(rep, 'offline');
  const named = await soldTooCheap('heard book', 'heard coupon', 'offline book', 'offline coupon');
  expect(named).toEqual(['heard book', 'heard coupon']);
});

test('nobody charges again what a cancelled order has given back', async () => {
  const debt = (transaction_id: string) => ledgerRow('debit', 16_000, { transaction_id });
  const cancelled = (sale_id: string) => operation('order_cancellations', { sale_id, reason: 'Changed their mind' });
  await cashier.push(sale('paid', 5, { ...LATER, ...AKUA }), saleOnAccount('owed', 5, LATER));
  await rep.push(cancelled('paid'), cancelled('owed'));
  // The debts arrive after the cancellations. That of the paid order is refused, or it would use
  // up the 16,000 just given back. The owed order may be charged once, which its cancellation
  // evens out, and not twice, so the account ends at 16,000 of credit.
  const results = await cashier.push(debt('paid'), debt('owed'), debt('owed'));
  expect(results.map(({ success }) => success)).toEqual([false, true, false]);
  expect(await owed()).toBe(-16_000);
});

test.each([
  ['store credit', { metadata: { ...LATER.metadata, creditApplied: 16_000 } }, 0],
  ['cash', LATER, -12_800],
])('what %s has paid of an order goes back as that', async (_, how, expected) => {
  // Akua has 16,000 of store credit in both cases, so the credit alone must not decide how the
  // refund goes. Only the first order spends it, with a debit to match.
  await cashier.push(ledgerRow('payment', -16_000));
  await rep.push(sale('order', 5, { ...AKUA, ...how }));
  if (expected === 0) await rep.push(ledgerRow('debit', 16_000, { transaction_id: 'order', cause: 'credit_spent' }));
  // One of five is handed over, so four go back: 4 times 3200 is 12,800. It leaves the drawer if
  // the order was paid in cash, and none does if store credit paid.
  const shortPick = { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: 1 }], decidedAt: ago(0) };
  const { payload, ...refund } = returnOf('order', 4);
  const transaction = { ...payload.transaction, ...AKUA, id: shortRefundIdForSale('order') };
  await rep.push(operation('sales', { id: 'order', metadata: { shortPick } }, 'update'), {
    ...refund,
    payload: { transaction, items: [{ ...payload.items[0], id: 'refunded' }] },
  });
  const back =
    "SELECT total(cents) FROM money_movements WHERE sale_id = 'order' AND place = 'drawer' AND kind = 'refund'";
  expect(cloud.cloud.db.number(back)).toBe(expected);
});
