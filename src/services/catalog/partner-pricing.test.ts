/*
 * Checks which partner prices a customer gets at an outlet, and when there are none. Before each
 * test the same small set of rows is written to a local database: a customer, a partner branch
 * under a parent group, and the group's price book. The first test reads the result from these
 * rows as they stand. The cases after it each change or add one row and expect null, which means
 * public prices.
 */
import { beforeEach, expect, test } from 'vitest';
import { upsertRow, upsertRows } from '#db/rows.ts';
import { useTestDatabase } from '#tests/database.ts';
import { loadPartnerPriceBookForCustomer } from './partner-pricing.ts';

const db = useTestDatabase();
/**
 * The clock is fixed at 23:00 local time on 5 March 2026, as months count from 0. The dates of the
 * book are chosen around that day.
 */
const load = () =>
  loadPartnerPriceBookForCustomer(db, { storeId: 'adum', customerId: 'boadi', now: new Date(2026, 2, 5, 23) });

beforeEach(async () => {
  await upsertRow('stores', { id: 'adum', name: 'Adum', merchant_id: 'm' });
  await upsertRow('customers', { id: 'boadi', store_id: 'adum', name: 'Boadi', profile_id: 'profile' });
  await upsertRow('products', { id: 'cola', name: 'Cola' });
  // The book and the minimum order are set on the group only, the notices on the branch only, so
  // the result shows for each of them where it came from.
  await upsertRows('partners', [
    { id: 'group', merchant_id: 'm', name: 'Hotels', price_book_id: 'book', minimum_order_cents: 20000 },
    { id: 'branch', merchant_id: 'm', name: 'Kumasi', parent_partner_id: 'group', notices: ' Ask for the LPO ' },
  ]);
  // The membership names another customer card, so it can be found through the shared `profile_id`
  // alone.
  await upsertRow('partner_members', {
    id: 'pm',
    merchant_id: 'm',
    partner_id: 'branch',
    customer_id: 'other-card',
    profile_id: 'profile',
  });
  // Ends at midnight at the start of 5 March, while the clock says 23:00. The book holds only if
  // its last day counts in full.
  await upsertRow('price_books', { id: 'book', merchant_id: 'm', name: '2% off', valid_to: '2026-03-05T00:00:00Z' });
  // A price of 0 is a price and stays; -1 is none and is dropped.
  const prices = Object.entries({ bottle: 0, crate: 15000, wrong: -1, removed: 4000 });
  await upsertRows(
    'price_book_sell_options',
    prices.map(([id, cents]) => ({
      id,
      price_book_id: 'book',
      product_id: 'cola',
      uom_id: id,
      sell_price_cents: cents,
    })),
  );
  // The unit 'removed' has only a deleted stack row and loses its price. The crate has a deleted
  // and a live one and keeps it, and the bottle without a row keeps it too.
  await upsertRows('product_uom_stacks', [
    { id: 'a', product_id: 'cola', uom_id: 'removed', deleted_at: '2026-01-01' },
    { id: 'b', product_id: 'cola', uom_id: 'crate', deleted_at: '2026-01-01' },
    { id: 'c', product_id: 'cola', uom_id: 'crate' },
  ]);
});

test("a member through its profile gets the parent group's book, up to and including its last day", async () => {
  const pricing = await load();
  expect(pricing?.prices).toEqual({ 'cola:bottle': 0, 'cola:crate': 15000 });
  expect(pricing).toMatchObject({
    usesParentBook: true,
    effectiveMinimumOrderCents: 20000,
    usesParentMinimumOrder: true,
    effectiveNotices: 'Ask for the LPO',
    usesParentNotices: false,
  });
});

// Each change alone is enough to lose the book. A branch whose own book is missing does not fall
// back to the group's: that happens only where it names none.
test.each([
  ['the group is off', 'partners', { id: 'branch', is_active: 0 }],
  ['the parent is off', 'partners', { id: 'group', is_active: 0 }],
  ['its own book is missing', 'partners', { id: 'branch', price_book_id: 'gone' }],
  ['it is off at the outlet', 'partner_outlets', { id: 'po', partner_id: 'branch', store_id: 'adum', is_active: 0 }],
  ['the book starts tomorrow', 'price_books', { id: 'book', valid_from: '2026-03-06' }],
  ['the book ended yesterday', 'price_books', { id: 'book', valid_to: '2026-03-04' }],
  ['the membership is of another business', 'partner_members', { id: 'pm', merchant_id: 'other' }],
] as const)('public prices apply when %s', async (_, table, change) => {
  await upsertRow(table, change);
  expect(await load()).toBeNull();
});
