// Goods that were sent off and that nobody has met since are lost, though each place holds what its record says.

import { describe, expect, onTestFinished, test } from 'vitest';
import { HOUR_MS, setClock } from '#lib/time.ts';
import { type JsonRecord, sumBy } from '#lib/values.ts';
import { ago, cashier, cloud, manager, pass, rep, reportOf, signInKeeper, stock } from '#tests/adum.ts';
import { DEMO_BUSINESS, demoMemberId, type TestTill } from '#tests/cloud.ts';
import { floorId, isolationId } from '../stock/locations.ts';
import { AKUA, AT_DOOR, LATER, movement, ofSale, operation, RICE, sale } from '../testing/operations.ts';

const { warehouseId: warehouse } = DEMO_BUSINESS;

/** By whom the report names. */
const lostBy = async () =>
  Object.fromEntries(
    [...Map.groupBy(await reportOf(RICE), ({ staff_name }) => staff_name)].map(([name, own]) => [
      name,
      sumBy(own, ({ quantity }) => Number(quantity)),
    ]),
  );

/**
 * Adds up the losses of rice whoever they are put down to. A period is passed on as the query of
 * the report.
 */
const lost = async (period?: string) => sumBy(await reportOf(RICE, period), ({ quantity }) => Number(quantity));

/**
 * With none of these set, 30 bags go from the shop to the warehouse and back, in one transfer of
 * one line at a time.
 */
interface Way {
  /** The next transfer leaves before the last one is received. */
  leavesFirst?: boolean;
  /** Each in so many lines. */
  lines?: number;
  /** At once, but each by itself. */
  parts?: number;
  /** What the shop sells each time that they come there. */
  sells?: number;
  /** The warehouse sends to the shop each time, and nothing goes back. */
  isDelivery?: boolean;
  /** Somebody finds a crumb elsewhere, and names the transfer. */
  findsCrumbs?: boolean;
}

/** Somebody finds what is on record, or a crumb more. */
const count = async (location_id: string, till = manager, more = 0) =>
  till.succeed('POST', '/inventory/adjust', {
    product_id: RICE,
    location_id,
    adjustment_type: 'recount',
    quantity_change: 0,
    reason: 'recount',
    metadata: { counted_quantity: (await stock(location_id)) + more, counted_at: ago(0) },
  });

/**
 * One outing takes 50 bags from the floor to a place and brings back what was not sold there. The
 * counts in between decide whether anybody has met them.
 */
interface Outing {
  /**
   * The warehouse, unless another place is named.
   */
  place?: string;
  hours: number;
  /** Somebody else counts where they are not. */
  isMissed?: boolean;
  /**
   * For a whole outing, spread evenly over its days.
   */
  sells?: number;
  /** Other goods come to the shop and are sold. */
  isBusy?: boolean;
  /** From one outing to the next. */
  days?: number;
  /** From one count to the next. */
  outings?: number;
}

// The last value is the number of bags lost. It stays at 30 however many transfers or lines
// carried them, since the same bags travel each time. Deliveries that follow one another to the
// shop are different goods, and none of those is lost.
test.each<[string, Way, number]>([
  ['back and forth', {}, 30],
  ['on before they have come', { leavesFirst: true }, 30],
  ['back and forth in many parts', { parts: 3 }, 30],
  ['back and forth in many lines, of which the shop sells one', { lines: 3, sells: 10 }, 30],
  ['back and forth, while the shop sells as many others', { sells: 35 }, 30],
  ['back and forth, with crumbs elsewhere that name them', { findsCrumbs: true }, 30],
  ['to the shop, each time before the last have come', { isDelivery: true, leavesFirst: true }, 0],
])('goods that are sent %s for three weeks', async (_, way, expected) => {
  const { leavesFirst, lines = 1, parts = 1, sells = 0, isDelivery, findsCrumbs } = way;
  let keeper = await signInKeeper();
  const shop = floorId(manager.storeId);
  // A place that is on neither end of the route, for the crumbs that somebody finds.
  const { id: elsewhere } = await (await cloud.signIn('abena')).succeed('POST', '/warehouses', { name: 'Second' });
  const places = isDelivery ? [warehouse, shop] : [shop, warehouse];
  const held = [await stock(), await stock(warehouse)];
  // The 30 bags are divided by lines and parts: three lines hold 10 each, and so does each of
  // three transfers.
  const items = Array.from({ length: lines }, () => ({ product_id: RICE, quantity: 30 / lines / parts }));
  // Ships without receiving, and returns the ids so that the next turn can receive them.
  const send = async (): Promise<string[]> => {
    const [source_location_id, destination_location_id] = places;
    const sent: string[] = [];
    for (let part = 0; part < parts; part++) {
      const { id } = await keeper.succeed('POST', '/transfers', { source_location_id, destination_location_id, items });
      await keeper.succeed('POST', `/transfers/${id}/ship`);
      sent.push(id);
    }
    // Swapped as soon as the goods have left, so the next sending goes the other way. From here on
    // the first place is the one they are heading for.
    if (!isDelivery) places.reverse();
    return sent;
  };
  // Holds the transfers that nobody has received yet, from before the first turn until after the
  // last one.
  let [onItsWay, sold] = [await send(), 0];
  for (let turn = 0; turn < 8; turn++) {
    // Two hours less than three days, so each transfer is received before it would be missed by
    // itself. Eight turns make a little over three weeks.
    await pass(70);
    keeper = await cloud.signIn('esi', 'adum', keeper.deviceId);
    // In these cases the next transfer sets out before the last one is received, so the goods
    // never rest on either record.
    const next = leavesFirst ? await send() : null;
    const crumb = { adjustment_type: 'restock', reference_type: 'manual', reference_id: onItsWay[0] };
    // The crumb names the transfer but lies in the second warehouse. Such an entry must not pass
    // for a meeting with the goods.
    if (findsCrumbs) await keeper.push(movement(0.000001, { ...crumb, location_id: elsewhere }));
    for (const id of onItsWay) await keeper.succeed('POST', `/transfers/${id}/receive`);
    // The places were swapped when the goods left, so the first one is where they have just
    // arrived. The shop therefore sells on each second turn.
    if (sells > 0 && places[0] === shop) {
      // A little over a minute on either side sets the sale clearly between the receipt and the
      // next sending.
      await pass(0.02);
      await cashier.push(sale(`sold-${turn}`, sells), ofSale(`sold-${turn}`, -sells));
      sold += sells;
      await pass(0.02);
    }
    onItsWay = next ?? (await send());
  }
  // Nine sendings leave the last one on its way to the warehouse. The floor is short of those 30
  // and of what it sold, and the warehouse is where it began. The records are in order, and yet
  // the goods are lost.
  if (!isDelivery) expect([await stock(), await stock(warehouse)]).toEqual([Number(held[0]) - 30 - sold, held[1]]);
  expect(await lost()).toBe(expected);
});

// The 50 bags are lost where each count looks at a place they are not in and nobody sells any of
// them. One sale from the van, or a count that looks where they are, is enough to clear them.
test.each<[string, Outing, number]>([
  ['are in the warehouse whenever the floor is counted, and back before that is', { hours: 84, isMissed: true }, 50],
  ['are in a van whenever the floor is counted', { place: DEMO_BUSINESS.vanId, hours: 10, isMissed: true }, 50],
  [
    'are in the warehouse whenever the floor is counted, while the shop sells what is delivered',
    { hours: 84, isMissed: true, isBusy: true },
    50,
  ],
  ['are in the warehouse at the count of each month', { hours: 1, isMissed: true, days: 30 }, 50],
  ['are in the warehouse each month, and are there when it is counted', { hours: 1, days: 30 }, 0],
  [
    'are in a van whenever the floor is counted, but sell there',
    { place: DEMO_BUSINESS.vanId, hours: 10, isMissed: true, sells: 10 },
    0,
  ],
  [
    'go out with a van each day, which hardly sells any',
    { place: DEMO_BUSINESS.vanId, hours: 10, isMissed: true, sells: 1, days: 1, outings: 6 },
    0,
  ],
  [
    'go out with a van for days, which hardly sells any',
    { place: DEMO_BUSINESS.vanId, hours: 100, isMissed: true, sells: 5 },
    0,
  ],
  ['go out with a van, and are there when the floor is counted', { place: DEMO_BUSINESS.vanId, hours: 10 }, 0],
  ['spend half of each week in the warehouse, and are there when it is counted', { hours: 84 }, 0],
])('goods that %s', async (_, outing, expected) => {
  // The field days is called every here, because days is needed below for the length of one
  // outing.
  const { place = warehouse, hours, isMissed, sells = 0, isBusy, days: every = 7, outings = 1 } = outing;
  let keeper = await signInKeeper();
  const floor = floorId(manager.storeId);
  // Ships and receives at once, so the goods are on record in one place or the other and never on
  // the way.
  const send = async (source_location_id: string, destination_location_id: string, quantity = 50) => {
    keeper = await cloud.signIn('esi', 'adum', keeper.deviceId);
    const items = [{ product_id: RICE, quantity }];
    const { id } = await keeper.succeed('POST', '/transfers', { source_location_id, destination_location_id, items });
    for (const step of ['ship', 'receive']) await keeper.succeed('POST', `/transfers/${id}/${step}`);
  };
  // Gives eight counts of the first kind in each case. With six outings from one count to the
  // next, that takes 48 outings.
  for (let turn = 0; turn < 8 * outings; turn++) {
    await send(floor, place);
    await pass(1);
    // The goods are away at this moment. Counting the floor misses them, and counting the place
    // finds them.
    if (turn % outings === 0) await count(isMissed ? floor : place);
    // An outing of 84 hours is spread over 4 days of 21 hours, and one of 10 hours is a single
    // step.
    const days = Math.ceil(hours / 24);
    for (let day = 0; day < days; day++) {
      await pass(hours / days);
      const [sold, quantity] = [`sale ${turn} ${day}`, sells / days];
      // Sold by the Sales Rep from where the goods are. Five bags in 100 hours make one a day over
      // 5 days.
      if (sells) await rep.push(sale(sold, quantity), ofSale(sold, -quantity, { location_id: place }));
    }
    // Only what is left comes back, or the van would go below zero.
    await send(place, floor, 50 - sells);
    await pass(1);
    // Now the goods are on the floor again. Where they are to be missed, the warehouse is counted
    // without them, while a van is not counted at all.
    if (!isMissed || place === warehouse) await count(isMissed ? place : floor);
    // As many are sold as come in, so the stock stays the same while far more than 50 bags pass
    // over the floor. Sales of others must not clear those that were away.
    if (isBusy) await manager.push(movement(300), sale(`others ${turn}`, 300), ofSale(`others ${turn}`, -300));
    // Takes off the outing and the two hours around the counts, so turns start exactly the given
    // number of days apart: 168 - 84 - 2 = 82 hours for the warehouse.
    await pass(every * 24 - hours - 2);
  }
  expect(await lost()).toBe(expected);
});

/**
 * The two entries belong together by amount, time and reason. Tests that need half of the story
 * take the first entry alone, which is the one that leaves the floor.
 */
const isolate = (quantity: number, timestamp = ago(0)) => [
  movement(-quantity, { adjustment_type: 'damage', reason: 'Floor removal (damage)', timestamp }),
  movement(quantity, {
    adjustment_type: 'correction',
    reason: 'Isolated from floor (damage)',
    location_id: isolationId(manager.storeId),
    timestamp,
  }),
];

interface Months {
  /** The manager counts where they are. */
  isFound?: boolean;
  /** Shop and warehouse sell some of their own. */
  isBusy?: boolean;
  /** A Sales Rep orders all that is there, and calls it off at once. */
  isOrdered?: boolean;
  /** In so many transfers. */
  parts?: number;
  /** They lie in isolation for half an hour before they leave the shop. */
  isAround?: boolean;
  /** Others have lain in isolation since. */
  isAside?: boolean;
  /** Who counts them first where they have come to. */
  seenBy?: 'sender' | 'colleague';
}

// The last value is the number of bags lost. It is 100 where others lie aside, because the 50 that
// travel and the 50 in isolation are lost each for their own reason. Of the counts, only the
// manager's clears the goods here.
test.each<[string, Months, number]>([
  ['while both places sell some', { isBusy: true }, 50],
  ['while both places sell some, and are there when the manager counts', { isBusy: true, isFound: true }, 0],
  ['in five parts', { parts: 5 }, 50],
  ['in five parts, by way of the isolation', { parts: 5, isAround: true }, 50],
  ['in five parts, and are there when the manager counts', { parts: 5, isFound: true }, 0],
  ['while others lie in isolation', { isAside: true }, 100],
  ['where they are ordered and called off', { isOrdered: true }, 50],
  ['and are counted by whoever has sent them', { seenBy: 'sender' }, 50],
  ['and are counted by another storekeeper', { seenBy: 'colleague' }, 50],
  ['and are counted by another storekeeper and by the manager', { seenBy: 'colleague', isFound: true }, 0],
])(
  'goods that go to the warehouse and back each month, %s',
  async (_, { isFound, isBusy, isOrdered, isAside, parts = 1, isAround, seenBy }, expected) => {
    let keeper = await signInKeeper();
    const role = { role: 'storekeeper' };
    // The other storekeeper of the cases below counts at the cashier's till, so that person is
    // given the role first.
    await manager.succeed('PATCH', `/stores/${manager.storeId}/staff/${demoMemberId('akosua')}/role`, role);
    const shop = floorId(manager.storeId);
    // Put there once and not touched again for the rest of the test.
    if (isAside) await keeper.push(...isolate(50));
    for (let turn = 0; turn < 16; turn++) {
      // Even turns go to the warehouse and odd ones come back, so two turns make about a month.
      const [from, to] = turn % 2 ? [warehouse, shop] : [shop, warehouse];
      keeper = await cloud.signIn('esi', 'adum', keeper.deviceId);
      // On the way out the transfer starts from the isolation and not from the floor. On the way
      // back there is no such detour.
      const [items, isByIsolation] = [[{ product_id: RICE, quantity: 50 / parts }], isAround && from === shop];
      const source_location_id = isByIsolation ? isolationId(manager.storeId) : from;
      const places = { source_location_id, destination_location_id: to };
      // Set aside in the same parts as the transfers, 10 bags each for five of them.
      for (let part = 0; part < parts && isByIsolation; part++) await keeper.push(...isolate(50 / parts));
      if (isByIsolation) await pass(0.5);
      for (let part = 0; part < parts; part++) {
        const { id } = await keeper.succeed('POST', '/transfers', { ...places, items });
        for (const step of ['ship', 'receive']) await keeper.succeed('POST', `/transfers/${id}/${step}`);
      }
      await pass(1);
      keeper = await cloud.signIn('esi', 'adum', keeper.deviceId);
      if (isOrdered) {
        // The order takes the whole stock of the place, and its cancellation puts it back. Nobody
        // has handed out or seen a bag, so this must not count as a meeting.
        const [called, held] = [`called off ${turn}`, await stock(to)];
        await rep.push(sale(called, held, { ...AT_DOOR, ...AKUA }), ofSale(called, -held, { location_id: to }));
        await rep.push(operation('order_cancellations', { sale_id: called, reason: 'Not needed' }));
      }
      // A surplus too small to matter makes this count differ from the record. It is made where
      // the goods are, and still only the manager's word clears them.
      if (seenBy) await count(to, seenBy === 'sender' ? keeper : cashier, 0.00001);
      await pass(1);
      // Made by the manager, two hours after the transfer: either where the goods have come to or
      // at the place they have left.
      await count(isFound ? to : from);
      await pass(14 * 24);
      if (!isBusy) continue;
      const [sold, order] = [`sold ${turn}`, `order ${turn}`];
      // The shop sells as many as it has just received, while the warehouse sells 12 out of its
      // own stock. Neither shows where the 50 bags were.
      await manager.push(movement(60, { adjustment_type: 'restock' }), sale(sold, 60), ofSale(sold, -60));
      await rep.push(sale(order, 12, LATER), ofSale(order, -12, { location_id: warehouse }));
    }
    expect(await lost()).toBe(expected);
  },
);

/**
 * Times are in hours from the moment the sheet was opened. The manager posts it at open, so
 * negative times lie before he began.
 */
interface Sheet {
  /** From when the line stood there: when 50 bags go from the warehouse to the floor, and when they go back. */
  away: number;
  /** Else they are sold there, and as many others are delivered. */
  back?: number;
  /** How long the manager takes. */
  open?: number;
  /** What the till says of that. */
  said?: boolean;
}

// In the first case the goods leave at -0.5 and are back at 1.5, while the sheet runs from 0 to 3.
// The line left at the record cannot tell that he saw them, so they are lost. Away from -20 to
// -18, they were back long before he began.
test.each<[string, Sheet, number]>([
  ['come back while he is still at it', { away: -0.5, back: 1.5 }, 50],
  ['come back while he is still at it, at a till that says nothing of it', { away: -0.5, back: 1.5, said: false }, 50],
  ['leave before he comes to them, and come back afterwards', { away: 0.5, back: 4 }, 50],
  ['are away for a while as he goes round', { away: 0.5, back: 1 }, 50],
  ['are away for a while on the day before', { away: -20, back: -18 }, 0],
  ['leave for the shop and are sold, as others are delivered', { away: 1 }, 0],
  ['leave for the shop and are sold, while a sheet stays open overnight', { away: 1, open: 20 }, 0],
])('goods that %s, where the manager leaves his line at the record', async (_, sheet, expected) => {
  const { away, back, open = 3, said = true } = sheet;
  const { deviceId } = await signInKeeper();
  const floor = floorId(manager.storeId);
  const send = async (source_location_id: string, destination_location_id: string) => {
    const keeper = await cloud.signIn('esi', 'adum', deviceId);
    const items = [{ product_id: RICE, quantity: 50 }];
    const { id } = await keeper.succeed('POST', '/transfers', { source_location_id, destination_location_id, items });
    for (const step of ['ship', 'receive']) await keeper.succeed('POST', `/transfers/${id}/${step}`);
  };
  // The line has no counted quantity, only a change of 0, as nobody typed anything into it. How
  // long the sheet was open is left out altogether when the till does not say.
  const post = () =>
    manager.succeed('POST', '/inventory/adjust', {
      product_id: RICE,
      location_id: warehouse,
      adjustment_type: 'recount',
      quantity_change: 0,
      reason: 'Physical count',
      metadata: { count_id: crypto.randomUUID(), ...(said && { open_ms: open * HOUR_MS }) },
    });
  for (let month = 0; month < 8; month++) {
    // The goods lie in the warehouse at this time, so the count of the floor never meets them. It
    // is the sheet of the warehouse that decides.
    await count(floor);
    await pass(48);
    const sold = `sold ${month}`;
    // New bags come to the warehouse as those on the floor are sold, so both records end each
    // month as they began it.
    const sell = () => manager.push(movement(50, { location_id: warehouse }), sale(sold, 50), ofSale(sold, -50));
    // Without a time of return, the goods are sold at hour 2 instead of being sent back.
    const steps: [number, () => unknown][] = [
      [away, () => send(warehouse, floor)],
      [back ?? 2, () => (back === undefined ? sell() : send(floor, warehouse))],
      [open, post],
    ];
    // The clock stands 24 hours before the sheet is opened, which leaves room for steps with
    // negative times.
    let hour = -24;
    // Sorted by hour, because the order differs between cases: the goods may come back before the
    // sheet is posted or after it.
    for (const [at, step] of steps.sort(([a], [b]) => a - b)) {
      await pass(at - hour);
      hour = at;
      await step();
    }
    // Makes each month 31 days long whatever its steps were: 48 hours, 24 hours up to the sheet,
    // and 28 days from there.
    await pass(28 * 24 - hour);
  }
  expect(await lost()).toBe(expected);
});

test.each([
  ['', false],
  [', nor after a late sale', true],
])(
  'goods that came to the floor unknown to the till that counts it without a network are not met there%s',
  async (_, isSold) => {
    // Some of it happens within a millisecond.
    const now = Date.now();
    // Holds the clock on one instant, so that steps in the same hour carry exactly the same time
    // and their order cannot be read from it.
    setClock(() => now);
    // Runs after a failure too. Otherwise the tests that follow would go on with the clock held
    // still.
    onTestFinished(() => setClock());
    const { deviceId } = await signInKeeper();
    const floor = floorId(manager.storeId);
    const places = [warehouse, floor];
    // The goods start in the warehouse, and each call sends them the other way.
    const send = async () => {
      const keeper = await cloud.signIn('esi', 'adum', deviceId);
      const [source_location_id, destination_location_id] = places;
      const items = [{ product_id: RICE, quantity: 50 }];
      const { id } = await keeper.succeed('POST', '/transfers', { source_location_id, destination_location_id, items });
      for (const step of ['ship', 'receive']) await keeper.succeed('POST', `/transfers/${id}/${step}`);
      places.reverse();
    };
    for (let month = 0; month < 8; month++) {
      // Taken before the goods come to the floor, and sent along with the count as the last moment
      // the till knew of.
      const made_after = ago(0);
      await pass(1);
      await send();
      await pass(1);
      const left = { reference_type: 'count', reference_id: crypto.randomUUID(), metadata: { open_ms: 60_000 } };
      // The goods are on the floor by now, but this till has not heard of them. Its count without
      // a difference confirms an older record, so it does not show that anybody met them.
      await manager.push({ ...movement(0, left), made_after });
      // The goods have left the warehouse an hour ago, so this count misses them as well.
      await count(warehouse);
      await pass(1);
      await send();
      if (isSold) {
        // A late sale reaches the server after the goods have gone back and the floor has been
        // counted again. It is dated two hours ago, an hour before the count without a network,
        // and it must not turn that count into a meeting.
        await count(floor);
        const [sold, at] = [`sold ${month}`, { queued_at: ago(2), client_timestamp: ago(2) }];
        await cashier.push(
          { ...sale(sold, 1, { created_at: ago(2) }), ...at },
          { ...ofSale(sold, -1, { timestamp: ago(2) }), ...at },
        );
      }
      await pass(29 * 24);
    }
    // The 50 bags are lost once, not once for each of the eight months.
    expect(await lost()).toBe(50);
  },
);

test('goods that are put away each night, and are there whenever their floor is counted, are not lost', async () => {
  const shop = floorId(manager.storeId);
  const { deviceId } = await signInKeeper();
  const move = async (source_location_id: string, destination_location_id: string) => {
    const keeper = await cloud.signIn('esi', 'adum', deviceId);
    const items = [{ product_id: RICE, quantity: 50 }];
    const { id } = await keeper.succeed('POST', '/transfers', { source_location_id, destination_location_id, items });
    for (const step of ['ship', 'receive']) await keeper.succeed('POST', `/transfers/${id}/${step}`);
    // Twelve hours in either place make a day of each round.
    await pass(12);
  };
  for (let night = 0; night < 4; night++) {
    await move(shop, warehouse);
    await move(warehouse, shop);
    // At this moment the goods are back on the floor, so the count finds them. On the other nights
    // four weeks pass instead, which gives two counts in the whole test.
    if (night % 2 === 0) await count(shop);
    else await pass(28 * 24);
  }
  expect(await lost()).toBe(0);
});

test('goods that go out with a van each week, which the manager counts once it is unloaded, are not lost', async () => {
  const { deviceId } = await signInKeeper();
  for (let week = 0; week < 7; week++) {
    const places = [floorId(manager.storeId), DEMO_BUSINESS.vanId];
    for (const source_location_id of places) {
      const keeper = await cloud.signIn('esi', 'adum', deviceId);
      // Of the two places, the one that is not the source, so the second turn brings the goods
      // back.
      const destination_location_id = places.find((place) => place !== source_location_id);
      const items = [{ product_id: RICE, quantity: 10 }];
      const { id } = await keeper.succeed('POST', '/transfers', { source_location_id, destination_location_id, items });
      for (const step of ['ship', 'receive']) await keeper.succeed('POST', `/transfers/${id}/${step}`);
      await pass(24);
    }
    // The van is empty by now, and it is the only place that is counted. Each count misses the
    // goods, but they rest on the floor for five more days of each week, and that is no sign of a
    // loss.
    await count(DEMO_BUSINESS.vanId);
    await pass(5 * 24);
  }
  expect(await lost()).toBe(0);
});

// The middle value is how many days before the count of the warehouse the goods leave it. With
// null they do not leave at all, and the count finds them.
test.each([
  ['on the floor whenever it is counted', 0, 50],
  ['on the floor days before it is counted', 4, 50],
  ['there when it is counted', null, 0],
])('goods of a warehouse that is counted each quarter are %s', async (_, daysBefore, expected) => {
  const isMissed = daysBefore !== null;
  let keeper = await signInKeeper();
  const shop = floorId(manager.storeId);
  const send = async (source_location_id: string, destination_location_id: string) => {
    keeper = await cloud.signIn('esi', 'adum', keeper.deviceId);
    const items = [{ product_id: RICE, quantity: 50 }];
    const { id } = await keeper.succeed('POST', '/transfers', { source_location_id, destination_location_id, items });
    for (const step of ['ship', 'receive']) await keeper.succeed('POST', `/transfers/${id}/${step}`);
    await pass(10);
  };
  // The goods begin in the warehouse, out of sight of the monthly counts of the shop.
  await send(shop, warehouse);
  for (let month = 1; month <= 12; month++) {
    await count(shop);
    // The warehouse is counted four times in the twelve months. In the cases of a loss the goods
    // go to the shop just for that and return right afterwards, so neither kind of count meets
    // them.
    if (month % 3 === 0) {
      if (isMissed) await send(warehouse, shop);
      // The goods may wait in the shop for days. Nobody counts the shop in that time, so it makes
      // no difference.
      await pass((daysBefore ?? 0) * 24);
      await count(warehouse);
      if (isMissed) await send(shop, warehouse);
    }
    await pass(29 * 24);
  }
  expect(await lost()).toBe(expected);
});

test.each<[string, boolean, number]>([
  ['are never where somebody counts', true, 50],
  ['are found by whoever counts', false, 0],
])(
  'goods that leave again in the first night of a month, and %s, are lost in the month before',
  async (_, isMissed, expected) => {
    const shop = floorId(manager.storeId);
    // Goes on to the next time that this day and hour come round, in UTC. On the 15th at 9:00,
    // waiting for the 1st at 1:00 leads into the next month.
    const waitUntil = async (day: number, hour: number) => {
      // Two dates of the same moment, since the setters below change one of them in place.
      const [now, at] = [new Date(ago(0)), new Date(ago(0))];
      at.setUTCDate(day);
      at.setUTCHours(hour, 0, 0, 0);
      // A time that has passed, or is this very moment, is moved on by a month, so the clock never
      // goes back.
      if (at <= now) at.setUTCMonth(at.getUTCMonth() + 1);
      await pass((at.getTime() - now.getTime()) / HOUR_MS);
    };
    let keeper = await signInKeeper();
    const read: number[] = [];
    for (let month = 0; month < 8; month++)
      for (const [day, from, to] of [
        [1, shop, warehouse],
        [15, warehouse, shop],
      ] as const) {
        // One in the morning on the first is already the new month, though the count that missed
        // the goods there belongs to the old one.
        await waitUntil(day, 1);
        keeper = await cloud.signIn('esi', 'adum', keeper.deviceId);
        const items = [{ product_id: RICE, quantity: 50 }];
        const places = { source_location_id: from, destination_location_id: to };
        const { id } = await keeper.succeed('POST', '/transfers', { ...places, items });
        for (const step of ['ship', 'receive']) await keeper.succeed('POST', `/transfers/${id}/${step}`);
        await waitUntil(day, 9);
        await count(isMissed ? from : to);
        // Read after each count, since the loss may stand in the report of one month and not of
        // another.
        read.push(await lost('preset=lastMonth'));
      }
    // The highest reading shows both that the loss was told in some month and that it was never
    // told twice in one. For the goods that are found, it shows that no month had any.
    expect(Math.max(...read)).toBe(expected);
  },
);

test('whoever sends goods off sells nothing elsewhere under the id of their transfer', async () => {
  const keeper = await signInKeeper();
  const items = [{ product_id: RICE, quantity: 50 }];
  const { id } = await keeper.succeed('POST', '/transfers', { destination_location_id: warehouse, items });
  // The keeper opens a shop of their own, where they may sell what they like. It has nothing to do
  // with the goods of the transfer.
  const own = { storeName: 'Esi Spices', countryCode: 'GH' };
  const store_id: string = (await keeper.succeed('POST', '/stores/add-for-current-user', own)).store.id;
  // The sale takes the id of the transfer. If that were accepted, the transfer could seem to have
  // a sale that explains where its goods went.
  const { payload, ...sent } = sale(id, 1, { store_id });
  const line = { product_name: 'Pepper', quantity: 1, unit_price_cents: 3200, subtotal_cents: 3200 };
  // The push itself goes through, but the entry in it is refused.
  expect(await keeper.push({ ...sent, payload: { ...payload, items: [line] } })).toMatchObject([{ success: false }]);
  await keeper.succeed('POST', `/transfers/${id}/ship`);
  await pass(5 * 24);
  // Shipped and not received for five days, the goods are lost as any others would be.
  expect(await lost()).toBe(50);
});

// Hours tells how long before the arrival in isolation the goods are said to have left the floor.
// The last case shows that a single trip is no loss, even though both counts missed the goods.
test.each<[string, { days: number; isMissed: boolean; hours?: number }, number]>([
  ['each day, and are never where somebody counts', { days: 18, isMissed: true }, 50],
  ['each day, an hour after they left their shelf', { days: 18, isMissed: true, hours: 1 }, 50],
  ['each day, and are found there by whoever counts', { days: 18, isMissed: false }, 0],
  ['once, to see whether they are good', { days: 1, isMissed: true }, 0],
])('goods that are isolated and released %s', async (_, { days, isMissed, hours = 0 }, expected) => {
  let keeper = await signInKeeper();
  const [floor, aside] = [floorId(manager.storeId), isolationId(manager.storeId)];
  for (let day = 0; day < days; day++) {
    // Written out instead of using the helper, because the two entries may have different times
    // here.
    await keeper.push(
      movement(-50, {
        adjustment_type: 'damage',
        reason: 'Floor removal (damage)',
        location_id: floor,
        timestamp: ago(hours),
      }),
      movement(50, { adjustment_type: 'correction', reason: 'Isolated from floor (damage)', location_id: aside }),
    );
    await pass(1);
    // At this point the goods are in isolation. Counting the floor misses them, and counting the
    // isolation finds them.
    await count(isMissed ? floor : aside);
    keeper = await cloud.signIn('esi', 'adum', keeper.deviceId);
    await keeper.succeed('POST', `/stores/${keeper.storeId}/isolation/release`, {
      product_id: RICE,
      quantity_base: 50,
    });
    await pass(1);
    // After the release the goods are on the floor again, so the places to miss or to find them
    // have changed.
    await count(isMissed ? aside : floor);
    // Together with the two hours above this makes a full day.
    await pass(22);
    keeper = await cloud.signIn('esi', 'adum', keeper.deviceId);
  }
  expect(await lost()).toBe(expected);
});

describe('in isolation', () => {
  // The step is release or write-off. The store is the manager's, whoever's till it is.
  const take = (till: TestTill, step: string, quantity_base: number, more = {}) =>
    till.succeed('POST', `/stores/${manager.storeId}/isolation/${step}`, { product_id: RICE, quantity_base, ...more });

  test('goods that stay there are lost after some weeks, as far as nobody has written them off or released them', async () => {
    await manager.push(...isolate(50));
    await pass(20 * 24);
    // Twenty days in isolation are not long enough to count as lost.
    expect(await lost()).toBe(0);
    await take(manager, 'write-off', 10, { reason_type: 'damage' });
    await pass(15 * 24);
    // After 35 days the 40 that still lie there are lost, and with the 10 written off that makes
    // 50.
    expect(await lost()).toBe(50);
    await take(manager, 'release', 40);
    // The release shows that the 40 were there after all, and only the written-off 10 remain lost.
    expect(await lost()).toBe(10);
  });

  test('goods are lost at once that come there only with a return that nobody has', async () => {
    const cause = { reference_type: 'return', reference_id: 'never', metadata: { originalTransactionId: 'sold' } };
    const aside = { reason: 'Isolated from floor (damage)', location_id: isolationId(manager.storeId) };
    await cashier.push(sale('sold', 2), ofSale('sold', -2));
    // Only the half that leaves the floor. The 50 that come into isolation below name a return
    // that does not exist, so they cannot make up for these, and the loss needs no weeks of
    // waiting.
    await manager.push(...isolate(50).slice(0, 1));
    await cashier.push(movement(50, { ...aside, ...cause }));
    expect(await lost()).toBe(50);
  });

  test('goods that somebody only says to have put there are lost in their name, whatever others have put there', async () => {
    const { deviceId } = await signInKeeper();
    const reason = 'Floor removal (damage)';
    // Stamped before the clock moves on, and pushed after the manager's entries. It is therefore
    // older than they are but reaches the server later.
    const gone = movement(-3, { adjustment_type: 'damage', reason, timestamp: ago(0) });
    await pass(1);
    await manager.push(...isolate(3));
    await (await cloud.signIn('esi', 'adum', deviceId)).push(gone);
    // The three that came into isolation belong to the three the manager took off the floor. Esi's
    // three have no arrival and are lost in her name.
    expect((await reportOf(RICE)).map(({ staff_name }) => staff_name)).toEqual(['Esi Quaye']);
  });

  // The second case pushes Esi's bags after the manager's, but with a time two hours before them.
  // Neither order may shift a bag from one person to the other.
  test.each([
    ['after them', 0, false],
    ['before they are said to have come', 2, true],
  ])('each answers for their own, though the manager has put a bag there %s', async (_, hours, isAfterwards) => {
    const { deviceId } = await signInKeeper();
    const put = async () => (await cloud.signIn('esi', 'adum', deviceId)).push(...isolate(50, ago(hours)));
    if (!isAfterwards) await put();
    await pass(1);
    await manager.push(...isolate(1));
    if (isAfterwards) await put();
    // Longer than goods may lie in isolation, so both shares are lost.
    await pass(38 * 24);
    expect(await lostBy()).toEqual({ 'Esi Quaye': 50, 'Kwabena Owusu': 1 });
  });

  // The manager's 50 come first and are the ones he releases, so the 50 that stay are Esi's,
  // whether they came an hour later or ten days later.
  test.each([1, 240])('whoever puts theirs back answers for none that came %i hours after them', async (hours) => {
    await manager.push(...isolate(50));
    await pass(hours);
    const { deviceId } = await signInKeeper();
    await (await cloud.signIn('esi', 'adum', deviceId)).push(...isolate(50));
    await pass(1);
    await take(manager, 'release', 50);
    await pass(26 * 24);
    // In the case of 240 hours the manager's bags would have lain there for 36 days by now. That
    // nothing is lost shows that the release took his, while Esi's are too recent.
    expect(await lostBy()).toEqual({});
    await pass(12 * 24);
    // Esi's bags have now lain there for 38 days.
    expect(await lostBy()).toEqual({ 'Esi Quaye': 50 });
  });

  // Over 20 weeks the manager writes off 200 bags, four times what Esi has there. If a write-off
  // took the oldest bags whoever put them there, none of hers would be left.
  test.each([
    [5, 1],
    [10, 20],
  ])(
    'whoever writes off %i bags of their own each week, for %i weeks, takes none of a colleague',
    async (bags, weeks) => {
      await (await signInKeeper()).push(...isolate(50));
      for (let week = 0; week < weeks; week++) {
        await pass(24);
        await manager.push(...isolate(bags));
        await pass(3 * 24);
        await take(manager, 'write-off', bags, { reason_type: 'damage' });
        await pass(3 * 24);
      }
      await pass(31 * 24);
      // The manager's figure is what he wrote off, 5 or 200. Esi's 50 have lain there for more
      // than a month and are still whole.
      expect(await lostBy()).toEqual({ 'Esi Quaye': 50, 'Kwabena Owusu': bags * weeks });
    },
  );

  test.each([
    ['the same person', 'kwabena'],
    ['a colleague', 'esi'],
  ] as const)(
    'goods that are set aside each week, and that %s puts back two weeks later, are not lost',
    async (_, by) => {
      // Here by is the person who sets the goods aside. It is the manager who puts them back in
      // both cases.
      const { deviceId } = by === 'esi' ? await signInKeeper() : manager;
      for (let week = 0; week < 10; week++) {
        await (await cloud.signIn(by, 'adum', deviceId)).push(...isolate(5));
        await pass(1);
        // From the third week on, five go out for each five that come in, so ten remain at any
        // time. The stock in isolation is never empty, yet no bag lies there for long, provided
        // the oldest are taken to leave first.
        if (week >= 2) await take(manager, 'release', 5);
        await pass(7 * 24 - 1);
      }
      expect(await lost()).toBe(0);
    },
  );

  // The number is how many days the goods lie aside before they are written off. With 9, the next
  // week's three have joined them by then.
  test.each([
    ['the same week', 5],
    ['once those of the next have come', 9],
  ])('what is damaged each week is lost once, as it is written off %s', async (_, daysAside) => {
    for (let week = 0; week < 7; week++) {
      await manager.push(...isolate(3));
      await pass((daysAside % 7) * 24);
      // For 9 days the remainder is 2, so week 0 is skipped (2 < 9) and weeks 1 to 5 each write
      // off the three of the week before. For 5 days it is weeks 0 to 5. The last week writes off
      // nothing in either case.
      if (week < 6 && week * 7 + (daysAside % 7) >= daysAside)
        await take(manager, 'write-off', 3, { reason_type: 'damage' });
      await pass((7 - (daysAside % 7)) * 24);
    }
    // Six write-offs of three make 18, and five make 15. What is left in isolation came too
    // recently to be lost.
    expect(await lost()).toBe(daysAside < 7 ? 18 : 15);
  });

  test.each([
    [''],
    [', while others come in under the same reason', { reason: 'Isolated from floor (restock)' }],
    [', while others come in under the name of the release', { location_id: warehouse }],
  ])(
    'goods that are isolated before each count of their floor, and released after it, are lost%s',
    async (_, others?: JsonRecord) => {
      // Each stay in isolation lasts 12 days, which is no loss by itself. The loss lies in the
      // pattern: the goods are off the floor whenever it is counted.
      for (let month = 0; month < 11; month++) {
        const keeper = month ? await cloud.signIn('esi') : await signInKeeper();
        // These come onto the floor under a reason that reads like isolation. They are other goods
        // and must not be taken for those set aside.
        if (others?.reason) await keeper.push(movement(50, { adjustment_type: 'restock', ...others }));
        await keeper.push(...isolate(50));
        await pass(11 * 24);
        await count(floorId(manager.storeId));
        await pass(24);
        // The time is taken before the release, so what is entered with it is dated some seconds
        // earlier.
        const [till, timestamp] = [await cloud.signIn('esi'), ago(0.01)];
        const { isolation_adjustment: released } = await take(till, 'release', 50);
        const cause = { reference_type: 'manual', reference_id: released.id, timestamp };
        // These come to the warehouse under the id of the release, as if they were the released
        // goods. The real ones went back to the floor.
        if (others?.location_id) await till.push(movement(50, { adjustment_type: 'restock', ...others, ...cause }));
        // With the 11 days and the one above, a month of 30 days.
        await pass(18 * 24);
      }
      expect(await lost()).toBe(50);
    },
  );

  // The reference is made from the day, so two counts on one day share it and the second corrects
  // the first.
  const countAside = (till: TestTill, counted_quantity: number) =>
    till.push(
      movement(0, {
        adjustment_type: 'recount',
        reference_type: 'count',
        reference_id: `count ${ago(0).slice(0, 10)}`,
        location_id: isolationId(manager.storeId),
        metadata: { counted_quantity, counted_at: ago(0) },
      }),
    );

  // In both ways the goods seem to be gone for a moment and then to be new. Neither may start
  // their time in isolation over again.
  test.each<[string, (keeper: TestTill) => Promise<unknown>]>([
    [
      'counted as none, which is typed anew',
      async (keeper) => [await countAside(keeper, 0), await countAside(keeper, 50)],
    ],
    [
      'released and isolated anew',
      async (keeper) => [await take(keeper, 'release', 50), await keeper.push(...isolate(50))],
    ],
  ])('goods that stay there are lost though they are %s each month', async (_, renew) => {
    let keeper = await signInKeeper();
    await keeper.push(...isolate(50));
    // Twice 27 days make 54 in all, while the time since the last renewal alone would never be
    // long enough.
    for (let month = 0; month < 2; month++) {
      await pass(27 * 24);
      keeper = await cloud.signIn('esi', 'adum', keeper.deviceId);
      await renew(keeper);
    }
    // Read right after the second renewal, so the loss can only come from the time before it.
    expect(await lost()).toBe(50);
  });
});

test.each([
  ['and is put right after midnight has missed nothing', true, 0],
  ['has missed goods', false, 50],
])('a count of the last minutes of a day %s', async (_, isPutRight, expected) => {
  // Both entries carry the same id, which makes the second a correction of the first and not a
  // count of its own.
  const count_id = crypto.randomUUID();
  const [day, held] = [ago(0).slice(0, 10), await stock()];
  const type = (counted_quantity: number) =>
    manager.succeed('POST', '/inventory/adjust', {
      product_id: RICE,
      adjustment_type: 'recount',
      quantity_change: 0,
      reason: 'recount',
      metadata: { counted_quantity, counted_at: ago(0), count_id },
    });
  // If the clock starts at noon, this leads to 23:54, and the 0.3 hours below to 00:12 of the next
  // day.
  await pass(11.9);
  await type(held - 50);
  await pass(0.3);
  if (isPutRight) await type(held);
  // Asks for the first day alone. The correction falls outside of it, and still it has to undo the
  // loss.
  expect(await lost(`from=${day}&to=${day}`)).toBe(expected);
});

test.each([
  ['at once', 0],
  ['weeks later', 80],
])('goods that lie aside for weeks are lost once anybody can know, though a phone says so %s', async (_, days) => {
  const { deviceId } = await signInKeeper();
  // When the goods are said to have been set aside. In the second case the phone sends this 80
  // days later.
  const timestamp = ago(0);
  await pass(24 * days);
  await cashier.push(sale('before', 1), ofSale('before', -1));
  // The day on which the server gets the phone's entries, an hour back. Somebody may already have
  // read the reports up to then.
  const [read, keeper] = [ago(1).slice(0, 10), await cloud.signIn('esi', 'adum', deviceId)];
  const there = { location_id: isolationId(manager.storeId), reason: 'Isolated from floor (damage)' };
  await keeper.push(
    movement(-50, { adjustment_type: 'damage', reason: 'Floor removal (damage)', timestamp }),
    movement(50, { ...there, timestamp }),
  );
  await pass(24 * 40);
  // The period begins on the day the entries arrived. A loss dated by the phone's own time would
  // fall weeks before it, in a report that had been read without it.
  expect(await lost(`from=${read}&to=2099-01-01`)).toBe(50);
});

test('what was elsewhere at each count is lost by whoever has sent it there, though the manager sends a bag the same way', async () => {
  const { deviceId } = await signInKeeper();
  const places = [floorId(manager.storeId), warehouse];
  for (let turn = 0; turn < 16; turn++) {
    // Makes a copy that is turned round and leaves the list as it is, so even turns keep going the
    // same way.
    const [source_location_id, destination_location_id] = turn % 2 ? places.toReversed() : places;
    // Both send by the same route at the same time, and their shares differ only in who sent them.
    for (const [till, quantity] of [
      [await cloud.signIn('esi', 'adum', deviceId), 50],
      [manager, 1],
    ] as const) {
      const items = [{ product_id: RICE, quantity }];
      const { id } = await till.succeed('POST', '/transfers', { source_location_id, destination_location_id, items });
      for (const step of ['ship', 'receive']) await till.succeed('POST', `/transfers/${id}/${step}`);
    }
    await pass(1);
    // Counts the place that the goods have just left, so none of the 16 counts meets them.
    await count(String(source_location_id));
    await pass(14 * 24);
  }
  expect(await lostBy()).toEqual({ 'Esi Quaye': 50, 'Kwabena Owusu': 1 });
});

/**
 * Writes 6000 rows in one statement: 3000 parts of 0.01 that leave the floor, and 3000 that come
 * into isolation, by one person and at one time. That is 30 bags, with nothing missing between the
 * two sides.
 */
const SET_ASIDE = `INSERT INTO inventory_adjustments
    (id, product_id, store_id, location_id, adjustment_type, reason, quantity_change, adjusted_by, created_at)
  WITH RECURSIVE part(n) AS (VALUES (1) UNION ALL SELECT n + 1 FROM part WHERE n < 3000)
  SELECT value || n, '${RICE}', @store, iif(value = 'gone', @floor, @aside), iif(value = 'gone', 'damage', 'correction'),
    iif(value = 'gone', 'Floor removal (damage)', 'Isolated from floor (damage)'), iif(value = 'gone', -0.01, 0.01), @by, @at
  FROM part, json_each('["gone", "there"]')`;

test('the report of losses opens, though somebody has set goods aside in thousands of parts', async () => {
  const store = manager.storeId;
  const values = { store, floor: floorId(store), aside: isolationId(store), by: manager.userId, at: ago(0) };
  cloud.cloud.db.run(SET_ASIDE, values);
  // One bag is damaged on the floor, so the report has something to find among the thousands of
  // parts.
  await manager.push(movement(-1, { adjustment_type: 'damage' }));
  // Opening means both that the report answers in the time a test has and that it still matches
  // each part: only the single bag is lost.
  expect(await lost()).toBe(1);
});

test('what somebody has set aside on one day in many parts is one loss, once it has lain there for weeks', async () => {
  const aside = {
    reason: 'Isolated from floor (damage)',
    location_id: isolationId(manager.storeId),
    timestamp: ago(0),
  };
  const bag = () => movement(1, { ...aside, adjustment_type: 'received' });
  // The 500 entries share one time and one person, which is what makes them a single loss. The
  // manager's bag is of the same day but stays apart.
  await (await signInKeeper()).push(...Array.from({ length: 500 }, bag));
  await manager.push(bag());
  await pass(36 * 24);
  // One row of 500 and one of 1, not 501 rows. The default sort compares as text, which happens to
  // put 1 before 500.
  expect((await reportOf(RICE)).map(({ quantity }) => quantity).sort()).toEqual([1, 500]);
});

/** Each minute goods go to the warehouse or back, and one of two people counts the floor. */
const TO_AND_FRO = `INSERT INTO inventory_adjustments
    (id, product_id, store_id, location_id, adjustment_type, reference_type, reference_id, quantity_change, adjusted_by, created_at)
  WITH RECURSIVE minute(n) AS (VALUES (1) UNION ALL SELECT n + 1 FROM minute WHERE n < 20000)
  SELECT value || n, '${RICE}', @store, iif((value = 'gone') = n % 2 OR value = 'count', @floor, @there), 'transfer_out',
    iif(value = 'count', 'count', 'transfer'), iif(value = 'count', 'count ', 'way ') || n,
    CASE value WHEN 'gone' THEN -50 WHEN 'came' THEN 50 ELSE 0 END, iif(value <> 'count', @by, iif(n % 2, @one, @other)),
    strftime('%Y-%m-%dT%H:%M:%fZ', @at, '-' || (20000 - n) || ' minutes', iif(value = 'count', '+1 second', '+0 seconds'))
  FROM minute, json_each('["gone", "came", "count"]')`;

test('the report of losses opens, though two people have counted thousands of times between as many transfers', async () => {
  // At odd minutes the goods have just left the floor and the manager counts it a second later. At
  // even minutes they are back, and the cashier counts.
  const [store, people] = [manager.storeId, { by: 'keeper', one: manager.userId, other: cashier.userId }];
  const values = { store, floor: floorId(store), there: warehouse, at: ago(1), ...people };
  // Three rows for each of 20000 minutes make 60000 rows over not quite 14 days.
  cloud.cloud.db.run(TO_AND_FRO, values);
  await manager.push(movement(-1, { adjustment_type: 'damage' }));
  // The 50 bags that go to and fro are not lost, as the cashier's counts fall when they are on the
  // floor. What remains is the one damaged bag.
  expect(await lost()).toBe(1);
});
