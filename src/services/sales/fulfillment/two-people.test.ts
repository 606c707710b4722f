// Two people work on one order without a network. Whoever comes back first, what each of them did stands.
import { expect, test } from 'vitest';
import { getRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { HOUR_MS, nowIso } from '#lib/time.ts';
import { listOpenQueueItems } from '#services/outbox/queries.ts';
import { loadCashDrawer } from '#services/reports/till/cash-drawer.ts';
import { DEMO_PEOPLE, demoProductId } from '#tests/cloud.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import { voidSaleWithAccount } from '../cancellation/void-with-account.ts';
import { listWaitingRefunds } from '../money-back/waiting-refunds.ts';
import { paymentService } from '../payments/payment-service.ts';
import { assignTransaction } from '../transactions/assign-sale.ts';
import { confirmDeliveryDate, saveDeliveryFee, setDeliverySettlement } from './delivery/delivery-edits.ts';
import { detailsOf, readOrderRows } from './orders/order-rows.ts';
import { settleOutstandingSalePayment } from './settlement.ts';
import { writeSaleTransition } from './stages/transition.ts';
import { commitShortPick } from './stock/short-pick.ts';

const { db, storeId, cloud, sync, newDevice, layAside, setOnline } = useSyncedDevice();
const saleId = 'a1b2c3d4-0000-4000-8000-000000000001';
const { id: actorId } = DEMO_PEOPLE.kwabena;

/**
 * Each entry pairs a deed with the columns it must leave behind. The five deeds set five different
 * columns, so the results of two of them can be merged and expected together; a new deed that sets
 * one of the same columns would break that.
 */
const DEEDS: Record<string, [deed: () => Promise<unknown>, stands: Partial<Row<'sales'>>]> = {
  'the assignee': [() => assignTransaction(saleId, actorId), { cashier_id: actorId }],
  'the fee': [() => saveDeliveryFee(saleId, 1000), { shipping_cents: 1000 }],
  'the fee as collected': [
    () => setDeliverySettlement(saleId, 'store_collect', { markCollected: true }),
    { delivery_payment_status: 'collected' },
  ],
  'the stage': [
    () => writeSaleTransition({ saleId, storeId, actorId, stage: 'packed', push: { kind: 'outbox' } }),
    { fulfillment_status: 'packed' },
  ],
  'the cash': [() => settleOutstandingSalePayment({ saleId, storeId }), { buyer_payment_status: 'paid' }],
};

/**
 * Two at 3200 make the 6400 that is booked. The sale id is the same constant throughout, so a test
 * can book only one order, and the deeds above can name it without being told.
 */
async function bookOrder(method: 'cod' | 'cash'): Promise<void> {
  const line = { product_id: demoProductId('NP-101'), quantity: 2, unit_price_cents: 3200, subtotal_cents: 6400 };
  const metadata = {
    store_id: storeId,
    cashier_id: DEMO_PEOPLE.abena.id,
    customer_id: null,
    fulfillmentMode: 'deliver_later',
    subtotal_cents: 6400,
    tax_cents: 0,
    total_cents: 6400,
    cartItems: [line],
  };
  await paymentService.processPayment(loosePayment({ saleId, method, amount: 6400, currency: 'GHS', metadata }));
}

const names = Object.keys(DEEDS);

/** Each on a till of its own, neither of which has a network. Answers how to go on with the one and the other. */
async function doApart(deeds: (() => Promise<unknown>)[], takeUpOther: () => Promise<unknown>) {
  // The first deed is done on the device at hand, which is then laid aside, and the second on the
  // one that takeUpOther brings up. Nothing is synced in between, so the second is done without
  // knowledge of the first. The two functions come back in the order of the deeds.
  await deeds[0]!();
  const takeUpFirst = layAside();
  await takeUpOther();
  setOnline(false);
  await deeds[1]!();
  return [takeUpFirst, layAside()] as const;
}

// Five deeds give twenty ordered pairs, since a deed is not paired with itself.
test.each(names.flatMap((first) => names.filter((second) => second !== first).map((second) => [first, second])))(
  '%s, then %s',
  async (first, second) => {
    await bookOrder('cod');
    await saveDeliveryFee(saleId, 1500);
    await sync();
    const takeUpFirst = layAside();
    await newDevice('kwabena');
    setOnline(false);
    // The second deed is done before the first one. First and second say who reaches the cloud
    // first, not who acted first, so the later action is already in the cloud when the earlier one
    // arrives and must not be undone by it.
    await DEEDS[second!]![0]();
    const takeUpSecond = layAside();

    await takeUpFirst();
    setOnline(false);
    await DEEDS[first!]![0]();
    setOnline(true);
    await sync();
    const takeUpFirstAgain = layAside();
    await takeUpSecond();
    await sync();
    const both = { ...DEEDS[first!]![1], ...DEEDS[second!]![1] };
    expect(await getRow('sales', saleId)).toMatchObject(both);
    expect(await cloud.row('sales', saleId)).toMatchObject(both);
    // The first device synced before the second one did, so it has to be taken up once more to
    // pull the other's deed beside its own.
    await takeUpFirstAgain();
    await sync();
    expect(await getRow('sales', saleId)).toMatchObject(both);
  },
);

// The columns are the new fee, the expected status and the order of the two deeds, where 0 is the
// change of fee and 1 the collecting. The ₵15.00 that were collected fall short of 2500, which
// leaves the fee unpaid, and cover 1000, which leaves it collected, whichever deed came first.
test.each([
  ['raised, and then', 2500, 'unpaid', [0, 1]],
  ['lowered, and then', 1000, 'collected', [0, 1]],
  ['raised after it was', 2500, 'unpaid', [1, 0]],
  ['lowered after it was', 1000, 'collected', [1, 0]],
])('who collects ₵15.00 for a delivery has just that: the fee is %s collected', async (_, fee, status, order) => {
  await bookOrder('cod');
  await saveDeliveryFee(saleId, 1500);
  await sync();
  const deeds = [
    () => saveDeliveryFee(saleId, fee),
    () => setDeliverySettlement(saleId, 'store_collect', { markCollected: true }),
  ];
  for (const takeUp of await doApart(
    order.map((at) => deeds[at]!),
    () => newDevice('kwabena'),
  )) {
    await takeUp();
    setOnline(true);
    await sync();
  }
  // Grouping by maker shows that the money came from one person. Had the change of fee also moved
  // money on the other device, under its own maker, a second row would appear.
  const fees = "SELECT sum(cents) AS cents FROM money_movements WHERE place = 'fees' GROUP BY made_by";
  expect(cloud.cloud.db.all(fees)).toEqual([{ cents: 1500 }]);
  expect(await cloud.row('sales', saleId)).toMatchObject({ shipping_cents: fee, delivery_payment_status: status });
});

// The drawer gets 1500, gives back 500 and takes 1000 more, which makes 2000 in all four cases.
// The status follows the fee that was set last: 2500 is more than 2000 and stays unpaid, 1000 is
// covered. Which device the cloud hears first must make no difference.
test.each([
  { first: 'lowered', heard: 'first', status: 'unpaid' },
  { first: 'lowered', heard: 'last', status: 'unpaid' },
  { first: 'raised', heard: 'first', status: 'collected' },
  { first: 'raised', heard: 'last', status: 'collected' },
])(
  'one hands back ₵5.00 of a delivery fee, another is paid ₵10.00 more: it is $first first, which is heard $heard',
  async ({ first, heard, status }) => {
    await bookOrder('cod');
    await saveDeliveryFee(saleId, 1500);
    const collect = () => setDeliverySettlement(saleId, 'store_collect', { markCollected: true });
    await collect();
    await sync();
    const deeds = [() => saveDeliveryFee(saleId, 1000), () => saveDeliveryFee(saleId, 2500).then(collect)];
    // Two things are turned round separately: here who acts first, and below which device goes
    // online first.
    if (first === 'raised') deeds.reverse();
    const devices = [...(await doApart(deeds, () => newDevice('kwabena')))];
    if (heard === 'last') devices.reverse();
    for (const takeUp of devices) {
      await takeUp();
      setOnline(true);
      await sync();
    }
    const fees = "SELECT sum(cents) AS cents FROM money_movements WHERE place = 'fees'";
    expect(cloud.cloud.db.all(fees)).toEqual([{ cents: 2000 }]);
    expect(await cloud.row('sales', saleId)).toMatchObject({ delivery_payment_status: status });
  },
);

test.each(['packs', 'pays'])(
  'one pays an order, another packs it short: somebody must pay back what was missing, whoever %s first',
  async (first) => {
    await bookOrder('cod');
    await sync();
    const takeUpOther = layAside();
    await newDevice('kwabena');
    setOnline(false);
    const item = await db.first<{ id: string }>('SELECT id FROM sale_items WHERE sale_id = ?', [saleId]);
    const lines = [{ itemId: item!.id, fulfilledSelectedQuantity: 1 }];
    // One of the two items is missing, so a customer who paid 6400 is due 3200. The payer does not
    // know of the shortage and the packer does not know of the payment, so neither till could work
    // out the refund alone.
    const deeds = [
      () => commitShortPick({ saleId, storeId, actorId, lines, isMarketplace: false, online: false }),
      () => settleOutstandingSalePayment({ saleId, storeId }),
    ];
    if (first === 'pays') deeds.reverse();
    const [takeUpFirst, takeUpSecond] = await doApart(deeds, takeUpOther);
    for (const takeUp of [takeUpFirst, takeUpSecond]) {
      await takeUp();
      await sync();
    }
    await cloud.advanceClock(HOUR_MS);
    await (await cloud.signIn('kwabena')).push();
    await sync();
    expect(await listWaitingRefunds(storeId)).toMatchObject([{ saleId, cents: 3200 }]);
    const [day] = nowIso().split('T');
    // The refund is still waiting to be decided, so the full 6400 lies in the drawer.
    expect((await loadCashDrawer(storeId, day!, day!, 'UTC')).totalCents).toBe(6400);
  },
);

test('of two fees, dates and assignees the later ones stand, also at the till that comes back with older ones', async () => {
  await bookOrder('cod');
  await sync();
  const change = async (cents: number, day: string, assignee: string) => {
    await saveDeliveryFee(saleId, cents);
    await confirmDeliveryDate(saleId, day, actorId);
    await assignTransaction(saleId, assignee);
  };
  const shown = async () => {
    const rows = await readOrderRows(saleId);
    const { shippingCents, expectedDeliveryAt, confirmedDeliveryAt, assignedTo } = detailsOf(rows);
    const { shipping_cents, cashier_id } = rows.sale!;
    return { shippingCents, expectedDeliveryAt, confirmedDeliveryAt, assignedTo, shipping_cents, cashier_id };
  };
  const takeUpFirst = layAside();
  await newDevice('kwabena');
  setOnline(false);
  // These are the older edits, made on the second device, but they go up after the newer ones. If
  // the order of arrival decided, the fee of 1500 would replace the 2500 when this device syncs.
  await change(1500, '2099-05-01', actorId);
  const takeUpSecond = layAside();
  await takeUpFirst();
  await change(2500, '2099-05-04', DEMO_PEOPLE.akosua.id);
  await sync();
  const newer = await shown();
  expect(newer).toMatchObject({ shipping_cents: 2500, cashier_id: DEMO_PEOPLE.akosua.id });
  await takeUpSecond();
  await sync();
  expect(await shown()).toEqual(newer);
});

test.each(['assigned', 'voided'])('one assigns an order, another voids it: first comes what was %s', async (first) => {
  await bookOrder('cash');
  await sync();
  const takeUpOther = layAside();
  await newDevice('kwabena');
  setOnline(false);
  const deeds = [() => assignTransaction(saleId, actorId), () => voidSaleWithAccount(saleId)];
  if (first === 'voided') deeds.reverse();
  const [takeUpFirst, takeUpSecond] = await doApart(deeds, takeUpOther);

  // An assignment made before the void stands. One made after it, on a till that had not heard of
  // the void, is dropped, and the sale stays with the person who booked it.
  const cashier_id = first === 'assigned' ? actorId : DEMO_PEOPLE.abena.id;
  // The first device is taken up a second time because the other one had not synced when it was
  // last online. Without that round the till checked below would not know the second deed.
  for (const takeUp of [takeUpFirst, takeUpSecond, takeUpFirst]) {
    await takeUp();
    setOnline(true);
    await sync();
    await sync();
  }
  for (const table of ['sales', 'transactions'] as const) {
    expect(await cloud.row(table, saleId)).toMatchObject({ cashier_id });
    expect(await getRow(table, saleId)).toMatchObject({ cashier_id });
  }
  await takeUpSecond();
  expect(await getRow('sales', saleId)).toMatchObject({ cashier_id, lifecycle_status: 'voided' });
  await expect(assignTransaction(saleId, DEMO_PEOPLE.yaw.id)).rejects.toThrow('This order was cancelled.');
});

test('what one person did to an order without a network goes up as one change', async () => {
  await bookOrder('cash');
  await sync();
  setOnline(false);
  await saveDeliveryFee(saleId, 2500);
  for (const stage of ['packed', 'shipped', 'delivered'] as const)
    await writeSaleTransition({ saleId, storeId, actorId, stage, push: { kind: 'outbox' } });
  // Four writes to the sale, the fee and three stages, leave a single open sales item in the
  // queue, beside one for the stock.
  const unsent = await listOpenQueueItems();
  expect(unsent.map((row) => row.entity_type).sort()).toEqual(['inventory', 'sales']);
  setOnline(true);
  await sync();
  expect(await cloud.row('sales', saleId)).toMatchObject({ shipping_cents: 2500, fulfillment_status: 'delivered' });
});
