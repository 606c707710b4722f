/*
 * Compares two ways to read the same sales: added up by `sumCommercialSales`, and one by one by
 * `listCommercialSales`. For each field that can split a day close, both must give equal parts,
 * and the parts must add up to the undivided close. The sales are made from a table of
 * differences, so that each field has two sides to tell apart.
 */
import { expect, test } from 'vitest';
import { insertRow, upsertRows } from '#db/rows.ts';
import { listBusinessDates } from '#lib/calendar/index.ts';
import { sumBy } from '#lib/values.ts';
import { useTestDatabase } from '#tests/database.ts';
import { listCommercialSales, type SaleSplits, sumCommercialSales } from './commercial-sales.ts';
import { computeDayClose, splitDayClose } from './till/day-close.ts';

useTestDatabase();

const [FIRST, LAST] = ['2026-03-10', '2026-03-11'];
const DATES = listBusinessDates(FIRST, LAST);
// Its midnight is 23:00 of the day before, so that a date can't be read off the time.
const ZONE = 'Africa/Lagos';

/** Two sales that differ in each of these. A new field comes here with the columns that tell it. */
const DIFFERENCES: Record<keyof SaleSplits, [object, object]> = {
  date: [{ placed_at: `${FIRST}T22:59:00.000Z` }, { placed_at: `${FIRST}T23:01:00.000Z` }],
  cashierId: [{ cashier_id: 'ama' }, { cashier_id: 'kofi' }],
  soldById: [{ cashier_id: 'ama' }, { cashier_id: 'kofi' }],
  paymentMethod: [{ payment_method: 'cash' }, { payment_method: 'card' }],
  storeFundsStatus: [{ store_funds_status: 'received' }, { store_funds_status: 'in_escrow' }],
  lifecycleStatus: [{ lifecycle_status: 'completed' }, { lifecycle_status: 'placed' }],
  visitId: [{ visit_id: null }, { visit_id: 'visit' }],
  channel: [{ channel: 'online_b2c' }, { channel: 'online_b2b' }],
};
/** Of a return, these are its own. In all others it goes with the sale that came back. */
const OWN_OF_RETURN: (keyof SaleSplits)[] = [
  'date',
  'cashierId',
  'paymentMethod',
  'storeFundsStatus',
  'lifecycleStatus',
];
/**
 * A field's place in this list goes into the totals of its sales, so that its two sides differ in
 * money as well: the fourth field has 1030 on one side and 1031 on the other.
 */
const FIELDS = Object.keys(DIFFERENCES) as (keyof SaleSplits)[];

/**
 * Writes three sales for each side of each field, and a return for the first of each three.
 */
async function sellAndTakeBack(): Promise<void> {
  // `columns` is spread last, so that it replaces the defaults. For the date, 22:59 UTC is 23:59
  // in Lagos and 23:01 UTC is already 00:01 of the next day.
  const sales = FIELDS.flatMap((field, n) =>
    DIFFERENCES[field].flatMap((columns, side) =>
      Array.from({ length: 3 }, (_, again) => ({
        id: `${field}-${side}-${again}`,
        store_id: 's',
        placed_at: `${FIRST}T12:00:00.000Z`,
        subtotal_cents: 900,
        tax_cents: 100,
        total_cents: 1000 + n * 10 + side,
        amount_paid_cents: 1000 + n * 10 + side,
        payment_method: 'cash',
        store_funds_status: 'received',
        lifecycle_status: 'completed',
        ...columns,
      })),
    ),
  );
  await upsertRows('sales', sales);
  // Most of the sales name no visit or cashier, so both start as null and the sale's own value
  // wins.
  for (const { id, visit_id, cashier_id } of sales.map((sale) => ({ visit_id: null, cashier_id: null, ...sale })))
    await insertRow('transactions', { id, store_id: 's', total_cents: 1000, visit_id, cashier_id });
  // One in three of each came back, which a manager did at the till.
  for (const { id } of sales.filter((sale) => sale.id.endsWith('0')))
    await insertRow('transactions', {
      id: `${id}-back`,
      store_id: 's',
      created_at: `${LAST}T12:00:00.000Z`,
      cashier_id: 'manager',
      total_cents: -400,
      payment_status: 'completed',
      payment_ref: id,
      metadata: JSON.stringify({ type: 'return', returnedItems: [{ quantity: 1 }] }),
    });
}

test.each(FIELDS)('split by %s, sales that come added up give what they give one by one', async (field) => {
  await sellAndTakeBack();
  const [sums, list] = [await sumCommercialSales('s', FIRST, LAST, ZONE), await listCommercialSales('s', FIRST, LAST)];
  // If nothing had been added up, the comparison below would prove nothing.
  expect(sums.length).toBeLessThan(list.length);
  const [parts, oneByOne] = [sums, list].map((sales) =>
    splitDayClose(sales, ZONE, DATES, (sale) => String((sale as SaleSplits)[field])),
  );
  // With a single part, a split that ignored the field would pass too.
  expect(parts!.length).toBeGreaterThan(1);
  const byPart = (a: { part: string }, b: { part: string }) => a.part.localeCompare(b.part);
  expect(parts!.sort(byPart)).toEqual(oneByOne!.sort(byPart));
  // One in three came back for 400 each, so a part with 6 sales must show 800 returned: 800 / 400
  // = 6 / 3. This fails if a return lands under the manager instead of the seller.
  if (!OWN_OF_RETURN.includes(field))
    for (const { part, returnCents, txCount } of parts!)
      expect({ part, returned: returnCents / 400 }).toEqual({ part, returned: txCount / 3 });
  const whole = computeDayClose(sums, ZONE, DATES);
  for (const figure of ['netCents', 'returnCents', 'taxCents', 'txCount'] as const)
    expect(sumBy(parts!, (part) => part[figure])).toBe(whole[figure]);
});
