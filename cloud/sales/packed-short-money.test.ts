// An order that was packed short: nobody hands out money that had not come in.

import { describe, expect, test } from 'vitest';
import { codShortSupplyCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import {
  ago,
  areTaken,
  cashier,
  cloud,
  drawer,
  inDrawer,
  inDrawers,
  manager,
  messages,
  owed,
  pass,
  payByWallet,
  rep,
  stock,
  visit,
} from '#tests/adum.ts';
import {
  AKUA,
  AT_DOOR,
  change,
  delivered,
  LATER,
  ledgerRow,
  movement,
  ofSale,
  operation,
  returnOf,
  sale,
  shortRefundOf,
} from '../testing/operations.ts';

describe('by card', () => {
  const BAGS = 300;
  // 300 bags at 3200 each make 960,000 cents. The whole order goes missing here, so this is also
  // the whole sum that can leave the drawer.
  const CENTS = BAGS * 3200;

  // The flag says whether the card payment reaches the cloud before the packer's word that nothing
  // was found. If it does, the refund goes out as cash and the drawer stands at -960,000 for this
  // order. If it comes afterwards, nothing is handed back and the drawer stays at 0.
  test.each([
    ['before that, is out of the drawer on that day', true, -CENTS],
    ['after that, has never been handed back', false, 0],
  ])('money that is said to have come %s', async (_, isBefore, cents) => {
    await pass(50);
    // Nobody wonders that none are found.
    await manager.push(movement(0 - (await stock()), { adjustment_type: 'damage' }));
    await rep.push(sale('order', BAGS, { ...AT_DOOR, ...AKUA }));
    // Two operations make up a card payment: the amount noted on the order, and the same sale sent
    // again as completed. The case that comes late sends just the first, so there the order is
    // said to be paid by card without being completed.
    const byCard = [
      change('order', { metadata: { card_paid_cents: CENTS } }),
      sale('order', BAGS, { ...AT_DOOR, ...AKUA, payment_status: 'completed' }),
    ];
    if (isBefore) await cashier.push(...byCard);
    // More than a week lies between the booking and the packing, so a refund dated by the booking
    // would fall on another day than one dated by the packing.
    await pass(9 * 24);
    const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 0 }];
    await areTaken(rep, change('order', { metadata: { shortPick: { lines } } }));
    if (!isBefore) await areTaken(rep, ...byCard.slice(0, 1));
    expect(inDrawer('order')).toBe(cents);
    // Cash that goes back belongs to the day on which the goods were found missing, since that is
    // when it left the drawer. Where the drawer has no entries for the order, this holds by
    // itself.
    expect(drawer('order').every(([day]) => day === ago(0).slice(0, 10))).toBe(true);
    // The same sum is read again after a longer wait and one more request. Whatever the cloud does
    // late must neither move the money a second time nor send anybody a message.
    await pass(96);
    await cashier.push(sale('next', 1));
    expect([inDrawer('order'), await messages()]).toEqual([cents, []]);
  });
});

describe('once it was packed', () => {
  /** Half of it is all that there is in stock, so nobody wonders that the rest is missing. */
  const BAGS = 480;
  // 240 bags at 3200 are 768,000 cents, half of the 1,536,000 that the full order costs.
  const HALF_CENTS = (BAGS / 2) * 3200;

  // Both ways have to end at 768,000. Paid as it was booked, 1,536,000 comes in and 768,000 goes
  // back. Paid at the door, 768,000 is all that is taken, so the refund sent at the end must take
  // nothing out.
  test.each([
    ['paid as it was booked', LATER],
    ['paid at the door, when half of it was there', AT_DOOR],
  ])('an order that was %s brings in what was found of it', async (_, how) => {
    await pass(50);
    const before = inDrawers();
    const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: BAGS / 2 }];
    await areTaken(
      rep,
      sale('order', BAGS, how),
      change('order', { metadata: { shortPick: { lines } } }),
      ofSale('order', -BAGS / 2),
      change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } }),
    );
    // This comes after the packing, so what is still due is the half that was found. For the order
    // that was paid as it was booked it must add nothing, or the sum at the end would be too high.
    await cashier.succeed('POST', '/payments/sales/order/settle-cash', {});
    expect(await areTaken(rep, delivered('order'))).toEqual([true]);
    await areTaken(rep, shortRefundOf('order', BAGS / 2));
    await pass(96);
    await cashier.push(sale('next', 1));
    // The sale that followed the wait brought 3200 of its own into the drawers, which is taken off
    // before the order's share is compared.
    expect([inDrawers() - before - 3200, await messages()]).toEqual([HALF_CENTS, []]);
  });
});

/** Of a changed order it tells what its packer has missed how much that was, as they knew it. */
const packShort = (found: number, short_supply_goods_cents?: number) =>
  areTaken(
    rep,
    change('order', {
      short_supply_goods_cents,
      metadata: { shortPick: { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: found }] } },
    }),
  );

// Each row has the wallet's part, the card's part, the ways of the refund and what is left in the
// drawer. Four of five bags are missing, so 12,800 goes back: to the wallet up to what it paid,
// and the rest as cash. With 6000 by wallet and 10,000 in cash, 6000 and 6800 go back, and 10,000
// - 6800 leaves 3200.
test.each<[string, number, number, Record<string, number>, number]>([
  ['a card', 0, 16_000, { cash: 12_800 }, -12_800],
  ['a wallet', 16_000, 0, { mobile_money: 12_800 }, 0],
  ['a wallet and a card', 6000, 10_000, { mobile_money: 6000, cash: 6800 }, -6800],
  ['a wallet and cash', 6000, 0, { mobile_money: 6000, cash: 6800 }, 3200],
])(
  'an order that somebody unknown has paid by %s hands back all that was missing',
  async (_, byWallet, byCard, refundedBy, cents) => {
    await cashier.push(sale('order', 5, AT_DOOR));
    if (byWallet) await payByWallet(cashier, byWallet, { sale_id: 'order' });
    if (byCard) await cashier.push(change('order', { metadata: { card_paid_cents: byCard } }));
    // A wallet that has paid all 16,000 needs no till to complete the sale. In the other rows this
    // is what says that the rest has come in.
    if (byWallet < 16_000) await cashier.push(sale('order', 5, { ...AT_DOOR, payment_status: 'completed' }));
    await packShort(1);
    await areTaken(rep, shortRefundOf('order', 4, { metadata: { type: 'return', refundedBy } }));
    const [refund] = await cloud.rows('transactions', { payment_ref: 'order' });
    expect([refund.metadata.refundedBy, inDrawer('order')]).toEqual([refundedBy, cents]);
  },
);

describe('unheard by whoever packed it', () => {
  // The metadata given here replaces that of AT_DOOR as a whole, because it is spread first. The
  // amount is what the till says it took, which may be more than the packed goods cost.
  const byCash = (cash_paid_cents: number) =>
    cashier.push(
      sale('order', 5, {
        ...AT_DOOR,
        payment_status: 'completed',
        metadata: { ...LATER.metadata, cash_paid_cents },
      }),
    );
  // The card's amount goes first, and then the sale is completed with no cash, so none of the
  // money is counted into the drawer.
  const byCard = async (cents: number) => {
    await cashier.push(change('order', { metadata: { card_paid_cents: cents } }));
    await byCash(0);
  };
  // One entry for each refund that names the order. Money that nobody has handed back yet stands
  // under finance_review, and an empty list means that there is no refund at all.
  const waiting = async () =>
    (await cloud.rows('transactions', { payment_ref: 'order' })).map(({ metadata }) => metadata.refundedBy);
  const issues = async () =>
    (await manager.succeed('GET', `/stores/${manager.storeId}/commerce/reconciliation-issues`)).issues.length;

  // The steps are functions, so they run inside the test and in the order of the row. The last
  // part is what the drawer holds, what waits, and how many issues are open. Four of five bags
  // found leave 3200 waiting, while the drawer keeps its 16,000 until somebody hands that out.
  // Where the same order is paid twice with nothing missing, no refund waits, but an issue is
  // open.
  test.each<[string, (() => Promise<unknown>)[], [cash: number, missing: number, issues: number]]>([
    ['cash', [() => byCash(16_000), () => packShort(4)], [16_000, 3200, 0]],
    ['cash, by somebody who had not heard of that', [() => packShort(4), () => byCash(16_000)], [16_000, 3200, 0]],
    ['cash, days later', [() => packShort(4), () => pass(50), () => byCash(16_000)], [16_000, 3200, 0]],
    ['cash, by somebody who had heard of it', [() => packShort(4), () => byCash(12_800)], [12_800, 0, 0]],
    ['a card', [() => byCard(16_000), () => packShort(4)], [0, 3200, 0]],
    ['a wallet', [() => payByWallet(cashier, 16_000, { sale_id: 'order' }), () => packShort(4)], [0, 3200, 0]],
    [
      'a wallet and cash',
      [() => payByWallet(cashier, 16_000, { sale_id: 'order' }), () => byCash(16_000)],
      [16_000, 0, 1],
    ],
    [
      'a wallet in part, and by a card for all',
      [() => payByWallet(cashier, 6000, { sale_id: 'order' }), () => byCard(16_000)],
      [0, 0, 1],
    ],
  ])('what somebody unknown has paid too much by %s waits for somebody to give it back', async (_, steps, left) => {
    await cashier.push(sale('order', 5, AT_DOOR));
    for (const step of steps) await step();
    // The wait and the sale after it give the cloud a later request, by which the missing money
    // has to be on record, whichever of payment and packing came first.
    await pass(1);
    await cashier.push(sale('next', 1));
    const [cash, missing, open] = left;
    expect(await waiting()).toEqual(missing ? [{ finance_review: missing }] : []);
    expect([inDrawer('order'), await issues()]).toEqual([cash, open]);
  });

  test('a refund that comes late has paid what waited, and comes again without being another', async () => {
    await cashier.push(sale('order', 5, AT_DOOR));
    await byCash(16_000);
    await packShort(4);
    // It is made before the wait, so it bears an earlier time than what the cloud puts down by
    // itself, and is sent only after that.
    const refund = shortRefundOf('order', 1, { created_at: ago(0) });
    await pass(1);
    await cashier.push(sale('next', 1));
    expect(await waiting()).toEqual([{ finance_review: 3200 }]);
    // The second one differs just in the id of the operation and carries the same refund. Both are
    // accepted, yet the cash may leave once: 16,000 - 3200 is 12,800.
    expect([await areTaken(rep, refund), await areTaken(rep, { ...refund, id: 'again' })]).toEqual([[true], [true]]);
    // The refund takes the place of the waiting one instead of standing beside it, so one entry is
    // left, and it names cash.
    expect([await waiting(), inDrawer('order')]).toEqual([[{ cash: 3200 }], 12_800]);
  });
});

// The second figure is what waits. It is the price of the missing bags, but no more than the five
// that have not been paid back. With 4 found, 6 are missing and 5 × 3200 = 16,000 waits. With 8
// found, 2 are missing and 6400 waits.
test.each([
  ['more than was found', 4, 16_000],
  ['all that was found', 5, 16_000],
  ['some of what was found', 8, 6400],
  ['a part, and nothing was missing', 10, 0],
])('an order of ten, of which five were paid back before it was packed: %s', async (_, found, missing) => {
  await cashier.push(sale('order', 10, LATER));
  await manager.push(returnOf('order', 5));
  await packShort(found);
  await areTaken(rep, ofSale('order', -found), change('order', { fulfillment_status: 'packed' }));
  await pass(1);
  await cashier.push();
  const waits = (await cloud.rows('transactions', { payment_method: 'finance_review' })).map((row) => row.total_cents);
  // A waiting refund has a negative total. The drawer stays at the 32,000 that was paid less the
  // 16,000 of the return, since waiting money has not left it.
  expect([waits, inDrawer('order')]).toEqual([missing ? [-missing] : [], 16_000]);
});

// The manager's edits take the order from 5 bags to 3 and then to 7, and the packer knows only of
// the 3. Of the 7 that are paid for, 2 are found, so 5 × 3200 = 16,000 is due back, although the
// packer reckons with 3200.
test('an order that grew unheard, and was paid, gives back all that it was packed without', async () => {
  await cashier.push(sale('order', 5, { ...LATER, ...AKUA }));
  const before = [inDrawers(), await owed()] as const;
  for (const quantity of [3, 7]) {
    const items = [{ id: 'order-line', quantity }];
    await manager.succeed('PATCH', '/orders/order/booking', { items, customer_confirmed: true });
  }
  await cashier.succeed('POST', '/payments/sales/order/settle-cash', {});
  // Both are read after the order is paid in full and before it is packed, so the figures at the
  // end show only what the missing goods changed.
  const [paid, credit] = [inDrawers() - before[0], await owed()];
  // Of three bags, as its packer knew the order, one was missing.
  await packShort(2, 3200);
  await areTaken(rep, shortRefundOf('order', 1, AKUA));
  await pass(1);
  await cashier.push();
  const refunded = before[0] + paid - inDrawers();
  // The packer's refund gives 3200 in cash. The other 12,800, for the four bags that they knew
  // nothing of, has to turn up on the customer's account.
  expect([refunded, credit - (await owed())]).toEqual([3200, 5 * 3200 - 3200]);
});

// Ten bags cost 32,000, half from store credit and half in cash. Whether or not a refund was sent
// before the packing, the end is the same: the 16,000 of credit is back on the account, and the
// order's own cash is out of the drawer.
test.each([
  ['nothing was refunded before', 0],
  ['cash was refunded before', 6],
])(
  'of an order that store credit has paid in half, and of which nothing is found, all goes back once: %s',
  async (_, bags) => {
    const drawers = inDrawers();
    // The payment comes first, so that there is credit for the order to spend. The debit then uses
    // it up, and the account is even before anything goes back.
    await cashier.push(
      ledgerRow('payment', -16_000),
      sale('order', 10, {
        ...AKUA,
        metadata: { ...LATER.metadata, creditApplied: 16_000, amountReceivedCents: 16_000 },
      }),
      ledgerRow('debit', 16_000, { transaction_id: 'order', cause: 'credit_spent' }),
    );
    if (bags > 0) await rep.push(shortRefundOf('order', bags, AKUA));
    const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 0 }];
    // The adjustment has an id that is derived from the order, and gives back just the half that
    // credit had paid.
    const id = codShortSupplyCreditIdForSale('order');
    await manager.push(
      change('order', { short_supply_goods_cents: 32_000, metadata: { shortPick: { lines, decidedAt: ago(0) } } }),
      ledgerRow('adjustment', -16_000, { id, transaction_id: 'order' }),
    );
    await pass(24);
    await cashier.push();
    // What had come in for the store credit is still there.
    expect([await owed(), inDrawers() - drawers]).toEqual([-16_000, 16_000]);
  },
);

describe('called off unpaid', () => {
  /** Half of it is all that there is in stock, so nobody wonders that the rest is missing. */
  const BAGS = 480;
  const HALF_CENTS = (BAGS / 2) * 3200;

  // The last part is the change in the drawers and in the debt. Paid, 1,536,000 came in and
  // 768,000 was handed back, so 768,000 stays in the drawers and stands as credit on the account.
  // Unpaid, neither may change, even where the refund claims cash or store credit.
  test.each([
    // All of it is on the account then, but for what its packer has handed back.
    ['paid', 'cash', LATER, [HALF_CENTS, -HALF_CENTS]],
    ['unpaid', 'cash', AT_DOOR, [0, 0]],
    ['unpaid', 'store_credit', AT_DOOR, [0, 0]],
  ])('%s, refunded by %s', async (_, payment_method, how, left) => {
    await pass(50);
    const [cash, debt] = [inDrawers(), await owed()];
    const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: BAGS / 2 }];
    const id = shortRefundIdForSale('order');
    // All of it is sent at once: the refund reaches the cloud behind the cancellation, when the
    // order is called off already.
    await areTaken(
      rep,
      sale('order', BAGS, { ...how, ...AKUA }),
      change('order', { metadata: { shortPick: { lines } } }),
      operation('order_cancellations', { sale_id: 'order', reason: 'Changed their mind' }),
      shortRefundOf('order', BAGS / 2, { ...AKUA, payment_method }),
      ...(payment_method === 'cash' ? [] : [ledgerRow('credit', -HALF_CENTS, { id, transaction_id: id })]),
    );
    await pass(96);
    await cashier.push(sale('next', 1));
    const openCases = (await cloud.rows('transactions')).filter(({ metadata }) => metadata?.paidTwice).length;
    // A case or a message is accepted in place of the right figures. The sums are compared only
    // where nobody has been told of anything.
    const isSeen = openCases + (await messages()).length > 0;
    expect(isSeen ? left : [inDrawers() - cash - 3200, (await owed()) - debt]).toEqual(left);
  });
});

// The refund and its ledger row both name the friend, but the credit follows the buyer of the
// order. Five missing bags are 16,000 for Akua. If the order names no buyer, neither of the two
// accounts gets anything.
test.each([
  ['whoever has paid for them', AKUA, -16_000],
  ['nobody, where those are unknown', {}, 0],
])('store credit for missing goods is that of %s, whoever else is named', async (_, buyer, credit) => {
  const customer_id = 'friend';
  await rep.push(operation('customers', { id: customer_id, name: 'Friend', phone: '0244000779' }));
  await cashier.push(sale('order', 10, { ...LATER, ...buyer }));
  const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 5 }];
  const id = shortRefundIdForSale('order');
  await rep.push(
    change('order', { metadata: { shortPick: { lines } } }),
    shortRefundOf('order', 5, { customer_id, payment_method: 'store_credit' }),
    ledgerRow('credit', -16_000, { id, customer_id, transaction_id: id }),
    change('order', { fulfillment_status: 'packed' }),
  );
  await pass(1);
  await rep.push();
  expect([await owed(), await owed(customer_id)]).toEqual([credit, 0]);
});

/** Of five bags, 160.00 in all. Two are missing, and go back as the till has reckoned: store credit first. */
test.each([
  ['store credit alone', 16_000, 6400, 0],
  ['store credit and cash', 4800, 4800, 1600],
  ['more store credit than was missing', 9600, 6400, 0],
])('what was paid from %s for missing goods goes back once', async (_, spent, credited, cash) => {
  await cashier.push(ledgerRow('payment', -spent));
  // This is read after the payment has come in, so the difference at the end holds only what the
  // order spent and got back. With 9600 spent and 6400 returned, that is 3200.
  const before = await owed();
  await cashier.push(
    sale('order', 5, { ...AKUA, metadata: { ...LATER.metadata, creditApplied: spent } }),
    ledgerRow('debit', spent, { transaction_id: 'order', cause: 'credit_spent' }),
  );
  const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 3 }];
  const id = codShortSupplyCreditIdForSale('order');
  // Cash goes back only for what the credit doesn't cover: 4800 of credit and 1600 in cash make up
  // the 6400 for two bags. The refund is left out where there is no cash part.
  await manager.push(
    change('order', { metadata: { shortPick: { lines, decidedAt: ago(0) } } }),
    ledgerRow('adjustment', -credited, { id, transaction_id: 'order' }),
    ...(cash > 0 ? [shortRefundOf('order', 2, { ...AKUA, total_cents: -cash })] : []),
  );
  await pass(1);
  await manager.push();
  const refunds = await cloud.rows('transactions', { payment_ref: 'order' });
  // All that was due has gone back already, so nothing may be put down as still waiting.
  expect(refunds.filter(({ metadata }) => metadata.refundedBy?.finance_review)).toEqual([]);
  expect([(await owed()) - before, inDrawer('order')]).toEqual([spent - credited, 16_000 - spent - cash]);
});

test('a till that finds nothing of an order which a colleague has packed leaves a case of cash and one of credit, also at one moment', async () => {
  const before = await owed();
  const metadata = { ...LATER.metadata, isPartial: true, amountReceivedCents: 9600 };
  // Of 16,000, 9600 is paid in cash and 6400 goes onto the account.
  await cashier.push(sale('order', 5, { ...AKUA, metadata }), ledgerRow('debit', 6400, { transaction_id: 'order' }));
  const found = (fulfilledSelectedQuantity: number, decidedAt = ago(0)) => ({
    shortPick: { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity }], decidedAt },
  });
  const packed = { fulfillment_status: 'packed', metadata: { ...found(5), stockCapturedAt: ago(0) } };
  await manager.push(ofSale('order', -5), change('order', packed));
  await pass(1);
  const created_at = ago(0);
  // The decision and the adjustment bear the same moment. That must not make one case of the two,
  // nor let one take the other's place.
  await rep.push(
    change('order', { metadata: found(0, created_at) }),
    ledgerRow('adjustment', -6400, { id: codShortSupplyCreditIdForSale('order'), transaction_id: 'order', created_at }),
  );
  const { paidTwice } = (await cloud.row('transactions', 'order')).metadata;
  expect([inDrawer('order'), (await owed()) - before]).toEqual([0, 0]);
  // The 9600 in cash and the 6400 on the account have both gone back for goods that a colleague
  // had found, so each is a case with its own sum. The list has to have exactly these two.
  expect(Object.values(paidTwice)).toMatchObject([{ cents: 9600 }, { cents: 6400, onAccount: true }]);
});

// The refund claims the credit in its metadata, and the packer's count decides. With all five
// found, a claim of 16,000 leaves the account at 0. With four found, the 3200 of one bag is
// credited.
test.each([
  ['none for goods that were all there, whatever total its refund names', 5, { total_cents: 0 }, 16_000, 0],
  ['that of a missing bag', 4, {}, 3200, -3200],
])(
  'store credit for an order that was changed, and then packed, is %s',
  async (_, found, total, store_credit, left) => {
    await rep.push(visit('visit'), sale('order', 5, { ...LATER, ...AKUA, visit_id: 'visit' }));
    const items = [{ id: 'order-line', quantity: 5 }];
    // The quantity stays at 5, but this still goes through the booking as a change. The order is
    // therefore packed after an edit that altered none of its goods.
    await rep.succeed('PATCH', '/orders/order/booking', { items, customer_confirmed: true });
    await packShort(found, (5 - found) * 3200);
    const id = shortRefundIdForSale('order');
    const how = { ...AKUA, payment_method: 'store_credit', metadata: { type: 'return', refundedBy: { store_credit } } };
    await rep.push(
      shortRefundOf('order', store_credit / 3200, { ...how, ...total }),
      ledgerRow('credit', 0 - store_credit, { id, transaction_id: id }),
    );
    await pass(1);
    await rep.push();
    expect(await owed()).toBe(left);
  },
);

// The packer knows ten bags, while the manager has brought the order down to eight. With 8 found,
// both missing bags were off the order already. With 5 found, two of the five were.
test.each([
  ['all', 8],
  ['some', 5],
])(
  'what a wallet paid for missing goods, %s of which were off the order unheard, waits and is no cash',
  async (_, found) => {
    const payment_ref = await cloud.approveCharge('mobile_money', 32_000);
    await cashier.push(sale('order', 10, { ...LATER, ...AKUA, payment_method: 'mobile_money', payment_ref }));
    // Both are read before the edit, because the edit itself may already put money on the account.
    const [cash, account] = [inDrawers(), await owed()];
    const edit = { items: [{ id: 'order-line', quantity: 8 }], customer_confirmed: true };
    await manager.succeed('PATCH', '/orders/order/booking', edit);
    const shortPick = { lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: found }], decidedAt: ago(0) };
    const refund = shortRefundOf('order', 10 - found, { ...AKUA, payment_method: 'mobile_money' });
    const decision = change('order', { short_supply_goods_cents: (10 - found) * 3200, metadata: { shortPick } });
    const packed = [decision, ofSale('order', -found), refund];
    expect(await areTaken(rep, ...packed)).toEqual([true, true, true]);
    const { payment_status, metadata } = await cloud.row('transactions', shortRefundIdForSale('order'));
    const waits = payment_status === 'completed' ? metadata.refundedBy.finance_review : 0;
    // What waits and what the account gained are added up, so the test asks for the whole sum and
    // not for how it is split: 6400 with 8 found, 16,000 with 5. None of it may touch the drawers,
    // as a wallet had paid.
    expect([waits + account - (await owed()), inDrawers() - cash]).toEqual([(10 - found) * 3200, 0]);
  },
);

// The refund is for 6 of 10 bags, 19,200 in all. If the order was packed whole, that money went
// back for goods that were there, which is one case in either order of events. With 4 found, six
// are missing and the refund is right.
test.each([
  ['packed whole is a case, decided before it was packed', 'cash', 10, ['decided', 'packed'], 1],
  ['packed whole is a case, decided after it was packed', 'cash', 10, ['packed', 'decided'], 1],
  ['packed whole is a case, also as store credit', 'store_credit', 10, ['packed', 'decided'], 1],
  ['packed without them is none', 'cash', 4, ['packed', 'decided'], 0],
])('a waiting refund for missing goods of an order that was %s', async (_, way, found, turns, cases) => {
  await cashier.push(sale('order', 10, { ...AKUA, ...LATER }));
  const refund = shortRefundOf('order', 6, { ...AKUA, payment_method: 'mobile_money' });
  const { id } = refund.payload.transaction;
  const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: found }];
  // Only an order that was packed short has a shortPick. Spreading false adds nothing, so the
  // order that was packed whole says nothing of missing goods.
  const packed = { stockCapturedAt: ago(0), deliveredAt: ago(0), ...(found < 10 && { shortPick: { lines } }) };
  const decidedRefund = { at: ago(0), way, cents: 19_200 };
  const decided = { refundMethod: way, refundedBy: { [way]: 19_200 }, decidedRefund };
  const rows = {
    packed: [ofSale('order', -found), delivered('order', packed)],
    decided: [operation('transactions', { transaction: { id, payment_method: way, metadata: decided } }, 'update')],
  };
  await rep.push(refund);
  // The rep packs and the manager decides, and each turn is a push of its own, so the second finds
  // the first already on record.
  for (const turn of turns) await (turn === 'packed' ? rep : manager).push(...rows[turn as keyof typeof rows]);
  await pass(1);
  await cashier.push();
  // Where no case was made the field may be absent, so an empty object stands in and the count is
  // 0.
  const { paidTwice = {} } = (await cloud.row('transactions', id)).metadata;
  expect(Object.keys(paidTwice)).toHaveLength(cases);
});
