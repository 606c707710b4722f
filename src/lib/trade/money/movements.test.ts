/*
 * Runs movementsOf over a table of sales, returns and account rows, and compares the money rows
 * that come out with those expected. Small builders make the facts: a plain cash sale of 1000, a
 * return of 300, an account row, a cheque, a void. A case overrides just what it is about, so the
 * rest stays at values that would give one payment into the drawer on Monday. The result is turned
 * into short texts of kind, place, cents and day, and the part names are checked to differ within
 * a case. Nothing is stored, so cases do not touch one another.
 */
import { expect, test } from 'vitest';
import { type EntryFacts, movementsOf, type TradeFacts } from './movements.ts';

/**
 * By default a sale happens on the first day, returns and account rows on the second, while voids
 * and decisions take the third. As the days differ, the day in an expected row shows which time
 * was used. They are ISO texts in UTC, which sort as times do; ofClearing relies on that when it
 * asks whether a cheque bounced after it had cleared.
 */
const [MONDAY, TUESDAY, FRIDAY] = ['2026-03-09T10:00:00.000Z', '2026-03-10T10:00:00.000Z', '2026-03-13T10:00:00.000Z'];

/**
 * Without a visit, placeOf leaves cash in the drawer; a case that sets visit_id moves it to the
 * rep. A row with deleted_at set would be dropped before anything is worked out.
 */
const common = { created_at: MONDAY, deleted_at: null, visit_id: null, customer_id: 'ama' };

/**
 * With empty metadata the whole total counts as handed over at the till, on the day of the sale.
 * `more` is spread last, so it can replace any column, even the id, which is how `goods` makes a
 * return out of this.
 */
const sale = (metadata: object = {}, more: Partial<TradeFacts> = {}): TradeFacts => ({
  ...common,
  id: 'sold',
  cashier_id: 'kofi',
  total_cents: 1000,
  payment_method: 'cash',
  payment_status: 'completed',
  outcome: null,
  metadata,
  ...more,
});

/**
 * What goes back is taken by way from refundedBy: 100 in cash and 200 as store credit give two
 * rows, -100 from the drawer and -200 on the account. The id has to differ from that of the sale,
 * for ofDecision tells a return from its sale by it when an old void is involved.
 */
const goods = (refundedBy: object, more: Partial<TradeFacts> = {}, metadata: object = {}): TradeFacts =>
  sale({ refundedBy, ...metadata }, { id: 'back', created_at: TUESDAY, total_cents: -300, ...more });

/**
 * Signs are those of the customer's debt: a payment is below zero and a debit above. movementsOf
 * turns them round, so a payment of -1000 becomes 1000 that came in. With no tender named, a
 * payment counts as cash.
 */
const entry = (type: string, amount_cents: number, more: Partial<EntryFacts> = {}): EntryFacts => ({
  ...common,
  id: 'entry',
  created_at: TUESDAY,
  type,
  amount_cents,
  tender: null,
  cause: null,
  cheque_details: null,
  recorded_by: 'esi',
  ...more,
});

/**
 * `more` goes into the void itself and `metadata` beside it. With refundedCents at 0 and no money
 * in refundedBy, wasNeverPaid takes the sale for one that nobody had paid, and no rows come out.
 * VOIDED is declared further down, which works because this is first called when the table is
 * built.
 */
const voided = (refundedBy: object, more: object = {}, metadata: object = {}) =>
  sale({ void: { at: FRIDAY, refundedCents: 0, refundedBy, ...more }, ...metadata }, VOIDED);

/**
 * These columns do not say when the money went back. A case adds that through a void or a
 * shortPick in the metadata; without either, the sale's own payment yields no row and neither does
 * its void.
 */
const VOIDED = { payment_status: 'cancelled', outcome: 'voided' };
/**
 * Marks an account row that lowers the price after payment. A total of 600 and a cut of 400 still
 * give 1000 paid on Monday. If nothing is found later, 400 stays on the account and the void is
 * 400 - 1000 = -600.
 */
const CUT = { cause: 'order_changed' };
/**
 * Has to match the 300 of the return it is put on. Where refundedBy says cash 300 as well,
 * waysBack leaves 300 - 300 = 0 for Tuesday, which is dropped, and the decision gives -300 on
 * Friday. Otherwise the money would go out twice.
 */
const decidedRefund = { at: FRIDAY, way: 'cash', cents: 300 };

/**
 * The status decides whether there is a row, and the times in `more` date it. A bounced cheque
 * counts only if it had cleared earlier: then 1000 comes in and goes out again.
 */
const cheque = (status: string, more: object = {}) => entry('cheque', -1000, { cheque_details: { status, ...more } });

/** Each row as "kind place cents day". */
test.each<[string, TradeFacts | null, TradeFacts[], EntryFacts[], string[]]>([
  [
    'paid in cash, with change',
    sale({ amountReceivedCents: 2000, changeDueCents: 1000 }),
    [],
    [],
    ['sale drawer 1000 Mon'],
  ],
  ['an order that was paid on its day', sale({ paidAt: FRIDAY }), [], [], ['sale drawer 1000 Fri']],
  [
    'an order that a rep was paid 400 for, and the shop the rest, and that was then not found',
    sale({ paidAt: TUESDAY, paidBefore: { cents: 400, visit_id: 'visit' }, shortPick: { decidedAt: FRIDAY } }, VOIDED),
    [],
    [],
    ['sale rep 400 Mon', 'sale drawer 600 Tue', 'void drawer -1000 Fri'],
  ],
  ['paid in part', sale({ isPartial: true, amountReceivedCents: 400 }), [], [], ['sale drawer 400 Mon']],
  [
    'paid in part with store credit',
    sale({ creditApplied: 300 }),
    [],
    [],
    ['sale drawer 700 Mon', 'sale account 300 Mon'],
  ],
  [
    'with change left on the account',
    sale({ amountReceivedCents: 1500, creditDeposit: 500 }),
    [],
    [entry('payment', -500, { cause: 'change_kept', created_at: MONDAY })],
    ['sale drawer 1000 Mon', 'payment drawer 500 Mon'],
  ],
  ['sold by a rep', sale({}, { visit_id: 'visit' }), [], [], ['sale rep 1000 Mon']],
  ['paid by card', sale({}, { payment_method: 'card' }), [], [], ['sale provider 1000 Mon']],
  [
    'an order that the card terminal has paid in part',
    sale({ card_paid_cents: 700, isPartial: true, splitCashReceivedCents: 300, paidAt: FRIDAY }, { visit_id: 'visit' }),
    [],
    [entry('adjustment', -100)],
    ['sale rep 300 Fri', 'payment provider 700 Fri'],
  ],
  [
    'an order that the card terminal has paid, and of which nothing was found',
    sale({ card_paid_cents: 1000, isPartial: true, paidAt: TUESDAY, shortPick: { decidedAt: FRIDAY } }, VOIDED),
    [],
    [],
    ['payment provider 1000 Tue', 'void drawer -1000 Fri'],
  ],
  [
    'an order of which 300 had gone back as store credit, and then nothing was found',
    sale({ amountReceivedCents: 1000, shortPick: { decidedAt: FRIDAY } }, VOIDED),
    [goods({ store_credit: 300 })],
    [],
    ['sale drawer 1000 Mon', 'void drawer -700 Fri', 'refund account -300 Tue'],
  ],
  [
    'the same, where a person decided so',
    sale({ amountReceivedCents: 1000, shortPick: { decidedAt: FRIDAY } }, VOIDED),
    [goods({ finance_review: 300 }, {}, { decidedRefund: { ...decidedRefund, way: 'store_credit' } })],
    [],
    ['sale drawer 1000 Mon', 'void drawer -700 Fri', 'refund account -300 Fri'],
  ],
  [
    'the same, where that had paid it',
    sale({ creditApplied: 300, amountReceivedCents: 700, shortPick: { decidedAt: FRIDAY } }, VOIDED),
    [goods({ store_credit: 300 })],
    [],
    ['sale drawer 700 Mon', 'sale account 300 Mon', 'void drawer -700 Fri', 'refund account -300 Tue'],
  ],
  ['not paid yet', sale({}, { payment_status: 'pending' }), [], [], []],
  [
    'delivered and then paid',
    sale({}, { payment_method: 'cod' }),
    [],
    [entry('debit', 1000), entry('payment', -1000)],
    ['payment drawer 1000 Tue'],
  ],
  [
    'cut to 600 after it was paid',
    sale({}, { total_cents: 600 }),
    [],
    [entry('adjustment', -400, CUT)],
    ['sale drawer 1000 Mon'],
  ],
  [
    'paid back twice for what was off the order',
    null,
    [],
    [entry('debit', 400, { cause: 'refunded_twice' })],
    ['refund drawer -400 Tue'],
  ],
  ['a cheque that waits', null, [], [cheque('deposited')], []],
  ['a cheque that cleared', null, [], [cheque('cleared', { cleared_at: FRIDAY })], ['payment bank 1000 Fri']],
  [
    'a cheque that cleared at one till and bounced at another',
    null,
    [],
    [cheque('bounced', { cleared_at: TUESDAY, bounced_at: FRIDAY })],
    ['payment bank 1000 Tue', 'payment_back bank -1000 Fri'],
  ],
  ['returned in part', sale(), [goods({ cash: 300 })], [], ['sale drawer 1000 Mon', 'refund drawer -300 Tue']],
  [
    'returned for store credit',
    sale(),
    [goods({ cash: 100, store_credit: 200 })],
    [],
    ['sale drawer 1000 Mon', 'refund drawer -100 Tue', 'refund account -200 Tue'],
  ],
  [
    'returned by card, which only a person can pay back',
    sale({}, { payment_method: 'card' }),
    [goods({ finance_review: 300 })],
    [],
    ['sale provider 1000 Mon'],
  ],
  [
    'returned by card, and paid back in cash days later',
    sale({}, { payment_method: 'card' }),
    [goods({ cash: 300 }, {}, { decidedRefund })],
    [],
    ['sale provider 1000 Mon', 'refund drawer -300 Fri'],
  ],
  [
    'voided days later, with a return before that',
    voided({ cash: 700 }, { refundedCents: 300 }),
    [goods({ cash: 300 })],
    [],
    ['sale drawer 1000 Mon', 'void drawer -700 Fri', 'refund drawer -300 Tue'],
  ],
  [
    'voided with the change that was left on the account',
    voided({ cash: 1500 }),
    [],
    [entry('payment', -500, { cause: 'change_kept', created_at: MONDAY })],
    ['sale drawer 1000 Mon', 'payment drawer 500 Mon', 'void drawer -1000 Fri', 'payment_back drawer -500 Fri'],
  ],
  ['voided before anybody had paid', voided({ cash: 0 }), [], [], []],
  [
    'voided by two tills',
    voided({ cash: 1000 }, { paidAgain: { [TUESDAY]: 1000 } }),
    [],
    [],
    ['sale drawer 1000 Mon', 'void drawer -1000 Fri', 'void drawer -1000 Tue'],
  ],
  [
    'not found when it was to be packed, days after it was paid',
    sale({ amountReceivedCents: 1000, shortPick: { decidedAt: FRIDAY } }, VOIDED),
    [],
    [],
    ['sale drawer 1000 Mon', 'void drawer -1000 Fri'],
  ],
  [
    'paid at the door, and not found after that',
    sale({ paidAt: TUESDAY, shortPick: { decidedAt: FRIDAY } }, VOIDED),
    [],
    [],
    ['sale drawer 1000 Tue', 'void drawer -1000 Fri'],
  ],
  [
    'not found, by a till that does not say what was handed over, when a part had been paid back',
    sale({ shortPick: { decidedAt: FRIDAY } }, VOIDED),
    [goods({ cash: 300 })],
    [],
    ['sale drawer 1000 Mon', 'void drawer -700 Fri', 'refund drawer -300 Tue'],
  ],
  [
    'cut from 1000 to 600, and then not found',
    sale({ amountReceivedCents: 1000, shortPick: { decidedAt: FRIDAY } }, { ...VOIDED, total_cents: 600 }),
    [],
    [entry('adjustment', -400, CUT)],
    ['sale drawer 1000 Mon', 'void drawer -600 Fri'],
  ],
  [
    "sold by a rep, and voided: out of the rep's cash",
    { ...voided({ cash: 1000 }), visit_id: 'visit' },
    [],
    [],
    ['sale rep 1000 Mon', 'void rep -1000 Fri'],
  ],
  [
    'booked and paid on a visit; packed short in the shop, and then not found at all',
    sale({ amountReceivedCents: 1000, shortPick: { decidedAt: FRIDAY } }, { ...VOIDED, visit_id: 'visit' }),
    [goods({ cash: 300 })],
    [],
    ['sale rep 1000 Mon', 'refund drawer -300 Tue', 'void drawer -700 Fri'],
  ],
  [
    'sold by a rep by card, and voided; somebody in the shop pays it back in cash',
    { ...voided({ cash: 300 }, {}, { decidedRefund }), payment_method: 'card', total_cents: 300, visit_id: 'visit' },
    [],
    [],
    ['sale provider 300 Mon', 'refund drawer -300 Fri'],
  ],
  ['voided by a build that noted no time', sale({}, VOIDED), [goods({ cash: 300 })], [], []],
  [
    'voided by a build that noted no time, after somebody had decided to pay a return in cash',
    sale({}, VOIDED),
    [goods({ cash: 300 }, {}, { decidedRefund })],
    [],
    [],
  ],
  [
    'the same, where no provider could send it back',
    sale({}, { ...VOIDED, payment_method: 'card' }),
    [goods({ cash: 300 }, {}, { decidedRefund })],
    [],
    ['refund drawer -300 Fri'],
  ],
  [
    'refunded by a till that had not heard of the void',
    sale({}, VOIDED),
    [goods({ cash: 300, store_credit: 50 }, { outcome: 'refused' })],
    [],
    ['refund drawer -300 Tue'],
  ],
  [
    'paid back twice, and brought back',
    sale({ paidTwice: { [TUESDAY]: { cents: 200, apart: true, closedAt: FRIDAY, end: 'came_back' } } }),
    [],
    [],
    ['sale drawer 1000 Mon', 'refund drawer -200 Tue', 'refund drawer 200 Fri'],
  ],
  [
    'sold by a rep, paid back twice, and brought back to the shop',
    sale(
      { paidTwice: { [TUESDAY]: { cents: 200, apart: true, closedAt: FRIDAY, end: 'came_back' } } },
      { visit_id: 'v' },
    ),
    [],
    [],
    ['sale rep 1000 Mon', 'refund drawer -200 Tue', 'refund drawer 200 Fri'],
  ],
  [
    'paid again by its customer to a rep, and given back in the shop',
    sale({
      paidTwice: { [TUESDAY]: { cents: 800, byCustomer: true, visit_id: 'v', closedAt: FRIDAY, end: 'came_back' } },
    }),
    [],
    [],
    ['sale drawer 1000 Mon', 'sale rep 800 Tue', 'refund drawer -800 Fri'],
  ],
  [
    'written down by a rep too, though its customer has paid once',
    sale({
      paidTwice: { [TUESDAY]: { cents: 800, byCustomer: true, visit_id: 'v', closedAt: FRIDAY, end: 'written_off' } },
    }),
    [],
    [],
    ['sale drawer 1000 Mon', 'sale rep 800 Tue', 'refund rep -800 Tue'],
  ],
])('%s', (_, sold, returns, entries, expected) => {
  // A time outside these three would read as undefined in the text, and the case would fail.
  const days = { [MONDAY]: 'Mon', [TUESDAY]: 'Tue', [FRIDAY]: 'Fri' };
  const rows = movementsOf({ sale: sold, returns, entries });
  // Sorted on both sides, so a case need not know in which order the rows are made. Whole lists
  // are compared, so a row too many fails as well as a missing one.
  expect(rows.map(({ kind, place, cents, at }) => `${kind} ${place} ${cents} ${days[at]}`).sort()).toEqual(
    expected.toSorted(),
  );
  // Rows may look alike and still be two: when two tills void one sale, both hand back 1000 from
  // the drawer, and only `void` and `void` with its time keep them apart.
  expect(new Set(rows.map(({ part }) => part)).size).toBe(rows.length);
});
