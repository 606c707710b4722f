/*
 * Checks which tax the report collects and gives back for a single sale. `addSale` stores a taxed
 * sale, a test may add returns to it, and `figures` turns the report into one line of name,
 * collected and credited cents. Comparing the whole line also checks the order and that GETFund,
 * NHIL and VAT are listed at 0.
 */
import { expect, test } from 'vitest';
import { insertRow } from '#db/rows.ts';
import type { Row } from '#db/schema/index.ts';
import { useTestDatabase } from '#tests/database.ts';
import { loadTaxReport, taxWindowOf } from './tax-report.ts';

useTestDatabase();

/**
 * `addSale` places its sale at the very last millisecond of this window, so the tests fail if the
 * end is no longer included.
 */
const MARCH = { from: '2026-03-01T00:00:00.000Z', to: '2026-03-31T23:59:59.999Z' };
const components = [
  { code: 'VAT', cents: 1500 },
  { code: 'NHIL', cents: 250 },
];

const addSale = (id: string, row: Partial<Row<'sales'>> = {}) => {
  const taxed = { total_cents: 10_000, tax_cents: 1750, tax_breakdown: JSON.stringify({ components }) };
  return insertRow('sales', { id, store_id: 's', placed_at: MARCH.to, ...taxed, ...row });
};

const figures = async () =>
  (await loadTaxReport('s', MARCH)).map((row) => `${row.name} ${row.collectedCents} ${row.creditedCents}`).join(', ');

// No return here has a row in `transactions`, so its share follows from the amount: 5000 of 10000
// give back half of 1750, which is 125 NHIL and 750 VAT.
test.each([
  ['half is refunded', {}, { total_refund_cents: 5000 }, 'NHIL 250 125, VAT 1500 750'],
  ['more than the sale is refunded', {}, { total_refund_cents: 20_000 }, 'NHIL 250 250, VAT 1500 1500'],
  ['the refund failed', {}, { refund_status: 'failed' }, 'NHIL 250 0, VAT 1500 0'],
  ['the sale was voided afterwards', { lifecycle_status: 'voided' }, {}, 'NHIL 0 0, VAT 0 0'],
  ['the sale is of April', { placed_at: '2026-04-01T00:00:00.000Z' }, {}, 'NHIL 0 0, VAT 0 0'],
  ['the breakdown is unreadable', { tax_breakdown: '{broken' }, {}, 'NHIL 0 0, Tax 1750 0, VAT 0 0'],
  [
    'only the source has the breakdown',
    { tax_breakdown: '{}', source: JSON.stringify({ tax_breakdown: { components } }) },
    {},
    'NHIL 250 250, VAT 1500 1500',
  ],
])('a returned sale, when %s', async (_, sale, refund, expected) => {
  await addSale('a', sale);
  const returned = { id: 'r', store_id: 's', sale_id: 'a', status: 'completed', total_refund_cents: 10_000 };
  await insertRow('sale_returns', { ...returned, ...refund });
  expect(await figures()).toBe(`GETFund 0 0, ${expected}`);
});

// Rounded one by one, each third of 1750 would be 583 and together 1749. The refunds are added up
// to 9999 first, which gives back all 1750.
test('a sale that comes back in three parts gives back its tax, no more', async () => {
  await addSale('a', { total_cents: 9999 });
  for (const id of ['r1', 'r2', 'r3'])
    await insertRow('sale_returns', { id, store_id: 's', sale_id: 'a', status: 'completed', total_refund_cents: 3333 });
  expect(await figures()).toBe('GETFund 0 0, NHIL 250 250, VAT 1500 1500');
});

test('codes are matched in any spelling, and other taxes are listed when they hold something', async () => {
  const odd = [
    { code: 'get_fund', name: 'x', cents: 5 },
    { code: 'tour', name: 'Tourism', cents: 7 },
    { code: 'NIL' },
    3,
  ];
  await addSale('a', { tax_breakdown: JSON.stringify({ components: odd }) });
  expect(await figures()).toBe('GETFund 5 0, NHIL 0 0, Tourism 7 0, VAT 0 0');
});

test('on the first of March, last month is all of February', () => {
  expect(taxWindowOf('lastMonth', new Date(2026, 2, 1, 9))).toEqual({
    from: new Date(2026, 1, 1).toISOString(),
    to: new Date(2026, 1, 28, 23, 59, 59, 999).toISOString(),
  });
});
