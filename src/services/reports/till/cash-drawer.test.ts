/*
 * Checks what cash a day's drawer should hold after sales, refunds, cuts and voids, and the
 * written sum that explains it. The drawer tests insert `transactions` rows, some with a
 * `credit_transactions` row beside them, and read them back through `loadCashDrawer`. The last
 * test needs no rows: it hands figures to `cashSalesLines` and compares the text.
 */
import { expect, test } from 'vitest';
import { insertRow } from '#db/rows.ts';
import { useTestDatabase } from '#tests/database.ts';
import { sumText } from '../sum-lines.ts';
import { cashSalesLines, loadCashDrawer } from './cash-drawer.ts';

useTestDatabase();

const DAY = '2026-03-10';
const today = { store_id: 's', created_at: `${DAY}T10:00:00.000Z` };
/**
 * A minute before midnight in Accra, which keeps UTC, so it belongs to the day before.
 */
const YESTERDAY = '2026-03-09T23:59:00.000Z';
const CUT = { type: 'adjustment', cause: 'order_changed' };
/**
 * A void that knew of no refund and so paid back the whole 1000 in cash.
 */
const FULL_VOID = JSON.stringify({
  void: { at: `${DAY}T11:00:00.000Z`, refundedCents: 0, refundedBy: { cash: 1000 } },
});
const VOIDED = { payment_status: 'cancelled', outcome: 'voided' };

// Each case gives changes to the sale, its metadata, its ledger row and the cash expected. A null
// ledger writes no row, while {} writes the plain payment of 1000. When 2000 is handed over and
// 1000 stays on the account, the drawer has 2000. A sale cut to 600 and then voided leaves the
// credited 400.
test.each([
  ['change is given', {}, { amountReceivedCents: 2000, changeDueCents: 1000 }, null, 1000],
  ['change is left on the account', {}, { amountReceivedCents: 2000, creditDeposit: 1000 }, {}, 2000],
  ['store credit pays a part', {}, { amountReceivedCents: 700, creditApplied: 300 }, null, 700],
  ['cash comes with a cheque', { payment_method: 'cheque' }, { amountReceivedCents: 250 }, null, 250],
  ['the rest comes by MoMo', {}, { amountReceivedCents: 400, isPartial: true }, { type: 'mobile_money' }, 400],
  ["yesterday's sale is paid today", { created_at: YESTERDAY }, { isPartial: true }, {}, 1000],
  ['it is voided, with its kept change', VOIDED, { amountReceivedCents: 2000, creditDeposit: 1000 }, {}, 0],
  [
    'nothing of it is found, and more was left with it',
    VOIDED,
    { shortPick: { lines: [] } },
    { cause: 'change_kept' },
    1000,
  ],
  ['it is voided after its delivery was paid', { ...VOIDED, payment_method: 'cod' }, {}, {}, 1000],
  ['it is cancelled for store credit', { payment_status: 'cancelled' }, {}, { type: 'adjustment' }, 1000],
  ['it is cut, and its difference credited', { total_cents: 600 }, {}, { ...CUT, amount_cents: -400 }, 1000],
  ['it is cut and then voided', { ...VOIDED, total_cents: 600 }, {}, { ...CUT, amount_cents: -400 }, 400],
  ['a Sales Rep took the money', { visit_id: 'v' }, {}, { visit_id: 'v' }, 0],
])('a sale of 1000, when %s', async (_, row, metadata, ledger, totalCents) => {
  const sale = { id: 'a', total_cents: 1000, payment_method: 'cash', payment_status: 'completed' };
  // `row` is spread last, so that a case can replace the day, the method, the status or the total.
  await insertRow('transactions', { ...today, ...sale, metadata: JSON.stringify(metadata), ...row });
  const payment = { id: 'p', customer_id: 'c', transaction_id: 'a', amount_cents: -1000, type: 'payment' };
  if (ledger) await insertRow('credit_transactions', { ...today, ...payment, ...ledger });
  expect(await loadCashDrawer('s', DAY, DAY, 'Africa/Accra')).toMatchObject({ totalCents });
});

// The sale brings 1000. A refund that stands leaves 700, and one that went with the void leaves 0.
// Where the void paid back all 1000 besides the refund, the drawer is 300 short.
test.each([
  ['stands', {}, {}, 700],
  ['went with the void', VOIDED, {}, 0],
  ['a void at another till, which paid back all, had not heard of', { ...VOIDED, metadata: FULL_VOID }, {}, -300],
  ['was refused after a void at another till', VOIDED, { outcome: 'refused' }, -300],
])('a cash refund of 300 that %s', async (_, sale, refund, totalCents) => {
  const cash = { ...today, payment_method: 'cash', payment_status: 'completed' };
  await insertRow('transactions', { ...cash, id: 'a', total_cents: 1000, ...sale });
  // A refund is a row of its own with a negative total, tied to the sale by `payment_ref`.
  await insertRow('transactions', { ...cash, id: 'r', total_cents: -300, payment_ref: 'a', ...refund });
  expect(await loadCashDrawer('s', DAY, DAY, 'Africa/Accra')).toMatchObject({ totalCents });
});

// Cash counts on the day it moves. The sale keeps its 1000 on the first day, and the day of the
// void loses 300 and 700.
test.each([
  ['before the void', '2026-03-09', { salesCents: 1000, voidedCents: 0, totalCents: 1000 }],
  ['of the void', DAY, { salesCents: 0, refundedCents: 300, voidedCents: 700, totalCents: -1000 }],
  ['after it', '2026-03-11', { voidedCents: 0, totalCents: 0 }],
])(
  'of 1000 sold the day before, refunded in part and voided, the day %s counts its own cash',
  async (_, day, drawer) => {
    const cash = { store_id: 's', payment_method: 'cash', payment_status: 'completed' };
    const metadata = JSON.stringify({
      void: { at: `${DAY}T11:00:00.000Z`, refundedCents: 300, refundedBy: { cash: 700 } },
    });
    await insertRow('transactions', {
      ...cash,
      id: 'a',
      created_at: YESTERDAY,
      total_cents: 1000,
      ...VOIDED,
      metadata,
    });
    await insertRow('transactions', { ...cash, ...today, id: 'r', total_cents: -300, payment_ref: 'a' });
    expect(await loadCashDrawer('s', day, day, 'Africa/Accra')).toMatchObject(drawer);
    // Over all three days, 1000 came in and 1000 went out.
    expect(await loadCashDrawer('s', '2026-03-09', '2026-03-11', 'Africa/Accra')).toMatchObject({ totalCents: 0 });
  },
);

// The figures are cash sales, cash expected, taken with sales and taken by Sales Reps. In the
// first case 150 - 50 = 100, and 30 of other cash makes 130.
test.each([
  ['a part payment', [150, 100, 130], ' − not all paid in cash 50 = cash expected 100 + part payments, other cash 30'],
  ['what a Sales Rep took', [100, 100, 60, 40], ' − with Sales Reps 40'],
  ['an order that is owed', [100, 60, 60], ' − not all paid in cash 40'],
])('the cash sales lead to what was taken with sales by way of %s', (_, cents, steps) => {
  const [sold = 0, expected = 0, salesCents = 0, repSalesCents = 0] = cents;
  const close = { tender: [{ method: 'cash', cents: sold, count: 1 }], cashExpectedCents: expected };
  // `String` prints bare cents, and the no-break spaces are replaced so that the expected text can
  // be typed plainly.
  const text = sumText(cashSalesLines(close, { salesCents, repSalesCents }), String).replaceAll('\u00a0', ' ');
  // When the expected cash is already what was taken, the sum ends there and no second total
  // follows.
  const end = expected === salesCents ? 'cash expected' : 'taken with sales';
  expect(text).toBe(`Cash sales ${sold}${steps} = ${end} ${salesCents}`);
});
