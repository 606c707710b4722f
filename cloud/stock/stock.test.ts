/*
 * Checks through the cloud's calls how goods move between warehouses, shop floors, vans and the
 * isolation, by consignment, transfer and adjustment. The tests sign in demo members, send
 * requests and then read the tables, so that the answer and what was stored are both compared. The
 * expected sums rest on the demo stock, such as 600 base units of rice in the warehouse, and on a
 * bale of 20; a change to either shifts them. Many requests are sent twice on purpose, since a
 * repeated one must not move goods again.
 */
import { expect, test } from 'vitest';
import { MINUTE_MS } from '#lib/time.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, demoMemberId, demoProductId, demoUnitId, useTestCloud } from '#tests/cloud.ts';
import { create, save } from '../core/rows.ts';
import { operation, RICE } from '../testing/operations.ts';
import { floorId } from './locations.ts';

const cloud = useTestCloud();
const { adum, tafo } = DEMO_OUTLETS;
const { warehouseId } = DEMO_BUSINESS;

const bale = { product_id: RICE, uom_id: demoUnitId('Bale') };
/**
 * The cost is that of the unit ordered: 54000 for a bale of 20 comes to 2700 for one base unit.
 */
const ordered = (quantity_ordered: number, cost_per_unit = 54000) => ({ ...bale, quantity_ordered, cost_per_unit });
const sent = (quantity: number) => ({ ...bale, quantity });
/**
 * Gives owner and quantity of each balance of the product at a place, so a stray second row fails
 * a comparison just as a wrong sum does. Quantities are in base units: two bales count as 40.
 */
const balances = async (location_id: string, product_id = RICE) =>
  (await cloud.rows('inventory_balances', { location_id, product_id })).map((row) => [row.store_id, row.quantity_base]);

test("a consignment is received once, into the warehouse's one balance whichever outlet ordered it", async () => {
  const office = await cloud.signIn('kwabena', 'tafo');
  const { id } = await office.succeed('POST', '/consignments', {
    store_id: tafo.id,
    destination_location_id: warehouseId,
    items: [ordered(1), ordered(0.5, 0)],
  });
  const first = await office.succeed('POST', `/consignments/${id}/receive`, {});

  // A till that got no answer sends the receipt again. It must get the first answer back, and the
  // stock must not grow a second time.
  expect(await office.succeed('POST', `/consignments/${id}/receive`, {})).toEqual(first);
  // 600 + 20 + 10 = 630. The goods were ordered by one outlet, yet they join the balance kept
  // under the other instead of opening a second row.
  expect(await balances(warehouseId)).toEqual([[adum.id, 630]]);
  expect(await cloud.rows('product_uom_stacks', { product_id: RICE, uom_id: demoUnitId('Bale') })).toMatchObject([
    { buy_cost_cents: 54000 },
  ]);
  // 54000 / 20 = 2700. The half bale delivered at a cost of 0 does not pull this down; an average
  // over all 30 units would give 1800.
  expect(await cloud.rows('products', { id: RICE })).toMatchObject([{ cost_cents: 2700 }]);
  expect((await office.call('POST', `/consignments/${id}/cancel`)).body.code).toBe('ALREADY_MOVED');
});

// The first delivery is two bales under the paper WB-7; each row describes the second. The same
// paper gives a repeat away even if one bale was counted instead of two, and so do the same goods
// if the second has no paper of its own. RCV-123456 counts as no paper, while WB-8 speaks for a
// different delivery.
test.each([
  ['the same goods by a colleague', 'abena', {}, 2, true],
  ['the same paper, counted otherwise by a colleague', 'abena', { reference_number: 'WB-7' }, 1, true],
  ['the same goods by a colleague, numbered by their till', 'abena', { reference_number: 'RCV-123456' }, 2, true],
  ['other goods by a colleague', 'abena', {}, 1, false],
  ['the same goods by a colleague, with another paper', 'abena', { reference_number: 'WB-8' }, 2, false],
  ['the same goods by a colleague at another outlet', 'abena', { store_id: tafo.id }, 2, true],
  ['the same goods by the same person', 'kwabena', {}, 2, false],
] as const)('a delivery is received twice: %s', async (_, who, paper, quantity, isTold) => {
  const [{ id: supplier_id }] = await cloud.rows('suppliers', { merchant_id: DEMO_BUSINESS.id });
  async function receive(till: Awaited<ReturnType<typeof cloud.signIn>>, form: object, bales: number) {
    const order = { store_id: adum.id, supplier_id, destination_location_id: warehouseId, items: [ordered(bales)] };
    // `form` is spread last, so that a row can put its own store_id in place of the usual one.
    const { id } = await till.succeed('POST', '/consignments', { ...order, ...form });
    // Receiving each delivery twice shows that a repeated request is not itself taken for a second
    // delivery and does not raise the notice again.
    for (const _ of ['once', 'again']) await till.succeed('POST', `/consignments/${id}/receive`, {});
  }
  await receive(await cloud.signIn('kwabena'), { reference_number: 'WB-7' }, 2);
  await receive(await cloud.signIn(who), paper, quantity);
  const told = await cloud.rows('messages', { type: 'received_twice' });
  // The message names whoever received the first delivery, not the second.
  expect(told.map(({ body }) => body)).toEqual(isTold ? [expect.stringContaining('Kwabena Owusu, ')] : []);
});

// The numbers are the quantity of the second move and the minutes that pass before it. The same
// two units moved by a colleague are reported at once, but no longer after 40 minutes.
test.each([
  ['a colleague', 'abena', 2, 0, true],
  ['a colleague, but others', 'abena', 1, 0, false],
  ['a colleague, once those have been sold', 'abena', 2, 40, false],
  ['the same person', 'kwabena', 2, 0, false],
] as const)('the same goods are moved again by %s', async (_, who, quantity, minutes, isTold) => {
  const [floor] = await cloud.rows('inventory_locations', { store_id: adum.id, code: 'floor' });
  async function move(till: Awaited<ReturnType<typeof cloud.signIn>>, quantity: number) {
    // No receiving outlet is named, so the transfer stays within the sending one, from the
    // warehouse to its floor.
    const places = { source_location_id: warehouseId, destination_location_id: floor.id };
    const items = [{ product_id: demoProductId('NP-137'), quantity }];
    const { id } = await till.succeed('POST', '/transfers', { source_store_id: adum.id, ...places, items });
    for (const step of ['ship', 'receive', 'receive']) await till.succeed('POST', `/transfers/${id}/${step}`, {});
  }
  await move(await cloud.signIn('kwabena'), 2);
  await cloud.advanceClock(minutes * MINUTE_MS);
  await move(await cloud.signIn(who), quantity);
  const told = await cloud.rows('messages', { type: 'moved_twice' });
  expect(told.map(({ body }) => body)).toEqual(isTold ? [expect.stringContaining('Kwabena Owusu, ')] : []);
});

// The two calls name the amount differently, hence a line of its own in each row.
test.each([
  ['transfer', { quantity: 1 }],
  ['consignment', { quantity_ordered: 1 }],
])('a van stays as long as a %s is on its way to it', async (kind, line) => {
  const till = await cloud.signIn('kwabena');
  const vans = `/stores/${till.storeId}/field-stock`;
  const destination_location_id = (await till.succeed('POST', vans, { name: 'Second van' })).data.id;
  const items = [{ product_id: RICE, ...line }];
  const { id } = await till.succeed('POST', `/${kind}s`, { destination_location_id, items });
  // A transfer has to be shipped before it can be received. A consignment needs no such step: once
  // ordered, it already holds the van.
  if (kind === 'transfer') await till.succeed('POST', `/transfers/${id}/ship`);
  // The van itself is still empty here. Were it deleted now, the goods would have no place to
  // arrive at, so the receipt below has to go through.
  expect((await till.call('DELETE', `${vans}/${destination_location_id}`)).body.code).toBe('FIELD_STOCK_NOT_EMPTY');
  await till.succeed('POST', `/${kind}s/${id}/receive`);
});

test('whoever may not see costs sets none by a delivery', async () => {
  const office = await cloud.signIn('abena');
  await office.succeed('POST', `/stores/${office.storeId}/staff/${demoMemberId('esi')}/unsuspend`);
  // Reads both places where a cost is kept, the product and each of its units, since a delivery
  // can change either.
  const costsOf = async () => [
    (await cloud.rows('products', { id: RICE }))[0].cost_cents,
    (await cloud.rows('product_uom_stacks', { product_id: RICE })).map((unit) => unit.buy_cost_cents),
  ];
  const before = await costsOf();
  const keeper = await cloud.signIn('esi');
  // A cost of 1 would show at once if it got through. 0 would prove little, as goods delivered at
  // no cost leave the costs alone anyway.
  const { id } = await keeper.succeed('POST', '/consignments', { items: [ordered(2, 1)] });
  await keeper.succeed('POST', `/consignments/${id}/receive`);
  expect(await costsOf()).toEqual(before);
});

test('what one pack was bought for is the cost of the others too', async () => {
  const office = await cloud.signIn('kwabena', 'tafo');
  const costOfBale = async () =>
    (await cloud.rows('product_uom_stacks', { product_id: RICE, uom_id: demoUnitId('Bale') }))[0]?.buy_cost_cents;
  // Without a uom_id the four are base units at 3005 each. No bale was bought, yet its cost
  // follows: 20 * 3005 = 60100.
  const { id } = await office.succeed('POST', '/consignments', {
    store_id: tafo.id,
    destination_location_id: warehouseId,
    items: [{ product_id: RICE, quantity_ordered: 4, cost_per_unit: 3005 }],
  });
  await office.succeed('POST', `/consignments/${id}/receive`, {});
  expect(await costOfBale()).toBe(20 * 3005);

  const [{ base_uom_id } = { base_uom_id: null }] = await cloud.rows('products', { id: RICE });
  const changes = [
    { product_id: RICE, uom_id: demoUnitId('Bale'), buy_cost_cents: 55000 },
    { product_id: RICE, uom_id: base_uom_id, buy_cost_cents: 2800 },
  ];
  const grid = `/merchants/${DEMO_BUSINESS.id}/price-grid`;
  // `slice(1)` sends the base unit alone, so the bale is worked out from it again: 20 * 2800 =
  // 56000.
  await office.succeed('PATCH', grid, { changes: changes.slice(1) });
  expect(await costOfBale()).toBe(20 * 2800);
  // Reversing puts the bale before the base unit. Its own 55000 must stand, although the 2900 that
  // comes after it would make a bale 58000.
  await office.succeed('PATCH', grid, { changes: [{ ...changes[1], buy_cost_cents: 2900 }, changes[0]].toReversed() });
  expect(await costOfBale()).toBe(55000);
});

test('a transfer ships no more than is there, and each end moves once', async () => {
  const office = await cloud.signIn('kwabena');
  const plan = async (items: unknown) =>
    `/transfers/${(await office.succeed('POST', '/transfers', { source_store_id: adum.id, destination_store_id: tafo.id, source_location_id: warehouseId, items })).id}`;
  // 20 and 11 bales make 620 base units where 600 are held, though either line alone would fit.
  // Planning lets them pass, as the stock is held against them only on shipping.
  const [tooMuch, transfer] = [await plan([sent(20), sent(11)]), await plan([sent(2)])];

  expect(await office.call('POST', `${tooMuch}/ship`, {})).toMatchObject({
    status: 409,
    body: { error: 'Not enough stock of Perfumed rice 1 kg at Oforikrom Store.' },
  });
  expect((await office.call('POST', `${transfer}/receive`, {})).status).toBe(409);
  // Repeats of either step succeed without moving anything, even a ship that comes in after the
  // receipt.
  for (const step of ['ship', 'ship', 'receive', 'receive', 'ship'])
    await office.succeed('POST', `${transfer}/${step}`, {});

  // 600 - 40 = 560 and 25 + 40 = 65, so the refused shipment has taken nothing out either.
  expect([await balances(warehouseId), await balances(floorId(tafo.id))]).toEqual([[[adum.id, 560]], [[tafo.id, 65]]]);
  // A floor's quantity is also kept in the inventory table, which has to agree with the balance.
  expect(await cloud.rows('inventory', { product_id: RICE, store_id: tafo.id })).toMatchObject([{ quantity: 65 }]);
});

test('goods that reach an outlet are listed there, but what comes back from a van is not listed anew', async () => {
  const office = await cloud.signIn('kwabena');
  const product_id = demoProductId('NP-156');
  const isListed = async (store_id: string) =>
    (await cloud.rows('store_products', { store_id, product_id })).map((row) => row.is_active);
  const move = async (source_location_id: string, destination_store_id: string) => {
    const items = [{ product_id, quantity: 1 }];
    const form = { source_store_id: adum.id, destination_store_id, source_location_id, items };
    const { id } = await office.succeed('POST', '/transfers', form);
    for (const step of ['ship', 'receive']) await office.succeed('POST', `/transfers/${id}/${step}`, {});
  };
  // Both outlets start with the product switched off, so a listing that is on afterwards comes
  // from an arrival.
  for (const { id } of [adum, tafo]) {
    const listing = [{ store_id: id, is_active: false }];
    await office.succeed('PUT', `/merchants/${DEMO_BUSINESS.id}/products/${product_id}/listings`, listing);
  }

  // What a van brings back was the outlet's already, so a product taken off sale there stays off.
  // The move from the warehouse to the other outlet comes from outside and switches the listing
  // on.
  await move(DEMO_BUSINESS.vanId, adum.id);
  await move(warehouseId, tafo.id);

  expect([await isListed(adum.id), await isListed(tafo.id)]).toEqual([[false], [true]]);
});

test('goods of a withdrawn product are refused by name, and those on their way are not put on sale by arriving', async () => {
  const office = await cloud.signIn('kwabena');
  const places = { source_location_id: warehouseId, destination_store_id: tafo.id };
  const form = { source_store_id: adum.id, ...places, items: [sent(1)] };
  const { id } = await office.succeed('POST', '/transfers', form);
  // The transfer is shipped and the consignment ordered before the product is withdrawn, because
  // afterwards neither could be made.
  await office.succeed('POST', `/transfers/${id}/ship`, {});
  const order = { store_id: adum.id, destination_location_id: warehouseId, items: [ordered(1)] };
  const delivery = await office.succeed('POST', '/consignments', order);
  await office.push(operation('products', { id: RICE }, 'delete'));
  await office.succeed('POST', `/transfers/${id}/receive`, {});
  await office.succeed('POST', `/consignments/${delivery.id}/receive`, {});
  expect(await cloud.rows('store_products', { product_id: RICE, is_active: 1 })).toEqual([]);

  // The recount adds 4, so it too would bring a withdrawn product back into stock.
  const recount = { product_id: RICE, location_id: warehouseId, adjustment_type: 'recount', quantity_change: 4 };
  for (const [path, body] of Object.entries({
    '/transfers': form,
    '/consignments': order,
    '/inventory/adjust': recount,
  }))
    expect((await office.call('POST', path, body)).body.error).toMatch(/^Perfumed rice.* is no longer sold/);
});

test("goods of another outlet's catalog reach no outlet whose tills would not have them, nor are they ordered there for a depot", async () => {
  const office = await cloud.signIn('kwabena');
  // Shadows the outlet of the same name above: in this test `tafo` is a signed-in till.
  const tafo = await cloud.signIn('kwabena', 'tafo');
  const { name, merchant_id, base_uom_id, price_cents } = await cloud.row('products', RICE);
  // Written straight into the tables: the second outlet gets a catalog of its own, with a product
  // that bears the name of the usual rice but belongs to that catalog alone.
  const { id: product_id } = cloud.cloud.write(() => {
    const { id: catalog_id } = create(cloud.cloud, 'catalogs', { merchant_id, name: 'Old Tafo' });
    save(cloud.cloud, 'stores', { id: tafo.storeId, catalog_id });
    return create(cloud.cloud, 'products', { name, merchant_id, base_uom_id, price_cents, catalog_id });
  });
  const order = (destination_location_id: string, till = office) =>
    till.call('POST', '/consignments', { destination_location_id, items: [{ product_id, quantity_ordered: 50 }] });
  // The outlet whose catalog has the product may order it for the warehouse. With 50 in stock
  // there, the transfer below has goods to move, and just the catalog stands in its way.
  const { body: delivery } = await order(warehouseId, tafo);
  await tafo.succeed('POST', `/consignments/${delivery.id}/receive`);
  const form = { source_location_id: warehouseId, items: [{ product_id, quantity: 50 }] };

  const refusals = [
    await order(floorId(adum.id)),
    await order(warehouseId),
    await office.call('POST', '/transfers', form),
  ];
  const error = `Perfumed rice 1 kg is not in the catalog of ${adum.name}. Take it off the list.`;
  expect(refusals.map(({ status, body }) => [status, body.error])).toEqual(
    [400, 400, 400].map((status) => [status, error]),
  );
});

test('nobody sends a delivery to the isolation, where whoever unloads it would not look', async () => {
  const office = await cloud.signIn('kwabena');
  // The isolation is a location row like others, so its id can be named as a destination and the
  // call itself has to refuse it.
  const [aside] = await cloud.rows('inventory_locations', { store_id: adum.id, code: 'isolation' });
  const order = { store_id: adum.id, destination_location_id: aside.id, items: [ordered(1)] };
  const { status, body } = await office.call('POST', '/consignments', order);
  expect([status, body.error]).toEqual([400, 'Nothing is delivered to the Isolation Depot.']);
});

test('a recount with a key counts once, and is stored as a correction', async () => {
  const office = await cloud.signIn('kwabena');
  const recount = { product_id: RICE, store_id: adum.id, adjustment_type: 'recount', quantity_change: -4 };
  const send = () => office.call('POST', '/inventory/adjust', recount, { 'Idempotency-Key': 'count-1' });
  expect((await send()).body).toEqual((await send()).body);
  // 240 - 4 = 236; counted twice it would be 232. No location is named, so the change goes to the
  // outlet's floor.
  expect(await balances(floorId(adum.id))).toEqual([[adum.id, 236]]);
  expect(await cloud.rows('inventory_adjustments', { quantity_change: -4 })).toMatchObject([
    { adjustment_type: 'correction' },
  ]);
  // Without the right the change is refused, and the answer names the right that is wanted.
  expect((await (await cloud.signIn()).call('POST', '/inventory/adjust', recount)).body.permission).toBe(
    'inventory:adjust',
  );
});

test('a correction takes no more from a warehouse or a van than they hold, and a count always goes in', async () => {
  const office = await cloud.signIn('kwabena');
  const adjust = async (location_id: string, quantity_change: number, metadata?: object) => {
    const form = { product_id: RICE, store_id: adum.id, location_id, adjustment_type: 'correction', quantity_change };
    return (await office.call('POST', '/inventory/adjust', { ...form, metadata })).status;
  };
  // Takes the quantity out of the first pair, or 0 if the warehouse has no balance of the product.
  const [[, held = 0] = []] = (await balances(warehouseId)) as [string, number][];
  expect([await adjust(warehouseId, -held - 1), await adjust(DEMO_BUSINESS.vanId, -100_000)]).toEqual([409, 409]);
  // The same change as the one refused above goes in once a count comes with it. The count decides
  // the balance: 600 - 601 would be -1, yet 3 is stored.
  expect(await adjust(warehouseId, -held - 1, { counted_quantity: 3, counted_at: new Date().toISOString() })).toBe(200);
  expect(await balances(warehouseId)).toEqual([[adum.id, 3]]);
  // Taking exactly the 3 that are left is allowed. The floor, unlike the warehouse and the van,
  // lets through more than it holds.
  expect([await adjust(warehouseId, -3), await adjust(floorId(adum.id), -100_000)]).toEqual([200, 200]);
});

test('what a warehouse loses is of the same kind as on a floor', async () => {
  const office = await cloud.signIn('kwabena');
  const form = { product_id: RICE, location_id: warehouseId, adjustment_type: 'correction', quantity_change: -1 };
  const kindOf = async (reason: string) =>
    (await office.succeed('POST', '/inventory/adjust', { ...form, reason })).adjustment.adjustment_type;
  // The kind is read from the reason: the first wording turns the correction into a loss, while
  // the second, with a capital and no colon, leaves it as it was sent.
  expect([await kindOf('theft: at night'), await kindOf('Theft at night')]).toEqual(['loss', 'correction']);
});

test('of two people who open the same product in a warehouse, the second is sent to count', async () => {
  const { id: location_id } = await (await cloud.signIn('abena')).succeed('POST', '/warehouses', { name: 'Annex' });
  const open = async (who: 'kwabena' | 'abena', quantity_change: number) => {
    const form = { product_id: RICE, location_id, adjustment_type: 'correction', quantity_change };
    // Both people send the very same key, as nothing in it depends on who they are.
    const key = { 'Idempotency-Key': `opening:${location_id}:${RICE}:2030-01-05` };
    return (await (await cloud.signIn(who)).call('POST', '/inventory/adjust', form, key)).body;
  };
  const first = await open('kwabena', 40);
  // One person's stored answer must not be handed to another, who would then believe that their
  // own 40 had gone in.
  expect((await open('abena', 40)).error).toBe(
    'Annex already has stock or a stock record for this product. Use Physical Count.',
  );
  expect(await open('kwabena', 40)).toEqual(first);
  expect((await balances(location_id)).map(([, quantity]) => quantity)).toEqual([40]);
});

test('goods leave isolation for the floor or for good, and no more than it holds', async () => {
  const office = await cloud.signIn('kwabena');
  const product_id = demoProductId('NP-148');
  const take = (how: string, quantity_base: number) =>
    office.call('POST', `/stores/${adum.id}/isolation/${how}`, {
      product_id,
      quantity_base,
      ...(how === 'write-off' && { reason_type: 'damage' }),
    });
  expect((await take('write-off', 0.5)).body.error).toBe('Enter a whole number.');
  // The calls run one after the other, and their order matters: of 3 held, releasing 2 leaves 1,
  // so writing off 2 is refused and writing off 1 empties the place.
  expect([
    (await take('release', 2)).status,
    (await take('write-off', 2)).status,
    (await take('write-off', 1)).status,
  ]).toEqual([200, 409, 200]);
  // 60 + 2 = 62: the floor gains what was released and nothing of what was written off.
  expect(await balances(floorId(adum.id), product_id)).toEqual([[adum.id, 62]]);
  expect(await office.succeed('GET', `/stores/${adum.id}/isolation`)).toMatchObject([
    { sku: 'NP-121', quantity_base: 2 },
  ]);
});

test('whoever counts has seen what was taken before, also where that is saved later', async () => {
  const office = await cloud.signIn('kwabena');
  const minutesAgo = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString();
  const adjust = (change: object) =>
    office.succeed('POST', '/inventory/adjust', { product_id: RICE, location_id: warehouseId, ...change });
  const count = { counted_quantity: 500, counted_at: minutesAgo(5) };
  // The balance goes from 600 to 500 with a change of 0, since the counted quantity decides.
  await adjust({ adjustment_type: 'recount', quantity_change: 0, metadata: count });
  // These 20 were taken three minutes before the count, so whoever counted no longer saw them.
  // Subtracting them now would take them off twice.
  await adjust({ adjustment_type: 'damage', quantity_change: -20, changed_at: minutesAgo(8) });
  expect(await balances(warehouseId)).toEqual([[adum.id, 500]]);
  // Taken after the count, these do come off: 500 - 20 = 480. The next change names no time,
  // counts as made now and leaves 475.
  await adjust({ adjustment_type: 'damage', quantity_change: -20, changed_at: minutesAgo(2) });
  await adjust({ adjustment_type: 'damage', quantity_change: -5 });
  expect(await balances(warehouseId)).toEqual([[adum.id, 475]]);
});

test('a warehouse is renamed, and keeps what is not said anew', async () => {
  const office = await cloud.signIn('abena');
  const form = { name: 'Suame Depot', phone: '+233200000001', latitude: 6.71, longitude: -1.63, store_id: tafo.id };
  const { id } = await office.succeed('POST', '/warehouses', form);
  // A field left out keeps its value, while null clears it: the phone goes, the latitude and the
  // assigned outlet stay.
  await office.succeed('PATCH', `/warehouses/${id}`, { name: 'Suame Yard', phone: null });
  const warehouses: any[] = await office.succeed('GET', `/merchants/${DEMO_BUSINESS.id}/warehouses`);
  expect(warehouses.find((each) => each.id === id)).toMatchObject({
    name: 'Suame Yard',
    phone: null,
    latitude: 6.71,
    assigned_stores: [{ id: tafo.id }],
  });
});

test('no more of a delivery is planned for outlets than was ordered', async () => {
  const office = await cloud.signIn('kwabena', 'tafo');
  const order = { store_id: tafo.id, destination_location_id: warehouseId, items: [ordered(1)] };
  const paper = `/consignments/${(await office.succeed('POST', '/consignments', order)).id}`;
  const plan = (quantity_base: number) =>
    office.call('POST', `${paper}/allocate`, {
      allocations: [{ product_id: RICE, store_id: adum.id, quantity_base }],
    });
  // The order is in bales and the plan in base units: one bale allows 20, so 21 is refused.
  expect([(await plan(21)).status, (await plan(20)).status]).toEqual([400, 200]);
  expect((await office.succeed('GET', `${paper}/allocations`)).allocations).toMatchObject([{ quantity_base: 20 }]);
});
