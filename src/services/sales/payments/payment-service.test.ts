/*
 * Runs sales of 10000 through processPayment against a stocked outlet's database and checks what
 * each leaves behind: ledger rows, the customer's balance, the sale's label, the stock and the
 * outbox. requestFor builds the request, pay sends it, and ledger and expectRefusal read the
 * outcome back. The customers are written afresh before each test, and the expected balances are
 * worked out from those figures. Beyond the two tables of accepted and refused tenders, the tests
 * cover the order of refusals, rollback, a cheque's photo, sales prepared ahead and sales made at
 * the same moment.
 */
import { beforeEach, expect, test } from 'vitest';
import { getRow, upsertRows } from '#db/rows.ts';
import { HOUR_MS, nowMs } from '#lib/time.ts';
import type { JsonRecord } from '#lib/values.ts';
import { setNetworkOnline } from '#platform/network.ts';
import { useCartStore } from '#state/cart-store.ts';
import type { CartItem } from '#state/cart-types.ts';
import { useSyncAttentionStore } from '#state/sync-attention-store.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useStockedOutlet } from '#tests/stocked-outlet.ts';
import { salesService } from '../records/sales-service.ts';
import { paymentService } from './payment-service.ts';
import { persistStorePosPaymentOverride } from './policy/policy.ts';
import { foreseeSale } from './tenders/persist-sale.ts';

const { db, stock, outbox } = useStockedOutlet();

/**
 * Below zero the store owes the customer, above zero the customer owes the store: ama can spend
 * 3000 and yaw has 500 to pay. The walk-in's 9000 must never be spent, so every accepted sale to
 * walk-in expects -9000 again.
 */
const BALANCES = { ama: -3000, esi: -20000, yaw: 500, 'walk-in': -9000 };

beforeEach(async () => {
  // The stores are module state and outlive a test. Without these two resets, the old sync time
  // and the unsellable cart line that one test sets would refuse the sales of those after it.
  useSyncAttentionStore.setState({ lastSyncAt: nowMs() });
  useCartStore.setState({ items: [] });
  await upsertRows(
    'customers',
    Object.entries(BALANCES).map(([id, credit_balance_cents]) => ({
      id,
      name: id,
      store_id: 'adum',
      is_default: Number(id === 'walk-in'),
      credit_balance_cents,
    })),
  );
});

const chequeDetails = { chequeNumber: ' 001 ', bank_code: 'GCB', chequeDate: '2026-03-05', dueDate: '2026-04-05' };
/**
 * Two packs of 12 take 24 units, so the floor goes from 100 to 76, and 2 × 5000 gives the total of
 * 10000. requestFor puts a null beside this line, which a sale has to put up with.
 */
const line = { id: 'cart-line', product_id: 'milk', quantity: 2, conversion_factor: 12, price_cents: 5000 };
const credit = { customer_id: 'ama', applyStoreCredit: true };

/** For a sale of 10000. */
const requestFor = (method: string, amount: number, metadata: JsonRecord = {}, saleId?: string) =>
  loosePayment({
    method,
    amount,
    currency: 'GHS',
    saleId,
    metadata: { store_id: 'adum', total_cents: 10000, cartItems: [line, null], ...metadata },
  });

/**
 * Without a saleId each call is a new sale; a test that wants the same sale again has to pass one.
 */
const pay = (...sale: Parameters<typeof requestFor>) => paymentService.processPayment(requestFor(...sale));

/**
 * Rows come in the order in which they were written, so the expectations also fix that store
 * credit is spent before the rest is charged.
 */
const ledger = async () =>
  (
    await db.all<{ row: string }>("SELECT type || ' ' || amount_cents AS row FROM credit_transactions ORDER BY rowid")
  ).map(({ row }) => row);

// Debits and payments move the balance, a cheque row does not. For ama's cheque of 7000: -3000 +
// 3000 + 7000 = 7000, and the cheque's -7000 leaves that as it is until it clears.
test.each<[string, number, JsonRecord, string[], number, string]>([
  ['cash', 12000, { customer_id: 'walk-in', change: 2000 }, [], -9000, 'Paid out'],
  ['cash', 6000, { customer_id: 'ama', creditApplied: 3000 }, ['debit 3000', 'debit 1000'], 1000, 'Partial'],
  [
    'cash',
    12000,
    { customer_id: 'yaw', debtCleared: 500, newCredit: 1500, changeToCredit: true },
    ['payment -500', 'payment -1500'],
    -1500,
    'Paid out',
  ],
  ['on_account', 10000, { customer_id: 'ama' }, ['debit 10000'], 7000, 'Unpaid'],
  ['on_account', 10000, credit, ['debit 3000', 'debit 7000'], 7000, 'Partial'],
  ['on_account', 10000, { ...credit, customer_id: 'esi' }, ['debit 10000'], -10000, 'Paid out'],
  ['cod', 10000, credit, ['debit 3000', 'debit 7000'], 7000, 'Partial'],
  ['cod', 10000, { ...credit, customer_id: 'walk-in' }, [], -9000, 'Unpaid'],
  ['cheque', 7000, { ...credit, chequeDetails }, ['debit 3000', 'debit 7000', 'cheque -7000'], 7000, 'Partial'],
  [
    'cheque',
    1000,
    { customer_id: 'ama', chequeDetails, splitCashReceivedCents: 6000 },
    ['debit 3000', 'debit 1000', 'cheque -1000'],
    1000,
    'Partial',
  ],
  [
    'cheque',
    7000,
    { customer_id: 'ama', chequeDetails, splitCashReceivedCents: 0, isPartial: true },
    ['debit 3000', 'debit 7000', 'cheque -7000'],
    7000,
    'Partial',
  ],
  ['cheque', 0, { ...credit, customer_id: 'esi' }, ['debit 10000'], -10000, 'Paid out'],
  ['card', 10000, { ...credit, customer_id: 'esi', settleWithStoreCredit: true }, ['debit 10000'], -10000, 'Paid out'],
  ['card', 7000, { ...credit, recordTenderRemainder: true }, ['debit 3000'], 0, 'Paid out'],
  ['card', 6000, { ...credit, recordTenderRemainder: true }, ['debit 3000', 'debit 1000'], 1000, 'Partial'],
])(
  '%s of %d with %j writes %j, once however often it is asked',
  async (method, amount, metadata, rows, balance, label) => {
    // Only cash on delivery needs the network here. The card rows pass without it because their
    // metadata settles them before the connection is looked at.
    setNetworkOnline(method === 'cod');
    const ask = () => pay(method, amount, metadata, 'sale-1');
    // The second press carries the same sale id and must succeed without writing anything, which
    // the single visit and the single sales record below confirm.
    expect([await ask(), await ask()]).toMatchObject(Array(2).fill({ success: true, transactionId: 'sale-1' }));

    expect(await ledger()).toEqual(rows);
    expect(await getRow('customers', String(metadata.customer_id))).toMatchObject({
      credit_balance_cents: balance,
      total_visits: 1,
    });
    expect(await salesService.getSalesRecords({ storeId: 'adum' })).toMatchObject([
      {
        paymentMethod: method,
        totalCents: 10000,
        moneyStatusLabel: label,
        fulfillmentStatus: method === 'cod' ? 'placed' : 'not_required',
      },
    ]);
    // An order that is only placed leaves the goods on the floor.
    expect((await stock()).floor).toBe(method === 'cod' ? 100 : 76);
    expect((await outbox()).map(({ type }) => type)).not.toContain('customers');
  },
);

/**
 * Compares with an untouched outlet, so within a test it has to come before any sale that
 * succeeds.
 */
async function expectRefusal(result: Promise<unknown>, text: string): Promise<void> {
  expect(await result).toEqual({ success: false, status: 'failed', message: expect.stringContaining(text) });
  expect([await outbox(), await ledger(), await db.all('SELECT id FROM sales'), (await stock()).floor]).toEqual([
    [],
    [],
    [],
    100,
  ]);
}

// The sums that are refused miss by design: yaw's 12000 would have to yield 10000 for the goods,
// 2000 change and 2000 credit, which makes 14000.
test.each<[string, number, JsonRecord, string]>([
  ['cash', 10000, { store_id: ' ' }, 'Cannot persist cash sale'],
  ['cash', 9000, { customer_id: 'walk-in' }, 'Partial payments are not allowed'],
  ['on_account', 10000, { customer_id: 'ama', cartItems: [] }, 'sale details are incomplete'],
  ['cod', 10000, { cartItems: 'none' }, 'sale details are incomplete'],
  ['on_account', 10000, { customer_id: 'walk-in' }, 'Named customer required for On account'],
  ['on_account', 0, { customer_id: 'ama', total_cents: 0 }, 'Enter a valid amount'],
  ['cheque', 10000, { chequeDetails }, 'Named customer required for cheque payment'],
  [
    'cheque',
    10000,
    { customer_id: 'ama', chequeDetails: { ...chequeDetails, dueDate: ' ' } },
    'Cheque details are required',
  ],
  ['cheque', 0, { customer_id: 'ama', splitCashReceivedCents: 5 }, 'Enter a valid cheque amount'],
  ['cash', 10000, { ...credit, settleWithStoreCredit: true }, 'Store credit does not cover'],
  ['cash', 6000, { customer_id: 'ama', creditApplied: 4000 }, 'store credit has just changed'],
  ['cheque', 6000, { ...credit, chequeDetails }, 'store credit has just changed'],
  [
    'cheque',
    1000,
    { customer_id: 'yaw', chequeDetails, splitCashReceivedCents: 6000, creditApplied: 3000 },
    'store credit has just changed',
  ],
  ['cash', 10000, { customer_id: 'yaw', debtCleared: 500 }, 'do not add up'],
  ['cash', 12000, { customer_id: 'yaw', change: 2000, changeToCredit: true, newCredit: 2000 }, 'do not add up'],
  [
    'cheque',
    1000,
    { customer_id: 'ama', chequeDetails, splitCashReceivedCents: 6000, creditApplied: 0 },
    'do not add up',
  ],
  ['cash', 12000, { customer_id: 'walk-in', changeToCredit: true, newCredit: 2000 }, 'Named customer required'],
  ['card', 10000, {}, 'Email is required for card payments'],
  ['gold', 10000, {}, 'Unsupported payment method: gold'],
])('%s of %d with %j is refused: %s', (method, amount, metadata, text) =>
  expectRefusal(pay(method, amount, metadata), text),
);

// Each obstacle is added while the earlier ones remain, so a message proves that its check comes
// before theirs.
test('each thing that stands in the way of a sale is named, the gravest first', async () => {
  await persistStorePosPaymentOverride('adum', ['cash'], []);
  await expectRefusal(pay('cheque', 10000, { customer_id: 'ama', chequeDetails }), 'Cheque is not enabled');
  setNetworkOnline(false);
  await expectRefusal(pay('cod', 10000, credit), 'No internet connection');
  useCartStore.setState({ items: [{ unavailable_reason: 'No longer sold' } as CartItem] });
  await expectRefusal(pay('cash', 10000), 'no longer sold here');
  useSyncAttentionStore.setState({ lastSyncAt: nowMs() - 25 * HOUR_MS });
  await expectRefusal(pay('cash', 10000), 'view only');
});

test('a ledger row that fails takes the sale with it; a tally that fails does not', async () => {
  // The trigger has one fixed name, so it must be dropped before the next is made.
  const refuse = (event: string) =>
    db.exec(`CREATE TRIGGER fault BEFORE ${event} BEGIN SELECT RAISE(ABORT, 'no room'); END`);
  await refuse('INSERT ON credit_transactions');
  await expectRefusal(pay('cash', 9000, { customer_id: 'ama' }), 'could not be saved on this device');

  await db.exec('DROP TRIGGER fault');
  await refuse('UPDATE OF total_visits ON customers');
  expect(await pay('cash', 9000, { customer_id: 'ama' })).toMatchObject({ success: true });
  // The 1000 that 9000 leaves unpaid goes on account; ama's credit stays unspent because the
  // request does not ask for it.
  expect(await ledger()).toEqual(['debit 1000']);
});

test("a cheque's photo that is not uploaded yet is stored and sent only with its ledger row", async () => {
  await pay('cheque', 10000, { customer_id: 'ama', chequeDetails: { ...chequeDetails, photoUrl: 'data:photo' } }, 's');
  // Splitting at the text gives one piece more than there are copies.
  const copiesIn = (value: unknown) => JSON.stringify(value).split('data:photo').length - 1;
  expect([await getRow('transactions', 's'), await getRow('sales', 's'), await outbox()].map(copiesIn)).toEqual([
    0, 0, 1,
  ]);
});

// The last column is the floor after sale-1: 100 - 24 = 76, or 52 where another sale of 24 came
// between.
test.each([
  ['nothing', async () => {}, 76],
  ['the stock', () => pay('cash', 10000), 52],
  ['the sale, in another tab,', () => pay('cash', 10000, {}, 'sale-1'), 76],
])('a foreseen sale is right when %s has changed meanwhile', async (_, change, left) => {
  await foreseeSale('sale-1', requestFor('cash', 10000), { method: 'cash' });
  await change();
  expect(await pay('cash', 10000, {}, 'sale-1')).toMatchObject({ success: true, transactionId: 'sale-1' });
  expect((await stock()).floor).toBe(left);
  const [movement] = await db.all("SELECT * FROM inventory_adjustments WHERE reference_id = 'sale-1'");
  // The movement must start from the stock at the time of saving, not from what was read when the
  // sale was foreseen: 76 to 52 in the second case.
  expect(movement).toMatchObject({ quantity_before: left + 24, quantity_after: left });
  expect((await outbox()).slice(-2).map(({ type }) => type)).toEqual(['transactions', 'inventory']);
});

test('two sales at once cannot spend the same credit, and each keeps its own lines', async () => {
  await Promise.all([pay('on_account', 10000, credit), pay('on_account', 10000, credit)]);
  // Whichever is saved first takes the 3000 and owes 7000; the other finds no credit left and owes
  // all 10000.
  expect(await ledger()).toEqual(['debit 3000', 'debit 7000', 'debit 10000']);
  // Both carts hold a line with the same id, so lines stored under that id alone would overwrite
  // each other.
  expect(await db.all('SELECT DISTINCT sale_id FROM sale_items')).toHaveLength(2);
});
