/*
 * Reads the reports of a demo business through its routes and checks them against one another,
 * against other papers of the same business, and against stock movements made on the spot. Each
 * test starts from the library helper, which signs a person in and gives a reader for the reports
 * of their merchant. The tests then either compare figures that must agree, or move goods, debts
 * and the clock and read the same report again. The tests of losses depend on the order of their
 * steps, as each expected number builds on what was moved before it.
 */
import { expect, test } from 'vitest';
import { DAY_MS, toIso } from '#lib/time.ts';
import { type JsonRecord, sumBy } from '#lib/values.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, DEMO_PEOPLE, demoProductId, useTestCloud } from '#tests/cloud.ts';
import { moveDemoStock } from '../demo/seed-stock.ts';
import { floorId, isolationId } from '../stock/locations.ts';

const cloud = useTestCloud();
/**
 * Wide enough to hold the demo data and also what happens after a test has moved the clock
 * forward.
 */
const ALWAYS = 'from=2020-01-01&to=2099-12-31';

/**
 * Reports are asked for by merchant and not by store, so the merchant is looked up in the store's
 * row first. The same helper with 'akosua' gives a cashier's view of the same paths.
 */
async function library(person: 'abena' | 'akosua' = 'abena') {
  const till = await cloud.signIn(person);
  const [store] = await cloud.rows('stores', { id: till.storeId });
  const base = `/merchants/${store!.merchant_id}/reports`;
  // A query of one's own replaces the default altogether. Callers that add a filter therefore
  // repeat the period, as in `${ALWAYS}&store_id=...`.
  return { till, base, read: (id: string, query = ALWAYS) => till.succeed('GET', `${base}/${id}/data?${query}`) };
}

test('every report of the catalog answers, and its file adds up to its totals', async () => {
  const { till, base, read } = await library();
  const { resolved_artifacts } = await till.succeed('GET', `${base}/catalog`);
  // The ids come from the catalog itself, so a report that is added there is tested here without a
  // change.
  const ids: string[] = resolved_artifacts.map(({ id }: JsonRecord) => id);
  const empty: string[] = [];
  // The pivot_builder has tests of its own below, with dimensions to ask for.
  for (const id of ids.filter((id) => !['fiscal_inbox', 'pivot_builder'].includes(id))) {
    const { rows, totals } = await read(id);
    const csv: string = await till.succeed('GET', `${base}/${id}/export?${ALWAYS}`);
    // This reads the file without a real CSV parser: `"Rice","500"` loses its outer quotes and is
    // split at `","` into Rice and 500. It works as long as each cell is quoted and none holds a
    // line break or that separator.
    const [headers, ...lines] = csv.split('\n').map((line) => line.slice(1, -1).split('","'));
    // The file has a line for each row and none for the totals. A line of totals would also double
    // the sums below.
    expect(lines, id).toHaveLength(rows.length);
    // Headers of the file have to be the field names of the totals. A name that is not found gives
    // index -1, hence NaN, and the comparison fails.
    for (const field of Object.keys(totals).filter((name) => name.endsWith('_cents'))) {
      expect(
        sumBy(lines, (cells) => Number(cells[headers!.indexOf(field)])),
        `${id} ${field}`,
      ).toBe(totals[field]);
    }
    // Empty reports are gathered, and compared after the loop, so that a failure names each of
    // them at once. A report without rows would pass the sums above with nothing proved, so the
    // demo data has to fill each one.
    if (rows.length === 0) empty.push(id);
  }
  expect(empty).toEqual([]);
  // Agreed prices are reported under the store and not under the merchant's reports, so the loop
  // does not reach them.
  const { data } = await till.succeed('GET', `/stores/${till.storeId}/agreed-prices/report?${ALWAYS}`);
  expect(data).toMatchObject({
    rows: [{ approver_name: DEMO_PEOPLE.kwabena.name }],
    totals: { given_away_cents: 6000 },
  });
});

test.each([
  ['product', 'outlet'],
  ['category,cashier', 'week,channel'],
  ['party_type', ''],
])('a pivot of %s by %s adds up both ways, to the daily summary', async (rowDims, colDims) => {
  const { read } = await library();
  // The third case sends an empty col_dims, so it asks for a pivot with rows but no column
  // dimension.
  const { rows, columns } = await read('pivot_builder', `${ALWAYS}&row_dims=${rowDims}&col_dims=${colDims}`);
  // The last row holds the totals. It is taken out of the rows here, or the sums down each column
  // would come to twice the total.
  const total = rows.pop();
  const keys: string[] = columns.map(({ key }: JsonRecord) => key);
  // A combination that had no sales may lack its cell, which counts as 0.
  for (const key of keys) expect(sumBy<any>(rows, (row) => row[key] ?? 0)).toBe(total[key]);
  // Across a row the last column is left out, and what the others add up to must be the row's own
  // net_merchandise_cents.
  for (const row of rows) expect(sumBy(keys.slice(0, -1), (key) => row[key] ?? 0)).toBe(row.net_merchandise_cents);
  expect(total.net_merchandise_cents).toBe((await read('daily_summary')).totals.net_merchandise_cents);
});

test('what was sold leads to the net sales of the daily summary, from each report that counts before returns', async () => {
  const { read } = await library();
  const { totals: day } = await read('daily_summary');
  // The daily summary is net of returns, so they are added back: with a net of 90 and returns of
  // 10, 100 was sold.
  const sold = day.net_merchandise_cents + day.returns_cents;
  for (const id of ['channel_mix', 'payment_mix', 'sales_by_hour', 'sales_by_cashier', 'top_customers']) {
    // These reports carry two figures for the same period. In the example the totals say 100, as
    // the rows count before returns, while the kpis say 90 and name the 10 between them.
    const { totals, kpis } = await read(id);
    expect(totals.net_merchandise_cents, id).toBe(sold);
    expect(kpis, id).toMatchObject({
      net_merchandise_cents: sold - day.returns_cents,
      returns_cents: day.returns_cents,
    });
  }
  // These two also count before discounts. With 5 of discounts in the example above, their total
  // is 105.
  for (const id of ['product_sales', 'category_sales'])
    expect((await read(id)).totals.net_merchandise_cents, id).toBe(sold + day.discounts_cents);
});

test('what a manager took back comes off the row of the cashier who sold it', async () => {
  const { read } = await library();
  const { rows: sold } = await read('sales_by_cashier');
  // The pivot shows a cashier's sales after returns, with the returns beside them. Someone who
  // sold 100 and had 10 taken back has 90 and 10 here, and 100 in sales_by_cashier.
  const { rows } = await read('pivot_builder', `${ALWAYS}&row_dims=cashier&measures=net_merchandise,returns_cents`);
  // The last row is the total. Without a return in the demo data the comparison below would say
  // nothing about who bears it.
  expect(rows.at(-1).returns_cents).toBeGreaterThan(0);
  for (const { is_total, cashier, net_merchandise_cents, returns_cents } of rows) {
    // People are matched by name. A row of somebody who is not in sales_by_cashier finds undefined
    // and fails, and the row of totals is passed over, since it belongs to no cashier.
    const own = sold.find((row: JsonRecord) => row.cashier_name === cashier);
    if (!is_total) expect(net_merchandise_cents + returns_cents, cashier).toBe(own?.net_merchandise_cents);
  }
});

test('sales to nobody in particular are one customer’s, with an id or without', async () => {
  const { till, read } = await library();
  const { rows } = await read('top_customers');
  const [walkIn] = await cloud.rows('customers', { store_id: till.storeId, is_default: 1 });
  const [sale] = await cloud.rows('sales', { customer_id: walkIn!.id });
  // Written straight into the database, so that one of two otherwise equal walk-in sales has no
  // customer id. The report must put it in the same row as before, and not open a second one for
  // null.
  cloud.cloud.db.run('UPDATE sales SET customer_id = NULL WHERE id = ?', sale!.id);
  expect((await read('top_customers')).rows).toEqual(rows);
});

test('what is not the caller’s to see or cannot be asked is refused', async () => {
  const [owner, cashier] = [await library(), await library('akosua')];
  const { base } = owner;
  // An export with async=1 answers with a job and a token instead of the file. Both go into the
  // path of the file below.
  const job = (await owner.till.call('GET', `${base}/daily_summary/export?async=1`)).body;
  const file = `${base}/exports/${job.job_id}/file?token=${job.download_token}`;
  // The file answers 404 to a colleague who has the right token, and to its owner when the token
  // has one letter too many. A list of stores is refused as a whole if one of them is foreign. The
  // name constructor is one that plain objects inherit, so a bare lookup by report id would find
  // something there. The 30th of February must not roll over into March, and a dimension has to be
  // one that the pivot knows.
  const cases = [
    [owner, file, 200],
    [cashier, file, 404],
    [owner, `${file}x`, 404],
    [cashier, `${base}/daily_summary/data`, 403],
    [cashier, `${base}/daily_summary/export`, 403],
    [cashier, `/stores/${cashier.till.storeId}/agreed-prices/report`, 403],
    [cashier, `/stores/${cashier.till.storeId}/sales-comparison`, 403],
    [owner, '/merchants/other/reports/daily_summary/data', 403],
    [owner, `${base}/daily_summary/data?store_ids=${DEMO_OUTLETS.adum.id},foreign`, 403],
    [owner, `${base}/constructor/data`, 404],
    [owner, `${base}/daily_summary/data?from=2026-02-30`, 400],
    [owner, `${base}/pivot_builder/data?row_dims=1;DROP`, 400],
  ] as const;
  // Uses call, which hands back the status, where succeed would expect the request to go well. The
  // path is the message, as it tells the cases apart.
  for (const [{ till }, path, status] of cases) expect((await till.call('GET', path)).status, path).toBe(status);
});

test('the two books of the demo business agree, and a product turned off marks its sales', async () => {
  const { till, base } = await library();
  const { records } = await till.succeed('GET', `/stores/${till.storeId}/sales-comparison?${ALWAYS}`);
  // Guards the next line, which would also hold for a comparison with no records.
  expect(records.length).toBeGreaterThan(5);
  // A record with details is one where the two books differ.
  expect(records.filter(({ details }: { details: [] }) => details.length > 0)).toEqual([]);

  const exceptions = async () => (await till.succeed('GET', `/stores/${till.storeId}/listing-exceptions`)).rows;
  expect(await exceptions()).toEqual([]);
  // Swaps the end of the merchant's path, so /merchants/x/reports becomes
  // /merchants/x/products/y/listings.
  await till.succeed('PUT', base.replace(/reports$/, `products/${demoProductId('NP-103')}/listings`), [
    { store_id: till.storeId, is_active: false },
  ]);
  // The demo sale of this product came before it was turned off, and it shows up only now that the
  // listing is inactive.
  expect(await exceptions()).toMatchObject([{ kind: 'sale', exceptions: [{ timing: 'sold_before_delist' }] }]);
});

test('damaged goods are lost once, when they are written off', async () => {
  const { till, read } = await library();
  // Sums the losses of this outlet over the whole period, so each number expected below includes
  // those before it.
  const lost = async () =>
    sumBy<any>((await read('shrinkage', `${ALWAYS}&store_id=${till.storeId}`)).rows, (row) => row.quantity);
  const product_id = demoProductId('NP-103');
  // Records a stock movement directly, without the routes. That allows halves of a story that the
  // app would write as a pair.
  const move = (place: string, quantity_change: number, adjustment_type: string, reason: string) =>
    moveDemoStock(cloud.cloud, place, { product_id, quantity_change, adjustment_type, reason });
  // Both halves of setting goods aside: three leave the floor, and three come into the isolation
  // of the same store. The report has to see them as one step, or the three would be lost here and
  // again when written off.
  move(floorId(till.storeId), -3, 'damage', 'Floor removal (damage)');
  move(isolationId(till.storeId), 3, 'received', 'Isolated from floor (damage)');
  const body = { product_id, quantity_base: 2, reason_type: 'damage' };
  await till.succeed('POST', `/stores/${till.storeId}/isolation/write-off`, body);
  // Two of the three are written off and count as lost. The third still lies in isolation and does
  // not.
  expect(await lost()).toBe(2);
  // What arrived there accounts for one of the two.
  move(floorId(till.storeId), -3, 'damage', 'Floor removal (damage)');
  // None of these three is matched by an arrival, so 2 + 3 = 5.
  expect(await lost()).toBe(5);
  // Nothing of it came into isolation.
  move(floorId(till.storeId), -7, 'damage', 'Floor removal (damage)');
  // Seven more leave the floor and nothing arrives: 5 + 7 = 12.
  expect(await lost()).toBe(12);
  // Only a floor has an isolation.
  move(DEMO_BUSINESS.vanId, -6, 'damage', 'Floor removal (damage)');
  move(isolationId(till.storeId), 6, 'received', 'Isolated from floor (damage)');
  // The six that came into isolation do not make up for six that left a van, whatever their reason
  // says: 12 + 6 = 18.
  expect(await lost()).toBe(18);
  // Its sale never comes.
  const sold = {
    product_id,
    quantity_change: -4,
    adjustment_type: 'sale',
    reference_type: 'sale',
    reference_id: 'none',
  };
  // No sale has the id that this movement names, so nothing explains why the goods are gone: 18 +
  // 4 = 22.
  moveDemoStock(cloud.cloud, floorId(till.storeId), sold);
  expect(await lost()).toBe(22);
  // The same movement, now said to belong to a void, is lost as well: 22 + 4 = 26.
  moveDemoStock(cloud.cloud, floorId(till.storeId), { ...sold, reference_type: 'void' });
  expect(await lost()).toBe(26);
});

test('goods that were sent off are lost, unless somebody receives them', async () => {
  const { till } = await library();
  const form = {
    destination_location_id: DEMO_BUSINESS.warehouseId,
    items: [{ product_id: demoProductId('NP-103'), quantity: 5 }],
  };
  // The form names no source, so the server chooses where the goods leave from.
  const { id, reference_number } = await till.succeed('POST', '/transfers', form);
  await till.succeed('POST', `/transfers/${id}/ship`);
  const lost = async () => {
    // Signs in anew for each reading, as the clock is moved between them.
    const { rows } = await (await library()).read('shrinkage');
    // The reason of the loss carries the number of the transfer, which tells it from the losses
    // that the demo data already has.
    const ofTransfer = rows.filter(({ reason }: JsonRecord) => String(reason).includes(reference_number));
    return ofTransfer.map(({ quantity, date }: JsonRecord) => [quantity, date]);
  };
  // Goods that have just left are on their way and not lost yet.
  expect(await lost()).toEqual([]);
  // Whoever has read the report up to today finds it in the next.
  const missedOn = toIso(cloud.cloud.now() + 3 * DAY_MS).slice(0, 10);
  await cloud.advanceClock(4 * DAY_MS);
  // Four days after shipping the loss is there, and it is dated to the third day rather than to
  // the day of reading.
  expect(await lost()).toEqual([[5, missedOn]]);
  await (await cloud.signIn('kwabena')).succeed('POST', `/transfers/${id}/receive`);
  // A late receipt takes the loss back altogether, so there is no second entry that balances it.
  expect(await lost()).toEqual([]);
});

/**
 * The destination also decides how goods come back: the loop below compares it to choose between a
 * release and a return transfer.
 */
const ISOLATED = { to: isolationId(DEMO_OUTLETS.adum.id) };

// The last value lists the losses expected for the product. [5] is one loss of five bags however
// often they travelled, and [] is none.
test.each<[string, { to?: string; daysThere?: number; countedBy?: string }, number[]]>([
  ['are only sent on and on', {}, [5]],
  ['are isolated and released on and on', ISOLATED, [5]],
  ['stay isolated for days before they are released', { ...ISOLATED, daysThere: 3 }, []],
  ['are counted by whoever sends them', { countedBy: DEMO_PEOPLE.kwabena.id }, [5]],
  ['are counted by somebody else', { countedBy: DEMO_PEOPLE.abena.id }, []],
  ['stay somewhere for days', { daysThere: 3 }, []],
  ['go out with a Sales Rep and come back', { to: DEMO_BUSINESS.vanId }, []],
])('goods that %s are lost, or not', async (_, { to = DEMO_BUSINESS.warehouseId, daysThere = 0, countedBy }, lost) => {
  const product_id = demoProductId('NP-103');
  const places = [floorId(DEMO_OUTLETS.adum.id), to];
  // Each turn takes two days on the way plus the days of rest. Without rest that makes 9 turns in
  // 18 days, and with three days of rest 4 turns, on days 0, 5, 10 and 15.
  for (let day = 0; day < 18; day += 2 + daysThere) {
    const [source_location_id = '', destination_location_id = ''] = places;
    const form = { source_location_id, destination_location_id, items: [{ product_id, quantity: 5 }] };
    const sender = await cloud.signIn('kwabena');
    const { id } = await sender.succeed('POST', '/transfers', form);
    await sender.succeed('POST', `/transfers/${id}/ship`);
    // Two days is less than the three after which an unreceived transfer is lost, so no transfer
    // is overdue by itself. What is tested is the chain of them.
    await cloud.advanceClock(2 * DAY_MS);
    await (await cloud.signIn('kwabena')).succeed('POST', `/transfers/${id}/receive`);
    const count = {
      quantity_change: 0,
      adjustment_type: 'correction',
      reference_type: 'count',
      adjusted_by: countedBy,
    };
    // A count that changes nothing, entered where the goods have just arrived. Who made it decides
    // the case: the sender's own word does not save the goods, while a colleague's does.
    if (countedBy) moveDemoStock(cloud.cloud, destination_location_id, { ...count, product_id });
    await cloud.advanceClock(daysThere * DAY_MS);
    // From isolation the goods return to the floor by a release, so the next turn sets out from
    // the floor again. In the other cases the places are swapped, and the next transfer brings
    // them back.
    if (to === ISOLATED.to) {
      const keeper = await cloud.signIn('kwabena');
      await keeper.succeed('POST', `/stores/${keeper.storeId}/isolation/release`, { product_id, quantity_base: 5 });
    } else places.reverse();
  }
  const { rows } = await (await library()).read('shrinkage');
  const { name } = await cloud.row('products', product_id);
  // Other products may have losses in the demo data, so they are filtered out by name.
  expect(rows.flatMap(({ product, quantity }: JsonRecord) => (product === name ? [quantity] : []))).toEqual(lost);
});

test('what is taken away under the id of a count that found more is lost', async () => {
  const { till, read } = await library();
  const product_id = demoProductId('NP-103');
  // The three changes cancel out: 6 - 1 - 5 = 0. If the report took the count as one sum, the five
  // bags that Esi took away would vanish behind the six that were found.
  const changes = [
    { adjusted_by: till.userId, quantity_change: 6 },
    { adjusted_by: till.userId, quantity_change: -1 },
    { adjusted_by: DEMO_PEOPLE.esi.id, quantity_change: -5 },
  ];
  for (const change of changes) {
    const cause = { adjustment_type: 'correction', reference_type: 'count', reference_id: 'monday' };
    moveDemoStock(cloud.cloud, floorId(till.storeId), { ...change, ...cause, product_id });
  }
  expect((await read('shrinkage')).rows.map(({ quantity }: JsonRecord) => quantity)).toContain(5);
});

test('what moved or was lost in a depot is not told of the outlet that counted it', async () => {
  const { read } = await library();
  const product_id = demoProductId('NP-103');
  // The same loss is recorded twice, once on the floor of an outlet and once in a warehouse that
  // belongs to no outlet.
  for (const place of [floorId(DEMO_OUTLETS.tafo.id), DEMO_BUSINESS.warehouseId]) {
    moveDemoStock(cloud.cloud, place, { product_id, quantity_change: -1, adjustment_type: 'loss', reason: 'theft' });
  }
  const placesOf = async (report: string, query: string) => {
    // The movements are entered with the reason theft, which the reports show under this label.
    const rows = (await read(report, query)).rows.filter((row: JsonRecord) => row.reason === 'Theft or loss');
    return new Set(rows.map(({ location }: JsonRecord) => location));
  };
  const outlets = Object.values(DEMO_OUTLETS).map(({ id }) => id);
  for (const report of ['stock_movements', 'shrinkage']) {
    expect(await placesOf(report, ALWAYS)).toEqual(new Set([DEMO_OUTLETS.tafo.name, 'Oforikrom Store']));
    // An array in a template string is joined by commas, which is the form store_ids takes. Naming
    // each outlet is not the same as naming none: the loss in the warehouse drops out.
    expect(await placesOf(report, `${ALWAYS}&store_ids=${outlets}`)).toEqual(new Set([DEMO_OUTLETS.tafo.name]));
  }
});

test('a delivery costs the same in the report as on its own paper, and nothing once it is cancelled', async () => {
  const { till, read } = await library();
  // One line has no price and one costs 500, two pieces each. The report and the paper have to
  // treat the missing price alike for the sums to agree.
  const { id } = await till.succeed('POST', '/consignments', {
    destination_location_id: floorId(till.storeId),
    items: [null, 500].map((cost_per_unit) => ({
      product_id: demoProductId('NP-103'),
      quantity_ordered: 2,
      cost_per_unit,
    })),
  });
  const { total_cost } = await till.succeed('GET', `/consignments/${id}`);
  const costNow = async () =>
    (await read('purchase_orders')).rows.find((row: JsonRecord) => row.consignment_id === id)?.total_cost_cents;
  expect(await costNow()).toBe(total_cost);
  await till.succeed('POST', `/consignments/${id}/cancel`);
  // A cancelled delivery keeps its row at a cost of 0. If the row were gone, this would be
  // undefined and fail.
  expect(await costNow()).toBe(0);
});

test('how old the debts of a past day were stays the same, whatever is paid since', async () => {
  const { till, read } = await library();
  // The period ends before the payment below is made, which is what makes it a past one.
  const yesterday = toIso(Date.now() - DAY_MS).slice(0, 10);
  const past = async () => (await read('credit_aging', `from=2020-01-01&to=${yesterday}`)).rows;
  const before = await past();
  // The debt must have an age to begin with, or the comparison after the payment would not show
  // whether ages hold.
  expect(before).toContainEqual(expect.objectContaining({ outstanding_cents: 26000, unaged: 0 }));

  const { customer_id } = before.find((row: JsonRecord) => row.outstanding_cents === 26000);
  const [sale] = await cloud.rows('sales', { customer_id, buyer_payment_status: 'partially_paid' });
  const entry = { store_id: till.storeId, customer_id };
  // What a customer owes is the sum of these entries, so a payment is negative: 26000 - 26000 = 0.
  // The share is positive and says which sale the money goes to.
  const payment = { ...entry, id: 'payment', type: 'payment', amount_cents: -26000 };
  const share = { ...entry, id: 'share', credit_transaction_id: 'payment', sale_id: sale.id, amount_cents: 26000 };
  await till.push(
    { entity_type: 'credit_transactions', payload: payment },
    { entity_type: 'payment_allocations', payload: share },
  );
  // Compares whole rows, so the days and buckets must hold as well as the amounts. The payment
  // settles the oldest sale, which must not change how old the debt was yesterday.
  expect(await past()).toEqual(before);
  expect((await read('credit_aging')).rows.map((row: JsonRecord) => row.customer_id)).not.toContain(customer_id);
});

test('the stock of the business is that of its floors and its depots, in every report', async () => {
  const { till, read } = await library();
  const { rows, totals } = await read('stock_valuation');
  // Stock in a depot has no store_id, which is how its rows are known here.
  const depot = rows.filter((row: JsonRecord) => !row.store_id);
  expect(depot.length).toBeGreaterThan(0);
  // Compares the whole object of totals, so both reports must name the same figures as well as
  // agree on them.
  expect((await read('stock_on_hand')).totals).toEqual(totals);
  expect((await read('pivot_builder')).totals.stock_value_cents).toBe(totals.estimated_cost_value_cents);
  const atOutlet = await read('stock_valuation', `${ALWAYS}&store_id=${till.storeId}`);
  expect(atOutlet.rows.every((row: JsonRecord) => row.store_id === till.storeId)).toBe(true);
  // Keeps one quantity for each product, which fits as long as a product lies in one depot only.
  const lying = new Map(depot.map(({ product_id, quantity }: JsonRecord) => [product_id, quantity]));
  // A product that no depot holds must show 0, and not an empty field.
  for (const row of (await read('cover_reorder')).rows) expect(row.in_depot).toBe(lying.get(row.product_id) ?? 0);
});
