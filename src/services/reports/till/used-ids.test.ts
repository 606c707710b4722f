// Some rows of an order have ids that anybody can work out. What stood under one before goes on under another.

import { expect, test } from 'vitest';
import { bookRemainingMoney } from '#db/money-book.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { HOUR_MS } from '#lib/time.ts';
import {
  codBookingDebitIdForSale,
  codCollectCreditIdForSale,
  codShortSupplyCreditIdForSale,
  missingDebtIdForSale,
} from '#lib/trade/money/ledger-ids.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import { sumBy } from '#lib/values.ts';
import { commitShortPick } from '#services/sales/fulfillment/stock/short-pick.ts';
import { runIntegrityAfterSyncCycle } from '#services/sync/healers/integrity.ts';
import { demoCustomerId, type TestTill } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import {
  AT_DOOR,
  change,
  LATER,
  ledgerRow,
  ofSale,
  operation,
  returnOf,
  sale,
  saleOnAccount,
  shortRefundOf,
} from '../../../../cloud/testing/operations.ts';
import { listSpentCredit } from './spent-credit.ts';

/**
 * All tests share this one device, signed in as a synced client of the same cloud that `hear`
 * pushes to, so what one side does reaches the other only through `sync`.
 */
const { db, cloud, sync, storeId } = useSyncedDevice('kwabena');
const KOFI = { customer_id: demoCustomerId('kofi') };

/** Of what somebody else has sent, all of which is taken. */
async function hear(...rows: Parameters<TestTill['push']>): Promise<void> {
  // The rows go up in one push, in the order given. Without rows this is just a pull, as the last
  // test uses it.
  const results = await (await cloud.signIn('kwabena')).push(...rows);
  // A refused row would leave the case it sets up unbuilt, and the test could then pass for the
  // wrong reason.
  expect(results.map(({ success }) => success)).not.toContain(false);
  await sync();
}

async function sumHere(sql: string, ...params: string[]): Promise<number> {
  // Money is booked before the query runs, so that rows which the last sync brought are part of
  // the sum.
  await bookRemainingMoney();
  return (await db.all<{ cents: number }>(`SELECT ${sql}`, params))[0]?.cents ?? 0;
}
const balance = () => sumHere('credit_balance_cents AS cents FROM customers WHERE id = ?', KOFI.customer_id);
/**
 * `party` goes into the SQL as text, which its type limits to two column names; the id is bound.
 * `total` gives 0 over no rows, where `sum` would give null.
 */
const cashOf = (party: 'sale_id' | 'party_id', id: string) =>
  sumHere(`total(cents) AS cents FROM money_movements WHERE place = 'drawer' AND ${party} = ?`, id);

test('a payment is on the account once, whose id an order of another business needs', async () => {
  const outlet = { storeName: 'Akosua Spices', countryCode: 'GH' };
  const akosua = await cloud.signIn('akosua');
  const { store } = await akosua.succeed('POST', '/stores/add-for-current-user', outlet);
  // The id follows from the sale's id alone, so two businesses that each have a sale called
  // 'order' arrive at the same one.
  const id = codBookingDebitIdForSale('order');
  await hear(ledgerRow('payment', -16_000, { id, ...KOFI }));
  // Read once Kofi's payment is in. The 3200 that follow under the same id belong to Akosua's
  // customer, so they may neither replace the payment nor change this figure.
  const before = await balance();
  const own = { store_id: store.id, customer_id: newSyncUuid() };
  const ama = operation('customers', { id: own.customer_id, store_id: store.id, name: 'Ama' });
  const debt = ledgerRow('debit', 3200, { ...own, id, transaction_id: 'order' });
  // Customer, sale and debit go up in this order, as the later rows name the earlier ones.
  const results = await akosua.push(ama, sale('order', 1, { ...AT_DOOR, ...own }), debt);
  expect(results.map(({ success }) => success)).not.toContain(false);
  await sync();
  expect(await balance()).toBe(before);
});

test.each([false, true])(
  'what is paid for an order is in "Cash to count", though its id was used: %s',
  async (isUsed) => {
    const [paid, owed] = [codCollectCreditIdForSale('paid'), codBookingDebitIdForSale('owed')];
    if (isUsed) {
      // A payment of 0 takes up the id and moves no money, so both runs can expect the same
      // amount.
      const nothing = (id: string) => ledgerRow('payment', 0, { id, ...KOFI, transaction_id: 'other' });
      await hear(nothing(paid), nothing(owed));
      // They pay for no sale of somebody else's, which is a change of theirs.
      await hear(sale('other', 1));
    }
    const before = await cashOf('party_id', KOFI.customer_id);
    await hear(
      saleOnAccount('owed', 5, { ...LATER, ...KOFI }),
      ledgerRow('debit', 16_000, { id: owed, ...KOFI, transaction_id: 'owed' }),
      sale('paid', 5, { ...AT_DOOR, ...KOFI }),
      ledgerRow('payment', -16_000, { id: paid, ...KOFI, transaction_id: 'paid' }),
    );
    await runIntegrityAfterSyncCycle({ pullSuccess: true, storeId });
    // Only the payment for 'paid' brings cash. 'owed' is of the same size and still unpaid, so
    // counting it too would give 32_000.
    expect((await cashOf('party_id', KOFI.customer_id)) - before).toBe(16_000);
  },
);

test('what a packer has handed back is out of "Cash to count", though a sale on account had its id', async () => {
  // The id that the refund of 'order' will want is first given to a whole sale, with a debt of
  // 3200 and a payment that cancels it.
  const refundId = shortRefundIdForSale('order');
  const owed = { ...KOFI, transaction_id: refundId };
  await hear(saleOnAccount(refundId, 1, KOFI), ledgerRow('debit', 3200, owed), ledgerRow('payment', -3200, owed));
  await hear(sale('order', 5, LATER));
  // Five pieces at 3200 each.
  expect(await cashOf('sale_id', 'order')).toBe(16_000);
  // What has paid the other sale goes with it.
  expect(await db.all('SELECT id FROM credit_transactions WHERE transaction_id = ?', [refundId])).toEqual([]);
  const at = cloud.cloud.nowIso();
  // Four of the five pieces are packed, so one is to be refunded.
  const shortPick = { decidedAt: at, lines: [{ itemId: 'order-line', fulfilledSelectedQuantity: 4 }] };
  const packed = change('order', { fulfillment_status: 'packed', metadata: { stockCapturedAt: at, shortPick } });
  await hear(packed, ofSale('order', -4), shortRefundOf('order', 1));
  // 16_000 less the one missing piece at 3200. A refund lost to the used id would leave 16_000
  // here.
  expect(await cashOf('sale_id', 'order')).toBe(12_800);
});

test("returns and refunds count for their own sale, though they had the ids of orders' refunds", async () => {
  // Two ids are used up in different ways: that of the refund of 'order' by a sale, that of
  // 'other' by a return which belongs to that sale.
  const refundId = shortRefundIdForSale('order');
  await hear(sale(refundId, 3));
  await hear(returnOf(refundId, 1, { id: shortRefundIdForSale('other') }));
  await hear(sale('order', 5, LATER), sale('other', 1, LATER));
  const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 4 }];
  await hear(
    change('order', { metadata: { shortPick: { decidedAt: cloud.cloud.nowIso(), lines } } }),
    shortRefundOf('order', 1),
  );
  const returns = 'SELECT id, sale_id, total_refund_cents, status FROM sale_returns ORDER BY id';
  const inCloud = cloud.cloud.db.all(returns);
  // The refund is looked for by its sale and amount, and its id is left open, since the derived
  // one was used.
  expect(inCloud).toContainEqual(expect.objectContaining({ sale_id: 'order', total_refund_cents: 3200 }));
  // Both sides run the same query, sorted by id, so the lists match only if the device holds the
  // same returns as the cloud.
  expect(await db.all(returns)).toEqual(inCloud);
});

// Four of five pieces are kept in each case, 12_800 in all. The cases differ in where that stands:
// in the drawer, or on the account as a debt.
test.each([
  ['paid', sale('order', 5, { ...LATER, ...KOFI }), { drawer: 12_800, account: 0 }],
  ['paid at the door', sale('order', 5, { ...AT_DOOR, ...KOFI }), { drawer: 0, account: 12_800 }],
  ['on account', saleOnAccount('order', 5, { ...LATER, ...KOFI }), { drawer: 0, account: 12_800 }],
])(
  'goods that are missing from an order (%s) are given back here, though its ids were used',
  async (_, order, left) => {
    // Takes both ids that giving back could want: that of the refund, and that of the credit on
    // the account.
    await hear(
      sale(shortRefundIdForSale('order'), 1),
      ledgerRow('payment', -100, { id: codShortSupplyCreditIdForSale('order'), ...KOFI }),
    );
    // Read after the payment of 100, so that only the order and its missing piece make the
    // difference.
    const before = await balance();
    const debt = ledgerRow('debit', 16_000, { ...KOFI, transaction_id: 'order' });
    // An order paid at once has no debt; the other two need theirs before a credit can lower it.
    await hear(order, ...(left.account > 0 ? [debt] : []));
    const lines = [{ itemId: 'order-line', fulfilledSelectedQuantity: 4 }];
    // The shortage is recorded on the device this time, not heard from the cloud, and the sync
    // after it has to carry the result through.
    await commitShortPick({ saleId: 'order', storeId, actorId: null, lines, isMarketplace: false, online: true });
    await sync();
    expect({ drawer: await cashOf('sale_id', 'order'), account: (await balance()) - before }).toEqual(left);
  },
);

test.each([
  ['of its own', 'debit'],
  ['under which the cloud books a missing debt', missingDebtIdForSale('order')],
])(
  'all store credit that a sale has spent is listed, though its till names one cent of it, by an id %s',
  async (_, id) => {
    const akosua = await cloud.signIn('akosua');
    await hear(ledgerRow('payment', -16_000, { ...KOFI, cause: 'added_to_credit' }));
    const before = await balance();
    await cloud.advanceClock(HOUR_MS);
    // The till names 1 cent, while the order costs 16_000 and the account holds just that much
    // credit.
    const order = saleOnAccount('order', 5, { ...KOFI, metadata: { creditApplied: 1 } });
    const spent = ledgerRow('debit', 1, { ...KOFI, id, transaction_id: 'order', cause: 'credit_spent' });
    await akosua.push(order, spent, ofSale('order', -5));
    await cloud.advanceClock(HOUR_MS);
    await hear();
    // The range is wide enough that the date of the test's clock does not matter.
    const listed = await listSpentCredit(storeId, '2020-01-01', '2099-01-01', 'Africa/Accra');
    const spentCents = sumBy(listed, (row) => (row.id === 'order' ? row.cents : 0));
    // The balance climbs from -16_000 to 0, so 15_999 were booked beyond the till's cent. The list
    // has to show the whole, in however many rows.
    expect([(await balance()) - before, spentCents]).toEqual([16_000, 16_000]);
  },
);
