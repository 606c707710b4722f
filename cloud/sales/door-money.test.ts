// Money for orders at the door: what has come in for them once is expected, and pays for them once.

import { describe, expect, test } from 'vitest';
import { newSyncUuid } from '#lib/ids.ts';
import { seededUuid } from '#lib/seeded-ids.ts';
import { codBookingDebitIdForSale, codCollectCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import { ON_TERMINAL_SLIP } from '#lib/trade/money/movements.ts';
import type { JsonRecord } from '#lib/values.ts';
import {
  ago,
  areTaken,
  cashier,
  cloud,
  inDrawer,
  inDrawers,
  manager,
  messages,
  outcomes,
  owed,
  pass,
  payByWallet,
  readBy,
  rep,
  stock,
  visit,
} from '#tests/adum.ts';
import { demoCustomerId, type TestTill } from '#tests/cloud.ts';
import {
  AKUA,
  AT_DOOR,
  allocation,
  change,
  delivered,
  LATER,
  ledgerRow,
  ofSale,
  operation,
  sale,
  saleOnAccount,
  shortRefundOf,
  voided,
} from '../testing/operations.ts';

describe('goods missing are not returned', () => {
  /** Half of it is all that there is in stock, so nobody wonders that the rest is missing. */
  const BAGS = 480;
  // 240 bags at 3200 are 768,000. The order costs twice that, and the missing half takes off as
  // much, so 768,000 is due. The refund claims the same sum once more: if it were believed,
  // nothing would be left to pay.
  const HALF_CENTS = (BAGS / 2) * 3200;

  // Both rows expect the same, as the refund must change neither what is due nor what has left the
  // shelf.
  test.each([
    ['as it was packed', false],
    ['with a refund besides, that names the missing goods as returned', true],
  ])('an order at the door waits for its money %s', async (_, withRefund) => {
    await pass(50);
    const before = await stock();
    const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: BAGS / 2 }];
    // With a total of 0 no money goes back. What the refund claims is to lower the debt by the
    // price of the missing half.
    const metadata = { type: 'return', outstandingReductionCents: HALF_CENTS };
    // The order of these rows matters: first the sale, then that only half was found, then the
    // half that leaves the shelf, and last that it is packed. The refund comes behind all of that.
    await rep.push(
      sale('order', BAGS, AT_DOOR),
      change('order', { metadata: { shortPick: { lines } } }),
      ofSale('order', -BAGS / 2),
      change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } }),
      ...(withRefund ? [shortRefundOf('order', BAGS / 2, { total_cents: 0, metadata })] : []),
    );
    const cash = inDrawers();
    // Asked before the cash is settled, as it is the missing money that makes the delivery wait.
    const outcome = await outcomes(rep, delivered('order'));
    await cashier.call('POST', '/payments/sales/order/settle-cash', {});
    const paid = inDrawers() - cash;
    // Time passes and one more sale is pushed, so that a message that is due by then has had its
    // chance to come. The money of that sale is not in `paid`, which was worked out before.
    await pass(96);
    await cashier.push(sale('next', 1));
    expect(await messages()).toEqual([]);
    expect([outcome, before - (await stock()), paid]).toEqual([['waits'], BAGS / 2, HALF_CENTS]);
  });

  test('nor is an order paid by a refund for missing goods of which nobody has missed any', async () => {
    await pass(50);
    const [before, cash] = [await stock(), inDrawers()];
    // The refund calls all five bags returned, yet no `shortPick` says that any was missing, and
    // all five leave the shelf after it. So it must not stand for the payment of 16,000.
    await rep.push(
      sale('order', 5, AT_DOOR),
      shortRefundOf('order', 5, { total_cents: 0, metadata: { type: 'return', outstandingReductionCents: 16_000 } }),
      ofSale('order', -5),
      change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: ago(0) } }),
    );
    const outcome = await outcomes(rep, delivered('order'));
    await pass(96);
    await cashier.push(sale('next', 1));
    const isRead = (await messages()).length > 0;
    expect([outcome, before - (await stock()), isRead]).toEqual([['waits'], 5, false]);
    // This is the one bag of `next`. The order itself has brought nothing, neither its 16,000 nor
    // anything below 0 for the refund.
    expect(inDrawers() - cash).toBe(3200);
  });
});

describe('shares of a payment', () => {
  // The payment names the order in one row and not in the other. The share names it in both, and
  // that must do, without the money counting again where both do.
  test.each([
    ['by a share of their payment', null],
    ['by a payment that names it too', 'order'],
  ])('an order that was paid %s before its customer came leaves no store credit', async (_, transaction_id) => {
    const before = inDrawers();
    const customer_id = newSyncUuid();
    const payment = ledgerRow('payment', -16_000, { customer_id, transaction_id });
    const share = allocation(payment.payload.id, 'order', 16_000, { customer_id });
    // Payment and share come before their customer is known here. The customer's row is pushed
    // last, and what waited for it must then add up.
    await cashier.push(sale('order', 5, { ...AT_DOOR, customer_id }), payment, share);
    const customer = operation('customers', { id: customer_id, name: 'Efua', phone: '+233244000111' });
    expect(await outcomes(cashier, customer)).toEqual(['taken']);
    // Below 0 would be store credit. The 16,000 pay for the order and leave 0, while the drawer
    // has them once.
    expect([await owed(customer_id), inDrawers() - before]).toEqual([0, 16_000]);
  });
});

/**
 * `total` gives 0 where no row fits, while `sum` would give null, so a slip without payments can
 * be compared as a number.
 */
const SLIP = `SELECT total(cents) FROM money_movements WHERE sale_id = 'order' AND ${ON_TERMINAL_SLIP}`;
const onSlip = () => cloud.cloud.db.number(SLIP);

describe('not due any more', () => {
  // Says that the order is paid and how much cash was handed over. Without an amount it is what
  // earlier tills send, and the price must then be worked out here.
  const paid = (cash_paid_cents?: number) =>
    operation(
      'transactions',
      {
        transaction: { id: 'order', payment_status: 'completed', updated_at: ago(0), metadata: { cash_paid_cents } },
      },
      'update',
    );
  const cancel = () => manager.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
  // Leaves 3 of 5 bags, so 9600 are due. Whoever was paid the former price of 16,000 has 6400 too
  // much.
  const cut = () =>
    manager.succeed('PATCH', '/orders/order/booking', {
      items: [{ id: 'order-line', quantity: 3 }],
      customer_confirmed: true,
    });

  // `due` is what stays in the drawers in the end, `tooMuch` what the customer gets back. An order
  // paid at two tills keeps 16,000 of 32,000; a cancelled one keeps 0 of 16,000; one cut to three
  // bags keeps 9600 of 16,000.
  test.each<[string, () => Promise<unknown>, number | undefined, [due: number, tooMuch: number]]>([
    ['paid at another till', () => manager.push(paid(16_000)), 16_000, [16_000, 16_000]],
    ['paid by a call', () => manager.succeed('POST', '/payments/sales/order/settle-cash'), 16_000, [16_000, 16_000]],
    ['cancelled', cancel, 16_000, [0, 16_000]],
    ['cancelled, as earlier tills say it', cancel, undefined, [0, 16_000]],
    ['voided', () => manager.push(sale('order', 5, { ...AT_DOOR, ...voided(ago(0), {}) })), 16_000, [0, 16_000]],
    ['cut', cut, 16_000, [9600, 6400]],
  ])('cash for an order that was %s is expected until its customer has it back', async (_, meanwhile, said, cents) => {
    const [before, [due, tooMuch]] = [inDrawers(), cents];
    await cashier.push(sale('order', 5, { ...AT_DOOR, ...(meanwhile === cut && AKUA) }));
    await meanwhile();
    await pass(1);
    // Kept, so that the very same row can be pushed again. A second push of it must not count as
    // another payment.
    const late = paid(said);
    const [answer] = await cashier.push(late);
    // It may come again, and so may the order as it is known here.
    await cashier.push(
      late,
      sale('order', 5, { ...(await cloud.row('transactions', 'order')), payment_status: 'completed' }),
    );
    // The till is given the row as it is known here, and until the case is closed all the cash is
    // expected. For the cut order that is 9600 + 6400 = 16,000.
    expect([answer.server_row !== undefined, inDrawers() - before]).toEqual([true, due + tooMuch]);
    const { paidTwice } = (await cloud.row('transactions', 'order')).metadata;
    expect(Object.values(paidTwice)).toMatchObject([{ cents: tooMuch, byCustomer: true }]);

    await pass(26);
    // A case is closed by its own key, the time under which it stands in `paidTwice`, so the key
    // is read from the row first. The `?? ''` is there for the compiler.
    const closing = { [Object.keys(paidTwice)[0] ?? '']: { closedAt: ago(0), end: 'came_back' } };
    await manager.push(
      operation('transactions', { transaction: { id: 'order', metadata: { paidTwice: closing } } }, 'update'),
    );
    // Closing the case with `came_back` takes `tooMuch` out of the drawers and leaves `due`. It
    // was closed by hand, so nobody needs a message.
    expect([inDrawers() - before, await messages()]).toEqual([due, []]);
  });

  // Says that of the one line of the order not a single bag was found, so whatever was paid for it
  // has to go back.
  const findNone = (till: TestTill) => {
    const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 0 }];
    return till.push(change('order', { metadata: { shortPick: { lines, decidedAt: ago(0) } } }));
  };

  // A till that knows of the payment gives it back as it finds nothing, and the drawer is at 0
  // with no case. One that has not heard of it cannot, so the 16,000 stay and one case is open.
  // The tills hear of each other by `pull`.
  test.each([
    ['had not heard of that', () => cashier, () => findNone(manager), 16_000],
    ['had heard of that', () => cashier, () => manager.pull().then(() => findNone(manager)), 0],
    ['was paid itself', () => manager, () => findNone(manager), 0],
  ])(
    'cash for an order is in the drawer until it goes back: nothing is found of it by a till that %s',
    async (_, whoIsPaid, find, cents) => {
      await cashier.push(sale('order', 5, AT_DOOR));
      await pass(1);
      await whoIsPaid().push(paid(16_000));
      await pass(1);
      await find();
      const { paidTwice = {} } = (await cloud.row('transactions', 'order')).metadata;
      // The second number is how many cases there are: 16,000 / 16,000 is one, and 0 / 16,000 is
      // none.
      expect([inDrawer('order'), Object.values(paidTwice).length]).toEqual([cents, cents / 16_000]);
    },
  );

  // `refundedBy` is what this void gives back by tender, and `knownCents` what its till knows to
  // have gone back before. With 12,800 in cash and 3200 known, that makes up the 16,000 of five
  // bags.
  const voidAll = (refundedBy: JsonRecord, knownCents = 0) =>
    manager.push(sale('order', 5, { ...AKUA, ...voided(ago(0), refundedBy, knownCents) }));

  test.each([false, true])(
    'cash waits where an order is voided by a till that had heard of no payment, nor that it was cancelled: %s',
    async (isCancelled) => {
      const before = inDrawers();
      await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }), paid(16_000));
      if (isCancelled) await cancel();
      // It gives back nothing, as its till knows of no payment. So the cash must still be in the
      // drawer afterwards, and be a case.
      await voidAll({});
      const { paidTwice } = (await cloud.row('transactions', 'order')).metadata;
      expect(Object.values(paidTwice)).toMatchObject([{ cents: 16_000, byCustomer: true }]);
      // The money is expected in one place: were it store credit as well, `owed` would be -16,000
      // while the drawer still has it.
      expect([inDrawers() - before, await owed()]).toEqual([16_000, 0]);
    },
  );

  // The case is 3200 that went back for a bag which was packed after all. A void that gives back
  // the whole 16,000 leaves it open, since the customer then has 19,200. If the void or
  // cancellation leaves the 3200 out, the case is settled by that.
  test.each<[string, () => Promise<unknown>, open: number, way?: string]>([
    ['given back with all others by a void that had not heard of it', () => voidAll({ cash: 16_000 }), 1],
    ['left out of what a void gives back', () => voidAll({ cash: 12_800 }, 3200), 0],
    ['left out of what a cancellation gives back', cancel, 0],
    ['left out of what a provider sends back for a void', () => voidAll({ card: 16_000 }), 0, 'card'],
  ])('money for a missing bag that a colleague had packed is one case until it is %s', async (...of) => {
    // The first three rows name no way to pay and fall back to cash.
    const [, callOff, open, payment_method = 'cash'] = of;
    // A sale by card needs a charge that the provider has approved, so that is made first and its
    // reference goes with the sale.
    const payment_ref = payment_method === 'card' ? await cloud.approveCharge('card', 16_000) : null;
    const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 4 }];
    await cashier.push(sale('order', 5, { ...LATER, ...AKUA, payment_method, payment_ref }));
    await rep.push(
      change('order', { metadata: { shortPick: { lines, decidedAt: ago(0) } } }),
      shortRefundOf('order', 1, { ...AKUA, payment_method }),
    );
    // The manager's rows say that all five bags left the shelf, against the four that were found
    // before. With that the refund of 3200 has no missing bag behind it.
    await manager.push(ofSale('order', -5), change('order', { metadata: { stockCapturedAt: ago(0) } }));
    // Looks through all transactions, the refund among them, and not just the order, so a second
    // case on another row would be counted too. Rows without `metadata` or without cases add
    // nothing.
    const cases = async () =>
      (await cloud.rows('transactions')).flatMap(({ metadata }) =>
        Object.values<JsonRecord>(metadata?.paidTwice ?? {}),
      );
    expect(await cases()).toMatchObject([{ cents: 3200, packed: true }]);
    await callOff();
    // A closed case stays in `paidTwice` with its `closedAt`, so the open ones have to be picked
    // out.
    expect((await cases()).filter(({ closedAt }) => !closedAt)).toHaveLength(open);
  });

  // One bag was missing, but more were refunded. With 4 refunded, 12,800 went back where 3200 were
  // right, and 9600 are beyond that; with 2 refunded it is 3200.
  test.each([
    ['cancelled', 4, cancel],
    // By a till that knows of what was missing.
    ['voided', 2, () => voidAll({ cash: 12_800 }, 3200)],
  ])('cash beyond what an order lacked is still asked for once that is %s', async (_, refunded, callOff) => {
    const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 4 }];
    await cashier.push(sale('order', 5, { ...LATER, ...AKUA }));
    await rep.push(
      change('order', { metadata: { shortPick: { lines, decidedAt: ago(0) } } }),
      shortRefundOf('order', refunded, AKUA),
    );
    await callOff();
    const { paidTwice } = (await cloud.row('transactions', 'order')).metadata;
    const beyond = (refunded - 1) * 3200;
    expect(Object.values<JsonRecord>(paidTwice).map(({ cents, closedAt }) => [cents, closedAt])).toEqual([
      [beyond, undefined],
    ]);
    // Drawer and account are added up, so it does not matter whether money goes back in cash or as
    // store credit. For the void, 16,000 came in, 6400 went back with the refund and 12,800 with
    // the void, which leaves -3200.
    expect((await owed()) + inDrawer('order')).toBe(0 - beyond);
  });

  test.each([
    ['voided it', () => manager.push(sale('order', 5, { ...AT_DOOR, ...voided(ago(0), {}) })), 0],
    ['was paid for it', () => manager.push(paid(16_000)), 16_000],
  ])(
    'cash that a till has given back, as it found nothing of an order, is asked for no more: another one %s',
    async (_, meanwhile, cents) => {
      await cashier.push(sale('order', 5, AT_DOOR));
      await pass(1);
      await meanwhile();
      await pass(1);
      // She is paid and then finds nothing, at one and the same till. So her till knows of her
      // 16,000 and gives them back itself.
      await rep.push(paid(16_000));
      await findNone(rep);
      const { paidTwice } = (await cloud.row('transactions', 'order')).metadata;
      // The manager may have a case of their own here, so hers is found by who was paid.
      const hers = Object.values<{ by: string; end?: string }>(paidTwice).find(({ by }) => by === rep.userId);
      // Her 16,000 came and went. What is left is 0 after the void, and 16,000 where the manager
      // was paid as well.
      expect([inDrawer('order'), hers?.end]).toEqual([cents, 'came_back']);
    },
  );

  // The void does not know that the money went back already. With 4000 left on the account, 20,000
  // came in, 16,000 went back as nothing was found, and 20,000 with the void: -16,000, the same as
  // without them.
  test.each([
    ['', 0],
    [', also where more was left on the account', 4000],
  ])(
    'cash that goes back with a void, too, as nothing of an order was found has left the drawer twice%s',
    async (_, left) => {
      const more = ledgerRow('payment', 0 - left, { transaction_id: 'order', cause: 'change_kept' });
      await cashier.push(sale('order', 5, { ...LATER, ...AKUA }), ...(left ? [more] : []));
      await findNone(rep);
      await manager.push(sale('order', 5, { ...LATER, ...AKUA, ...voided(ago(0), { cash: 16_000 + left }) }));
      expect(inDrawer('order')).toBe(-16_000);
    },
  );

  const settle = () => cashier.succeed('POST', '/payments/sales/order/settle-cash');
  // The void gives back nothing, because its till had heard of no payment when it was made.
  const voidUnheard = () => manager.push(sale('order', 5, { ...AT_DOOR, ...voided(ago(0), {}) }));

  test.each<[string, () => Promise<unknown>, object]>([
    ['a till', () => cashier.push(paid(16_000)), {}],
    ['a call', settle, {}],
    ['a call, from a customer whose account knows nothing of it', settle, AKUA],
  ])('cash of which %s tells before a void that had not heard of it stays with whoever took it', async (_, pay, of) => {
    const before = inDrawers();
    await cashier.push(sale('order', 5, { ...AT_DOOR, ...of }));
    await pay();
    await pass(1);
    await voidUnheard();
    await pass(26);
    // An empty push, so that the cloud is called again after the time has passed and can send what
    // is due.
    await manager.push();
    const { paidTwice } = (await cloud.row('transactions', 'order')).metadata;
    // Compared whole and not in part: the case must have no `closedAt` yet, and must name the
    // cashier, who took the cash, and not the manager, who voided the order.
    expect(Object.values(paidTwice)).toEqual([{ cents: 16_000, byCustomer: true, visit_id: null, by: cashier.userId }]);
    expect([inDrawers() - before, await messages()]).toEqual([16_000, []]);
    // The owner had given it back by a void of her own, before she heard of the first.
    await (await cloud.signIn('abena')).push(sale('order', 5, { ...AT_DOOR, ...voided(ago(2), { cash: 16_000 }) }));
    const { paidTwice: closed } = (await cloud.row('transactions', 'order')).metadata;
    expect(Object.values(closed)).toMatchObject([{ end: 'came_back' }]);
    // The second void gives back the 16,000 that the first had left out. That closes the case, and
    // the drawers are back where they began.
    expect([inDrawers() - before, await owed()]).toEqual([0, 0]);
  });

  test('cash for an order stays expected though nothing is found of that unheard, and a colleague says that a card has paid a pesewa', async () => {
    const before = inDrawers();
    await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
    await pass(1);
    await cashier.push(paid(16_000));
    await rep.push(change('order', { metadata: { card_paid_cents: 1 } }));
    await pass(1);
    await findNone(manager);
    const { paidTwice } = (await cloud.row('transactions', 'order')).metadata;
    const cases = Object.values<JsonRecord>(paidTwice).map(({ cents, by }) => [cents, by]);
    // One case, for the whole 16,000 and with the cashier who took them. The pesewa that a
    // colleague calls a card payment neither lowers it nor makes a case of its own.
    expect([inDrawers() - before, cases]).toEqual([16_000, [[16_000, cashier.userId]]]);
  });

  // As a till sends a card payment: first what the card has paid in all, then that the order is
  // completed. Amounts in `saidBefore` go ahead of that, so 16,001 is followed by 16,000 in the
  // same push.
  const cardRows = (...saidBefore: number[]) => [
    ...[...saidBefore, 16_000].map((card_paid_cents) => change('order', { metadata: { card_paid_cents } })),
    operation(
      'transactions',
      { transaction: { id: 'order', payment_status: 'completed', metadata: { card_paid_cents: 16_000 } } },
      'update',
    ),
  ];
  const byCard = (till: TestTill, ...saidBefore: number[]) => till.push(...cardRows(...saidBefore));
  // `cash` and `slip` are what is expected before the customer has anything back. Two card
  // payments make 32,000 on the slip, while cash at one till and a card at the other make 16,000
  // in each place.
  test.each<[string, (() => unknown)[], cash: number, slip: number]>([
    ['paid in cash at another till', [() => manager.push(paid(16_000)), () => byCard(cashier)], 16_000, 16_000],
    ['paid by card at another till', [() => byCard(manager), () => byCard(cashier)], 0, 32_000],
    ['paid by card at another till, as she knows', [() => byCard(manager), () => byCard(cashier, 16_001)], 0, 32_000],
    ['cancelled', [cancel, () => byCard(cashier)], 0, 16_000],
    ['voided', [voidUnheard, () => byCard(cashier)], 0, 16_000],
    ['voided unheard since', [() => byCard(cashier), voidUnheard], 0, 16_000],
    ['found to be missing unheard since', [() => byCard(cashier), () => findNone(manager)], 0, 16_000],
  ])(
    'what a card has paid for an order that was %s stands on the slip, and goes back in cash',
    async (_, steps, cash, slip) => {
      const before = inDrawers();
      await cashier.push(sale('order', 5, AT_DOOR));
      // Time passes after each step, so that what the tills say does not fall on one moment.
      for (const step of steps) {
        await step();
        await pass(1);
      }
      const { paidTwice } = (await cloud.row('transactions', 'order')).metadata;
      expect(Object.values(paidTwice)).toMatchObject([{ cents: 16_000, byCustomer: true, by: cashier.userId }]);
      expect([inDrawers() - before, onSlip()]).toEqual([cash, slip]);
      const closing = { [Object.keys(paidTwice)[0] ?? '']: { closedAt: ago(0), end: 'came_back' } };
      await manager.push(
        operation('transactions', { transaction: { id: 'order', metadata: { paidTwice: closing } } }, 'update'),
      );
      // Closing the case takes 16,000 out of the drawers, though they came by card, and the slip
      // stays as it was. An order that had brought no cash therefore ends at -16,000.
      expect([inDrawers() - before, onSlip(), await messages()]).toEqual([cash - 16_000, slip, []]);
    },
  );

  test.each([
    ['in cash has it once', () => cashier.push(paid(16_000)), 0],
    ['by card has that on the slip', () => byCard(cashier), 16_000],
    [
      'by card has that on the slip, also where the colleague sends it,',
      (colleague: TestTill, proof: unknown) =>
        colleague.push(...cardRows().map((row) => ({ ...row, outbox_author_token: proof }))),
      16_000,
    ],
    ['by card has that on the slip, whatever proof of theirs could be copied,', () => byCard(cashier), 16_000, true],
  ])('who is paid %s, though a colleague had said in their name that it was cash', async (...row) => {
    // The first three rows do not say whether a proof was copied, which then counts as no.
    const [, pay, slip, isCopied = false] = row;
    const before = inDrawers();
    await cashier.push(sale('order', 5, AT_DOOR));
    // The cashier's own proof of who queues a row. One case has the colleague send the cashier's
    // rows with it, another has them put it on their own.
    const { outbox_author_token } = await cashier.succeed('POST', '/sync/schema-handshake', {});
    const colleague = await cloud.signIn('yaw', 'adum', cashier.deviceId);
    // The colleague's row names the cashier as the one who queued it, and is pushed from the
    // cashier's device, where the colleague has signed in.
    const named = { ...paid(16_000), queued_by_user_id: cashier.userId };
    await colleague.push(isCopied ? { ...named, outbox_author_token } : named);
    await pass(1);
    // Both are handed to each way to pay, and the one where the colleague sends the rows makes use
    // of them.
    await pay(colleague, outbox_author_token);
    // The drawer has 16,000 in each case, as cash was said of the order. Paid in cash, the
    // cashier's own row must not make that 32,000; paid by card, the 16,000 on the slip stand
    // beside it.
    expect([inDrawers() - before, onSlip()]).toEqual([16_000, slip]);
  });

  test('a card payment that comes behind its void is on the slip once, and has gone back in cash', async () => {
    const before = inDrawers();
    const card = { card_paid_cents: 16_000 };
    // Made once and used by both voids, so the second push brings the same void again and not a
    // later one.
    const { metadata } = voided(ago(0), { cash: 16_000 });
    const callOff = () =>
      sale('order', 5, { ...AT_DOOR, payment_status: 'cancelled', metadata: { ...metadata, ...card } });
    // The void overtakes the row that completes the payment, which comes right behind it.
    await manager.push(sale('order', 5, AT_DOOR), change('order', { metadata: card }), callOff());
    await byCard(manager);
    // Its till sends the void once more, as it had overtaken the payment.
    await manager.push(callOff());
    // The order was to be paid at the door and brought no cash. The void hands out 16,000, once
    // though it came twice, and the card payment stands on the slip once.
    expect([inDrawers() - before, onSlip()]).toEqual([-16_000, 16_000]);
    await pass(1);
    await byCard(manager);
    // Said again after some time, the same amount is another payment, and the slip has both.
    expect(onSlip()).toBe(32_000);
  });

  // An amount of 0 says that nothing was handed over. It must not be taken for a missing amount,
  // for which a cancelled order has its full price expected in the drawer.
  test.each([
    ['nothing', { cash_paid_cents: 0 }],
    ['a card payment', { card_paid_cents: 16_000 }],
  ])('no drawer waits for cash where a till says that %s came in for a cancelled order', async (_, metadata) => {
    const before = inDrawers();
    await cashier.push(sale('order', 5, AT_DOOR));
    await cancel();
    const transaction = { id: 'order', payment_status: 'completed', metadata };
    expect(await outcomes(cashier, operation('transactions', { transaction }, 'update'))).toEqual(['taken']);
    expect(inDrawers()).toBe(before);
  });
});

describe('little by little', () => {
  test.each([
    ['little by little', 20, 5],
    ['at once', 1, 100],
  ])('money that is no longer expected is told, also where it goes %s', async (_, times, cents) => {
    await cashier.push(sale('order', 5, AT_DOOR));
    await cashier.push(change('order', { metadata: { card_paid_cents: 16_000 } }));
    await cashier.succeed('POST', '/payments/sales/order/settle-cash', {});
    // Goes down from 15,995 to 15,900 in twenty steps of 5, or there in one step of 100. Small
    // steps must not slip through where one large step would be noticed.
    for (let left = 16_000 - cents; left >= 16_000 - times * cents; left -= cents)
      await cashier.push(change('order', { metadata: { card_paid_cents: left } }));
    const isTold = (await readBy(manager, 'lost_money')).length > 0;
    // Either will do: the manager is told of the money that is gone, or the slip still has all of
    // the 16,000.
    expect(isTold || onSlip() === 16_000).toBe(true);
  });
});

// The cashier's payment bears an id that a colleague's smaller one has already, so it is not taken
// and waits. It must count once when it is then set apart under an id of its own.
test.each([
  [1, 'cash'],
  [6000, 'cash'],
  [6000, 'card'],
])(
  'of an order of which a colleague was paid %i unheard, a payment by %s that waits under Review counts once',
  async (first, tender) => {
    const ofOrder = { transaction_id: 'order' };
    await manager.push(sale('order', 5, { ...AKUA, ...AT_DOOR }));
    await manager.push(ledgerRow('debit', 16_000, { id: codBookingDebitIdForSale('order'), ...ofOrder }));
    // Somebody could read there what waits on a till.
    const id = 'first';
    // The colleague's payment comes first and takes the id.
    expect(await areTaken(rep, ledgerRow('payment', -first, { id, ...ofOrder }))).toEqual([true]);
    await pass(0.2);
    const paid = ledgerRow('payment', -16_000, { id, ...ofOrder, tender });
    const isCard = tender === 'card';
    const completed = operation(
      'transactions',
      { transaction: { id: 'order', payment_status: 'completed' } },
      'update',
    );
    const byCard = change('order', { metadata: { card_paid_cents: 16_000 } });
    // The payment is turned down for its id, but the rows that follow are taken all the same. That
    // the order is completed must not bring the 16,000 in before the payment itself does.
    expect(await areTaken(cashier, paid, ...(isCard ? [byCard] : []), completed)).toEqual([
      false,
      ...(isCard ? [true] : []),
      true,
    ]);
    // The same payment as store credit: a new id, and no order named. From here on its money is on
    // the account.
    const apart = { id: newSyncUuid(), transaction_id: null, cause: 'added_to_credit' };
    await cashier.push(operation('credit_transactions', { ...paid.payload, ...apart }));
    // 16,000 were owed. The colleague's part and the 16,000 of the cashier leave the customer with
    // as much credit as that part, 6000 for instance. If the completed order had counted too, it
    // would be 22,000.
    expect(await owed()).toBe(0 - first);
  },
);

// `came` is what has been added to the drawers and to the slip, and what the customer owes. Of
// 32,000 after the change, a till that has not heard of it asks for 16,000 and leaves 16,000 on
// the account.
test.each<[string, JsonRecord | undefined, boolean, number[]]>([
  ['in cash', { cash_paid_cents: 16_000 }, false, [16_000, 0, 16_000]],
  ['in cash at an earlier till', undefined, false, [16_000, 0, 16_000]],
  ['by card', { card_paid_cents: 16_000 }, false, [0, 16_000, 16_000]],
  ['in cash, and has heard of that,', { cash_paid_cents: 16_000 }, true, [32_000, 0, 0]],
])(
  'who is paid %s for an order that somebody has doubled has what their till asked for',
  async (_, said, isHeard, came) => {
    await rep.push(visit('visit'), sale('order', 5, { ...AKUA, ...AT_DOOR, visit_id: 'visit' }));
    // Now the cashier's till knows the order at 16,000. What is changed after this is news to it
    // until it pulls again.
    await cashier.pull();
    await pass(0.1);
    const items = [{ id: 'order-line', quantity: 10 }];
    await rep.succeed('PATCH', '/orders/order/booking', { items, customer_confirmed: true });
    const [before, slip] = [inDrawers(), onSlip()];
    await cloud.advanceClock(1000);
    // With this the till knows of ten bags and asks for 32,000. The payment then covers all of
    // them, though the row still speaks of 16,000.
    if (isHeard) await cashier.pull();
    if (said?.card_paid_cents) await cashier.push(change('order', { metadata: said }));
    const transaction = { id: 'order', payment_status: 'completed', metadata: said };
    await cashier.push(operation('transactions', { transaction }, 'update'));
    expect([inDrawers() - before, onSlip() - slip, await owed()]).toEqual(came);
  },
);

test('where store credit pays what somebody has added to an order at the door, its customer is asked whether they have paid that', async () => {
  // Gives the customer 16,000 of store credit before the order, just what the five bags cost that
  // are added later.
  await cashier.push(ledgerRow('payment', -16_000));
  await rep.push(visit('visit'), sale('order', 5, { ...AKUA, ...AT_DOOR, visit_id: 'visit' }));
  const items = [{ id: 'order-line', quantity: 10 }];
  await cloud.advanceClock(1000);
  await rep.succeed('PATCH', '/orders/order/booking', { items, customer_confirmed: true });
  const transaction = { id: 'order', payment_status: 'completed', metadata: { cash_paid_cents: 16_000 } };
  await cashier.push(operation('transactions', { transaction }, 'update'));
  // Of 32,000, the cash pays 16,000 and the store credit the rest. The cashier may have been
  // handed more than the till says, so the manager is asked about the 160.00.
  expect(await readBy(manager, 'unpaid_goods')).toEqual([expect.stringContaining('160.00 of order #ORDER')]);
});

describe('a card payment that is more than the order takes is on the slip once', () => {
  const payByCard = (card_paid_cents: number) => {
    const metadata = { card_paid_cents };
    const transaction = { id: 'order', payment_status: 'completed', metadata };
    return cashier.push(change('order', { metadata }), operation('transactions', { transaction }, 'update'));
  };
  const given = { id: 'order', payment_status: 'completed', metadata: { cash_paid_cents: 10_000 } };

  // Cut to one bag, the order takes 3200 of the 16,000. The same amount said a minute later, and
  // the price going up again, must not put the payment on the slip anew.
  test('where the order was cut unheard, its till says so once more, and it is raised again', async () => {
    const orderBags = (quantity: number) => {
      const items = [{ id: 'order-line', quantity }];
      return rep.succeed('PATCH', '/orders/order/booking', { items, customer_confirmed: true });
    };
    await rep.push(visit('visit'), sale('order', 5, { ...AKUA, ...AT_DOOR, visit_id: 'visit' }));
    await orderBags(1);
    await payByCard(16_000);
    await cloud.advanceClock(60_000);
    await payByCard(16_000);
    await orderBags(5);
    expect(onSlip()).toBe(16_000);
  });

  // 6000 came with the order and 10,000 in cash later, which pays it in full, so the 10,000 by
  // card are too much. No debit is ever pushed here. The cancellation turns the 16,000 of the
  // order into store credit, and the card payment stays on the slip.
  test('where its rest was paid in cash as well, and it is cancelled before its debt has come', async () => {
    const metadata = { ...LATER.metadata, isPartial: true, amountReceivedCents: 6000 };
    await rep.push(sale('order', 5, { ...AKUA, metadata }));
    await rep.push(operation('transactions', { transaction: given }, 'update'));
    await payByCard(10_000);
    await rep.succeed('POST', '/orders/order/cancel', { reason: 'Changed their mind' });
    expect([onSlip(), await owed()]).toEqual([10_000, -16_000]);
  });
});

test('what was paid twice counts whole, though somebody has noted a pesewa of the same moment', async () => {
  // Sends the whole sale with a time chosen by the caller, so that several payments can be given
  // the same moment.
  const paid = (cash_paid_cents: number, client_timestamp: string) => ({
    ...sale('order', 5, { payment_status: 'completed', metadata: { cash_paid_cents } }),
    client_timestamp,
    queued_at: client_timestamp,
  });
  await cashier.push(sale('order', 5, AT_DOOR), paid(16_000, ago(0)));
  await pass(1);
  const at = ago(0);
  await pass(0.1);
  // All three bear one moment. The pesewa must not take the place of the 16,000 behind it, and the
  // repeated 16,000 must not count again.
  for (const cents of [1, 16_000, 16_000]) await rep.push(paid(cents, at));
  // 16,000 of the cashier and 16,000 of the colleague. With the pesewa added it would be 32,001,
  // and with the repeated row 48,000.
  expect(inDrawer('order')).toBe(32_000);
});

test.each([
  ['by card', { card_paid_cents: 16_000 }],
  ['in cash', { cash_paid_cents: 16_000 }],
])('who is paid for an order hears that a colleague says it was paid %s', async (_, paid) => {
  const waits = { ...LATER, ...AKUA, payment_method: 'mobile_money' };
  await cashier.push(sale('order', 5, { ...waits, payment_status: 'pending' }));
  await rep.push(sale('order', 5, { ...waits, payment_status: 'completed', metadata: { ...LATER.metadata, ...paid } }));
  // The cashier has not pulled, so it is this answer that tells them. A 409 keeps them from taking
  // the money a second time unawares.
  const { status } = await cashier.call('POST', '/payments/sales/order/settle-cash', { store_id: cashier.storeId });
  expect(status).toBe(409);
});

test.each([
  ['an order on account', 16_000, saleOnAccount('order', 5, LATER)],
  [
    'the rest of a sale',
    10_000,
    sale('order', 5, { ...AKUA, metadata: { isPartial: true, amountReceivedCents: 6000 } }),
  ],
])('who is paid for %s hears that a colleague was paid for it before', async (_, cents, sold) => {
  await cashier.push(sold, ledgerRow('debit', cents, { transaction_id: 'order' }));
  const paidTo = async ({ call, storeId: store_id }: TestTill) =>
    (await call('POST', '/payments/sales/order/settle-cash', { store_id })).status;
  // The first who asks is paid. The same person may ask again, as after an answer that was lost,
  // and is told the same; somebody else is told of the conflict.
  expect([await paidTo(rep), await paidTo(rep), await paidTo(cashier)]).toEqual([200, 200, 409]);
});

const SETTLE = () => cashier.succeed('POST', '/payments/sales/order/settle-cash', { store_id: cashier.storeId });
/** As earlier tills send it, without what they were handed. */
const PAY = () => cashier.push(sale('order', 5, { ...AT_DOOR, payment_status: 'completed' }));
/**
 * The metadata of `LATER` is spread in, since this replaces the `metadata` of the sale as a whole
 * where `book` puts it behind `AT_DOOR`.
 */
const BY_CARD = { metadata: { ...LATER.metadata, card_paid_cents: 16_000 } };

/** On a till that both use. */
async function sayInHerName() {
  await cashier.push(sale('order', 5, AT_DOOR));
  // Done for its effect alone: it makes the device one that somebody else has used before the
  // colleague signs in there.
  await cloud.signIn('akosua', 'adum', rep.deviceId);
  const yaw = await cloud.signIn('yaw', 'adum', rep.deviceId);
  await yaw.push({ ...change('order', BY_CARD), queued_by_user_id: cashier.userId });
  // The cashier is told what was said in their name, with the amount, so they can object if it was
  // not so.
  expect(await readBy(cashier, 'named_sales')).toEqual([expect.stringMatching(/order #ORDER, ₵160.00 paid by card$/)]);
}

const book = () => manager.push(sale('order', 5, { ...AT_DOOR, ...BY_CARD }));

// A card payment that others speak of, or that was booked with the order, does not stand for what
// the cashier takes: 16,000 are expected in cash. If the cashier said it themselves, the completed
// order is that card payment, and the drawer has 0.
test.each([
  ['in the name of whoever is paid, by a call', sayInHerName, SETTLE, 16_000],
  ['in the name of whoever is paid, by a till', sayInHerName, PAY, 16_000],
  ['as it was booked, by a call', book, SETTLE, 16_000],
  ['as it was booked, by a till', book, PAY, 16_000],
  ['by whoever is paid', () => cashier.push(sale('order', 5, AT_DOOR), change('order', BY_CARD)), PAY, 0],
])('cash for an order of which a card payment was said %s', async (_, say, pay, cents) => {
  await say();
  await pass(1);
  await pay();
  expect(inDrawer('order')).toBe(cents);
});

describe('who is paid at the door for an order', () => {
  const paid = (metadata?: object) =>
    operation('transactions', { transaction: { id: 'order', payment_status: 'completed', metadata } }, 'update');
  const CARD = { card_paid_cents: 16_000 };
  const byTerminal = [change('order', { metadata: CARD }), paid(CARD)];
  // Here the row that completes the order names no amount. That it was paid by card must be seen
  // from the row before it.
  const byTerminalBefore = [change('order', { metadata: CARD }), paid()];
  // Counts the slips of all sales, so the tests take the difference to what was there before.
  const onSlip = () => cloud.cloud.db.number(`SELECT total(cents) FROM money_movements WHERE ${ON_TERMINAL_SLIP}`);

  // What has become of the order by the time its money comes: the first part is who it is for, the
  // second what somebody does to it. The cashier does not pull in between, so their till knows
  // nothing of it.
  const STATES: Record<string, [who: object, unheard: () => Promise<unknown>]> = {
    'nobody has touched': [{}, async () => {}],
    'a colleague has put on an account': [
      AKUA,
      () => rep.push(ledgerRow('debit', 16_000, { id: codBookingDebitIdForSale('order'), transaction_id: 'order' })),
    ],
    'a colleague was paid for': [{}, () => rep.push(paid({ cash_paid_cents: 16_000 }))],
    'a colleague has called off': [{}, () => manager.push(sale('order', 5, { ...AT_DOOR, ...voided(ago(0), {}) }))],
  };
  // The rows of the cashier's till, and what they must add to the drawers and to the slip,
  // whatever state the order is in.
  const WAYS: Record<string, [rows: ReturnType<typeof change>[], money: number[]]> = {
    'in cash': [[paid({ cash_paid_cents: 16_000 })], [16_000, 0]],
    'in cash, as earlier tills say it': [[paid()], [16_000, 0]],
    'by card': [byTerminal, [0, 16_000]],
    'by card, as earlier tills say it': [byTerminalBefore, [0, 16_000]],
  };

  // Four states by four ways, less the one that is left out, each with and without the colleague's
  // word: 30 tests.
  test.each(
    Object.keys(STATES).flatMap((state) =>
      Object.keys(WAYS)
        // That row says no more than the state which the order has already.
        .filter((way) => state !== 'a colleague was paid for' || way !== 'in cash, as earlier tills say it')
        .flatMap((way) => [false, true].map((isCalledCard) => ({ state, way, isCalledCard }))),
    ),
  )(
    'that $state has it, $way (called a card payment by a colleague: $isCalledCard)',
    async ({ state, way, isCalledCard }) => {
      const [[who, unheard], [rows, money]] = [STATES[state]!, WAYS[way]!];
      await rep.push(sale('order', 5, { ...AT_DOOR, ...who }));
      await pass(1);
      if (isCalledCard) await rep.push(change('order', { metadata: CARD }));
      await unheard();
      // Read after all that others have done, so the difference is the cashier's money alone.
      // Where a colleague was paid before, those 16,000 are in here already.
      const [drawers, slip] = [inDrawers(), onSlip()];
      await cashier.push(...rows);
      expect([inDrawers() - drawers, onSlip() - slip]).toEqual(money);
    },
  );

  test.each([
    ['in cash', [paid({ cash_paid_cents: 16_000 })], [16_000, 0]],
    ['by card', byTerminal, [0, 16_000]],
    ['by card, as earlier tills say it', byTerminalBefore, [0, 16_000]],
  ])('that a colleague has put on an account unheard has paid it off there, %s', async (_, rows, expected) => {
    const [drawers, slip] = [inDrawers(), onSlip()];
    await rep.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
    await pass(1);
    const id = codBookingDebitIdForSale('order');
    await rep.push(ledgerRow('debit', 16_000, { id, transaction_id: 'order' }));
    await pass(1);
    expect(await areTaken(cashier, ...rows)).toEqual(rows.map(() => true));
    // The 16,000 on the account are paid off by the same money that is in the drawer or on the
    // slip, so `owed` is 0 in the end.
    expect([inDrawers() - drawers, onSlip() - slip, await owed()]).toEqual([...expected, 0]);
  });

  // The last column is what the till says the card has paid in all. One that has heard of a
  // colleague's 16,000 adds its own to them and says 32,000; one that has not says 16,000.
  test.each([
    ['nothing', 0, 16_000],
    ['the same', 16_000, 16_000],
    ['the same, as their till has heard', 16_000, 32_000],
  ])(
    'by card, and says so at an earlier till, has that on the slip where a colleague had said %s',
    async (_, before, cents) => {
      const byCard = (card_paid_cents: number) => change('order', { metadata: { card_paid_cents } });
      const slip = onSlip();
      await rep.push(sale('order', 5, AT_DOOR));
      await pass(0.5);
      if (before > 0) await rep.push(byCard(before));
      await pass(0.5);
      await cashier.push(byCard(cents), paid());
      // The slip was read before the colleague spoke, so this is for both together. The
      // colleague's word puts nothing there, and even of the 32,000 only the cashier's own 16,000
      // count.
      expect([inDrawer('order'), onSlip() - slip]).toEqual([0, 16_000]);
    },
  );

  test.each([
    ['in cash, as earlier tills say it', [paid()], false, [16_000, 0]],
    ['in cash, as earlier tills say it, and come later', [paid()], true, [16_000, 0]],
    ['by card', byTerminal, false, [0, 16_000]],
    ['by card, and come later', byTerminal, true, [0, 16_000]],
    ['by card, as earlier tills say it, and come later', byTerminalBefore, true, [0, 16_000]],
  ])('of somebody who is not here has that money, %s', async (_, rows, comes, expected) => {
    // The order names a customer whose own row is not here yet. In some cases it comes after the
    // payment, in others not at all.
    const [drawers, slip, customer_id] = [inDrawers(), onSlip(), newSyncUuid()];
    await rep.push(sale('order', 5, { ...AT_DOOR, customer_id }));
    await pass(1);
    await cashier.push(...rows);
    if (comes) await rep.push(operation('customers', { id: customer_id, name: 'Efua', phone: '+233244000111' }));
    // Twice, so that neither the first call after a long time nor the next one books the money
    // again or gives it up.
    for (const _ of [1, 2]) {
      await pass(96);
      await manager.push();
    }
    expect([inDrawers() - drawers, onSlip() - slip]).toEqual(expected);
    // The account is looked at where the customer has come. Where not, there is nobody whose
    // account could be read.
    expect(comes ? await owed(customer_id) : 0).toBe(0);
  });
});

test.each<[string, () => Promise<unknown>, object]>([
  [
    'cut',
    () =>
      manager.succeed('PATCH', '/orders/order/booking', {
        items: [{ id: 'order-line', quantity: 3 }],
        customer_confirmed: true,
      }),
    { cents: 6400 },
  ],
  ['cancelled', () => manager.succeed('POST', '/orders/order/cancel', { reason: 'Not needed' }), { cents: 16_000 }],
  [
    'charged to an account and voided',
    async () => {
      await rep.push(ledgerRow('debit', 16_000, { id: codBookingDebitIdForSale('order'), transaction_id: 'order' }));
      await pass(0.1);
      // The debt is on the account, but the void comes from a till that knows of no payment, so it
      // gives back nothing. The whole 16,000 of the card are then too much.
      await manager.push(sale('order', 5, { ...AKUA, outcome: 'voided', ...voided(ago(0), {}) }));
    },
    { cents: 16_000 },
  ],
])(
  'what the card terminal has paid too much for an order that was %s unheard is a case',
  async (_, meanwhile, left) => {
    await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
    await pass(0.1);
    await meanwhile();
    const metadata = { card_paid_cents: 16_000 };
    const paid = { id: 'order', payment_status: 'completed', metadata };
    await cashier.push(change('order', { metadata }), operation('transactions', { transaction: paid }, 'update'));
    const { paidTwice } = (await cloud.row('transactions', 'order')).metadata;
    expect(Object.values(paidTwice)).toMatchObject([{ ...left, byCard: true }]);
    // The slip shows what the terminal has taken, all 16,000, also where just 6400 of them are too
    // much.
    expect(cloud.cloud.db.number(`SELECT total(cents) FROM money_movements WHERE ${ON_TERMINAL_SLIP}`)).toBe(16_000);
  },
);

test.each(['mobile_money', 'card'])(
  'cash for an order that is said to be paid in part by %s, which has brought nothing, is in the drawer',
  async (payment_method) => {
    const before = inDrawers();
    // It says that a part was paid but not how much, and the payment itself is still pending. So
    // no amount may be taken off the price.
    const metadata = { ...LATER.metadata, isPartial: true };
    await rep.push(sale('order', 5, { payment_method, payment_status: 'pending', metadata }));
    // Earlier tills say no more.
    const paid = { id: 'order', payment_status: 'completed' };
    await cashier.push(operation('transactions', { transaction: paid }, 'update'));
    // The full price: nothing came by the other way, so the cash at the door has paid for all five
    // bags.
    expect(inDrawers() - before).toBe(16_000);
  },
);

describe('the rest of a sale whose debt its seller has left out', () => {
  // 6000 of 16,000 came with the sale, so 10,000 are left to pay.
  const IN_PART = { isPartial: true, amountReceivedCents: 6000 };
  const PAID_IN_PART = { metadata: IN_PART };
  const ORDERED_IN_PART = { metadata: { ...LATER.metadata, ...IN_PART } };
  // To be paid on delivery, yet without the metadata of `LATER`, so nothing here says that it is
  // an order for later.
  const AT_HOME = { payment_method: 'cod', payment_status: 'pending' };
  const slip = () => cloud.cloud.db.number(`SELECT total(cents) FROM money_movements WHERE ${ON_TERMINAL_SLIP}`);

  test.each<[string, JsonRecord, number, 'cash' | 'card']>([
    ['taken home, paid in part', PAID_IN_PART, 10_000, 'cash'],
    ['taken home, paid in part', PAID_IN_PART, 10_000, 'card'],
    ['ordered, paid in part', ORDERED_IN_PART, 10_000, 'card'],
    ['taken home, to be paid at the door', AT_HOME, 16_000, 'cash'],
    ['by a cheque that never came, paid in part', { payment_method: 'cheque', ...PAID_IN_PART }, 10_000, 'card'],
  ])('is paid once and expected, with whoever says so: %s (%o), %i by %s', async (_, sold, cents, how) => {
    // No debit is pushed with it. The empty push after some time shows that the seller's till has
    // nothing more to send, so the cloud must work out the rest itself.
    await rep.push(sale('sold', 5, { ...AKUA, ...sold }));
    await pass(0.5);
    await rep.push();
    const before = [inDrawers(), slip()];
    const metadata = { [how === 'cash' ? 'cash_paid_cents' : 'card_paid_cents']: cents };
    const paid = { id: 'sold', payment_status: 'completed', metadata };
    await cashier.push(
      ...(how === 'card' ? [change('sold', { metadata })] : []),
      operation('transactions', { transaction: paid }, 'update'),
    );
    await pass(1);
    await manager.push();
    const came = [inDrawers() - Number(before[0]), slip() - Number(before[1]), await owed()];
    // The money is in the one place where it came in, and the account is at 0: the debt that
    // nobody sent is neither left open nor turned into credit by the payment.
    expect(came).toEqual(how === 'cash' ? [cents, 0, 0] : [0, cents, 0]);
  });
});

// The wallet pays one pesewa. With 16,000 of store credit, the other 15,999 are taken from that,
// and the manager is told of ₵159.99. Without credit they are still owed, and there is nothing to
// tell.
test.each([
  ['owes the rest', 0, []],
  ['has store credit, which pays the rest', 16_000, [expect.stringMatching(/₵159.99 of order #ORDER$/)]],
])('of an order at the door a wallet pays a part, and its customer %s', async (_, credit, told) => {
  if (credit > 0) await manager.push(ledgerRow('payment', -credit));
  await cashier.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
  await payByWallet(rep, 1, { ...AKUA, sale_id: 'order' });
  expect(await readBy(manager)).toEqual(told);
});

/** Under the id that every till gives to the first payment of an order. */
const firstPaid = (cents: number, more: JsonRecord = {}) => {
  const id = codCollectCreditIdForSale('order');
  // `more` comes last, so a test can replace the tender or the time set here.
  return ledgerRow('payment', 0 - cents, { id, transaction_id: 'order', created_at: ago(1), ...more });
};

// The manager's payment bears the same id as the colleague's but differs from it in amount or
// tender, so it is another payment and not the same one sent twice.
test.each([
  ['a pesewa', 1, {}, {}],
  ['the first part', 6000, {}, {}],
  ['as much by card', 16_000, { tender: 'card' }, {}],
  ['as much in cash', 16_000, {}, { tender: 'card' }],
])('who is paid at the door has that money once, though a colleague was paid %s', async (_, cents, first, own) => {
  await manager.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
  // Cash and slip are added up, as either of the two payments may be by card.
  const sums = () =>
    inDrawers() + cloud.cloud.db.number(`SELECT total(cents) FROM money_movements WHERE ${ON_TERMINAL_SLIP}`);
  const before = sums();
  expect(await areTaken(cashier, firstPaid(cents, { ...first, created_at: ago(0) }))).toEqual([true]);
  const paid = firstPaid(16_000, own);
  const completed = operation('transactions', { transaction: { id: 'order', payment_status: 'completed' } }, 'update');
  // The manager's payment under a new id, as a till may send it once more. It is taken, but must
  // not count a second time.
  const again = { ...paid, id: newSyncUuid() };
  expect(await areTaken(manager, paid, completed, again)).toEqual([true, true, true]);
  // With 6000 paid first, 22,000 have come in. The order takes 16,000, so the customer has 6000 of
  // credit.
  expect([sums() - before, await owed()]).toEqual([cents + 16_000, 0 - cents]);
});

// Here amount and tender give no sign that there were two payments. With two bags cut, the
// colleague was paid 9600 and the manager writes down 16,000, each the full price as their till
// knew it.
test.each([
  ['as much', 0],
  ['what it costs since somebody cut it, as only one of them had heard', 2],
])(
  'who writes down the payment of an order that was paid already is asked whether it is the same: %s',
  async (_, cut) => {
    await manager.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
    const [line] = await cloud.rows('sale_items', { sale_id: 'order' });
    const change = { customer_confirmed: true, items: [{ id: line.id, quantity: 5 - cut }] };
    if (cut > 0) await manager.succeed('PATCH', '/orders/order/booking', change);
    const paid = firstPaid(16_000 - cut * 3200, { created_at: ago(0) });
    expect(await areTaken(cashier, paid)).toEqual([true]);
    // Not taken, so that it is asked about first. Until then the account stays at 0 and has no
    // credit from a payment that may be the same.
    expect(await areTaken(manager, firstPaid(16_000))).toEqual([false]);
    expect(await owed()).toBe(0);
  },
);

test('who is paid at the door in two parts has both, and their shares, beside the first part of a colleague of whom their phone had not heard', async () => {
  await manager.push(sale('order', 5, { ...AT_DOOR, ...AKUA }));
  // The ids are worked out from the order and the number of the part, so two tills that are paid
  // in parts give their first parts the same id.
  const [first, second] = [0, 1].map((part) => codCollectCreditIdForSale('order', part)) as [string, string];
  expect(await areTaken(cashier, firstPaid(8000), allocation(first, 'order', 8000))).toEqual([true, true]);
  // Anybody can work out which id the cloud gives to the manager's money.
  const others = { id: seededUuid(`beside:${first}:${manager.userId}`), customer_id: demoCustomerId('kofi') };
  expect(await areTaken(rep, ledgerRow('payment', -6000, others))).toEqual([true]);
  const created_at = ago(0);
  const byCard = firstPaid(8000, { id: second, created_at, tender: 'card' });
  // The first part has the id of the cashier's 8000, and the share names that id too. Both must
  // come to stand for the manager's own 6000. The second part has an id that nobody has used.
  expect(await areTaken(manager, firstPaid(6000, { created_at }), allocation(first, 'order', 6000), byCard)).toEqual([
    true,
    true,
    true,
  ]);
  // 8000, 6000 and 8000 came in for an order of 16,000, which leaves 6000 of credit.
  expect(await owed()).toBe(-6000);
  const shares = await cloud.rows('payment_allocations', { sale_id: 'order' });
  const payers = await Promise.all(
    shares.map((share) => cloud.row('credit_transactions', share.credit_transaction_id)),
  );
  // Each share leads to the payment it was sent with. If the manager's share had kept the id it
  // came with, it would lead to the cashier's payment, and -8000 would stand here twice.
  expect(payers.map(({ amount_cents }) => amount_cents)).toEqual([-8000, -6000]);
});
