/*
 * Drives several signed-in tills against a test cloud and checks two outcomes: which value is left
 * in the rows, and whose inbox tells of a value that was lost. A typical test signs in, reads a
 * row with its version, pushes edits and then compares rows and inboxes. `changed` dates an edit
 * back, so the order of arrival can differ from the order in time, while base_version says what
 * the sender had seen. Versions go stale with each push, and tests that try both orders reset the
 * cloud in between, so tills, ids and versions are read again after a reset.
 */
import { expect, test } from 'vitest';
import { HOUR_MS, MINUTE_MS, nowMs, toIso } from '#lib/time.ts';
import type { JsonRecord } from '#lib/values.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, demoCustomerId, type TestTill, useTestCloud } from '#tests/cloud.ts';
import { operation, RICE } from '../../testing/operations.ts';

const cloud = useTestCloud();
const store_id = DEMO_OUTLETS.adum.id;

/** What somebody changed so long ago, by a clock that may be wrong. */
const changed = (minutesAgo: number, type: string, payload: JsonRecord, clockAheadMs = 0) => ({
  ...operation(type, payload, 'update'),
  queued_at: toIso(nowMs() - minutesAgo * MINUTE_MS + clockAheadMs),
});

/**
 * Returns bodies only, and only those for the Adum outlet. A test about another outlet has to ask
 * the route with its own store id, as the one on online orders does.
 */
const inboxOf = async (till: TestTill): Promise<string[]> =>
  (await till.succeed('GET', `/messages/inbox?storeId=${store_id}`)).messages.map(({ body }: any) => body);

/**
 * Kept in the shape of a key, so that it can be spread into a payload and also serve as a row
 * filter.
 */
const KOFI = { id: demoCustomerId('kofi') };

// The second case sets two different columns, a fixed discount price and a percentage. They clash
// all the same, because `pairOf` lets a change to one of a pair count against the other.
test.each([
  ['products', { id: RICE }, { price_cents: 990 }, { price_cents: 950 }],
  ['products', { id: RICE }, { discount_price_cents: 500 }, { discount_percentage: 10 }],
  ['customers', KOFI, { town: 'Ejisu' }, { town: 'Tafo' }],
  ['store_settings', { id: store_id }, { auto_lock_minutes: 5 }, { auto_lock_minutes: 10 }],
])('%s: of two changes to one field the later stands, whichever arrives first', async (type, key, older, newer) => {
  // With [0, 1] the newer value arrives last and replaces the older one; with [1, 0] the older one
  // arrives last and is dropped. Both must end in the same row and the same message.
  for (const order of [
    [0, 1],
    [1, 0],
  ]) {
    await cloud.reset();
    const [manager, owner] = [await cloud.signIn('kwabena'), await cloud.signIn('abena')];
    // The settings are named by id in the payload but looked up by store_id in the table, so this
    // one type needs a filter of its own.
    const filter = type === 'store_settings' ? { store_id } : key;
    // Read once, before either push. Both uploads name this version, so whichever arrives second
    // says that its sender had not heard of the first.
    const [{ version: base_version }] = await cloud.rows(type, filter);
    // Functions rather than promises: nothing is sent until the loop below calls them, one after
    // the other in the chosen order.
    const sends = [
      () => manager.push(changed(120, type, { ...key, base_version, ...older })),
      () => owner.push(changed(60, type, { ...key, base_version, ...newer })),
    ];
    // The upload that loses its field reports success as well. A lost field is settled by a
    // message, not by a failed operation.
    for (const index of order) expect(await sends[index]?.()).toMatchObject([{ success: true }]);
    expect(await cloud.rows(type, filter)).toMatchObject([newer]);
    // The manager's change is the older one in both orders, so the manager alone is told.
    expect([await inboxOf(manager), await inboxOf(owner)]).toEqual([[expect.stringContaining('after that')], []]);
  }
});

test.each([true, false])(
  'a value that somebody sets once more counts from then (heard of before: %s)',
  async (isHeard) => {
    // Two of the three tills belong to one person. What counts as somebody else's change goes by
    // the device, not by the user.
    const tills = [await cloud.signIn('abena'), await cloud.signIn('kwabena'), await cloud.signIn('kwabena')];
    const { version: base_version, price_cents } = await cloud.row('products', RICE);
    // If heard of, 950 was set 90 minutes ago and is set again 30 minutes ago. If not, the till
    // confirms the price that the row has had all along. In both cases the stored value stays the
    // same and only its time moves on.
    const again = isHeard ? 950 : price_cents;
    const send = (till: number, minutesAgo: number, price_cents: number) =>
      tills[till]?.push(changed(minutesAgo, 'products', { id: RICE, base_version, price_cents }));
    if (isHeard) await send(0, 90, again);
    await send(1, 30, again);
    // Made 60 minutes ago, this falls between the two settings of the other price. It would beat
    // the one from 90 minutes ago, so it loses only because `noteSameAgain` has noted the repeat
    // from 30 minutes ago.
    await send(2, 60, 990);
    expect(await cloud.row('products', RICE)).toMatchObject({ price_cents: again });
  },
);

// In the last case `madeMsOf` takes resolved_at before any other time, so the choice counts as
// made now and beats the 950 of half an hour ago.
test.each([
  ['later leaves the newer one', HOUR_MS, {}, 950],
  ['at once leaves the newer one', 0, {}, 950],
  ['because somebody chose it replaces the newer one', 0, { resolved_at: toIso(nowMs()) }, 990],
])("a device's older change that is sent again from Review %s", async (_, waitMs, conflict_hint, price) => {
  const till = await cloud.signIn('kwabena');
  const { version: base_version } = await cloud.row('products', RICE);
  // updated_at is fixed before the clock moves on. However long the edit waits, it stays about 30
  // minutes older than the 950 that is pushed next.
  const edit = { id: RICE, base_version, updated_at: toIso(nowMs() - 60 * MINUTE_MS), price_cents: 990 };
  await till.push(changed(30, 'products', { id: RICE, base_version, price_cents: 950 }));
  await cloud.advanceClock(waitMs);
  // Both prices come from one till, and a device's own changes don't normally clash. An edit that
  // comes back merged and was not chosen by somebody is compared with them too, or the old 990
  // would return.
  await till.push(changed(60, 'products', { ...edit, conflict_resolution: 'client_wins', conflict_hint }));
  expect(await cloud.row('products', RICE)).toMatchObject({ price_cents: price });
});

test("an outlet's older price that was held up on the line does not come back, and that of other goods counts", async () => {
  const till = await cloud.signIn('kwabena');
  const { base_uom_id: uom_id } = await cloud.row('products', RICE);
  // Another product with the same unit, so that one unit id fits both entity ids and the query
  // further down finds both prices.
  const { id: other } = (await cloud.rows('products', { base_uom_id: uom_id })).find(({ id }) => id !== RICE);
  const price = (minutesAgo: number, product_id: string, sell_price_cents: number) => {
    // Only the envelope with its queue time is kept from `changed`. The entity id is built by hand
    // as outlet, product and unit, since such a row has no single id as its key.
    const { payload, ...row } = changed(minutesAgo, 'store_product_sell_options', {});
    const entity_id = [store_id, product_id, uom_id].join(':');
    return { ...row, entity_id, payload: { store_id, product_id, uom_id, is_active: true, sell_price_cents } };
  };
  await till.push(price(1, RICE, 3600));
  // The stale price and a good one share a push. 2800 is a minute older than 3600 and must drop
  // out without taking the 500 of the other product with it.
  await till.push(price(2, RICE, 2800), price(2, other, 500));
  const prices = await cloud.rows('store_product_sell_options', { store_id, uom_id });
  const priceOf = (id: string) => prices.find(({ product_id }) => product_id === id).sell_price_cents;
  expect([RICE, other].map(priceOf)).toEqual([3600, 500]);
});

test('goods that are put on sale again stay there, though the clock of their till was put back since they were hidden', async () => {
  const till = await cloud.signIn('kwabena');
  // Shifts the queue time and the sending time by one offset, as a till with a wrong clock would.
  // With −10 minutes the change is queued at now − 10; less the offset of −10 that is now again,
  // so it still counts as later than the hiding.
  const list = (is_active: boolean, clockAheadMs: number) => {
    const change = changed(0, 'store_products', { store_id, product_id: RICE, is_active }, clockAheadMs);
    const { operations } = till.pushBody([{ ...change, entity_id: `${store_id}:${RICE}` }]);
    const device = { id: till.deviceId, sentAt: toIso(nowMs() + clockAheadMs), clockAheadMs };
    return till.succeed('POST', '/sync/push', { device, operations });
  };
  await list(false, 0);
  await list(true, -10 * MINUTE_MS);
  expect(await cloud.rows('store_products', { store_id, product_id: RICE })).toMatchObject([{ is_active: true }]);
});

test('a customer whom an earlier till sends whole keeps a newer credit limit', async () => {
  const [manager, owner] = [await cloud.signIn('kwabena'), await cloud.signIn('abena')];
  // profile_id is taken out of what will be sent and kept for the check at the end, because the
  // credit limit stands in the customer's profile and not in the customer row.
  const { id, profile_id, ...row } = await cloud.row('customers', demoCustomerId('boadi'));
  await owner.push(changed(10, 'customers', { id, base_version: row.version, credit_limit_cents: 90_000 }));
  // The whole row goes up with a town that is new and a limit from an hour ago. The two are judged
  // field by field: the town is taken, while 50,000 loses to the 90,000 of ten minutes ago.
  await manager.push(changed(60, 'customers', { ...row, id, town: 'Tafo', credit_limit_cents: 50_000 }));
  expect(await cloud.row('customers', id)).toMatchObject({ town: 'Tafo' });
  expect(await cloud.row('customer_profiles', profile_id)).toMatchObject({ credit_limit_cents: 90_000 });
});

test.each([
  ['pack', 'product_uom_stacks', 'sell_price_cents', [{ display_name: 'Big bale' }, { min_sell_quantity: 2 }]],
  ['volume price', 'product_price_tiers', 'unit_price_cents', [{ max_quantity: 90 }, { min_quantity: 7 }]],
])(
  'a %s that an earlier till sends whole, after weeks without a network, brings only what was changed there',
  async (_, table, price, changes) => {
    const [manager, owner] = [await cloud.signIn('kwabena'), await cloud.signIn('abena')];
    // Price tiers have no pack size to compare, so `undefined !== 1` lets them through and the
    // second condition sorts out packs only. The version is split off, so the row that is sent
    // later doesn't say what its sender had seen.
    const [{ version, ...row }] = (await cloud.rows(table)).filter(
      (each) => each[price] > 1000 && each.conversion_factor !== 1,
    );
    // This is the last that the manager's till asks for before the owner's edits. As its rows name
    // no version, the time of this pull is what shows that those edits were news to it.
    await manager.pull();
    for (const step of [0, 1]) {
      await cloud.advanceClock(HOUR_MS);
      // Each push raises the version by one, so the second edit names version + 1 and counts as
      // made by somebody who has seen the first. The prices are 99,000 and then 99,001.
      const edit = { id: row.id, product_id: row.product_id, base_version: version + step, [price]: 99_000 + step };
      await owner.push(operation(table, edit, 'update'));
    }
    await cloud.advanceClock(HOUR_MS);
    const [first, second] = changes;
    const older = { ...row, ...first, [price]: 70_000 };
    // The old price of 70,000 goes up twice, each time beside a field that was really changed.
    // Both of those fields must arrive although the price is refused both times.
    for (const sent of [changed(0, table, older), operation(table, { ...older, ...second }, 'update')])
      expect(await manager.push(sent)).toMatchObject([{ success: true }]);
    expect(await cloud.row(table, row.id)).toMatchObject({ [price]: 99_001, ...first, ...second });
    // 70,000 cents read as 700.00 and 99,001 as 990.01. There is one message, though the refused
    // price was sent twice.
    expect(await inboxOf(manager)).toEqual([expect.stringMatching(/700\.00.*990\.01 after that/)]);
    expect(await inboxOf(owner)).toEqual([]);
  },
);

/** As tills send it: the order's details repeat its columns. */
const ofOrder = (columns: JsonRecord, details: JsonRecord) => ({ ...columns, metadata: details, source: details });

// The patterns name the lost value first and the one that stands after it, so they also prove that
// the message doesn't mix up the two people's changes.
test.each([
  [
    'fee',
    ofOrder({ shipping_cents: 1500 }, { shippingCents: 1500, shipping_cents: 1500 }),
    ofOrder({ shipping_cents: 2500 }, { shippingCents: 2500, shipping_cents: 2500 }),
    /delivery fee to .*15\.00.* set it to .*25\.00/,
  ],
  [
    'assignee',
    ofOrder({ cashier_id: DEMO_PEOPLE.yaw.id }, { assignedTo: DEMO_PEOPLE.yaw.id }),
    ofOrder({ cashier_id: DEMO_PEOPLE.kwabena.id }, { assignedTo: DEMO_PEOPLE.kwabena.id }),
    /to Yaw Darko.*Kwabena Owusu/,
  ],
])("an order's %s: the later change stands, whichever arrives first", async (_, older, newer, told) => {
  for (const order of [
    [0, 1],
    [1, 0],
  ]) {
    await cloud.reset();
    const [manager, owner] = [await cloud.signIn('kwabena'), await cloud.signIn('abena')];
    const [{ id, version: base_version }] = await cloud.rows('sales', { store_id, fulfillment_status: 'placed' });
    const key = { id, store_id, base_version };
    const sends = [
      () => manager.push(changed(120, 'sales', { ...key, ...older })),
      () => owner.push(changed(60, 'sales', { ...key, ...newer })),
    ];
    for (const index of order) expect(await sends[index]?.()).toMatchObject([{ success: true }]);
    // The details are stored as metadata on the transaction and as source on the sale. Both copies
    // are checked, because an older fee that was dropped from the column alone would live on in
    // them.
    const { metadata, ...ofSale } = newer;
    expect(await cloud.row('sales', id)).toMatchObject(ofSale);
    expect(await cloud.row('transactions', id)).toMatchObject({ metadata });
    expect([await inboxOf(manager), await inboxOf(owner)]).toEqual([[expect.stringMatching(told)], []]);
  }
});

test('whoever is handed an order that was theirs already, as far as their till knows, has it from then on', async () => {
  const [manager, owner] = [await cloud.signIn('kwabena'), await cloud.signIn('abena')];
  const [{ id, version: base_version }] = await cloud.rows('sales', { store_id, fulfillment_status: 'placed' });
  const { akosua, kwabena } = DEMO_PEOPLE;
  // The details without any column. The first two uploads add cashier_id themselves; the last one
  // leaves it out.
  const [hers, his] = [akosua.id, kwabena.id].map((assignedTo) => ofOrder({}, { assignedTo }));
  await owner.push(changed(90, 'sales', { id, store_id, base_version, cashier_id: akosua.id, ...hers }));
  const heard = await cloud.row('sales', id);
  await manager.push(changed(60, 'sales', { id, store_id, base_version, cashier_id: kwabena.id, ...his }));
  // This till knows only the version from before the manager's change and believes that the order
  // is Akosua's already. It therefore sends no new cashier_id, and the details alone must be
  // enough to take the order back from Kwabena.
  await owner.push(changed(30, 'sales', { id, store_id, base_version: heard.version, ...hers }));
  for (const table of ['sales', 'transactions'])
    expect(await cloud.row(table, id)).toMatchObject({ cashier_id: akosua.id });
});

// Ids are looked up by a function, after the reset in each round. The credit limit is here because
// it stands in the profile, a second row that is lost along with the customer.
test.each([
  ['customers', async () => KOFI.id, { notes: 'Gate 4' }],
  ['customers', async () => demoCustomerId('suame'), { credit_limit_cents: 90_000 }],
  ['product_categories', async () => (await cloud.rows('product_categories', { store_id }))[0].id, { name: 'Spices' }],
  ['product_price_tiers', async () => (await cloud.rows('product_price_tiers'))[0].id, { unit_price_cents: 950 }],
])(
  '%s: what one person changes while another removes it is told once, whichever arrives first',
  async (type, idOf, edit) => {
    for (const order of [
      [0, 1],
      [1, 0],
    ]) {
      await cloud.reset();
      const [manager, owner] = [await cloud.signIn('kwabena'), await cloud.signIn('abena')];
      const id = await idOf();
      // Gives the cloud a time up to which the owner's till has heard. The profile row carries no
      // version, and without such a time `hadHeard` would take the new credit limit as known to
      // the owner, so nobody would be told.
      await owner.pull((await owner.snapshot()).oplog_watermark);
      const { version: base_version } = await cloud.row(type, id);
      const removal = { id, base_version, is_active: 0, deleted_at: toIso(nowMs()) };
      // The edit is from 30 minutes ago and the removal from 60. Times don't decide here: the
      // removal stands although the edit is the later of the two.
      const sends = [
        () => manager.push(changed(30, type, { id, base_version, ...edit })),
        () => owner.push(changed(60, type, removal)),
      ];
      for (const index of order) expect(await sends[index]?.()).toMatchObject([{ success: true }]);
      expect((await cloud.row(type, id)).deleted_at).toBeTruthy();
      expect([await inboxOf(manager), await inboxOf(owner)]).toEqual([[expect.stringContaining('has removed it')], []]);
    }
  },
);

test('whoever changes an online order too late hears of it, also if it has moved on', async () => {
  const [manager, owner] = [await cloud.signIn('kwabena', 'tafo'), await cloud.signIn('abena', 'tafo')];
  const [{ id, store_id, version: base_version }] = await cloud.rows('orders', { store_id: DEMO_OUTLETS.tafo.id });
  // Without a second argument the status is undefined, so that upload is about the fee alone.
  const set = (fee: number, fulfillment_status?: string) =>
    ofOrder({ id, store_id, base_version, shipping_cents: fee, fulfillment_status }, { shippingCents: fee });
  await owner.push(changed(60, 'orders', set(2500, 'packing')));
  expect(await manager.push(changed(120, 'orders', set(1500)))).toMatchObject([{ success: true }]);
  // Too late with both its fee and its status: the order has been at packing since 60 minutes ago,
  // and this was made 110 minutes ago.
  expect(await manager.push(changed(110, 'orders', set(1600, 'processing')))).toMatchObject([{ success: true }]);
  expect(await cloud.row('orders', id)).toMatchObject({ shipping_cents: 2500, fulfillment_status: 'packing' });
  // Here store_id is that of the order, at Tafo, and hides the constant of the same name at the
  // top. `inboxOf` would ask for the wrong outlet.
  const { messages } = await manager.succeed('GET', `/messages/inbox?storeId=${store_id}`);
  expect(messages).toHaveLength(2);
});

test("an order's delivery date: the later confirmation stands, also where the other till's clock runs ahead", async () => {
  const AHEAD = 3 * HOUR_MS;
  for (const order of [
    [0, 1],
    [1, 0],
  ]) {
    await cloud.reset();
    const [manager, owner] = [await cloud.signIn('kwabena'), await cloud.signIn('abena')];
    const [{ id, version: base_version }] = await cloud.rows('sales', { store_id, fulfillment_status: 'placed' });
    const confirm = (till: TestTill, minutesAgo: number, date: string, clockAheadMs = 0) => {
      // The manager's clock runs three hours ahead, so a step from 120 minutes ago is stamped an
      // hour into the future. Taken as it stands it would beat the owner's step from 60 minutes
      // ago; less the three hours it is the older one again.
      const at = toIso(nowMs() - minutesAgo * MINUTE_MS + clockAheadMs);
      const dates = { expectedDeliveryAt: date, confirmedDeliveryAt: date, confirmed_delivery_at: date };
      const payload = { id, store_id, base_version, updated_at: at };
      const { operations } = till.pushBody([
        changed(
          minutesAgo,
          'sales',
          { ...payload, metadata: { ...dates, deliveryDateLocked: true, deliveryDateUpdatedAt: at } },
          clockAheadMs,
        ),
      ]);
      // Sent by hand so that sentAt can carry the same error as the stamps. That is how the cloud
      // can tell a clock that runs ahead from a change that was made late.
      const device = { id: till.deviceId, sentAt: toIso(nowMs() + clockAheadMs) };
      return till.succeed('POST', '/sync/push', { device, operations });
    };
    const sends = [
      () => confirm(manager, 120, '2099-05-01T12:00:00.000Z', AHEAD),
      () => confirm(owner, 60, '2099-05-04T12:00:00.000Z'),
    ];
    for (const index of order) expect((await sends[index]!()).results).toMatchObject([{ success: true }]);
    const dates = { expectedDeliveryAt: '2099-05-04T12:00:00.000Z', confirmedDeliveryAt: '2099-05-04T12:00:00.000Z' };
    expect(await cloud.row('transactions', id)).toMatchObject({ metadata: dates });
    expect(await cloud.row('sales', id)).toMatchObject({ source: dates });
    const told = expect.stringMatching(/delivery date to 01 May 2099.* set it to 04 May 2099/);
    expect([await inboxOf(manager), await inboxOf(owner)]).toEqual([[told], []]);
  }
});

test('a price of the Control Centre outlasts an older one of a till with a slow clock, which hears of it', async () => {
  const [manager, owner] = [await cloud.signIn('kwabena'), await cloud.signIn('abena')];
  const { base_uom_id: uom_id, version: base_version, merchant_id } = await cloud.row('products', RICE);
  const { cursor } = await manager.pull((await manager.snapshot()).oplog_watermark);
  const business = `/merchants/${merchant_id}`;
  const price = { product_id: RICE, uom_id, sell_price_cents: 950 };
  await owner.succeed('PATCH', `${business}/price-grid`, { changes: [price] });
  const own = `${business}/products/${RICE}/sell-options/${store_id}`;
  await owner.succeed('PUT', own, [{ uom_id, sell_price_cents: 850 }]);
  // The till has now been sent both new prices. Its upload below still names the version from
  // before, and its cursor marks where the later pull starts.
  const seen = await manager.pull(cursor);

  const clockAheadMs = -3 * HOUR_MS;
  const atOutlet = { store_id, product_id: RICE, uom_id, sell_price_cents: 890 };
  // Stamped 3 hours and 5 minutes ago by the slow clock, which comes to 5 minutes ago once
  // corrected. That is still before the prices that were just set in the Control Centre.
  const { operations } = manager.pushBody([
    changed(5, 'products', { id: RICE, base_version, price_cents: 990, description: 'Long grain' }, clockAheadMs),
    { ...changed(5, 'store_product_sell_options', atOutlet, clockAheadMs), entity_id: `${store_id}:${RICE}:${uom_id}` },
  ]);
  const device = { id: manager.deviceId, sentAt: toIso(nowMs() + clockAheadMs) };
  await manager.succeed('POST', '/sync/push', { device, operations });

  // Starting from the last cursor, this would be empty of the standing prices if `settleClashes`
  // did not touch their rows. The till needs them once more, since it shows its own 990 and 890.
  const { changes } = await manager.pull(seen.cursor);
  // A row may come up more than once in the feed, and the last entry is the one that the till ends
  // up with.
  const rowOf = (name: string) => changes.findLast(({ table }) => table === name)?.data;
  expect(rowOf('products')).toMatchObject({ price_cents: 950, description: 'Long grain' });
  expect(rowOf('store_product_sell_options')).toMatchObject({ sell_price_cents: 850 });
  expect(await inboxOf(manager)).toHaveLength(2);
});

test("a later offline change of an outlet's own price or a customer's terms is told to whoever it replaces, unless it was seen", async () => {
  const [manager, owner] = [await cloud.signIn('kwabena'), await cloud.signIn('abena')];
  const id = demoCustomerId('boadi');
  const { base_uom_id: uom_id } = await cloud.row('products', RICE);
  // The customer's version is read just before the push and is thus up to date. It says nothing of
  // the profile, where the limit stands, so what matters here is when the till last pulled.
  const set = async (till: TestTill, sell_price_cents: number, credit_limit_cents: number) => {
    const price = changed(0, 'store_product_sell_options', { store_id, product_id: RICE, uom_id, sell_price_cents });
    const { version: base_version } = await cloud.row('customers', id);
    const terms = changed(0, 'customers', { id, base_version, credit_limit_cents });
    return till.push({ ...price, entity_id: `${store_id}:${RICE}:${uom_id}` }, terms);
  };
  // Done before the owner's change, so that the manager's till is on record as having heard
  // nothing of it.
  const { cursor } = await manager.pull((await manager.snapshot()).oplog_watermark);
  await set(owner, 850, 50_000);
  await set(manager, 890, 70_000);
  // Sorted because the order in which the two messages arrive is of no concern here.
  expect((await inboxOf(owner)).sort()).toEqual([
    expect.stringMatching(/credit limit to .*500.* set it to .*700/),
    expect.stringMatching(/price to .*8\.50.* set it to .*8\.90/),
  ]);

  await owner.pull(cursor);
  await set(owner, 870, 60_000);
  await manager.pull(cursor);
  await set(manager, 900, 80_000);
  // In the second round each till pulls before it sets anything, so both replacements are made
  // knowingly. The owner's two messages are those of the first round.
  expect([await inboxOf(manager), await inboxOf(owner)]).toMatchObject([[], { length: 2 }]);
});

test('whoever has seen a change replaces it, whatever their clock says, and nobody is told', async () => {
  const [manager, owner] = [await cloud.signIn('kwabena'), await cloud.signIn('abena')];
  const { version: base_version } = await cloud.row('products', RICE);
  await owner.push(changed(0, 'products', { id: RICE, base_version, price_cents: 950 }));
  const seen = (await cloud.row('products', RICE)).version;
  // Made 30 minutes before the owner's change by its time, yet it names the version that holds
  // that change. Having seen it outweighs the clock, so there is no clash and no message.
  await manager.push(changed(30, 'products', { id: RICE, base_version: seen, price_cents: 990 }));
  expect(await cloud.row('products', RICE)).toMatchObject({ price_cents: 990 });
  expect(await inboxOf(owner)).toEqual([]);
});

test('steps that went up as one keep their own times, and a choice in Review is a new change', async () => {
  const [manager, owner] = [await cloud.signIn('kwabena'), await cloud.signIn('abena')];
  const { version: base_version } = await cloud.row('products', RICE);
  await owner.push(changed(30, 'products', { id: RICE, base_version, price_cents: 950 }));
  const joined = { id: RICE, base_version, price_cents: 990, name: 'Best rice' };
  // The upload was queued 10 minutes ago, but its price was typed an hour ago. Judged by the queue
  // it would beat the owner's 950 of 30 minutes ago; judged by its own time it loses, and only the
  // name goes in.
  const edited_at = { price_cents: toIso(nowMs() - HOUR_MS) };
  await manager.push(changed(10, 'products', { ...joined, edited_at }));
  expect(await cloud.row('products', RICE)).toMatchObject({ price_cents: 950, name: 'Best rice' });

  // The same upload with a choice made now. That time goes before edited_at, so the 990 counts
  // this time.
  const conflict_hint = { resolved_at: toIso(nowMs()) };
  await manager.push(changed(10, 'products', { ...joined, edited_at, conflict_hint }));
  expect(await cloud.row('products', RICE)).toMatchObject({ price_cents: 990 });
});

test('of two people who add one customer, the later hears what was not kept; an edit of their entry still counts', async () => {
  const [manager, owner] = [await cloud.signIn('kwabena'), await cloud.signIn('abena')];
  // One phone number in two spellings, local and international, so the two entries are found to be
  // one customer.
  const [first, second] = ['020 999 0001', '+233209990001'].map((phone) => ({ name: 'Efua', phone }));
  await manager.push(operation('customers', { id: 'first', ...first, notes: 'Pays on Fridays', email: null }));
  const twin = operation('customers', { id: 'second', ...second, notes: 'Gate 4', email: 'efua@shop.gh', town: '' });
  // Sent twice, as after a lost reply, and the colleague must still be told only once.
  for (const _ of ['sent', 'sent again']) await owner.push(twin);
  expect(await cloud.row('customers', 'first')).toMatchObject({ notes: 'Pays on Fridays', email: 'efua@shop.gh' });
  // The pattern ends with the notes, so nothing else is listed. The email filled an empty field
  // and the empty town said nothing; `notKept` passes over a field where either side is empty.
  expect(await inboxOf(owner)).toEqual([expect.stringMatching(/Notes: “Pays on Fridays”, not “Gate 4”$/)]);

  // The id is that of the entry that was merged away, so the edit must be led to the one that
  // stayed. Its version, 9, counts for nothing there: `rowsOf` takes 0 instead, and the later time
  // decides.
  await owner.push(changed(0, 'customers', { id: 'second', base_version: 9, notes: 'Gate 5' }));
  expect(await cloud.row('customers', 'first')).toMatchObject({ notes: 'Gate 5' });
});

test('a customer who gets the phone number of another brings along what only their entry says', async () => {
  const till = await cloud.signIn('kwabena');
  const ama = { id: 'ama', name: 'Ama', notes: 'Gate 4', town: 'Tafo' };
  await till.push(
    operation('customers', ama),
    operation('customers', { id: 'amma', name: 'Ama', phone: '0209990001', town: 'Ejisu' }),
  );
  // The number belongs to the other entry already, so the two become one. Notes are missing there
  // and come along, while the town is filled and stays.
  await till.push(changed(0, 'customers', { id: 'ama', base_version: 1, phone: '0209990001' }));
  expect(await cloud.row('customers', 'amma')).toMatchObject({ notes: 'Gate 4', town: 'Ejisu' });
  expect(await inboxOf(till)).toEqual([expect.stringContaining('Town: “Ejisu”, not “Tafo”')]);
});

test.each([
  ['cleared', 'bounced', 0, 'later'],
  ['bounced', 'cleared', 1, 'later'],
  ['cleared', 'bounced', 0, 'before, offline'],
])(
  'of two managers who settle one cheque as %s and then %s, the one who said cleared is told',
  async (first, second, loser, secondWas) => {
    const people = [await cloud.signIn('kwabena'), await cloud.signIn('abena')];
    const by = [DEMO_PEOPLE.kwabena.id, DEMO_PEOPLE.abena.id];
    const cheque = {
      ...operation('credit_transactions', {}).payload,
      customer_id: KOFI.id,
      type: 'cheque',
      amount_cents: -5000,
      created_at: '2026-03-01T10:00:00.000Z',
    };
    const isLate = secondWas !== 'later';
    // The second manager's step is dated 6 March and the first one's 2 March, or the other way
    // round where the second was made before and came in late.
    const timeOf = (status: string) => `2026-03-0${(status === first) === isLate ? 6 : 2}T10:00:00.000Z`;
    // Each upload lists only its own step in the history. The cleared step is expected in the row
    // at the end, so it must outlast a bounce that arrives after it.
    const settle = (status: string, by_user_id = '') =>
      operation(
        'credit_transactions',
        {
          ...cheque,
          cheque_details: { status, [`${status}_at`]: timeOf(status), status_history: [{ status, by_user_id }] },
        },
        'update',
      );
    await people[0]?.push({ ...settle('deposited'), operation: 'create' });
    for (const [index, status] of [first, second].entries())
      expect(await people[index]?.push(settle(status, by[index]))).toMatchObject([{ success: true }]);
    // A rep is paid by the time at which it cleared, and that money has counted until the cloud hears otherwise.
    expect((await cloud.row('credit_transactions', cheque.id)).cheque_details).toMatchObject({
      status: 'bounced',
      cleared_at: timeOf('cleared'),
      bounced_at: isLate ? expect.not.stringMatching(/^2026-03/) : timeOf('bounced'),
      status_history: expect.arrayContaining([expect.objectContaining({ status: 'cleared', by_user_id: by[loser] })]),
    });
    // The owner also reads that the cheque is said to have cleared long ago.
    const overruled = (texts: string[]) => texts.filter((text) => text.includes('marked it as'));
    const inboxes = (await Promise.all(people.map(inboxOf))).map(overruled);
    // Exactly one of the two hears that they were overruled, and in each case it is whoever said
    // cleared, whether that came first or second.
    expect(inboxes.map((texts) => texts.length)).toEqual([Number(loser === 0), Number(loser === 1)]);
    expect(inboxes[loser]).toEqual([expect.stringContaining('marked it as bounced, and this is what counts')]);
  },
);

test('a cheque that bounced while it was under Review is taken from there, too', async () => {
  const till = await cloud.signIn('kwabena');
  const paid = { customer_id: KOFI.id, amount_cents: -5000 };
  // All else has gone up since.
  await till.push(operation('credit_transactions', { ...paid, type: 'payment', created_at: toIso(nowMs()) }));
  const created_at = toIso(nowMs() - 6 * HOUR_MS);
  const { payload } = operation('credit_transactions', { ...paid, type: 'cheque', created_at });
  // The bounce arrives before the cloud has the cheque at all, and the creation follows with the
  // older status. Both carry one payload and so one id; the late creation must not turn the cheque
  // back to pending.
  for (const [status, kind] of [
    ['bounced', 'update'],
    ['pending', 'create'],
  ] as const)
    expect(
      await till.push(operation('credit_transactions', { ...payload, cheque_details: { status } }, kind)),
    ).toMatchObject([{ success: true }]);
  expect((await cloud.row('credit_transactions', payload.id)).cheque_details).toMatchObject({ status: 'bounced' });
});
