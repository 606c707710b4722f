/*
 * Follows the day close from stored rows to the printed and exported text, on a test database.
 * Most cases insert sales or transactions, read them back as a list and compute one day from it.
 * Ids such as 'a' recur and the totals are exact, so each test relies on starting with empty
 * tables.
 */
import { expect, test, vi } from 'vitest';
import { insertRow, upsertRows } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { listBusinessDates } from '#lib/calendar/index.ts';
import { useTestDatabase } from '#tests/database.ts';
import { listCommercialSales, sumCommercialSales } from '../commercial-sales.ts';
import { ROW_CAP_NOTICE } from '../limits.ts';
import { countPendingSync } from '../pending-sync.ts';
import { computeDayClose, formatTenderMethod } from './day-close.ts';
import { buildDayCloseHtml, buildDayCloseReceiptText } from './day-close-print.ts';
import { NO_MONEY } from './received.ts';
import { buildCollectionsCsv, buildDayCloseCsv } from './till-csv.ts';

const db = useTestDatabase();
const json = JSON.stringify;
const DAY = '2026-03-10';
const NOON = `${DAY}T12:00:00.000Z`;
/**
 * The funds status matters: without 'received' a sale would add nothing to `receivedCents` or
 * `cashExpectedCents`. Tests override only what they are about.
 */
const SALE = {
  store_id: 's',
  placed_at: NOON,
  subtotal_cents: 1000,
  total_cents: 1000,
  store_funds_status: 'received',
};

const addSale = (id: string, row: Partial<Row<'sales'>> = {}) => insertRow('sales', { id, ...SALE, ...row });
const addTransaction = (id: string, row: Partial<Row<'transactions'>> = {}) =>
  insertRow('transactions', { id, store_id: 's', created_at: NOON, payment_status: 'completed', ...row });
const read = () => listCommercialSales('s', DAY, DAY);
/**
 * Accra keeps UTC, so NOON falls on DAY; another zone can move a sale to the next date.
 */
const closeOf = async (zone = 'Africa/Accra') => computeDayClose(await read(), zone, [DAY]);

// 'both' counts with the 1000 of its sale, not the 777 of its transaction. With 1050 and 1200 from
// the two transactions that have no sale, net is 3250. The discount is 1000 + 150 - 1050 = 100
// from 'old'; 'raised' lies above its parts and takes nothing off. Broken metadata must not stop
// the reading.
test('each sale counts once, and a deleted one does not come back through its transaction', async () => {
  await addSale('both');
  await addSale('deleted', { deleted_at: NOON });
  await addSale('draft', { lifecycle_status: 'draft' });
  await addSale('elsewhere', { store_id: 'other' });
  for (const id of ['both', 'deleted']) await addTransaction(id, { total_cents: 777 });
  await addTransaction('old', { subtotal_cents: 1000, tax_cents: 150, total_cents: 1050, metadata: '{broken' });
  await addTransaction('raised', { subtotal_cents: 1000, tax_cents: 150, total_cents: 1200 });
  expect(await closeOf()).toMatchObject({
    txCount: 3,
    grossCents: 3000,
    discountCents: 100,
    netCents: 3250,
    cashiers: [{ cashierId: 'unassigned', cashierName: 'Unassigned', txCount: 3 }],
  });
});

// The sign decides, even where the metadata says 'sale': 1500 and 500 make 2000 returned. With no
// tickets there is no tax charged, so the returned 225 leaves the tax below zero.
test('a negative row of either table is a return, unless the cloud refused it', async () => {
  await addSale('stored', { total_cents: -1500, tax_cents: -225 });
  await addTransaction('old', { total_cents: -500, metadata: json({ type: 'sale' }) });
  await addTransaction('refused', { total_cents: -900, outcome: 'refused' });
  expect(await closeOf()).toMatchObject({ returnCents: 2000, netCents: -2000, taxCents: -225, txCount: 0, tender: [] });
});

// With 2000 of store credit, at most 8000 can be money. A paid amount of 10000 is capped to that,
// 0 falls back to it, and 7000 stands as it is. In the last case the card paid everything, so the
// sum is received but none of it is cash.
test.each([
  [8000, { creditApplied: 2000 }, 8000, 8000, 'cash'],
  [10_000, { creditApplied: 2000 }, 8000, 8000, 'cash'],
  [0, { creditApplied: 2000 }, 8000, 8000, 'cash'],
  [7000, { creditApplied: 2000 }, 7000, 7000, 'cash'],
  [10_000, { card_paid_cents: 10_000 }, 10_000, 0, 'card'],
])('of 10000 with %i paid and %o, %i is received and %i is cash', async (paid, source, received, cash, method) => {
  await addSale('a', { total_cents: 10_000, amount_paid_cents: paid, source: json(source) });
  expect(await closeOf()).toMatchObject({ receivedCents: received, cashExpectedCents: cash, tender: [{ method }] });
});

// The missing goods must come off once. Without a refund the sale itself shrinks to 9000, and its
// tax from 1000 to 900. Once 1000 was handed back, the sale stays at 10000 and the return takes
// off the 1000 and its tax of 100, while the received money still shows the full 10000.
test.each([
  ['cod', 0, 9000],
  ['cash', 0, 9000],
  ['cash', 1000, 10_000],
])(
  'a %s order of 10000, packed 1000 short with %i handed back, sells 9000',
  async (payment_method, refund, received) => {
    const amounts = { subtotal_cents: 9000, tax_cents: 1000, total_cents: 10_000, amount_paid_cents: 10_000 };
    await addSale('a', { ...amounts, short_supply_goods_cents: 1000, payment_method });
    const handedBack = { payment_ref: 'a', metadata: json({ type: 'return', returnedItems: [] }) };
    if (refund > 0) await addTransaction('back', { ...handedBack, total_cents: -refund, tax_cents: -100 });
    expect(await closeOf()).toMatchObject({
      netCents: 9000,
      taxCents: 900,
      returnCents: refund,
      receivedCents: received,
      tender: [{ cents: 9000 + refund }],
    });
  },
);

// Goods for 5000 remain. The 5000 that went back lowers the credit from 7000 to 2000, which leaves
// 3000 in cash. With the full 7000 still counted as spent, nothing would be left as received.
test('store credit that went back for missing goods no longer counts as spent', async () => {
  const paid = { total_cents: 10_000, amount_paid_cents: 10_000, source: json({ creditApplied: 7000 }) };
  await addSale('a', { ...paid, short_supply_goods_cents: 5000 });
  expect(await closeOf()).toMatchObject({
    receivedCents: 3000,
    cashExpectedCents: 3000,
    tender: [{ method: 'cash', cents: 5000 }],
  });
});

test("the day is the outlet's, also in the CSV, and a long range keeps its last 31 days", async () => {
  await addSale('first', { placed_at: '2026-03-09T23:30:00.000Z' });
  await addSale('tomorrow', { placed_at: `${DAY}T23:30:00.000Z`, total_cents: 5 });
  await addSale('in', { placed_at: '2026-02-08T12:00:00.000Z' });
  await addSale('out', { placed_at: '2026-02-06T12:00:00.000Z' });
  // Lagos is an hour ahead of UTC, so 23:30 on the 9th already belongs to the 10th, and 23:30 on
  // the 10th to the 11th. Only 'first' is left in the close.
  const close = await closeOf('Africa/Lagos');
  expect(close.netCents).toBe(1000);
  expect(
    buildDayCloseCsv('Ikeja', 'Ama', close, await read())
      .split('\n\n')[3]
      ?.split('\n')
      .slice(1),
  ).toEqual([
    `"first","2026-03-09T23:30:00.000Z","${DAY}","Unassigned","Walk-in","cash","received","1000","0","0","0"`,
  ]);
  // Counted back from 10 March, the 31st day is 8 February, so 'in' is kept and 'out' is not. The
  // newest sale leads.
  expect((await listCommercialSales('s', '2026-01-30', DAY)).map(({ id }) => id)).toEqual(['tomorrow', 'first', 'in']);
});

test("a file's list stops at the newest sales and says so, and later sales take no place in it", async () => {
  const many = (placed_at: string) => Array.from({ length: 2100 }, (_, n) => ({ ...SALE, id: `s${n}`, placed_at }));
  await addSale('first');
  await upsertRows('sales', many('2026-03-11T05:00:00.000Z'));
  // The totals come from the summed sales and the rows from the list, which may be cut short, so
  // the two can differ in length.
  const fileOf = async () => {
    const close = computeDayClose(await sumCommercialSales('s', DAY, DAY, null), null, [DAY]);
    return buildDayCloseCsv('Adum', 'Ama', close, await listCommercialSales('s', DAY, DAY, undefined, close.timezone));
  };
  expect(await fileOf()).toContain('"first"');
  expect(await fileOf()).not.toContain(ROW_CAP_NOTICE);
  // The ids are the same as before, so this moves the 2100 sales onto the day and adds none. With
  // 'first' that makes 2101, which the totals must show in full although the list stops earlier.
  await upsertRows('sales', many(NOON));
  expect(await fileOf()).toContain(ROW_CAP_NOTICE);
  expect(await fileOf()).toContain('"tx_count","2101"');
});

test('when `sales` cannot be read, the transactions stand in and the failure is logged', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  await addTransaction('a', { total_cents: 700 });
  // Dropping the table makes its read fail for real, while the transactions can still be read.
  await db.exec('DROP TABLE sales');
  expect((await closeOf()).netCents).toBe(700);
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
});

test('a device that fails to read does not say that nothing was sold', async () => {
  await addSale('a');
  // Here each `all` query fails, so no other table can stand in. The error has to reach the
  // caller, as an empty list would look like a day without sales.
  const all = vi.spyOn(db, 'all').mockRejectedValue(new Error('disk I/O error'));
  await expect(read()).rejects.toThrow('disk I/O error');
  all.mockRestore();
  expect(await read()).toHaveLength(1);
});

test("unsent changes are the outlet's own, failed ones too", async () => {
  // The store id may sit at the top of the payload or inside its `transaction`, and both must be
  // found. The synced row and the other outlet's do not count, which leaves two.
  const rows = [
    ['pending', { transaction: { store_id: 's' } }],
    ['failed', { store_id: 's' }],
    ['synced', { store_id: 's' }],
    ['pending', { store_id: 'other' }],
  ] as const;
  for (const [n, [sync_status, payload]] of rows.entries()) {
    const entry = { entity_type: 'sales', entity_id: 'a', operation: 'update' };
    await insertRow('sync_queue', { ...entry, id: `q${n}`, sync_status, payload: json(payload) });
  }
  expect(await countPendingSync('s')).toBe(2);
});

test('an empty day prints, and typed names run neither in a page nor in a spreadsheet', async () => {
  const close = await closeOf();
  // The spaces are counted to pin the columns: "Gross" is padded to 17 and followed by one more,
  // which makes 13.
  expect(buildDayCloseReceiptText('Adum', close, (cents) => `₵${cents}`)).toMatch(
    /^Adum\nDAY CLOSE\n2026-03-10\nAfrica\/Accra\n-{24}\nGross {13}₵0\n.*Basket {12}₵0\nCredit ext\. {7}₵0\n.*TENDER\nnone\n-{24}\nPowered by Tavo POS\n$/s,
  );
  // Seven dates print as the first and the last only, where the single day above shows its date
  // once.
  const week = computeDayClose([], null, listBusinessDates(DAY, '2026-03-16'));
  const drawer = { ...NO_MONEY.drawer, voidedCents: 7, totalCents: -7 };
  expect(buildDayCloseReceiptText('Adum', week, String, { ...NO_MONEY, drawer })).toMatch(
    /\n2026-03-10 – 2026-03-16\n.*\nVoids of earlier sales -7\n/s,
  );
  expect(buildDayCloseHtml('<i>', '<script>', close, String)).not.toMatch(/<i>|<script>/);
  // A leading equals sign gets an apostrophe, so that a spreadsheet takes the name as text and not
  // as a formula. Quotes inside a cell are doubled, and a missing date becomes an empty cell.
  expect(buildCollectionsCsv([{ name: '=A1,"x"', dueCents: 5, openSince: null, ageLabel: '3 days' }])).toBe(
    `"customer","due_cents","open_since","age"\n"'=A1,""x""","5","","3 days"`,
  );
});

// Case and separators make no difference to a known method, and a blank one counts as unknown.
test.each([
  ['bank_transfer', 'Bank Transfer'],
  ['MoMo', 'Mobile Money'],
  ['mobile-money', 'Mobile Money'],
  ['credit', 'On account'],
  ['cod', 'CoD'],
  [' ', 'Unknown'],
])('the tender "%s" reads %s', (key, name) => expect(formatTenderMethod(key)).toBe(name));
