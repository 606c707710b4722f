/*
 * Pushes operations to a test cloud as several tills would, out of order, twice or late, and
 * checks what the cloud then stores. A test signs somebody in, pushes sales, ledger rows,
 * allocations, stock movements or cancellations, or calls a route, and then reads the rows back.
 * One bag of rice costs 3200 here, and the expected amounts mostly follow from that. The order
 * inside a push matters, since many cases are about which of two operations came first.
 */
import { describe, expect, test } from 'vitest';
import { newSyncUuid } from '#lib/ids.ts';
import { MINUTE_MS, nowMs, toIso } from '#lib/time.ts';
import { storeCreditAppliedNote } from '#lib/trade/money/ledger-notes.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import { asRecord, type JsonRecord, pick } from '#lib/values.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, DEMO_PEOPLE, demoCustomerId, demoId, useTestCloud } from '#tests/cloud.ts';
import {
  AKUA,
  AT_DOOR,
  allocation,
  LATER,
  ledgerRow,
  movement,
  ofSale,
  operation,
  RICE,
  returnOf,
  sale,
  saleOnAccount,
} from '../testing/operations.ts';

/**
 * Most tests ring up a sale under the id 's' and reckon from opening values such as 240 bags, so
 * rows left over from a neighbouring test would spoil their sums.
 */
const cloud = useTestCloud();

const akua = () => cloud.row('customers', demoCustomerId('akua'));
const riceStock = async () => (await cloud.row('products', RICE)).stock_quantity;

test('a sale comes down as a transaction and a sale with their lines, and moves no stock by itself', async () => {
  const till = await cloud.signIn();
  const { cursor } = await till.pull();
  await till.push(sale('s', 2, { customer_id: demoCustomerId('akua') }));

  // Pulling from the cursor taken before the push leaves out the demo data, so these are the
  // changes that the one sale caused. The customer comes down too, because its totals grew by 2 ×
  // 3200 = 6400 and one visit.
  expect((await till.pull(cursor)).changes).toMatchObject([
    { table: 'transactions', operation: 'create', data: { items: [{ id: 's-line', base_quantity: 2 }] } },
    {
      table: 'sales',
      version: 2,
      data: { buyer_payment_status: 'paid', lifecycle_status: 'completed', items: [{ id: 's-line' }] },
    },
    { table: 'customers', data: { total_purchases_cents: 6400, total_visits: 1 } },
  ]);
  // Stock goes by movements of its own, and none was pushed here.
  expect(await riceStock()).toBe(240);
});

// Each case has what the sale says of its payment and the debits that its till sends along. In the
// part payment 1000 of 3200 came in, which leaves a debit of 2200; with store credit, the 700
// spent is itself a debit. Cash and payment at the door put nothing on the account.
test.each<[string, JsonRecord, JsonRecord[]]>([
  ['in cash', {}, []],
  [
    'in cash, in part',
    { metadata: { isPartial: true, amountReceivedCents: 1000, debtAmount: 2200 } },
    [{ amount_cents: 2200 }],
  ],
  ['partly with store credit', { metadata: { creditApplied: 700 } }, [{ amount_cents: 700, cause: 'credit_spent' }]],
  ['on account', { payment_method: 'on_account', payment_status: 'pending' }, [{ amount_cents: 3200 }]],
  ['on delivery', AT_DOOR, []],
])('a void may overtake its sale, which was paid %s', async (_, about, debts) => {
  const till = await cloud.signIn('abena');
  const customer_id = demoCustomerId('akua');
  // Sends one sale with its void and debts in either order and returns what may be compared. The
  // id differs between the two runs, so it stays out of the result.
  async function push(id: string, isOvertaken: boolean) {
    const made = sale(id, 1, { customer_id, created_at: toIso(nowMs() - MINUTE_MS), ...about });
    const { transaction, items } = made.payload;
    // The void repeats the metadata of the sale, because in the overtaking order it is the first
    // that the cloud hears of how the sale was paid.
    const metadata = { ...asRecord(about.metadata), void: { at: toIso(nowMs()), refundedCents: 0 } };
    const undone = { ...transaction, payment_status: 'cancelled', outcome: 'voided', metadata };
    const voided = { ...made, id: newSyncUuid(), payload: { transaction: undone, items } };
    // The 0 is only a placeholder: the spread of each debt puts its own amount over it.
    const owed = debts.map((debt) => ledgerRow('debit', 0, { id: `${id}-debt`, transaction_id: id, ...debt }));
    // Overtaken means void, sale, debts; in order means sale, debts, void. The debts come after
    // their sale both times.
    const results = await till.push(...(isOvertaken ? [voided, made, ...owed] : [made, ...owed, voided]));
    // Comparing the failures with an empty list, rather than counting them, prints the refused
    // results when this breaks.
    expect(results.filter(({ success }: JsonRecord) => !success)).toEqual([]);
    const fields = ['lifecycle_status', 'buyer_payment_status', 'amount_paid_cents', 'total_cents', 'payment_method'];
    const { payment_status, outcome } = await cloud.row('transactions', id);
    const { buyer_paid_at, ...stored } = await cloud.row('sales', id);
    // Sorted by part, so that the comparison doesn't hang on the order in which the two runs wrote
    // their rows.
    const moved = cloud.cloud.db.all<JsonRecord>('SELECT * FROM money_movements WHERE sale_id = ? ORDER BY part', id);
    const money = moved.map((row) => pick(row, ['kind', 'place', 'tender', 'cents']));
    // The time of payment differs from run to run, so only whether there is one is compared.
    return { ...pick(stored, fields), payment_status, outcome, wasPaid: buyer_paid_at !== null, money };
  }
  expect(await push('overtaken', true)).toEqual(await push('in-order', false));
});

test('a sale that comes again is the same sale, and a void stays a void', async () => {
  const till = await cloud.signIn('abena');
  const made = sale('s', 2, { customer_id: demoCustomerId('akua') });
  // The second copy has another operation id and lines without ids, so neither of these can be
  // what tells the cloud that it is the same sale. Counted twice, it would make 12,800 and two
  // visits.
  const withoutLineIds = made.payload.items.map(({ id: _, ...line }) => line);
  await till.push(made, { ...made, id: 'requeued', payload: { ...made.payload, items: withoutLineIds } });
  expect(await akua()).toMatchObject({ total_purchases_cents: 6400, total_visits: 1 });

  // Half of one bag's price is refunded, and half comes off a debt.
  const metadata = { type: 'return', outstandingReductionCents: 1600 };
  // The return pays out 1600 and takes 1600 off a debt. Both halves lower the purchases, 6400 -
  // 3200 = 3200, while the visit still counts.
  const back = { payment_ref: 's', customer_id: demoCustomerId('akua'), total_cents: -1600, metadata };
  await till.push(sale('back', -1, back));
  expect(await akua()).toMatchObject({ total_purchases_cents: 3200, total_visits: 1 });

  // The void comes without lines, yet those of the sale must stay, as the check on the items below
  // shows.
  const voided = { transaction: { ...made.payload.transaction, payment_status: 'cancelled' }, items: [] };
  // The paid sale is sent once more after its void and must not bring it back to life.
  await till.push({ ...made, id: 'void', payload: voided }, { ...made, id: 'restored' });
  expect(await cloud.row('sales', 's')).toMatchObject({ lifecycle_status: 'voided', items: [{ id: 's-line' }] });
  expect(await cloud.row('transactions', 's')).toMatchObject({ payment_status: 'cancelled' });
  // The return had already taken 3200 off, so the void may take only the other 3200; the full 6400
  // would leave the total below zero.
  expect(await akua()).toMatchObject({ total_purchases_cents: 0, total_visits: 0, last_purchase_at: null });
});

test('nobody returns more than was sold, over all devices', async () => {
  const [one, other] = [await cloud.signIn('abena'), await cloud.signIn('abena')];
  const first = returnOf('s', 2);
  // The same return goes up under two operation ids. It counts once, so two of the three are back
  // and one is left for the other device.
  await one.push(sale('s', 3), first, { ...first, id: 'again' });
  expect(await cloud.row('transactions', 's')).toMatchObject({ payment_status: 'partially_refunded' });
  // A return is kept as a transaction against its sale and gets no row among the sales.
  expect(await cloud.row('sales', first.payload.transaction.id)).toBeUndefined();

  const results = await other.push(returnOf('s', 2), returnOf('s', 1), returnOf('s', 1), returnOf('unknown', 1));
  // The four run in order. One is left, so two are too many; one fits; the next finds nothing
  // left; and the last names a sale that the cloud has never had.
  expect(results.map(({ code }) => code)).toEqual(['OVER_RETURN', undefined, 'SALE_FULLY_REFUNDED', 'SALE_NOT_FOUND']);
  expect(await cloud.row('sales', 's')).toMatchObject({
    buyer_payment_status: 'refunded',
    lifecycle_status: 'returned',
  });
});

test('a cashier takes back no sale, whatever their page sends', async () => {
  const till = await cloud.signIn('akosua');
  const made = sale('s', 2, { customer_id: demoCustomerId('akua') });
  await till.push(made, sale('o', 1, LATER));
  // A void is the same sale sent again with a cancelled status, so the right to void has to be
  // checked on an ordinary push of a sale.
  const voided = { ...made.payload, transaction: { ...made.payload.transaction, payment_status: 'cancelled' } };
  const cancel = operation('order_cancellations', { sale_id: 'o', reason: 'Not needed' });
  const results = await till.push({ ...made, id: 'void', payload: voided }, returnOf('s', 1), cancel);
  expect(results.map(({ code }) => code)).toEqual(['PERMISSION_DENIED', 'PERMISSION_DENIED', 'PERMISSION_DENIED']);
  // A refusal must also leave the row as it was, not merely answer with a code.
  expect(await cloud.row('transactions', 's')).toMatchObject({ payment_status: 'completed' });
});

test('a batch goes to a colleague with its orders, and leaves alone what is on its way', async () => {
  const manager = await cloud.signIn('kwabena');
  await manager.push(sale('waits', 1, LATER), sale('leaves', 1, LATER));
  const batches = `/stores/${manager.storeId}/fulfillment-batches`;
  const form = { sale_ids: ['waits', 'leaves'], assigned_to: manager.userId };
  const { id } = (await manager.succeed('POST', batches, form)).batch;
  await manager.succeed('PATCH', `${batches}/${id}/reassign`, { assigned_to: DEMO_PEOPLE.akosua.id });
  // One order leaves before the batch is marked as packed. Without this step the last call would
  // have nothing to leave alone.
  await manager.succeed('PATCH', '/orders/leaves/dispatch', { expected_delivery_at: toIso(nowMs()) });
  await manager.succeed('POST', `${batches}/${id}/mark-packed`, {});
  const { batch, items } = await manager.succeed('GET', `${batches}/${id}`);
  expect(batch).toMatchObject({ assigned_to: DEMO_PEOPLE.akosua.id, order_count: 2 });
  const stages = items.map(({ sale_id, status }: JsonRecord) => [sale_id, status]);
  // Marking the batch moves the waiting order on to packed but must not pull the shipped one back.
  // The order that left still counts in the batch, hence the two above.
  expect(Object.fromEntries(stages)).toEqual({ waits: 'packed', leaves: 'shipped' });
});

test("a marketplace order that leaves asks for its buyer's confirmation", async () => {
  const manager = await cloud.signIn('kwabena');
  const store_id = DEMO_OUTLETS.tafo.id;
  // The order comes with the demo data of another outlet than the one signed in to, which is why
  // the form names its store.
  const [order] = await cloud.rows('orders', { store_id });
  const form = { store_id, expected_delivery_at: toIso(nowMs()) };
  expect((await manager.succeed('PATCH', `/orders/${order.id}/dispatch`, form)).order).toMatchObject({
    fulfillment_status: 'shipped',
    buyer_confirmation_required: true,
    delivery_confirmation_status: 'pending',
  });
});

describe('money on account', () => {
  test('a sale that first arrives as paid still takes the payment that paid it', async () => {
    const till = await cloud.signIn('kwabena');
    const made = saleOnAccount('s', 2);
    const paid = { ...made.payload, transaction: { ...made.payload.transaction, payment_status: 'completed' } };
    // The operation 'later' says completed before any money has come, and the plain sale follows
    // last. The share must still find something to pay, or the payment would be refused as being
    // over the order.
    await till.push({ ...made, id: 'later', payload: paid }, ledgerRow('payment', -6400, { id: 'p' }));
    await till.push(allocation('p', 's', 6400, { id: 'share' }), made);
    expect(await cloud.row('payment_allocations', 'share')).toMatchObject({ status: 'applied' });
    expect(await cloud.row('sales', 's')).toMatchObject({ buyer_payment_status: 'paid' });

    // Once the share is reversed nothing is paid, which proves that the completed status sent by
    // the till was never taken for money.
    await till.push(allocation('p', 's', 6400, { id: 'share', status: 'reversed' }));
    expect(await cloud.row('sales', 's')).toMatchObject({ buyer_payment_status: 'pending', amount_paid_cents: 0 });
  });

  test('allocations pay a sale, and a reversed one takes that back', async () => {
    const till = await cloud.signIn('kwabena');
    await till.push(
      saleOnAccount('s', 2),
      ledgerRow('debit', 6400),
      ledgerRow('payment', -6400, { id: 'p' }),
      allocation('p', 's', 4000),
    );
    // 4000 of 6400 is in. The sale shows that as part paid, and the 2400 still open is just what
    // the next allocation brings.
    expect(await cloud.row('sales', 's')).toMatchObject({
      buyer_payment_status: 'partially_paid',
      amount_paid_cents: 4000,
    });

    await till.push(allocation('p', 's', 2400, { id: 'rest' }));
    expect(await cloud.row('transactions', 's')).toMatchObject({ payment_status: 'completed' });
    await till.push(allocation('p', 's', 2400, { id: 'rest', status: 'reversed' }));
    // The transaction falls back to the status that its till gave it, pending, although 4000 still
    // stands. Only the sale's own row has a status for part payment.
    expect(await cloud.row('transactions', 's')).toMatchObject({ payment_status: 'pending' });
    // A reversal is final. Applying the same allocation again is answered with the reversed row,
    // so a late copy from another till can't undo it.
    expect(await till.push(allocation('p', 's', 2400, { id: 'rest' }))).toMatchObject([
      { server_row: { status: 'reversed' } },
    ]);
  });

  // The refusals are told apart by their numbers: 1 is over an order that cash has paid in full,
  // while 3100 would fit the order of 3200 but not the payment of 3000. A missing sale or payment
  // may still arrive, so those two can be sent again. A ledger id that is taken is refused when
  // the amount differs and also when only the time does.
  test.each([
    { sent: allocation('p', 'paid', 1), refused: { reason: 'allocation_rejected', code: 'ALLOCATION_OVER_ORDER' } },
    { sent: allocation('p', 's', 3100), refused: { code: 'ALLOCATION_OVER_PAYMENT' } },
    // What a customer owes brings no money.
    { sent: allocation('debt', 's', 100), refused: { code: 'ALLOCATION_OVER_PAYMENT' } },
    { sent: allocation('p', 'void', 100), refused: { code: 'ALLOCATION_ORDER_CANCELLED' } },
    { sent: allocation('p', 'later', 100), refused: { reason: 'allocation_parent_missing', retriable: true } },
    { sent: allocation('later', 's', 100), refused: { reason: 'allocation_parent_missing', retriable: true } },
    { sent: ledgerRow('payment', -2000, { id: 'p' }), refused: { code: 'LEDGER_ID_TAKEN', needs_review: true } },
    {
      sent: ledgerRow('payment', -3000, { id: 'p', created_at: '2026-01-01T10:00:00Z' }),
      refused: { code: 'LEDGER_ID_TAKEN' },
    },
    {
      sent: ledgerRow('payment', -1, { customer_id: 'local-1700000000-ab12' }),
      refused: { code: 'INVALID_LOCAL_ID', retriable: true },
    },
  ])('is refused with $refused', async ({ sent, refused }) => {
    const till = await cloud.signIn('kwabena');
    await till.push(
      saleOnAccount('s', 1),
      saleOnAccount('void', 1, { payment_status: 'cancelled' }),
      sale('paid', 1, AKUA),
      ledgerRow('debit', 3200, { id: 'debt' }),
      ledgerRow('payment', -3000, { id: 'p' }),
    );
    expect(await till.push(sent)).toMatchObject([{ success: false, ...refused }]);
    // 3200 owed less 3000 paid is 200, before and after. A refused row must not move the balance.
    expect((await akua()).credit_balance_cents).toBe(200);
  });

  test('of a void that two tills have reckoned differently the first stands, and the second hears of it', async () => {
    const till = await cloud.signIn('kwabena');
    const givenBack = (cents: number) => ledgerRow('adjustment', -cents, { id: 'void', cause: 'sale_voided' });
    await till.push(saleOnAccount('s', 1), ledgerRow('debit', 3200), givenBack(3200));
    const { cursor } = await till.pull();
    // The second till hears success, so that it stops sending, but with the amount of the first.
    // The pull below brings the row again, so that it replaces its own 1000 by 3200.
    expect(await till.push(givenBack(1000))).toMatchObject([{ success: true, server_row: { amount_cents: -3200 } }]);
    expect((await till.pull(cursor)).changes).toMatchObject([{ data: { id: 'void', amount_cents: -3200 } }]);
  });

  test('a debt that comes late is given back once, though its order was cancelled and voided', async () => {
    const till = await cloud.signIn('kwabena');
    await till.push(saleOnAccount('s', 1, LATER));
    await till.push(operation('order_cancellations', { id: 's', sale_id: 's', reason: 'Not needed' }));
    // The void's row takes 3200 off before the debt has arrived, and names no sale. When the debit
    // of 3200 comes the two cancel out; a second giving back for the cancellation would leave the
    // customer with 3200 too much.
    await till.push(
      saleOnAccount('s', 1, { ...LATER, payment_status: 'cancelled', outcome: 'voided' }),
      ledgerRow('adjustment', -3200, { id: 'void', cause: 'sale_voided', transaction_id: null }),
    );
    await till.push(ledgerRow('debit', 3200, { transaction_id: 's' }));
    expect((await akua()).credit_balance_cents).toBe(0);
  });

  test('a cheque counts once it has cleared, and no longer when it bounces', async () => {
    const till = await cloud.signIn('kwabena');
    // Every state of the cheque is sent as the same ledger row 'c' with only its status changed,
    // which the cloud accepts as an update and not as a taken id.
    const cheque = (status: string) => ledgerRow('cheque', -3200, { id: 'c', cheque_details: { status } });
    const stateWhen = async (status: string) => {
      await till.push(cheque(status));
      return [(await akua()).credit_balance_cents, (await cloud.row('sales', 's')).buyer_payment_status];
    };
    // The share is allocated while the cheque is still pending, so the sale has to be worked out
    // anew whenever the cheque changes.
    await till.push(
      saleOnAccount('s', 1),
      ledgerRow('debit', 3200, { transaction_id: 's' }),
      cheque('pending'),
      allocation('c', 's', 3200),
    );

    expect(await stateWhen('deposited')).toEqual([3200, 'pending']);
    expect(await stateWhen('cleared')).toEqual([0, 'paid']);
    // A deposited status that comes after cleared is old news and changes nothing. A bounce does
    // undo it: the debt of 3200 is back and the sale is open again. The four calls build on one
    // another, so their order can't be changed.
    expect(await stateWhen('deposited')).toEqual([0, 'paid']);
    expect(await stateWhen('bounced')).toEqual([3200, 'pending']);
  });

  test('a part payment in cash leaves the rest open for an allocation', async () => {
    const till = await cloud.signIn();
    // The price of 3200 is made up of 2000 in cash, 200 in store credit and 1000 still owed. Each
    // of the last two has its own debit, and the note marks the first as credit spent.
    const metadata = { isPartial: true, amountReceivedCents: 2000, creditApplied: 200 };
    const ofSale = { transaction_id: 's' };
    await till.push(
      sale('s', 1, { customer_id: demoCustomerId('akua'), metadata }),
      ledgerRow('debit', 200, { ...ofSale, notes: storeCreditAppliedNote('s') }),
      ledgerRow('debit', 1000, ofSale),
    );
    // The amount paid leaves out the store credit, so it reads 2000. What is left to pay does
    // count it, 3200 - 2200 = 1000, which is why an allocation of 1000 settles the sale.
    expect(await cloud.row('sales', 's')).toMatchObject({
      buyer_payment_status: 'partially_paid',
      amount_paid_cents: 2000,
    });
    await till.push(ledgerRow('payment', -1000, { id: 'p' }), allocation('p', 's', 1000));
    expect(await cloud.row('sales', 's')).toMatchObject({ buyer_payment_status: 'paid' });
  });
});

// The limit is 5000. One bag owes 3200, which fits, and three would owe 9600, which doesn't. Only
// an outlet that blocks, with an order on account, refuses the edit and keeps the debt at 3200;
// otherwise the debt follows the order to 9600.
test.each([
  { outlet: 'blocks', block: 1, method: 'on_account', answer: { code: 'CREDIT_LIMIT' }, due: 3200 },
  { outlet: 'only warns, which the till has done', block: 0, method: 'on_account', answer: {}, due: 9600 },
  { outlet: 'blocks, but the order is paid at the door', block: 1, method: 'cod', answer: {}, due: 9600 },
])('a booked order does not grow past its business’s credit limit where the outlet $outlet', async (how) => {
  const till = await cloud.signIn('kwabena');
  const customer_id = newSyncUuid();
  const business = { id: customer_id, name: 'Efua Stores', party_type: 'business', credit_limit_cents: 5000 };
  await cloud.change('store_settings', 'update', {
    store_id: DEMO_OUTLETS.adum.id,
    block_business_credit_limit: how.block,
  });
  const booked = { customer_id, payment_method: how.method, ...LATER };
  await till.push(
    operation('customers', business),
    saleOnAccount('s', 1, booked),
    ledgerRow('debit', 3200, { customer_id, transaction_id: 's' }),
  );
  const edit = { store_id: till.storeId, items: [{ id: 's-line', quantity: 3 }], customer_confirmed: true };
  expect((await till.call('PATCH', '/orders/s/booking', edit)).body).toMatchObject(how.answer);
  expect(await cloud.row('customers', customer_id)).toMatchObject({ credit_balance_cents: how.due });
});

// A hundred bags at 3200 are 320,000 and were sold for 288,000, which is a tenth off. The same
// tenth applies to the new quantity: 5 bags are 16,000 less 1600, and 200 are 640,000 less 64,000.
test.each([
  ['cut', 5, 14_400],
  ['raised', 200, 576_000],
])('a coupon takes its share off what is ordered in the end, when an order is %s', async (_, quantity, total_cents) => {
  const till = await cloud.signIn('kwabena');
  const booked = { ...AKUA, ...LATER };
  await till.push(sale('s', 100, { ...booked, total_cents: 288_000 }));
  const edit = { store_id: till.storeId, items: [{ id: 's-line', quantity }], customer_confirmed: true };
  await till.succeed('PATCH', '/orders/s/booking', edit);
  expect(await cloud.row('sales', 's')).toMatchObject({ total_cents });
});

// The agreed total rules, not the rounded unit price: 3 × 667 would be 2001 and 2 × 667 would be
// 1334. The share of two is 2000 × 2 / 3, rounded to 1333, and all three stay at 2000.
test.each([
  [3, 2000],
  [2, 1333],
])('of an order of three at an agreed total, %i cost their share', async (quantity, total_cents) => {
  const till = await cloud.signIn('kwabena');
  const booked = {
    customer_id: demoCustomerId('akua'),
    ...LATER,
    total_cents: 2000,
  };
  const { payload, ...order } = sale('s', 3, booked);
  const agreed = {
    unit_price_cents: 667,
    subtotal_cents: 2000,
    price_source: 'agreed',
    public_unit_price_cents: 3200,
    agreed_approver_user_id: DEMO_PEOPLE.kwabena.id,
    agreed_approved_at: toIso(Date.now()),
  };
  // The agreed price is laid over the line alone, since the total of the order was already set to
  // 2000.
  await till.push({ ...order, payload: { ...payload, items: [{ ...payload.items[0]!, ...agreed }] } });
  const report = `/stores/${till.storeId}/agreed-prices/report?from=2020-01-01&to=2099-01-01`;
  const { data } = await till.succeed('GET', report);
  // Three at the public price are 9600, so agreeing on 2000 gave away 7600. This is read before
  // the edit, while all three are still ordered.
  expect(data.rows).toContainEqual(expect.objectContaining({ sale_id: 's', given_away_cents: 7600 }));

  const edit = { store_id: till.storeId, items: [{ id: 's-line', quantity }], customer_confirmed: true };
  await till.succeed('PATCH', '/orders/s/booking', edit);
  expect(await cloud.row('sales', 's')).toMatchObject({ total_cents });
});

test('an order of which a part was paid back is not changed besides: its cash would be expected once less', async () => {
  const till = await cloud.signIn('kwabena');
  const booked = { ...AKUA, ...LATER };
  const { payload, ...back } = returnOf('s', 6);
  // The line of the return gets an id of its own, apart from that of the line it takes goods back
  // from.
  await till.push(sale('s', 10, booked), {
    ...back,
    payload: { ...payload, items: [{ ...payload.items[0], id: 'back' }] },
  });
  const edit = { store_id: till.storeId, items: [{ id: 's-line', quantity: 2 }], customer_confirmed: true };
  expect((await till.call('PATCH', '/orders/s/booking', edit)).body).toMatchObject({ code: 'BOOKING_NOT_EDITABLE' });
});

test('an order that is cut before its debt has come is owed as it was cut', async () => {
  const till = await cloud.signIn('kwabena');
  await till.push(saleOnAccount('s', 10, LATER));
  const edit = { store_id: till.storeId, items: [{ id: 's-line', quantity: 1 }], customer_confirmed: true };
  await till.succeed('PATCH', '/orders/s/booking', edit);
  // The till still reports the debt of ten bags, 32,000, which it reckoned before the cut. The
  // cloud has to book it as one bag, 3200, or the customer would owe for nine that nobody will
  // bring.
  await till.push(ledgerRow('debit', 32_000, { transaction_id: 's' }));
  expect(await cloud.row('customers', demoCustomerId('akua'))).toMatchObject({ credit_balance_cents: 3200 });
});

describe('orders', () => {
  const id = demoId('transactions', 'marketplace');
  // Sends an update of the marketplace order as its own outlet would. Only the fields passed in
  // are part of it.
  const update = (more: object) => operation('orders', { id, store_id: DEMO_OUTLETS.tafo.id, ...more }, 'update');

  test('a stage reaches order, sale and transaction, and only moves forward', async () => {
    const till = await cloud.signIn('kwabena', 'tafo');
    const packed = { fulfillment_status: 'packed' };
    // The second is a repeat and the third a step back, so both are turned down, each with its own
    // error. The fourth repeats the stage but brings new amounts, and therefore must still go
    // through.
    const results = await till.push(
      update(packed),
      update(packed),
      update({ fulfillment_status: 'processing' }),
      update({ ...packed, shipping_cents: 2000, total_cents: 6400 }),
    );

    expect(results.map(({ error }) => error?.split(':')[0])).toEqual([
      undefined,
      'fulfillment_already_applied',
      'fulfillment_superseded',
      undefined,
    ]);
    // The order and the sale are two rows for one purchase and must agree. Both hold 4400 as the
    // total, not the 6400 that was sent, with the 2000 for shipping beside it.
    for (const table of ['orders', 'sales'])
      expect(await cloud.row(table, id)).toMatchObject({ ...packed, shipping_cents: 2000, total_cents: 4400 });
    // The transaction carries the stage in its metadata under two spellings, and both have to
    // follow.
    expect((await cloud.row('transactions', id)).metadata).toMatchObject({ ...packed, fulfillmentStatus: 'packed' });
  });

  test('the first delivery time stays, and an order that comes without one is given the time of its change', async () => {
    const till = await cloud.signIn('kwabena');
    const minutesAgo = (minutes: number) => toIso(nowMs() - minutes * MINUTE_MS);
    // Queued a minute ago unless told otherwise. The queue time counts where the metadata names no
    // delivery time, as for 'unsaid', which was changed 90 minutes ago.
    const deliver = (id: string, metadata: JsonRecord, queued_at = minutesAgo(1)) => ({
      ...operation('sales', { id, fulfillment_status: 'delivered', metadata }, 'update'),
      queued_at,
    });
    const [first, later, changed] = [minutesAgo(60), minutesAgo(30), minutesAgo(90)];
    const said = (deliveredAt: string) => ({ deliveredAt, delivered_at: deliveredAt });
    const booked = { created_at: minutesAgo(120), ...LATER };
    await till.push(sale('said', 1, booked), sale('unsaid', 1, booked));
    await till.push(deliver('said', said(first)), deliver('unsaid', {}, changed));
    // Both orders are now told of a delivery 30 minutes ago, one of them also by a whole sale sent
    // again. The times already known, 60 and 90 minutes ago, must stand in the sale and in the
    // transaction.
    await till.push(
      deliver('said', said(later)),
      deliver('unsaid', said(later)),
      sale('said', 1, { metadata: { ...booked.metadata, fulfillmentStatus: 'delivered', ...said(later) } }),
    );
    for (const [id, time] of Object.entries({ said: first, unsaid: changed })) {
      expect(await cloud.row('sales', id)).toMatchObject({ source: said(time) });
      expect(await cloud.row('transactions', id)).toMatchObject({ metadata: said(time) });
    }
  });

  test('a confirmed delivery date stays locked', async () => {
    const confirmed = '2027-01-05T10:00:00.000Z';
    // The second update asks for another date and for the lock to be lifted in one go. Neither may
    // take effect.
    await (await cloud.signIn('kwabena', 'tafo')).push(
      update({ expected_delivery_at: confirmed, metadata: { deliveryDateLocked: true } }),
      update({ expected_delivery_at: '2027-02-01T10:00:00.000Z', metadata: { deliveryDateLocked: false } }),
    );
    expect(await cloud.row('orders', id)).toMatchObject({
      expected_delivery_at: confirmed,
      metadata: { deliveryDateLocked: true },
    });
  });

  test('a cancellation gives money and stock back, once', async () => {
    const till = await cloud.signIn('abena');
    const cancel = () => operation('order_cancellations', { sale_id: 's', reason: 'Not needed' });
    await till.push(
      saleOnAccount('s', 2, LATER),
      movement(-2, { reference_id: 's' }),
      ledgerRow('debit', 6400, { transaction_id: 's' }),
      ledgerRow('payment', -1000, { id: 'p' }),
      allocation('p', 's', 1000),
    );
    // Both cancellations are in one push, so the second has to see what the first has just done.
    expect(await till.push(cancel(), cancel())).toMatchObject([
      { alreadyCancelled: false },
      { alreadyCancelled: true },
    ]);
    // 6400 owed less 1000 paid less the 6400 given back leaves 1000 in the customer's favour. The
    // two bags that went out are back, which makes 240 again; a second cancellation would have
    // made 242.
    expect([(await akua()).credit_balance_cents, await riceStock()]).toEqual([-1000, 240]);
  });

  test('the goods of a packed order were back when its till voided it, and whoever counted afterwards has seen them', async () => {
    const till = await cloud.signIn('kwabena');
    // Packed 30 minutes ago, voided 20 and counted 10. The goods were on the shelf before the
    // count, so the 200 counted already include them, and adding them afterwards would give 202.
    const [packedAt, voidedAt, countedAt] = [30, 20, 10].map((minutes) => toIso(nowMs() - minutes * MINUTE_MS));
    const metadata = { fulfillmentMode: 'deliver_later', stockCapturedAt: packedAt };
    const count = { counted_quantity: 200, counted_at: countedAt };
    await till.push(
      sale('s', 2, { metadata, created_at: packedAt }),
      movement(-2, { reference_id: 's', timestamp: packedAt }),
      sale('s', 2, { metadata, payment_status: 'cancelled', updated_at: voidedAt }),
      movement(0, { adjustment_type: 'correction', reference_type: 'count', metadata: count }),
    );
    expect(await riceStock()).toBe(200);
  });

  test('whoever has counted since an order was cancelled has seen its goods, though the cloud hears of that last', async () => {
    const till = await cloud.signIn('kwabena');
    const [packedAt, cancelled_at, countedAt] = [30, 20, 10].map((minutes) => toIso(nowMs() - minutes * MINUTE_MS));
    const count = { counted_quantity: 200, counted_at: countedAt };
    // The cancellation is pushed last but says that it took place 20 minutes ago, before the
    // count. What places the returned goods is that time, not the order of arrival.
    await till.push(
      sale('s', 2, { ...LATER, created_at: packedAt }),
      movement(-2, { reference_id: 's', timestamp: packedAt }),
      movement(0, { adjustment_type: 'correction', reference_type: 'count', metadata: count }),
      operation('order_cancellations', { sale_id: 's', reason: 'Not needed', cancelled_at }),
    );
    expect(await riceStock()).toBe(200);
  });

  test('the goods of a voided sale, of which a return was refused, count once however late their own movement comes', async () => {
    const till = await cloud.signIn('kwabena');
    const ofReturn = { reference_type: 'return', reference_id: 'r', metadata: { originalTransactionId: 's' } };
    await till.push(sale('s', 2), sale('s', 2, { payment_status: 'cancelled' }));
    // The movements add up to nothing: 2 back from the void, 1 in and 1 out for the refused
    // return, and at last the sale's own 2 out. Had the cloud put the goods back by itself as
    // well, the stock would end at 242.
    await till.push(movement(2, { reference_type: 'void', reference_id: 's' }));
    await till.push(movement(1, ofReturn), movement(-1, ofReturn));
    await till.push(movement(-2, { reference_type: 'sale', reference_id: 's' }));
    expect(await riceStock()).toBe(240);
  });

  test('the money of a cancelled order waits for its customer, who is still in Review at a till', async () => {
    const till = await cloud.signIn('abena');
    const customer_id = newSyncUuid();
    // The customer of this order is not in the cloud yet. The cancellation has to succeed all the
    // same, and its 6400 is credited when the customer is created below.
    await till.push(sale('s', 2, { customer_id, ...LATER }));
    const cancel = operation('order_cancellations', { sale_id: 's', reason: 'Not needed' });
    expect(await till.push(cancel)).toMatchObject([{ success: true }]);
    await till.push(operation('customers', { id: customer_id, name: 'Efua', phone: '+233209990001' }));
    expect(await cloud.row('customers', customer_id)).toMatchObject({ credit_balance_cents: -6400 });
  });

  test('a debt that arrives after its order was cancelled is given back too', async () => {
    const till = await cloud.signIn('abena');
    // When the cancellation runs there is no debt to give back, so the debit that follows must be
    // cleared as it arrives.
    await till.push(
      saleOnAccount('s', 2, LATER),
      operation('order_cancellations', { sale_id: 's', reason: 'Not needed' }),
      ledgerRow('debit', 6400, { transaction_id: 's' }),
    );
    expect((await akua()).credit_balance_cents).toBe(0);
  });

  test('a cancellation leaves the refund for missing goods to the till, however late it comes', async () => {
    const till = await cloud.signIn('abena');
    // The refund has the id that is reserved for goods packed short, by which the cloud can tell
    // it from an ordinary return. It comes after the cancellation and still has to be taken.
    const refund = sale(shortRefundIdForSale('s'), -1, { payment_ref: 's', metadata: { type: 'return' } });
    const missing = { lines: [{ itemId: 's-line', fulfilledSelectedQuantity: 1 }] };
    await till.push(
      sale('s', 2, { ...AKUA, ...LATER }),
      operation('sales', { id: 's', metadata: { shortPick: missing } }, 'update'),
      operation('order_cancellations', { sale_id: 's', reason: 'Not needed' }),
    );
    expect(await till.push(refund)).toMatchObject([{ success: true }]);
    // One of the two bags was missing. The cancellation credits 3200 for the one that was packed,
    // and the till's refund covers the other. Crediting all 6400 would pay for the missing bag
    // twice.
    expect((await akua()).credit_balance_cents).toBe(-3200);
  });
});

test.each([
  { what: 'a take-now sale keeps its amounts, even after it was relabelled an order', mode: 'take_now' },
  { what: 'an order changes by the edit of its booking alone', mode: 'deliver_later' },
])('$what', async ({ mode }) => {
  const till = await cloud.signIn('kwabena');
  // The same sale arrives three times: as first made, relabelled as an order, and cut to one bag.
  // The first amounts stand in both tables, 3 × 3200 = 9600.
  await till.push(sale('s', 3, { metadata: { fulfillmentMode: mode } }), sale('s', 3, LATER), sale('s', 1));
  for (const table of ['transactions', 'sales']) {
    expect(await cloud.row(table, 's')).toMatchObject({ total_cents: 9600, items: [{ quantity: 3 }] });
  }
});

// Each case has who sends the note, the note, and what stands afterwards. A note that begins with
// the booked one adds only what is new. One that merely contains it is added whole, as in the
// fourth case. Somebody other than the booker gets their name put before the addition, and no note
// at all changes nothing.
test.each([
  ['akosua', 'Kejetia 5, behind the bank', 'Kejetia 5, behind the bank'],
  ['akosua', 'Ahinsan 12', 'Kejetia 5 · Ahinsan 12'],
  ['kwabena', 'Kejetia 5 | Voided: by mistake', 'Kejetia 5 · Kwabena Owusu: Voided: by mistake'],
  ['kwabena', 'Ahinsan 12. No more: Kejetia 5', 'Kejetia 5 · Kwabena Owusu: Ahinsan 12. No more: Kejetia 5'],
  ['kwabena', null, 'Kejetia 5'],
] as const)(
  'whoever delivers an order reads what it was booked with, and who says more: %s, %s',
  async (by, notes, stands) => {
    const till = await cloud.signIn();
    await till.push(sale('s', 3, { ...LATER, notes: 'Kejetia 5' }));
    // Sent twice, because an addition that is already there must not be added again.
    for (const _ of ['once', 'again']) await (await cloud.signIn(by)).push(sale('s', 3, { notes }));
    expect((await cloud.row('sales', 's')).notes).toBe(stands);
  },
);

// The added note is signed with both names, since it claims to be the seller's but came in the
// session of a colleague. The dot that parts one entry from the next becomes a comma inside it, so
// that an addition can't look like an entry signed by somebody else.
test.each([
  ['Ahinsan 12', 'Kejetia 5 · Kwabena Owusu, sent by Akosua Mensah: Ahinsan 12'],
  ['Gate 2 · Abena: Tafo 3', 'Kejetia 5 · Kwabena Owusu, sent by Akosua Mensah: Gate 2, Abena: Tafo 3'],
  ['Kejetia 5', 'Kejetia 5'],
])("whoever sends it as its seller's adds %s to an order's note with their own name", async (notes, stands) => {
  const [seller, colleague] = [await cloud.signIn('kwabena'), await cloud.signIn()];
  // The seller signs in on the colleague's device as well, so that both people have used it.
  await cloud.signIn('kwabena', 'adum', colleague.deviceId);
  await seller.push(sale('s', 3, { ...LATER, notes: 'Kejetia 5', cashier_id: seller.userId }));
  // Pushed in the colleague's session, while the operation names the seller as the one who queued
  // it.
  await colleague.push({ ...sale('s', 3, { notes }), queued_by_user_id: seller.userId });
  expect((await cloud.row('sales', 's')).notes).toBe(stands);
});

// A claim that the goods have left is kept only where their movement has come too. The cases make
// that claim at the booking, by an update and by the whole sale sent again; only the last one
// pushes the movement of three bags.
test.each([
  ['as it is booked', null, false],
  ['later', 'sales', false],
  ['later, as its state', 'transactions', false],
  ['with its goods', 'sales', true],
])('that the goods of an order have left is told by them, whoever says so: %s', async (_, entity_type, hasLeft) => {
  const [seller, colleague] = [await cloud.signIn('kwabena'), await cloud.signIn()];
  const metadata = { fulfillmentMode: 'take_now', stockCapturedAt: toIso(0) };
  // The metadata of a later order is spread last, so its mode wins over take_now while the claim
  // about the stock stays in.
  const booked = entity_type ? LATER.metadata : { ...metadata, ...LATER.metadata };
  await seller.push(sale('s', 3, { metadata: booked }));
  const later = operation('sales', { id: 's', metadata, source: metadata }, 'update');
  if (hasLeft) await seller.push(ofSale('s', -3));
  if (entity_type) await colleague.push(entity_type === 'sales' ? later : sale('s', 3, { metadata }));
  const details = [(await cloud.row('sales', 's')).source, (await cloud.row('transactions', 's')).metadata];
  // The claim is looked for in the sale and in the transaction, as dropping it from only one would
  // leave the two at odds.
  for (const said of details) expect(said.stockCapturedAt !== undefined).toBe(hasLeft);
  // The later message also says take_now, yet the order stays one that is delivered later, even
  // where its goods have gone.
  expect(details[1].fulfillmentMode).toBe('deliver_later');
});

// The two booleans are for the order that names its place when booked and for the one that is told
// of it afterwards. A place is kept for goods taken home at once. For a later delivery it is kept
// only in the second case, where the goods had moved out of the van before the update came.
test.each([
  ['a van', LATER.metadata, 'vanId', [false, false]],
  ['a van, as it hands them over', { ...LATER.metadata, stockCapturedAt: toIso(0) }, 'vanId', [false, true]],
  ['a warehouse', LATER.metadata, 'warehouseId', [false, false]],
  ['a van, as they are taken home', { fulfillmentMode: 'take_now' }, 'vanId', [true, true]],
] as const)('an order names the place that its packer takes the goods from: %s', async (_, said, place, isKept) => {
  const rep = await cloud.signIn('yaw');
  const id = DEMO_BUSINESS[place];
  const source = { fulfillment_source_location_id: id };
  const metadata = { ...said, fulfillmentSourceLocationId: id };
  await rep.push(sale('booked', 2, { metadata: { ...metadata, source } }));
  await rep.push(sale('changed', 2, { metadata: { fulfillmentMode: said.fulfillmentMode } }));
  // The goods go ahead.
  if ('stockCapturedAt' in said) await rep.push(ofSale('changed', -2, { location_id: id }));
  await rep.push(operation('sales', { id: 'changed', metadata, source }, 'update'));
  // Searches the text of both stored objects for the id, so that it is found under whichever key
  // or spelling it was kept.
  const named = async (sold: string) =>
    JSON.stringify([(await cloud.row('sales', sold)).source, (await cloud.row('transactions', sold)).metadata]);
  expect([(await named('booked')).includes(id), (await named('changed')).includes(id)]).toEqual(isKept);
});
