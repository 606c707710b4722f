/*
 * Checks what goes back to a customer, and by which way, when a sale is returned or voided. Each
 * test builds ledger rows and shares, lets openOrdersOf make the order of them, and passes both
 * with the tender through moneyOfSale to moneyBack. The same account has to go into both steps, as
 * moneyOfSale sets the order's open cents against those rows.
 */
import { expect, test } from 'vitest';
import { type OpenOrder, type OrderAccount, openOrdersOf } from '../orders/open-orders.ts';
import { missingDebtIdForSale } from './ledger-ids.ts';
import { moneyBack, moneyOfSale } from './money-back.ts';

/**
 * The tests share this sale and differ in tender and rows. Its id has to stay the one that the
 * payments and missingDebtIdForSale name.
 */
const sale = {
  id: 'sold',
  placed_at: '2026-12-01T09:00:00.000Z',
  payment_method: 'cash',
  total_cents: 10_000,
  amount_paid_cents: 2000,
  short_supply_goods_cents: 0,
  short_supply_shipping_cents: 0,
  buyer_payment_status: 'partially_paid',
  store_funds_status: 'not_received',
  lifecycle_status: 'open',
  fulfillment_status: null,
};

/**
 * Without a cause the debit books debt. With credit_spent it pays the sale instead.
 */
const debit = (id: string, amount_cents: number, cause: string | null = null) => ({
  id,
  type: 'debit',
  amount_cents,
  cause,
});

/** 20.00 in cash, 50.00 of store credit, 30.00 owed. */
test.each([
  [
    "the till's own debts",
    [debit('spent', 5000, 'credit_spent'), debit('owed', 3000)],
    { owed: 3000, store_credit: 5000 },
  ],
  ["the cloud's, as they have not come", [debit(missingDebtIdForSale('sold'), 8000)], { owed: 8000, store_credit: 0 }],
  ['none yet, of a sale that has just arrived', [], { owed: 3000, store_credit: 5000 }],
])('what comes back gives each part back once: %s', (_, rows, back) => {
  // In the cloud's row of 80.00 the spent credit is owed too, so none of the tender's 50.00 counts
  // as paid. Without rows, that 50.00 comes off the open 80.00, which leaves 30.00 owed.
  const account: OrderAccount = { rows, shares: [], credits: [] };
  const order = openOrdersOf([{ sale, account }], null)[0] as OpenOrder;
  const tender = { creditCents: 5000, moneyCents: 2000 };
  const money = moneyOfSale({ sale, tender, terminalCents: 0, account, payments: [], order, refunds: [] });
  expect(moneyBack(money, 'return', sale.total_cents)).toMatchObject({ ...back, cash: 2000 });
  if (order.isOnAccount) expect(moneyBack(money, 'void')).toMatchObject({ ...back, cash: 2000 });
});

test.each([
  ['', []],
  [', also once they have paid a part', [{ id: 'paid', type: 'payment', amount_cents: -3000 }]],
  [
    ', also once some goods have come back',
    [{ id: 'back', type: 'adjustment', amount_cents: -3000, cause: 'goods_returned' }],
  ],
])(
  'a sale on an account that counts as cash, as its customer has not come, has brought none that could go back%s',
  (_, since) => {
    const account: OrderAccount = { rows: [debit('owed', 10_000), ...since], shares: [], credits: [] };
    const order = openOrdersOf([{ sale, account }], null)[0] as OpenOrder;
    // The tender claims 100.00 in cash, but the debit books the whole total as debt, so 100.00
    // less 100.00 leaves nothing handed over.
    const tender = { creditCents: 0, moneyCents: 10_000 };
    const money = moneyOfSale({ sale, tender, terminalCents: 0, account, payments: [], order, refunds: [] });
    // The 30.00 paid since would go back as cash, but a void turns later cash into store credit.
    expect(moneyBack(money, 'void')).toMatchObject({ owed: since.length > 0 ? 7000 : 10_000, cash: 0 });
  },
);

test('what comes back of an order goes by the ways that paid it first, in whatever order its payments have come here', () => {
  const payments = [
    { id: 'wallet', type: 'mobile_money', amount_cents: -7000, transaction_id: 'sold', created_at: '2026-12-02' },
    { id: 'cash', type: 'payment', amount_cents: -3000, transaction_id: 'sold', created_at: '2026-12-03' },
  ];
  const backOf = (paid: typeof payments) => {
    // Shares are positive where ledger payments are negative. Their created_at decides the order;
    // without it the ids would, and cash would give back its 30.00 before the wallet.
    const shares = paid.map(({ id, amount_cents, created_at }) => ({
      credit_transaction_id: id,
      amount_cents: -amount_cents,
      status: 'applied',
      created_at,
    }));
    const account: OrderAccount = { rows: [debit('owed', 10_000), ...paid], shares, credits: [] };
    const order = openOrdersOf([{ sale, account }], null)[0] as OpenOrder;
    const tender = { creditCents: 0, moneyCents: 0 };
    const money = moneyOfSale({ sale, tender, terminalCents: 0, account, payments: paid, order, refunds: [] });
    return moneyBack(money, 'return', 8000);
  };
  // Nothing is owed, so the 80.00 takes all 70.00 of the earlier wallet payment, then 10.00 of the
  // cash.
  expect(backOf(payments)).toMatchObject({ mobile_money: 7000, cash: 1000 });
  expect(backOf(payments.toReversed())).toEqual(backOf(payments));
  // The shop's own card terminal had the other part, and no provider knows of it.
  const onTerminal = payments.map((paid) => ({ ...paid, tender: paid.id === 'cash' ? 'card' : paid.type }));
  expect(backOf(onTerminal)).toEqual(backOf(payments));
});
