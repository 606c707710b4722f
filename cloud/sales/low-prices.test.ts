// What is sold for less than the outlet charges is read about, unless its till could not know better.

import { describe, expect, onTestFinished, test } from 'vitest';
import { HOUR_MS, MINUTE_MS, nowMs, setClock, toIso } from '#lib/time.ts';
import { belowPublicCents } from '#lib/trade/money/product-prices.ts';
import type { JsonRecord } from '#lib/values.ts';
import {
  ago,
  areTaken,
  cashier,
  cloud,
  edit,
  manager,
  messages,
  pass,
  readBy,
  rep,
  signInKeeper,
  visit,
} from '#tests/adum.ts';
import {
  DEMO_BUSINESS,
  DEMO_PEOPLE,
  demoCustomerId,
  demoId,
  demoProductId,
  demoUnitId,
  type TestTill,
} from '#tests/cloud.ts';
import {
  AKUA,
  AT_DOOR,
  change,
  LATER,
  ledgerRow,
  movement,
  ofSale,
  operation,
  RICE,
  sale,
  saleOnAccount,
} from '../testing/operations.ts';

/**
 * The dates span far more than the clock moves in these tests, so a sale dated back or made ahead
 * stays in range. The rows come as they are, including those marked `is_old_price`, so a test that
 * uses this directly and expects nothing proves more than one that goes through `soldTooCheap`.
 */
const reported = async (): Promise<JsonRecord[]> => {
  const report = `/stores/${manager.storeId}/agreed-prices/report?from=2020-01-01&to=2099-01-01`;
  return (await manager.succeed('GET', report)).data.rows;
};

/**
 * Rows marked as old prices are dropped first, so what is left are sales below a price that the
 * till is held to have known. The answer keeps the order of the ids asked for, which is why
 * expectations list them in that order. A sale that is not asked for does not show up here, even
 * where the report names it.
 */
const soldTooCheap = async (...ids: string[]) => {
  const rows = (await reported()).filter(({ is_old_price }) => !is_old_price);
  return ids.filter((id) => rows.some(({ sale_id }) => sale_id === id));
};

/**
 * It names no product, so it has no usual price to be compared with. It can merely add to the
 * number of lines in a sale.
 */
const blank = { product_name: '-', quantity: 1, unit_price_cents: 0, subtotal_cents: 0 };

/** Worth less than a pesewa. */
const crumb = { product_id: RICE, quantity: 0.0003, unit_price_cents: 0, subtotal_cents: 0 };

// Each row changes the one line of the cheap sale, may add lines, and sets the total, which is one
// pesewa where none is given. With the blank lines a bag of 3200 goes for 2200: 1000 short over
// 1000 blank lines, so an allowance of a pesewa per line would swallow it. The thousand crumbs
// make 0.3 of a bag, worth 960, at 0.96 each, and are sold for nothing.
test.each<[string, JsonRecord, more?: JsonRecord[], total?: number]>([
  ['a base quantity below zero', { quantity: 1, base_quantity: -50, unit_price_cents: 1 }],
  ['a quantity below zero', { quantity: -50, unit_price_cents: 1 }],
  ['a factor below zero', { quantity: 50, conversion_factor: -1, unit_price_cents: 1 }],
  ['a thousand blank lines', {}, Array.from({ length: 1000 }, () => blank), 2200],
  ['a thousand crumbs', crumb, Array.from({ length: 999 }, () => crumb), 0],
])('nothing hides what goods were sold for: %s', async (_, line, more = [], total_cents = 1) => {
  // It holds fifty bags at the full price, as many as the quantities of -50 in the other sale
  // would cancel out if both were added up. It has to stay out of the report although it arrives
  // in the same request.
  const honest = sale('honest', 50);
  const { payload, ...sent } = sale('cheap', 1, { total_cents });
  const items = [{ ...payload.items[0], ...line }, ...more];
  expect(await areTaken(cashier, honest, { ...sent, payload: { ...payload, items } })).toEqual([true, true]);
  // Old prices are not filtered out here, so the honest sale may not be named in that way either.
  // A sale can have several rows in the report, hence the set below.
  const named = (await reported()).map(({ sale_id }) => sale_id);
  expect([...new Set(named)].filter((id) => ['honest', 'cheap'].includes(String(id)))).toEqual(['cheap']);
});

test('an order that was sold too cheap names who sold it, whoever packs it', async () => {
  await cashier.push(sale('cheap', 1, { total_cents: 1, ...LATER }));
  // The update puts the manager in the place of the seller on the sale itself. The next check
  // makes sure that this was taken, since otherwise the report would name Akosua merely because
  // nothing had changed.
  await manager.push(operation('sales', { id: 'cheap', cashier_id: manager.userId, base_version: 1 }, 'update'));
  expect(await cloud.row('sales', 'cheap')).toMatchObject({ cashier_id: manager.userId });
  const cheap = (await reported()).find(({ sale_id }) => sale_id === 'cheap');
  expect(cheap?.cashier_name).toMatch(/^Akosua/);
});

// The columns are what the booked line says, the quantity it is changed to, and what is seen
// afterwards: the line's base quantity, then quantity and unit price of each row in the report. In
// the first case the line claims a factor of 100 but a base of 1, and has to come out as 1 bag. In
// the second, a line booked at nothing grows to 100 bags at 0 and is named.
test.each([
  ['in a unit that holds more than the line says', { conversion_factor: 100, base_quantity: 1 }, 1, [1, []]],
  [
    'at no price, as so little of them has none',
    { quantity: 0.0003, unit_price_cents: 0, subtotal_cents: 0 },
    100,
    [100, [[100, 0]]],
  ],
  ['honestly, before their price rose', {}, 3, [3, []]],
])('goods that are booked %s cost what they are worth once their order is changed', async (_, line, quantity, seen) => {
  await rep.push(visit('visit'));
  // The second line is always one bag for 3200. A line that brings its own subtotal here brings 0,
  // so the sale comes to 3200, and otherwise two lines of 3200 make 6400. A total that did not fit
  // its lines would be a low price by itself.
  const total_cents = 'subtotal_cents' in line ? 3200 : 6400;
  const { payload, ...sent } = sale('booked', 2, { ...AT_DOOR, ...AKUA, visit_id: 'visit', total_cents });
  const [first] = payload.items;
  const other = { ...first, id: 'other', quantity: 1, subtotal_cents: 3200 };
  await rep.push({
    ...sent,
    payload: { ...payload, items: [{ ...first, quantity: 1, subtotal_cents: 3200, ...line }, other] },
  });
  // The price rises after the booking and before the change. The honest order therefore grows from
  // one bag to three while 4000 is charged, and still has no row in the report, not even as an old
  // price.
  await manager.succeed('PUT', `/products/${RICE}`, { price_cents: 4000 });
  // The other line is sent along unchanged, so that the change concerns the first one alone.
  const items = [{ id: 'booked-line', product_id: RICE, quantity }, { ...other }];
  await rep.succeed('PATCH', '/orders/booked/booking', { customer_confirmed: true, items });
  const named = (await reported()).filter(({ sale_id }) => sale_id === 'booked');
  expect([
    (await cloud.row('sale_items', 'booked-line')).base_quantity,
    named.map((row: JsonRecord) => [row.quantity, row.unit_price_cents]),
  ]).toEqual(seen);
});

// The cashier's till pulls at hour 0, sells at hour 1, just before the price doubles, then at hour
// 21 and at hour 71. It was in touch at hour 21, so the sale at hour 71 counts against it, while
// the one at hour 21 is still let pass. The rep's till had sent nothing since hour 0, so its two
// sales at hour 71 are excused.
test('a till that sends its sales every day has heard of new prices, unless its line breaks in between', async () => {
  await cashier.pull();
  await rep.pull();
  await pass(1);
  await cashier.push(sale('before', 1));
  await edit(manager, 'products', RICE, { price_cents: 6400 });
  // Offline since the day before, the rep could not know.
  await pass(20);
  // This push is more than a sale that is excused: it is the contact after which the till is
  // expected to know the new price when it sells again fifty hours later.
  await cashier.push(sale('same day', 1));
  await pass(50);
  await cashier.push(sale('days later', 1));
  await rep.push(sale('offline', 1), sale('offline too', 1));
  expect(await soldTooCheap('before', 'same day', 'days later', 'offline', 'offline too')).toEqual(['days later']);
});

test('a sale that waited for its seller was sold at the prices that its till knew before, and no other is', async () => {
  // Three sessions follow on this one device: the cashier's, the keeper's and the cashier's again.
  // What the till knew belongs to the device, so the test needs the same `deviceId` throughout.
  const { deviceId } = await signInKeeper();
  const before = await cloud.signIn('akosua', 'adum', deviceId);
  await before.pull();
  // The rows say whose queue they are from. That lets the cloud turn them away while the keeper is
  // signed in, and take them once the cashier is back.
  const hers = (row: ReturnType<typeof sale>) => ({ ...row, queued_by_user_id: cashier.userId });
  const [sold, refused] = [hers(sale('sold', 1)), hers(sale('refused', 1))];
  // Whoever has a row refused could else keep its id for a sale of another day.
  expect(await areTaken(before, { ...refused, payload: {} })).toEqual([false]);
  const keeper = await cloud.signIn('esi', 'adum', deviceId);
  // The sale arrives complete while 3200 is still charged and is turned away just because the
  // keeper is the one who sends it. That first arrival is what later shows it to be older than the
  // new price.
  expect(await areTaken(keeper, sold)).toEqual([false]);
  await edit(manager, 'products', RICE, { price_cents: 4000 });
  // The device now hears of 4000 through the keeper. Without this pull both sales could be excused
  // as made on a till that had not heard, and the test would not tell them apart.
  await keeper.pull();
  expect(await areTaken(await cloud.signIn('akosua', 'adum', deviceId), sold, refused)).toEqual([true, true]);
  // Both are taken in the end at 3200. `sold` had come before with the same content, but `refused`
  // had come with an empty payload, which proves nothing about what was sold, so it is held to the
  // price of 4000.
  expect(await soldTooCheap('sold', 'refused')).toEqual(['refused']);
});

test('whoever signs in next on a till without a network makes nobody sell too cheap who had worked there at old prices', async () => {
  const { deviceId } = cashier;
  await pass(24);
  await edit(manager, 'products', RICE, { price_cents: 4000 });
  await pass(48);
  // Both times are set back, as for rows that waited in the queue. Counted from the start, the
  // price rises at hour 24, the sale is made at hour 48 and it is sent at hour 72, so it was made
  // at a price that had been wrong for a day.
  const made = { queued_at: ago(24), client_timestamp: ago(24) };
  const sold = sale('sold', 5, { cashier_id: cashier.userId, created_at: ago(24) });
  // Another person signs in on the same device and sends what was left there. This contact with
  // the cloud comes after the sale and may not count as if the till had known the new price when
  // the sale was made.
  const next = await cloud.signIn('yaw', 'adum', deviceId);
  expect(await areTaken(next, { ...sold, ...made }, { ...ofSale('sold', -5), ...made })).toEqual([true, true]);
  expect(await soldTooCheap('sold')).toEqual([]);
});

// The same course is run for a price of the business, on the product itself, and for one of the
// outlet, in its own table. The third column holds the extra fields that the row needs, the last
// the name of its price.
test.each([
  ['business', 'products', {}, 'price_cents'],
  ['outlet', 'store_product_sell_options', { product_id: 'oil' }, 'sell_price_cents'],
])(
  'what a till has added whose clock runs ahead was sold at its first price, until the %s has raised that',
  async (_, table, named, column) => {
    const uom_id = demoUnitId('Bag');
    // The creation time lies an hour ahead of the cloud's, so by the times in the rows the product
    // is younger than its sale. Its first price of 3200 has to hold for that sale all the same.
    const oil = { id: 'oil', name: 'Palm oil', price_cents: 3200, base_uom_id: uom_id, created_at: ago(-1) };
    await manager.push(operation('products', oil));
    await pass(0.1);
    // The sale is built here, which fixes its time, but it is sent after the price has gone up to
    // 4500. Its total of 3200 fits the first price and not the raised one.
    const { payload, ...sold } = sale('sold', 1, { created_at: ago(0) });
    await pass(0.1);
    const raised = operation(table, { id: 'oil', base_version: 1, uom_id, ...named, [column]: 4500 }, 'update');
    // A price of the outlet has no id of its own here. It is addressed by store, product and unit,
    // joined with colons, while a product goes by its id.
    const entity_id = table === 'products' ? 'oil' : `${manager.storeId}:oil:${uom_id}`;
    expect(await areTaken(manager, { ...raised, entity_id })).toEqual([true]);
    const items = [{ ...payload.items[0], product_id: 'oil' }];
    expect(await areTaken(cashier, { ...sold, payload: { ...payload, items } })).toEqual([true]);
    expect(await soldTooCheap('sold')).toEqual([]);
  },
);

test('what is sold at a price of days ago is named as that: by a till without a network, or added to an order', async () => {
  await rep.push(visit('visit'), sale('booked', 1, { ...AT_DOOR, ...AKUA, visit_id: 'visit' }));
  // The till hears of 3200 for the last time here. Below it pushes but does not pull, so it goes
  // on selling at that price.
  await rep.pull();
  await edit(manager, 'products', RICE, { price_cents: 6400 });
  await pass(20);
  await rep.push(sale('next day', 1));
  await pass(20);
  // Forty hours have gone by since the price rose. `old` is made now and gets listed, while the
  // other was made thirty hours ago, ten hours after the rise, and arrives late through no fault
  // of its own.
  await rep.push(sale('old', 1), sale('made in time', 1, { created_at: ago(30) }));
  // The order grows from one bag to four. Its first bag keeps the price of the booking, so three
  // bags at 3200 below the new 6400 are listed as given away, which makes 9600.
  const change = { customer_confirmed: true, items: [{ id: 'booked-line', quantity: 4 }] };
  await rep.succeed('PATCH', '/orders/booked/booking', change);
  const old = (await reported()).filter(({ is_old_price }) => is_old_price);
  expect(Object.fromEntries(old.map((row) => [row.sale_id, row.given_away_cents]))).toEqual({
    old: 3200,
    booked: 3 * 3200,
  });
  // The same sales asked for the other way round: an old price is listed as such and blames
  // nobody, so none of the four may count as too cheap.
  expect(await soldTooCheap('booked', 'next day', 'old', 'made in time')).toEqual([]);
});

test('an offer counts until it ends, which a till knows that has heard nothing since', async () => {
  // A negative number of hours lies ahead, so the offer ends in five hours. The till learns of the
  // offer and its end in the same pull and needs no further word to know that it is over.
  await edit(manager, 'products', RICE, { discount_price_cents: 1600, discount_end_date: ago(-5) });
  await cashier.pull();
  await pass(20);
  const atHalf = (id: string, hours: number) => sale(id, 1, { total_cents: 1600, created_at: ago(hours) });
  // Twenty hours have gone by. Eighteen hours ago is hour 2, within the offer, and three hours ago
  // is hour 17, twelve hours after it ended. Both sales arrive in one push, so it is their own
  // times that tell them apart.
  await cashier.push(atHalf('while it ran', 18), atHalf('after it', 3));
  expect(await soldTooCheap('while it ran', 'after it')).toEqual(['after it']);
});

test('no sale is dated back to a cheap day of weeks ago unread, also on account', async () => {
  await cashier.pull();
  await rep.pull();
  await edit(manager, 'products', RICE, { price_cents: 6400 });
  await pass(6 * 24);
  // The sale is dated 145 hours back, which is one hour before the price rose. A till that was
  // away for six days can honestly have such a sale, so it stays out of the list.
  await rep.push(saleOnAccount('after days on the road', 1, { created_at: ago(6 * 24 + 1) }));
  await pass(6 * 24);
  // Now the rise is 288 hours ago and the sale is dated 289 hours back. It claims the same cheap
  // hour as the one before, but after twelve days it is listed and told to the manager.
  await cashier.push(saleOnAccount('weeks later', 1, { created_at: ago(12 * 24 + 1) }));
  await pass(25);
  // An empty push is still a request, and the message is looked for after it. The 25 hours before
  // it let a day go by, since such things are not told at once.
  await cashier.push();
  expect((await reported()).flatMap((row) => (row.is_old_price ? row.sale_id : []))).toEqual(['weeks later']);
  expect(await readBy(manager, 'earlier_cash')).toEqual([
    expect.stringMatching(/sold at old prices, which were ₵32.00 lower/),
  ]);
});

test('who dates a sale on account back to a cheap day of this week is read of once, and who was offline overnight is not', async () => {
  for (const till of [cashier, rep]) await till.pull();
  await pass(1);
  await edit(manager, 'products', RICE, { price_cents: 6400 });
  await pass(24);
  // The price rose 24 hours ago and this sale is dated two hours before that. A night without a
  // network explains it.
  await rep.push(saleOnAccount('honest', 1, { created_at: ago(26) }));
  await pass(72);
  // The rise is 96 hours ago by now, so 97.5 hours back is an hour and a half before it. Ten bags
  // at 3200 below the new price make the ₵320.00 of the message.
  await cashier.push(saleOnAccount('dated back', 10, { created_at: ago(97.5) }));
  // Two days go by, each with a request that could bring a message. A single one is expected at
  // the end, so the second day may not repeat what the first has told.
  for (const _ of ['the next day', 'and after that']) {
    await pass(25);
    await cashier.push();
  }
  // The pattern allows one line after the blank one, up to the end of the text. The honest sale
  // would add a second line and break the match.
  expect(await readBy(manager)).toEqual([
    expect.stringMatching(/\n\n[^\n]+: sold at old prices, which were ₵320.00 lower \(Akosua[^\n]+$/),
  ]);
  expect((await reported()).filter(({ is_old_price }) => is_old_price)).toEqual([]);
});

test('a coupon that has ended is for no sale that is dated back to its last day, unread', async () => {
  const ask = async (path: string, body: object) =>
    (await manager.succeed('POST', `/stores/${manager.storeId}/partners${path}`, body)).data;
  const { id } = await ask('', { name: 'Asafo Teachers' });
  await ask(`/${id}/members`, AKUA);
  // The end is a date without a time, cut from the front of the present moment, so the coupon
  // holds today and no longer.
  await ask(`/${id}/benefits/coupons`, { code: 'TERM50', percent_off: 50, valid_to: ago(0).slice(0, 10) });
  await cashier.pull();
  await pass(97);
  // Half of 3200 is 1600, which fits the coupon. The sale is dated one hour after the coupon was
  // made, though it is sent 97 hours after that, when the coupon has long ended.
  const coupon = { total_cents: 1600, metadata: { coupon_code: 'TERM50' }, created_at: ago(96) };
  await cashier.push(saleOnAccount('dated back', 1, coupon));
  await pass(25);
  await cashier.push();
  expect(await readBy(manager, 'earlier_cash')).toEqual([expect.stringMatching(/: sold at old prices/)]);
});

// The changes are functions because they may need the clock: `ago(0)` has to be read when the unit
// is changed, some fifty hours into the test, and not when this table is built.
test.each([
  ['no longer there', () => ({ deleted_at: ago(0) })],
  ['sold online alone', () => ({ pos_enabled: false })],
  ['of another size', () => ({ conversion_factor: 12 })],
])('a unit that is %s has no price at a till that has heard of that', async (_, changed) => {
  const [{ id: uom_id }] = await cloud.rows('global_units', { name: 'Carton' });
  // A pack of ten costs 10,000, where ten single bags cost 32,000. A sale at that price is thus
  // fine for as long as the pack counts, and far too cheap once it does not.
  const packs = { id: 'packs', product_id: RICE, uom_id, conversion_factor: 10, sell_price_cents: 10_000 };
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
  // The cashier's till hears of the change and the rep's does not. Both then send the same kind of
  // sale, so what they had heard is the one difference between `heard` and `offline`.
  await cashier.pull();
  await cashier.push(inPacks('heard'));
  await rep.push(inPacks('offline'));
  // The same pack comes back under a new id. The cashier sells it without another pull and has to
  // be in the right, since the price is charged again.
  await manager.push(operation('product_uom_stacks', { ...packs, id: 'anew', allow_selling: true }));
  await cashier.push(inPacks('sold again'));
  expect(await soldTooCheap('heard', 'offline', 'sold again')).toEqual(['heard']);
});

test('goods that are sold in packs alone cost what these do, though somebody says that they were single ones', async () => {
  const units = await cloud.rows('product_uom_stacks', { product_id: RICE });
  // `sort` puts the smallest factor first, so `bag` is the single bag and the rest are packs. The
  // next step prices these at 4000 a bag, above the 3200 for a single one, so that calling a pack
  // single bags pays off.
  const [bag, ...packs] = units.sort((a, b) => a.conversion_factor - b.conversion_factor);
  for (const { id, conversion_factor } of packs)
    await edit(manager, 'product_uom_stacks', id, { sell_price_cents: 4000 * conversion_factor });
  await rep.pull();
  await pass(50);
  await edit(manager, 'product_uom_stacks', bag.id, { allow_selling: false });
  await pass(1);
  await cashier.pull();
  // Single bags are no longer sold, and this till knows it. Ten bags come to 32,000 where packs
  // cost 40,000, and five bags cost 16,000 where the price by the pack makes 20,000.
  await cashier.push(sale('known', 10), sale('a part', 5));
  await rep.push(sale('offline', 10));
  await edit(manager, 'product_uom_stacks', bag.id, { allow_selling: true });
  // Single bags are sold again, so 3200 each is right at once, although the till has not pulled
  // since.
  await cashier.push(sale('sold again', 10));
  expect(await soldTooCheap('known', 'a part', 'offline', 'sold again')).toEqual(['known', 'a part']);
});

test('goods that are sold in packs of two sizes cost what the packs do that they make up', async () => {
  const [bag] = await cloud.rows('product_uom_stacks', { product_id: RICE, conversion_factor: 1 });
  const pack = (uom_id: string, conversion_factor: number, sell_price_cents: number, min_sell_quantity = 1) =>
    operation('product_uom_stacks', {
      product_id: RICE,
      uom_id,
      conversion_factor,
      sell_price_cents,
      min_sell_quantity,
      allow_selling: true,
    });
  // By the bag this is the cheapest pack, 3000 against 3100 in a bale and 4000 in a carton, but it
  // is sold from three upwards. A single one of them may therefore not set the price of ten bags.
  const ofTen = pack(demoUnitId('Dozen'), 10, 30_000, 3);
  await manager.push(pack(demoUnitId('Carton'), 5, 20_000), pack(demoUnitId('Bale'), 20, 62_000), ofTen);
  await edit(manager, 'product_uom_stacks', bag.id, { allow_selling: false });
  await pass(50);
  await cashier.pull();
  // Each entry is an id, a number of bags and what was paid. Five bags are a carton for 20,000 and
  // no quarter of a bale for 15,500. Thirty-five for 108,500 is the bale's price by the bag, but
  // whole packs cost at least 110,000: three of ten and a carton. Ten bags make two cartons for
  // 40,000, as one pack of ten is too few.
  const sold = [
    ['a carton', 5, 20_000],
    ['a quarter of a bale', 5, 15_500],
    ['a bale', 20, 62_000],
    ['a bale and a carton', 25, 82_000],
    ['nearly two bales', 35, 108_500],
    ['three packs of ten', 30, 90_000],
    ['one of them, though three are the least', 10, 30_000],
  ] as const;
  for (const [id, bags, subtotal_cents] of sold) {
    const { payload, ...row } = sale(id, bags, { total_cents: subtotal_cents });
    // The line counts single bags and names no pack. The unit price is what was paid shared among
    // the bags, for instance 108,500 / 35 = 3100, so the packs have to be worked out from the
    // number alone.
    const items = [{ ...payload.items[0], unit_price_cents: subtotal_cents / bags, subtotal_cents }];
    await cashier.push({ ...row, payload: { ...payload, items } });
  }
  expect(await soldTooCheap(...sold.map(([id]) => id))).toEqual([
    'a quarter of a bale',
    'nearly two bales',
    'one of them, though three are the least',
  ]);
});

test('three cartons are no bale and a part of a carton, where tills sell no part', async () => {
  // The units that rice has already are taken off sale first. Else their prices would compete with
  // the two packs below and the sums of this test would not hold.
  for (const { id } of await cloud.rows('product_uom_stacks', { product_id: RICE }))
    await edit(manager, 'product_uom_stacks', id, { allow_selling: false });
  const packs = { product_id: RICE, allow_selling: true };
  const carton = operation('product_uom_stacks', {
    ...packs,
    uom_id: demoUnitId('Carton'),
    conversion_factor: 10,
    sell_price_cents: 30_000,
  });
  // A crate comes to 2800 a bag and a carton to 3000. Thirty bags cost 90,000 as three cartons,
  // but would cost 85,000 as a crate and half a carton, which is the mix that is not allowed as
  // long as cartons are sold whole.
  const crate = { ...packs, uom_id: demoUnitId('Dozen'), conversion_factor: 25, sell_price_cents: 70_000 };
  await manager.push(carton, operation('product_uom_stacks', crate));
  await pass(50);
  await cashier.pull();
  const book = (id: string, bags: number, total_cents: number) => cashier.push(sale(id, bags, { total_cents }));
  await book('three cartons', 30, 90_000);
  await book('for less', 30, 85_000);
  // This is forty crates and three cartons: 1000 + 30 bags. The large number checks that the right
  // mix is still found where very many are possible.
  await book('with many crates', 1030, 90_000 + 40 * 70_000);
  // Tens and twenty-fives do not add up to 26, so no whole packs give a price. What is paid is a
  // crate and a tenth of a carton, 70,000 + 3000, and that has to do.
  await book('what none make up', 26, 73_000);
  // From here on a part of a carton may be sold. The same thirty bags for 85,000 that were too
  // cheap above are now a crate and half a carton.
  await edit(manager, 'product_uom_stacks', carton.payload.id, { is_fractional: true });
  await book('half a carton', 30, 85_000);
  expect(
    await soldTooCheap('three cartons', 'for less', 'with many crates', 'what none make up', 'half a carton'),
  ).toEqual(['for less']);
});

test('a price by the pack is none for a part of it, nor for fewer than are sold at once', async () => {
  const units = await cloud.rows('global_units');
  const unitId = (name: string) => units.find((unit) => unit.name === name).id;
  const [carton, dozen, loose] = ['Carton', 'Dozen', 'Sack'].map(unitId);
  // Ten bags cost 20,000 in a pack and 32,000 one by one. The three units below share this price
  // and differ in what they allow: whole packs, three at least, or parts.
  const pack = { product_id: RICE, conversion_factor: 10, sell_price_cents: 20_000, allow_selling: true };
  await manager.push(
    operation('product_uom_stacks', { ...pack, uom_id: carton }),
    operation('product_uom_stacks', { ...pack, uom_id: dozen, min_sell_quantity: 3 }),
    operation('product_uom_stacks', { ...pack, uom_id: loose, is_fractional: true }),
  );
  await pass(50);
  await cashier.pull();
  const inPacks = (id: string, selected_uom_id: string, quantity: number) => {
    // The price by the pack is kept for any quantity, so a tenth of a pack is one bag for 2000,
    // below the 3200 of a single bag. Half of the pack that may be split is five bags for 10,000
    // and is in order.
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

test('a pack that has become smaller is cheaper, and what it had held before is not', async () => {
  await cashier.pull();
  await pass(1);
  const selected_uom_id = demoUnitId('Bale');
  const [bale] = await cloud.rows('product_uom_stacks', { product_id: RICE, uom_id: selected_uom_id });
  // The bale shrinks from twenty bags to twelve, and its price falls from 62,000 to 37,500. The
  // till pulled before this and has not heard of it.
  await edit(manager, 'product_uom_stacks', bale.id, { conversion_factor: 12, sell_price_cents: 37_500 });
  await pass(1);
  const inBales = (id: string, bags: number, cents: number) => {
    const { payload, ...row } = sale(id, 1, { total_cents: cents });
    const line = { base_quantity: bags, conversion_factor: bags, unit_price_cents: cents, subtotal_cents: cents };
    return { ...row, payload: { ...payload, items: [{ ...payload.items[0], ...line, selected_uom_id }] } };
  };
  // The old size at the old price and the new size at the new price both held at some time. Twenty
  // bags for 37,500 takes the size from one and the price from the other, which was at no time
  // charged.
  const sold = [inBales('old', 20, 62_000), inBales('new', 12, 37_500), inBales('both', 20, 37_500)];
  expect(await areTaken(cashier, ...sold)).toEqual([true, true, true]);
  expect(await soldTooCheap('old', 'new', 'both')).toEqual(['both']);
});

test.each(['partner', 'member'])(
  'prices and coupons end with their %s, once a till has heard of that',
  async (ended) => {
    const customer_id = 'pupil';
    await manager.push(operation('customers', { id: customer_id, name: 'Dora', phone: '0244777025' }));
    const outlet = `/stores/${manager.storeId}`;
    const ask = async (method: string, path: string, body: object) =>
      (await manager.succeed(method, outlet + path, body)).data;
    // The book needs the unit in which rice is counted, and prices are set per product and unit.
    const { base_uom_id: uom_id } = await cloud.row('products', RICE);
    const { id: price_book_id } = await ask('POST', '/price-books', { name: 'Schools' });
    const changes = [{ product_id: RICE, uom_id, sell_price_cents: 1600 }];
    await ask('PATCH', `/price-books/${price_book_id}/grid`, { changes });
    const { id: partner_id } = await ask('POST', '/partners', { name: 'Asafo Teachers', price_book_id });
    await ask('POST', `/partners/${partner_id}/members`, { customer_id });
    // The coupon halves 3200 to 1600, the same as the price in the book. That way one helper,
    // `atHalf`, can make both sales, and they differ just in what they give as their reason.
    await ask('POST', `/partners/${partner_id}/benefits/coupons`, { code: 'TERM50', percent_off: 50 });
    const atHalf = (id: string, more: JsonRecord) => {
      const { payload, ...row } = sale(id, 1, { total_cents: 1600, customer_id, ...more });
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
    // The partner is ended by being switched off, the member by the deletion of the customer.
    // Either way the book and the coupon have to lose their hold on this customer.
    if (ended === 'partner') await ask('PATCH', `/partners/${partner_id}`, { is_active: false });
    else await manager.push(operation('customers', { id: customer_id }, 'delete'));
    await pass(1);
    await cashier.pull();
    // One till has pulled since the end and the other has not. They send the same two sales, so
    // the one that heard is named for both and the other for neither.
    await both(cashier, 'heard');
    await both(rep, 'offline');
    const named = await soldTooCheap('heard book', 'heard coupon', 'offline book', 'offline coupon');
    expect(named).toEqual(['heard book', 'heard coupon']);
  },
);

test('the report of agreed prices names each line that was sold below what the outlet charged, with no approval', async () => {
  // The manager signs in once on the cashier's device. This is what lets his approvals count
  // below, while one under Abena's name, who did not sign in there, has no approver in the report.
  await cloud.signIn('kwabena', 'adum', cashier.deviceId);
  const priced = (id: string, cents: number, line = {}, more = {}) => {
    const made = sale(id, 2, { total_cents: 2 * cents, ...AKUA, ...more });
    const [item] = made.payload.items;
    return {
      ...made,
      payload: { ...made.payload, items: [{ ...item, unit_price_cents: cents, subtotal_cents: 2 * cents, ...line }] },
    };
  };
  const agreedBy = (person: 'kwabena' | 'abena' | 'akosua') => ({
    price_source: 'agreed',
    agreed_approver_user_id: DEMO_PEOPLE[person].id,
    agreed_approved_at: ago(0),
    public_unit_price_cents: 3200,
  });
  // The till learns of 3200 before the price goes up to 4000. The first round of sales is thus
  // measured against 3200, which is the public price in the expected rows.
  await cashier.pull();
  await manager.push(operation('products', { id: RICE, price_cents: 4000, base_version: 1 }, 'update'));
  const named = async () => {
    const { data } = await manager.succeed(
      'GET',
      `/stores/${cashier.storeId}/agreed-prices/report?from=2020-01-01&to=2099-01-01`,
    );
    const rows = data.rows.filter(({ sale_id }: { sale_id: string }) => sale_id.startsWith('at '));
    return Object.fromEntries(rows.map((row: any) => [row.sale_id, [row.public_unit_price_cents, row.approver_name]]));
  };
  // The first line shows the full price, but a second one of -2 bags for -6400 brings the sale to
  // 0. It has to be judged by what came in and not by what the first line says.
  const withLineBelowNothing = priced('at a price that another line takes back', 3200, {}, { total_cents: 0 });
  const [rice] = withLineBelowNothing.payload.items;
  withLineBelowNothing.payload.items.push({ ...rice!, id: 'taken back', quantity: -2, subtotal_cents: -6400 });
  // These are alike but for what they claim. Two counted at 3200 with a base of 20 are ten bags
  // each, so the price to meet is 32,000. A missing public price does not hide an agreed one, as
  // 3200 is filled in from what was charged.
  await cashier.push(
    priced('at the price that the till knew', 3200),
    priced('at next to nothing', 1),
    priced('at a list price that was not paid', 3200, {}, { total_cents: 1 }),
    priced('at the price of one bag for ten', 3200, { base_quantity: 20 }),
    withLineBelowNothing,
    priced('at an agreed price', 3000, agreedBy('kwabena')),
    priced('at an agreed price beside none', 3000, { ...agreedBy('kwabena'), public_unit_price_cents: null }),
    priced('at a price that she agreed with herself', 3000, agreedBy('akosua')),
    priced('at a price under the name of somebody who was never here', 3000, agreedBy('abena')),
  );
  // The comparison is exact, so the sale at the price that the till knew has to be missing. Agreed
  // prices that count are listed too, but with a name, and those that do not count have null.
  expect(await named()).toEqual({
    'at next to nothing': [3200, null],
    'at a list price that was not paid': [3200, null],
    'at a price that another line takes back': [3200, null],
    'at the price of one bag for ten': [32_000, null],
    'at an agreed price': [3200, DEMO_PEOPLE.kwabena.name],
    'at an agreed price beside none': [3200, DEMO_PEOPLE.kwabena.name],
    'at a price that she agreed with herself': [3200, null],
    'at a price under the name of somebody who was never here': [3200, null],
  });
  await cashier.pull();
  await cashier.push(priced('at the price of yesterday', 3200));
  // This device has not pulled anything, so it cannot claim to have known an earlier price. It is
  // held to the 4000 that is charged now.
  const unheardOf = await cloud.signIn();
  await unheardOf.push(priced('at the price of yesterday, from a new device', 3200));
  expect(await named()).toMatchObject({
    'at the price of yesterday': [4000, null],
    'at the price of yesterday, from a new device': [4000, null],
  });
});

test('an offer is no low price under the cap that the till knew, and a fixed one that an earlier build held to none is an old price', async () => {
  const owner = await cloud.signIn('abena', 'adum', 'O4_WEB');
  const offer = (changes: object) => owner.succeed('PUT', `/products/${RICE}`, changes);
  const cap = (max_product_discount_percent: number) =>
    owner.succeed('PUT', `/stores/${cashier.storeId}/product-discount-policy`, { max_product_discount_percent });
  const sold = async (id: string) => {
    const made = sale(id, 1, { total_cents: 2560, ...AKUA });
    const items = made.payload.items.map((item) => ({ ...item, unit_price_cents: 2560, subtotal_cents: 2560 }));
    await cashier.push({ ...made, payload: { ...made.payload, items } });
    // This counts what has been listed so far in the whole test, not the last sale alone. An
    // expected number that stays the same therefore means that the sale was in order, and one more
    // means that it was named.
    return (await cloud.rows('unapproved_prices')).length;
  };
  await cap(20);
  await offer({ discount_percentage: 20 });
  await cashier.pull();
  // The till has pulled an offer of 20 percent under a cap of 20, which makes 2560. The cap falls
  // to 5 after this, and the sale that follows without a pull may still use the offer.
  await cloud.advanceClock(9 * HOUR_MS);
  await cap(5);
  expect(await sold('before it heard of the cap')).toBe(0);
  await cashier.pull();
  expect(await sold('after that')).toBe(1);
  // The offer is now a fixed price of 2560 in place of a percentage. The sale is still listed, but
  // as an old price, which the flags checked below tell apart from the one before.
  await offer({ discount_price_cents: 2560, discount_percentage: null });
  await cashier.pull();
  expect(await sold('at a fixed price')).toBe(2);
  expect((await cloud.rows('unapproved_prices')).map(({ is_old }) => is_old)).toEqual([false, true]);
  await cap(20);
  // The offer starts in one hour and ends in two. The clock then moves by three, so it has come
  // and gone between the till's pull and its sale.
  const [discount_start_date, discount_end_date] = [1, 2].map((hours) => toIso(cloud.cloud.now() + hours * HOUR_MS));
  await offer({ discount_start_date, discount_end_date });
  await cashier.pull();
  await cloud.advanceClock(3 * HOUR_MS);
  // The till pulled before the offer began and was not in touch while it ran. The sale is let pass
  // here, and the same one is named after the next pull.
  expect(await sold('while an offer came and went that the till knew')).toBe(2);
  await cashier.pull();
  expect(await sold('after it')).toBe(3);
});

test("a partner's customer gets the book and the coupon of that partner, for as long as they hold", async () => {
  const [outlet, customer_id] = [`/stores/${cashier.storeId}`, demoCustomerId('akua')];
  const ask = async (method: string, path: string, body?: object) =>
    (await manager.succeed(method, outlet + path, body)).data;
  const { base_uom_id: uom_id } = await cloud.row('products', RICE);
  const newBook = async (name: string, cents: number) => {
    const { id } = await ask('POST', '/price-books', { name });
    await ask('PATCH', `/price-books/${id}/grid`, { changes: [{ product_id: RICE, uom_id, sell_price_cents: cents }] });
    return id;
  };
  // The partner's own book has rice at 3000. The other one has it at 100, so anyone who could name
  // a book at will would gain a lot by it.
  const [own, others] = [await newBook('Schools', 3000), await newBook('Staff', 100)];
  const school = await ask('POST', '/partners', { name: 'Asafo Teachers', price_book_id: own });
  const member = await ask('POST', `/partners/${school.id}/members`, { customer_id });
  const coupons = `/partners/${school.id}/benefits/coupons`;
  await ask('POST', coupons, { code: 'TERM10', percent_off: 10 });
  await ask('POST', coupons, { code: 'TERM5', percent_off: 5 });
  await ask('POST', coupons, { code: 'PAST90', percent_off: 90, valid_to: '2020-01-31' });

  // The sale's line is looked up by its own id, which is the sale's with `-line` after it. Earlier
  // sales of this long test therefore do not disturb the answer.
  const named = async (id: string, cents: number, more: object) => {
    const made = sale(id, 1, { total_cents: cents, customer_id, ...more });
    const items = made.payload.items.map((line) => ({ ...line, unit_price_cents: cents, subtotal_cents: cents }));
    await cashier.push({ ...made, payload: { ...made.payload, items } });
    return (await cloud.rows('unapproved_prices', { id: `${id}-line` })).length > 0;
  };
  const by = (price_book_id: string) => ({ partner_id: school.id, price_book_id });
  await cashier.pull();
  expect(await named('by their book', 3000, by(own))).toBe(false);
  expect(await named('by the book of others', 100, by(others))).toBe(true);
  // The code is given in small letters and counts all the same: 3200 less 10 percent is 2880.
  expect(await named('with their coupon', 2880, { metadata: { coupon_code: 'term10' } })).toBe(false);
  // Ten percent off the book's 3000 would be 2700. Book and coupon do not add up on the same
  // goods, so this is too cheap.
  expect(await named('with both', 2700, { ...by(own), metadata: { coupon_code: 'TERM10' } })).toBe(true);
  expect(await named('with one that has ended', 320, { metadata: { coupon_code: 'PAST90' } })).toBe(true);
  // In this order they hold side by side, each for other goods: rice goes by the book at 3000, and
  // the coupon takes 5 percent off the flour, 1900 to 1805. Neither line may be named.
  const metadata = { ...LATER.metadata, coupon_code: 'TERM5' };
  const { payload, ...row } = sale('basket', 1, { total_cents: 3000 + 1805, customer_id, ...by(own), metadata });
  const rice = { unit_price_cents: 3000, subtotal_cents: 3000, public_unit_price_cents: 3200 };
  const flour = { product_id: demoProductId('NP-109'), quantity: 1, unit_price_cents: 1900, subtotal_cents: 1900 };
  const items = [...payload.items.map((line) => ({ ...line, ...rice })), { id: 'flour', ...flour }];
  await cashier.push({ ...row, payload: { ...payload, items } });
  for (const id of ['basket-line', 'flour']) expect(await cloud.rows('unapproved_prices', { id })).toEqual([]);
  // The coupon was for the flour alone.
  const left = { customer_confirmed: true, items: [{ id: 'basket-line', quantity: 1 }] };
  // The flour is left out of the change and so leaves the order. Its coupon has to go with it,
  // which leaves the rice at 3000 and no discount.
  await manager.succeed('PATCH', '/orders/basket/booking', left);
  expect(await cloud.row('sales', 'basket')).toMatchObject({ total_cents: 3000, discount_cents: 0 });

  await pass(25);
  // The partner moves to another book and the customer leaves the partner. Till then the old terms
  // hold for a till that has not pulled, and after the pull the same sale is named.
  await ask('PATCH', `/partners/${school.id}`, { price_book_id: others });
  await ask('DELETE', `/partners/${school.id}/members/${member.id}`);
  expect(await named('before the till has heard of that', 3000, by(own))).toBe(false);
  await cashier.pull();
  expect(await named('after they have left', 3000, by(own))).toBe(true);
});

test.each([
  [1, 100, 0, []],
  [100, 10, 0, []],
  [1, 100, 26, [expect.stringContaining('₵158.40 more off order #ORDER')]],
])(
  'what a coupon takes off an order of %i bags is listed as it is once that has become one of %i, %i hours later',
  async (before, after, hours, told) => {
    const customer_id = demoCustomerId('boadi');
    // The coupon takes 5 percent off 3200, which is 160 a bag and leaves 3040. Amounts are for the
    // order as first made, so the discount has to follow once the number of bags changes.
    const [total_cents, discount_cents] = [before * 3040, before * 160];
    const coupon = { coupon_code: 'AKWAABA5', discount_cents, amountReceivedCents: total_cents };
    const terms = { customer_id, partner_id: demoId('partners', 'hospitality'), visit_id: 'visit' };
    await rep.push(
      visit('visit', { customer_id }),
      sale('order', before, { ...terms, total_cents, metadata: { ...LATER.metadata, ...coupon } }),
    );
    await pass(hours);
    const change = { customer_confirmed: true, items: [{ id: 'order-line', quantity: after }] };
    await rep.succeed('PATCH', '/orders/order/booking', change);
    expect(await cloud.row('sales', 'order')).toMatchObject({ discount_cents: after * 160 });
    // Nothing is told where the change comes at once. After 26 hours the order grows from 1 bag to
    // 100, so the coupon takes off 99 × 160 = 15,840 more, the ₵158.40 of the message.
    expect(await readBy(manager, 'earlier_day')).toEqual(told);
  },
);

test('what a customer pays on a page of their own was sold by the till that asked for it, at the prices that it knew', async () => {
  await cloud.signIn('kwabena', 'adum', cashier.deviceId);
  await cashier.pull();
  const paid = async (cents: number, more: JsonRecord = {}) => {
    const line = {
      product_id: RICE,
      product_name: 'Rice',
      quantity: 1,
      unit_price_cents: cents,
      subtotal_cents: cents,
    };
    // The goods travel in the payment's metadata, and the till sends no sale of its own in this
    // test. What was agreed and what was charged must therefore be taken from here.
    const metadata = { store_id: cashier.storeId, total_cents: cents, cartItems: [{ ...line, ...more }] };
    const card = { method: 'card', amount_cents: cents, email: 'a@b.gh', metadata };
    const { payment } = await cashier.succeed('POST', '/payments/initiate', card);
    // The payment is made without anyone signed in, as by the customer. The sale still has to be
    // measured by what the asking till knew.
    await cloud.call('POST', `/payments/checkout/${payment.reference}/pay`);
    return payment.reference;
  };
  const agreed = { price_source: 'agreed', agreed_approver_user_id: manager.userId, agreed_approved_at: ago(0) };
  const byManager = await paid(2000, agreed);
  await edit(manager, 'products', RICE, { price_cents: 6400 });
  // The price is 6400 by now, but the till has not pulled since it was 3200. This sale is
  // therefore missing from the rows, even as an old price, while the one for 100 is there without
  // an approver.
  const asKnown = await paid(3200);
  const tooCheap = await paid(100);
  const rows = (await reported()).filter(({ sale_id }) => [byManager, asKnown, tooCheap].includes(sale_id));
  expect(Object.fromEntries(rows.map((row) => [row.sale_id, row.approver_name]))).toEqual({
    [byManager]: DEMO_PEOPLE.kwabena.name,
    [tooCheap]: null,
  });
});

test.each<[string, bags: number, named: boolean]>([
  ['by card', 5, false],
  ['by mobile money', 5, false],
  ['by card beside store credit', 5, false],
  ['by card beside store credit, for more than they were asked for', 6, true],
])('a price that rises while a customer is paying is nobody’s fault: %s', async (how, bags, isNamed) => {
  // Five bags at 3200 make 16,000. In the two cases with store credit 1000 of that is paid with
  // it, so the card is asked for 15,000.
  const [total_cents, credit] = [16_000, how.includes('credit') ? 1000 : 0];
  await cashier.push(ledgerRow('payment', -1000));
  await cashier.pull();
  const cartItems = sale('-', 5).payload.items;
  const metadata = { store_id: cashier.storeId, total_cents, cartItems, ...(credit > 0 && AKUA) };
  const payer = how.includes('mobile') ? { method: 'mobile_money', phone: '0244000001' } : { method: 'card' };
  const asked = { ...payer, amount_cents: total_cents - credit, email: 'a@b.gh', metadata };
  const { payment } = await cashier.succeed('POST', '/payments/initiate', asked);
  // The price rises between the asking and the paying, and the till even pulls before the money is
  // there. What counts is the price when the customer was asked to pay.
  await edit(manager, 'products', RICE, { price_cents: 4000 });
  await cloud.advanceClock(MINUTE_MS);
  await cashier.pull();
  await cloud.call('POST', `/payments/checkout/${payment.reference}/pay`);
  const paid = await cashier.succeed('GET', `/payments/verify/${payment.reference}`);
  expect(paid.status).toBe('success');
  const tender = { payment_ref: payment.reference, metadata: { creditApplied: credit } };
  // With store credit the till sends the sale itself and names the payment, in the other cases the
  // cloud gives back a sale of its own. Five bags are what was asked for. Six for the same 16,000
  // are more than that, so the old price does not cover them.
  if (credit > 0) await cashier.push(sale('sold', bags, { ...AKUA, payment_method: 'card', total_cents, ...tender }));
  const id = paid.sale_id ?? 'sold';
  expect(await cloud.row('transactions', id)).toMatchObject({ payment_method: payer.method });
  expect(await soldTooCheap(id)).toEqual(isNamed ? [id] : []);
});

test('whoever is said to have agreed to low prices reads of them, once a day', async () => {
  const told = () => readBy(manager, 'agreed_prices');
  const agreed = (id: string, till: TestTill, more = {}, proof = {}) => {
    const { payload, ...row } = sale(id, 1, { total_cents: 100, ...more });
    const by = { price_source: 'agreed', agreed_approver_user_id: manager.userId, agreed_approved_at: ago(0) };
    return till.push({
      ...row,
      ...proof,
      payload: { ...payload, items: [{ ...payload.items[0], unit_price_cents: 100, ...by }] },
    });
  };
  await cloud.signIn('kwabena', 'adum', cashier.deviceId);
  await pass(0);
  await agreed('first', cashier);
  await agreed('second', cashier);
  await agreed('as sold by the manager', cashier, { cashier_id: manager.userId });
  await agreed('own', manager);
  const shared = await cloud.signIn('kwabena', 'adum', cashier.deviceId);
  const { outbox_author_token } = await shared.succeed('POST', '/sync/schema-handshake', {});
  await pass(0);
  // The cashier sends a proof that was handed out to the manager on the shared device. It may not
  // pass without a word to him, so the test counts five sales altogether: two matches in one
  // message below and three in the other.
  await agreed('with a copy of the manager’s proof', cashier, {}, { outbox_author_token });
  expect(await told()).toEqual([]);
  // What counts as their own they read at once.
  const [named] = await readBy(manager, 'named_sales');
  // Each bag went for 100 in place of 3200, which is ₵31.00 less. The pattern is counted and not
  // just found, so a sale missing from the message would show.
  expect(named?.match(/₵1.00, ₵31.00 below the usual price/g)).toHaveLength(2);
  await pass(25);
  await cashier.push();
  // Three sales are gathered in one line under Akosua's name. They come a day later, whereas
  // nothing of this type was there right after the sales.
  expect(await told()).toEqual([
    expect.stringMatching(/\n\n[^\n]+, Akosua[^\n]+: 3 × [^\n]+ at ₵1.00 in place of ₵32.00$/),
  ]);
});

test('a price that a former manager is said to have agreed to before is read by those who run the outlet', async () => {
  const agreed = (id: string) => {
    // Both the sale and the approval are dated two hours back. For the second sale that is a time
    // when he was still a manager, though it is sent after he has become a cashier.
    const { payload, ...row } = sale(id, 1, { total_cents: 100, created_at: ago(2) });
    const by = { price_source: 'agreed', agreed_approver_user_id: manager.userId, agreed_approved_at: ago(2) };
    const items = [{ ...payload.items[0], unit_price_cents: 100, subtotal_cents: 100, ...by }];
    return { ...row, payload: { ...payload, items } };
  };
  await manager.pull();
  await pass(3);
  await manager.push(agreed('as manager'));
  const owner = await cloud.signIn('abena');
  const [{ id }] = await cloud.rows('store_members', { store_id: manager.storeId, user_id: manager.userId });
  await owner.succeed('PATCH', `/stores/${manager.storeId}/staff/${id}/role`, { role: 'cashier' });
  await manager.push(agreed('as cashier'));
  await pass(25);
  await cashier.push();
  // One sale is expected in the owner's message, the one sent after the change of role. The date
  // that the row gives for the approval is not enough to make it count.
  expect(await readBy(await cloud.signIn('abena'))).toEqual([
    expect.stringMatching(/Kwabena[^\n]+ agreed, who may not do that any more[^\n]+\n\n[^\n]+: 1 × [^\n]+ at ₵1.00/),
  ]);
});

test('the report tells what was given away, however small the parts are that a line counts', async () => {
  const given = async (
    id: string,
    ...[quantity, base_quantity, total_cents, more]: [number, number, number, object?]
  ) => {
    // The unit price says 3200 whatever was paid, so it proves nothing. In grains, 100,000,000
    // parts make 100 bags worth 320,000, which is 0.0032 of a pesewa each and would vanish if it
    // were rounded part by part.
    const { payload, ...sent } = sale(id, 1, { total_cents });
    const line = { quantity, base_quantity, unit_price_cents: 3200, subtotal_cents: total_cents, ...more };
    await manager.push({ ...sent, payload: { ...payload, items: [{ ...payload.items[0], ...line }] } });
    // Worth 320,000 and sold for 16,000, the goods were given away for 304,000, just above this
    // limit. The last call pays the full 320,000 and gives an empty list, as there is no row at
    // all.
    return (await reported())
      .filter(({ sale_id }) => sale_id === id)
      .map((row) => Number(row.given_away_cents) > 300_000);
  };
  expect(await given('in grains', 100_000_000, 100, 16_000)).toEqual([true]);
  const agreed = { price_source: 'agreed', agreed_approver_user_id: manager.userId, agreed_approved_at: ago(0) };
  expect(await given('agreed in grains', 100_000_000, 100, 16_000, agreed)).toEqual([true]);
  expect(await given('agreed in bags', 100, 100, 16_000, agreed)).toEqual([true]);
  expect(await given('in bags', 100, 100, 320_000)).toEqual([]);
});

test('goods that somebody made cheap for an hour are in the report, whatever they were sold by', async () => {
  const [pallet, offer] = [{ product_id: RICE, uom_id: demoUnitId('Carton') }, { discount_price_cents: 2600 }];
  // The pack holds a hundred bags and costs as much as one. A sale of it is at the price charged,
  // so nothing but the short life of that price can show what happened.
  const unit = operation('product_uom_stacks', { ...pallet, conversion_factor: 100, sell_price_cents: 3200 });
  await areTaken(manager, unit);
  await edit(manager, 'products', RICE, offer);
  const { payload, ...sent } = sale('pallet', 1);
  const line = { selected_uom_id: pallet.uom_id, conversion_factor: 100, base_quantity: 100 };
  await cashier.push(
    { ...sent, payload: { ...payload, items: [{ ...payload.items[0], ...line }] } },
    sale('offer', 1, { total_cents: 2600 }),
  );
  // Both prices are ended soon after the sales. This is what brings the two into the report: 2600
  // is 600 below 3200, and 100 bags for the price of one are 99 × 3200 too little.
  await edit(manager, 'product_uom_stacks', unit.payload.id, { ...pallet, allow_selling: false });
  await edit(manager, 'products', RICE, { discount_price_cents: null });
  const named = (await reported()).filter(({ sale_id }) => ['pallet', 'offer'].includes(String(sale_id)));
  expect(named).toMatchObject([
    { sale_id: 'offer', given_away_cents: 600, is_old_price: true },
    { sale_id: 'pallet', given_away_cents: 99 * 3200, is_old_price: true },
  ]);
});

const CARTON = { id: 'carton', product_id: RICE, uom_id: demoUnitId('Carton'), allow_selling: true };

/**
 * `more` comes last, so a case can replace the factor of 10 as well as add a price or a date.
 */
const newCarton = (more: JsonRecord) =>
  areTaken(manager, operation('product_uom_stacks', { ...CARTON, conversion_factor: 10, ...more }));

/** Ten bags for the price of six, by the carton. */
function buyCarton() {
  // Ten bags are worth 32,000, so 12,800 is given away. The tests below rely on that number,
  // whichever way the goods were made cheap.
  const { payload, ...row } = sale('bought', 10, { total_cents: 19_200 });
  const carton = { quantity: 1, base_quantity: 10, conversion_factor: 10, selected_uom_id: CARTON.uom_id };
  const price = { unit_price_cents: 19_200, subtotal_cents: 19_200 };
  return areTaken(cashier, { ...row, payload: { ...payload, items: [{ ...payload.items[0], ...carton, ...price }] } });
}

const partnersOf = (path: string, body: object = {}, method = 'POST') =>
  manager.succeed(method, `/stores/${manager.storeId}${path}`, body).then(({ data }) => data);

/**
 * Null takes the price out of the book again, which is how one of the cases below ends it.
 */
const bookPrice = async (bookId: string, sell_price_cents: number | null) => {
  const { base_uom_id: uom_id } = await cloud.row('products', RICE);
  const changes = [{ product_id: RICE, uom_id, sell_price_cents }];
  await partnersOf(`/price-books/${bookId}/grid`, { changes }, 'PATCH');
};

/** Akua's, with a price book that is empty. */
async function newPartner() {
  // The partner is tied to the book and Akua to the partner, so the order of the calls is fixed.
  // The id of the membership is given back because one case has to end just that.
  const { id: price_book_id } = await partnersOf('/price-books', { name: 'Schools' });
  const { id: partner_id } = await partnersOf('/partners', { name: 'Asafo Teachers', price_book_id });
  const { id: memberId } = await partnersOf(`/partners/${partner_id}/members`, AKUA);
  return { price_book_id, partner_id, memberId };
}

const buy = (more: JsonRecord = {}) => areTaken(cashier, sale('bought', 10, { total_cents: 19_200, ...more }));

/** Each makes rice cheap, sells it, and gives back what ends that. By number of hours after which it was no trick. */
const CHEAP: [how: string, hours: number, () => Promise<() => Promise<unknown>>][] = [
  [
    'by its price',
    9,
    async () => {
      // 1920 a bag makes 19,200 for ten, the same as in every other case, so one expected amount
      // serves them all.
      await edit(manager, 'products', RICE, { price_cents: 1920 });
      await buy();
      return () => edit(manager, 'products', RICE, { price_cents: 3200 });
    },
  ],
  [
    'by a new pack that calls itself old',
    9,
    async () => {
      // The row claims to be 9999 hours old. If that were believed, the pack would pass for one
      // that had long been on sale.
      await newCarton({ sell_price_cents: 19_200, created_at: ago(9999) });
      await buyCarton();
      return () => edit(manager, 'product_uom_stacks', CARTON.id, { allow_selling: false });
    },
  ],
  [
    'by a pack that holds more',
    9,
    async () => {
      // Six bags for 19,200 are 3200 each, the usual price, and the pack stands like that for 25
      // hours. It becomes cheap when it is said to hold ten at the same price, so it is the age of
      // the change that counts and not that of the pack.
      await newCarton({ sell_price_cents: 19_200, conversion_factor: 6 });
      await pass(25);
      await edit(manager, 'product_uom_stacks', CARTON.id, { conversion_factor: 10 });
      await buyCarton();
      return () => edit(manager, 'product_uom_stacks', CARTON.id, { conversion_factor: 6 });
    },
  ],
  [
    'by a price in a book',
    25,
    async () => {
      const { memberId, ...terms } = await newPartner();
      // The partner, its book and its member are a day old before the price comes. The price in
      // the book is the one thing that is new.
      await pass(25);
      await bookPrice(terms.price_book_id, 1920);
      await buy({ ...AKUA, ...terms });
      return () => bookPrice(terms.price_book_id, null);
    },
  ],
  [
    "for a partner's new member",
    25,
    async () => {
      const { memberId, ...terms } = await newPartner();
      // Here the price is put in before the sale and it is the membership that gets ended. The
      // price stays in the book, so the report has to see that it was open to this customer for a
      // short time.
      await bookPrice(terms.price_book_id, 1920);
      await buy({ ...AKUA, ...terms });
      return () => partnersOf(`/partners/${terms.partner_id}/members/${memberId}`, {}, 'DELETE');
    },
  ],
  [
    'by a coupon',
    25,
    async () => {
      const coupons = `/partners/${(await newPartner()).partner_id}/benefits/coupons`;
      // Forty percent off 32,000 leaves 19,200. The sale names the coupon and no book.
      const { id } = await partnersOf(coupons, { code: 'TERM40', percent_off: 40 });
      await buy({ ...AKUA, metadata: { coupon_code: 'TERM40' } });
      return () => partnersOf(`${coupons}/${id}/detach`);
    },
  ],
];

/**
 * One flat pair for the sale, whether it is an old price and how much was given away, or an empty
 * list where the report does not name it.
 */
const givenAway = async () =>
  (await reported()).flatMap((row) => (row.sale_id === 'bought' ? [row.is_old_price, row.given_away_cents] : []));

test.each(CHEAP)(
  'what was made cheap for an hour is in the report, and no offer of a day: %s',
  async (_, hours, sell) => {
    const takeBack = await sell();
    await pass(1);
    // The empty push gives the cloud a request in which it could list the sale. As long as the
    // price still holds it may not, since nobody can tell yet that it was for a short time.
    await manager.push();
    expect(await givenAway()).toEqual([]);
    await takeBack();
    await manager.push();
    expect(await givenAway()).toEqual([true, 12_800]);

    // The same case is run again from a fresh start. This time the price is ended after the given
    // number of hours, and the sale stays out of the report.
    await cloud.reset();
    await pass(0);
    const end = await sell();
    await pass(hours);
    await end();
    await manager.push();
    expect(await givenAway()).toEqual([]);
  },
);

test('what is added at a price of one hour to an order of last week is in the report', async () => {
  const product_id = demoProductId('NP-102');
  // The usual price is read before it is changed, as it is needed twice: to put it back and to
  // work out what was given away.
  const { price_cents } = await cloud.row('products', product_id);
  await manager.push(sale('bought', 1, { ...AT_DOOR, ...AKUA }));
  await pass(8 * 24);
  // The order is eight days old, but the goods are added at the price of this hour. They have to
  // be judged by when they were added and not by the date of the order.
  await edit(manager, 'products', product_id, { price_cents: 1 });
  const items = [
    { id: 'bought-line', quantity: 1 },
    { id: 'added', product_id, quantity: 10 },
  ];
  await manager.succeed('PATCH', '/orders/bought/booking', { customer_confirmed: true, items });
  await pass(1);
  await edit(manager, 'products', product_id, { price_cents });
  expect(await givenAway()).toEqual([true, 10 * (price_cents - 1)]);
});

test('a sale that is kept back until its price has risen again is in the report', async () => {
  await cashier.pull();
  await edit(manager, 'products', RICE, { price_cents: 1920 });
  await pass(1);
  await edit(manager, 'products', RICE, { price_cents: 3200 });
  await pass(1);
  // The cheap hour ran from two hours ago until one hour ago, and the sale is dated into its
  // middle. It arrives when the price is back at 3200, so nothing that happens after the sale
  // could bring it up.
  await buy({ created_at: ago(1.5) });
  expect(await givenAway()).toEqual([true, 12_800]);
});

// The second id has a colon and spaces in it. Keys are joined with colons elsewhere in these
// tests, so such an id could be cut in the wrong place on its way into the message.
test.each([RICE, 'basmati: 1 kg'])(
  'the owner reads which prices a manager has lowered for a short time: %s',
  async (id) => {
    const { name, base_uom_id } = await cloud.row('products', RICE);
    if (id !== RICE) await manager.push(operation('products', { id, name, base_uom_id, price_cents: 3200 }));
    const price = (price_cents: number) => edit(manager, 'products', id, { price_cents });
    const told = async () => (await cloud.rows('messages', { type: 'short_prices' })).map(({ body }) => body);
    await price(3000);
    // A price that stood for thirty hours is a real one and not worth a message. The price of 100
    // further down lasts one hour and is told with its start and its end.
    await pass(30);
    await price(3200);
    expect(await told()).toEqual([]);
    await price(100);
    await cloud.advanceClock(HOUR_MS);
    await price(3200);
    expect(await told()).toEqual([expect.stringMatching(/Kwabena[^\n]+\n\n[^\n]+: ₵1.00 from [^\n]+ until [^\n]+$/)]);
  },
);

test('a price that was raised twice on a till without a network is not said to have been lower', async () => {
  const price = (price_cents: number) => operation('products', { id: RICE, price_cents, base_version: 1 }, 'update');
  // Both are saved within a millisecond.
  const now = nowMs();
  // The clock stands still, so both changes bear the same time and 3300 holds for no time at all
  // before 3400. It could look like a short low price, though both are above the usual 3200. The
  // clock is set free afterwards even if the test fails.
  setClock(() => now);
  onTestFinished(() => setClock());
  expect(await areTaken(manager, price(3300), price(3400))).toEqual([true, true]);
  expect(await cloud.rows('messages', { type: 'short_prices' })).toEqual([]);
});

test('prices that were lower on a till without a network are not said to have been so for a moment only', async () => {
  const { base_uom_id: uom_id } = await cloud.row('products', RICE);
  // Time has to go by first, so that a change queued a hundred hours ago does not come from before
  // the outlet's data.
  await pass(5 * 24);
  const price = (sell_price_cents: number, hours: number) => ({
    ...operation('store_product_sell_options', { product_id: RICE, uom_id, sell_price_cents }, 'update'),
    entity_id: [manager.storeId, RICE, uom_id].join(':'),
    queued_at: ago(hours),
  });
  // The lower price was queued 99 hours before the higher one, but both arrive in one request. For
  // the cloud the first lasted a moment, so the message leaves open which of the two it was.
  await areTaken(manager, price(3000, 100), price(3300, 1));
  expect(await cloud.rows('messages', { type: 'short_prices' })).toMatchObject([
    { body: expect.stringMatching(/: ₵30.00 until [^\n]+, for a moment or on a till without a network$/) },
  ]);
});

describe('goods that were sold before their product came', () => {
  const BASE = demoUnitId('Sachet');
  const unit = (uom_id: string, conversion_factor: number, sell_price_cents: number) =>
    operation('product_uom_stacks', { product_id: 'pepper', uom_id, conversion_factor, sell_price_cents });
  // One of the given unit, made sixty hours ago. That lies after the product was made, 72 hours
  // ago, and before it became dearer, 24 hours ago.
  const sold = (id: string, selected_uom_id: string, conversion_factor: number, cents: number) => {
    const { payload, ...row } = sale(id, 1, { total_cents: cents, created_at: ago(60) });
    const line = { product_id: 'pepper', selected_uom_id, conversion_factor, base_quantity: conversion_factor };
    return { ...row, payload: { ...payload, items: [{ ...payload.items[0], ...line, subtotal_cents: cents }] } };
  };

  test.each([
    ['in its create', 350, []],
    ['after it, as by earlier builds', 300, [operation('products', { id: 'pepper', price_cents: 350 }, 'update')]],
  ])(
    'a till without a network that has made a product, and made it dearer %s, has sold nothing too cheap',
    async (_, price_cents, later) => {
      // Another till has added a unit of that name meanwhile.
      await manager.push(operation('global_units', { id: 'theirs', name: 'Basin' }));
      const times = { created_at: ago(72), updated_at: ago(24) };
      // The order matters: unit, product and its prices come before the sales that need them. In
      // the second case the higher price comes last, as an update of its own.
      const rows = [
        operation('global_units', { id: 'basin', name: 'Basin' }),
        operation('products', { id: 'pepper', name: 'Pepper', price_cents, base_uom_id: BASE, ...times }),
        unit(BASE, 1, 300),
        unit('basin', 10, 2800),
        sold('piece', BASE, 1, 300),
        sold('basin', 'basin', 10, 2800),
        ...later,
      ];
      expect(await areTaken(manager, ...rows)).toEqual(rows.map(() => true));
      const named = (await reported()).filter(({ product_name }) => product_name === 'Pepper');
      // The piece was sold at 300 where the product now says 350, so it is listed as an old price
      // and blames nobody. The basin has its own price of 2800 and is not listed, although another
      // unit of the same name was there first.
      expect(named.map(({ sale_id, is_old_price }) => [sale_id, is_old_price])).toEqual([['piece', true]]);
      expect(await cloud.rows('messages', { type: 'short_prices' })).toEqual([]);
    },
  );

  test.each([
    ['at their price', 3200, 0, []],
    ['for a little more than half of it', 1601, 0, ['order']],
    ['so two months ago by a phone that was silent since', 1601, 61, ['order']],
  ])(
    'a hundred bags of a product that is still to come, sold %s, are named where they were too cheap',
    async (_, cents, days, seen) => {
      const { deviceId } = await cloud.signIn('akosua');
      await pass(62 * 24);
      // The same phone signs in again after 62 days of silence. A sale that it dates 61 days back
      // thus falls into the time when it could not be reached.
      const phone = await cloud.signIn('akosua', 'adum', deviceId);
      const total_cents = 100 * cents;
      const sold = { ...LATER, ...AKUA, total_cents, created_at: ago(days * 24) };
      const { payload, ...row } = sale('order', 100, sold);
      const line = {
        product_id: 'pepper',
        product_name: 'Pepper',
        unit_price_cents: cents,
        subtotal_cents: total_cents,
      };
      const items = [{ ...payload.items[0], ...line }];
      // The sale is taken although its product is unknown, so there is no price yet to compare it
      // with. The product follows an hour later at 3200, and the sale has to be judged then: 1601
      // is one pesewa above half of it.
      expect(await areTaken(phone, { ...row, payload: { ...payload, items } })).toEqual([true]);
      await pass(1);
      const { catalog_id } = await cloud.row('stores', manager.storeId);
      await manager.succeed('POST', `/merchants/${DEMO_BUSINESS.id}/catalogs/${catalog_id}/products`, {
        id: 'pepper',
        name: 'Pepper',
        price_cents: 3200,
        origin_store_id: manager.storeId,
      });
      // A hundred and fifty bags come in so that the hundred of the order can be taken out when it
      // is packed.
      await manager.push(movement(150, { adjustment_type: 'restock', product_id: 'pepper' }));
      // Whoever packs it is honest.
      const packed = change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } });
      expect(await areTaken(manager, ofSale('order', -100, { product_id: 'pepper' }), packed)).toEqual([true, true]);
      await pass(4 * 24);
      await manager.push();
      // A sale made now may not lead to a message to anyone, since the one who packs it has done
      // nothing wrong. For the sale of two months ago this is left open.
      if (days === 0) expect(await messages()).toEqual([]);

      const named = (await reported()).map(({ sale_id }) => sale_id);
      expect(named.filter((id) => id === 'order')).toEqual(seen);
    },
  );
});

test('what was sold to a partner stays among its sales, whatever a later row says', async () => {
  const [partner] = await cloud.rows('partners');
  const terms = { partner_id: partner.id, price_book_id: partner.price_book_id };
  await cashier.push(sale('sold', 1, { customer_id: demoCustomerId('boadi'), ...terms }));
  // The later row says outright that there is no partner and no book. Those of the first row have
  // to stay, as the sale would else drop out of what the partner has bought.
  const later = { id: 'sold', total_cents: 3200, partner_id: null, price_book_id: null };
  await cashier.push({ ...operation('transactions', {}, 'update'), payload: { transaction: later } });
  expect(await cloud.row('sales', 'sold')).toMatchObject(terms);
});

test.each<[string, JsonRecord, number, line?: JsonRecord]>([
  ['as tills say it', { discount_cents: 16_000 }, 3200],
  ['in the prices of the lines', {}, 3040],
  ['without a word', {}, 3200],
  ['of which it says a pesewa', { discount_cents: 1 }, 3200],
  ['in a price to which nobody has agreed', {}, 3040, { price_source: 'agreed' }],
])('what a coupon has taken off is listed with the discounts, %s', async (_, said, unit_price_cents, more = {}) => {
  // The list price of a hundred bags is 320,000 and the coupon takes 5 percent, 16,000, which
  // leaves the total of 304,000. That amount has to come out however the till put it: in so many
  // words, in lines of 3040, not at all, or as a single pesewa.
  const metadata = { coupon_code: 'AKWAABA5', ...said };
  const made = sale('sold', 100, { total_cents: 304_000, customer_id: demoCustomerId('boadi'), metadata });
  const subtotal_cents = 100 * unit_price_cents;
  const items = made.payload.items.map((line) => ({ ...line, unit_price_cents, subtotal_cents, ...more }));
  await cashier.push({ ...made, payload: { ...made.payload, items } });
  expect(await cloud.row('sales', 'sold')).toMatchObject({ discount_cents: 16_000 });
});

test.each([
  ['', { coupon_code: 'AKWAABA5' }],
  [', of which an earlier till tells in a note', { notes: 'Coupon AKWAABA5' }],
])('nobody has sold too cheap to whoever pays from a wallet with a coupon%s', async (_, coupon) => {
  const wallet = { phone: '0244000001', channel: 'mtn', amount_cents: 30_400, customer_id: demoCustomerId('boadi') };
  const { registration_proof } = await cashier.succeed('POST', '/payments/direct-receive/verify-number', wallet);
  const items = [{ product_id: RICE, quantity: 10, unit_price_cents: 3200, subtotal_cents: 32_000 }];
  // The goods are listed at 32,000 and the wallet is asked for 30,400. The 1600 between them is
  // the coupon's 5 percent, which the cloud has to find by itself, since no discount is sent.
  const asked = { ...wallet, registration_proof, items, subtotal_cents: 30_400, ...coupon };
  const { payment_ref } = await cashier.succeed('POST', '/payments/direct-receive', asked);
  // The payment needs a moment to go through. Asked after five seconds, the cloud gives the sale
  // that it has made of it.
  await cloud.advanceClock(5000);
  const { sale_id } = await cashier.succeed('GET', `/payments/verify/${payment_ref}`);
  expect(await cloud.row('sales', sale_id)).toMatchObject({ discount_cents: 1600 });
  expect(await cloud.rows('unapproved_prices')).toEqual([]);
});

test.each([
  ['as tills say it', 8000, 0],
  ['in a line that comes to the usual price', 16_000, 8000],
])('what an agreed price has taken off is listed once, %s', async (_, subtotal_cents, discount_cents) => {
  await cloud.signIn('kwabena', 'adum', cashier.deviceId);
  await pass(1);
  // Five bags at 3200 are 16,000 and were agreed at 8000. The line may show the lower sum itself,
  // or still 16,000 while the sale's total is 8000.
  const made = sale('sold', 5, { total_cents: 8000 });
  const agreed = { price_source: 'agreed', agreed_approver_user_id: manager.userId, agreed_approved_at: ago(0) };
  const items = made.payload.items.map((line) => ({ ...line, unit_price_cents: 1600, subtotal_cents, ...agreed }));
  await cashier.push({ ...made, payload: { ...made.payload, items } });
  expect(await cloud.row('sales', 'sold')).toMatchObject({ discount_cents });
  const [line] = await cloud.rows('transaction_items', { transaction_id: 'sold' });
  // What the line is below the public price and what the sale lists as discount have to make 8000
  // together. Were the discount listed in the first case as well, it would count twice.
  expect(belowPublicCents(line) + discount_cents).toBe(8000);
});

test.each([
  ['that price', 2000, 0],
  ['what the coupon leaves of it, which nobody has agreed to', 1900, 1],
])('who has a coupon, and goods at an agreed price, pays %s', async (_, total_cents, named) => {
  // This makes the manager known on the device, so that his approval counts. Else both cases would
  // be listed.
  await cloud.signIn('kwabena', 'adum', cashier.deviceId);
  await cashier.pull();
  const metadata = { coupon_code: 'AKWAABA5' };
  // The coupon would take another 5 percent off the agreed 2000, which is 1900. The approval was
  // for 2000, so paying less than that is a price without one.
  const { payload, ...row } = sale('sold', 1, { total_cents, customer_id: demoCustomerId('boadi'), metadata });
  const price = { unit_price_cents: 2000, subtotal_cents: 2000, public_unit_price_cents: 3200 };
  const by = { price_source: 'agreed', agreed_approver_user_id: manager.userId, agreed_approved_at: ago(0) };
  const items = payload.items.map((line) => ({ ...line, ...price, ...by }));
  await cashier.push({ ...row, payload: { ...payload, items } });
  expect(await cloud.rows('unapproved_prices')).toHaveLength(named);
});

test.each([
  ['agreed to', true],
  ['said to have agreed to', false],
])('what a manager has %s stays so as the owner changes the order on her phone', async (_, isThere) => {
  // Whether the manager has been on this device is the one difference between the cases. The line
  // claims his approval in both.
  if (isThere) await cloud.signIn('kwabena', 'adum', cashier.deviceId);
  await cashier.pull();
  const { payload, ...row } = sale('order', 10, { total_cents: 30_000, ...AKUA, ...LATER });
  const price = { unit_price_cents: 3000, subtotal_cents: 30_000, price_source: 'agreed' };
  const agreed = { ...price, agreed_approver_user_id: manager.userId, agreed_approved_at: ago(0) };
  await cashier.push({ ...row, payload: { ...payload, items: payload.items.map((line) => ({ ...line, ...agreed })) } });
  const change = { customer_confirmed: true, items: [{ id: 'order-line', quantity: 9 }] };
  // The owner takes one bag off from her own phone, where the manager has not signed in during
  // this test. An approval that counted has to survive this, and one that did not may not become
  // good because she touched the order.
  await (await cloud.signIn('abena')).succeed('PATCH', '/orders/order/booking', change);
  expect(await cloud.rows('unapproved_prices')).toHaveLength(isThere ? 0 : 1);
});
