// A sub-partner's customers get their parent's prices and coupons as far as tills give them: while the parent is a partner, and
// has no book of its own in the way.
import { expect, test } from 'vitest';
import type { JsonRecord } from '#lib/values.ts';
import { cashier, cloud, manager, pass, rep, visit } from '#tests/adum.ts';
import { AKUA, LATER, RICE, sale } from '../testing/operations.ts';

/**
 * Signs every request as the manager and puts it under that manager's store, so paths here start
 * after the store's id. It hands back only the `data` of the answer, such as the `id` that later
 * steps build on.
 */
const ask = async (path: string, body: object = {}, method = 'POST') =>
  (await manager.succeed(method, `/stores/${manager.storeId}${path}`, body)).data;

/**
 * The book prices one product only, in its base unit as the cloud's own row has it. A case that
 * needs two books calls this twice, with different prices, so that the sale's price shows which
 * one it follows.
 */
async function newBook(name: string, sell_price_cents: number): Promise<string> {
  const { base_uom_id: uom_id } = await cloud.row('products', RICE);
  const { id } = await ask('/price-books', { name });
  await ask(`/price-books/${id}/grid`, { changes: [{ product_id: RICE, uom_id, sell_price_cents }] }, 'PATCH');
  return id;
}

/**
 * Stands in for `partner_id` and `price_book_id` on the sale, which then names neither. The code
 * has to match the one that the test gives the parent.
 */
const COUPON = { metadata: { coupon_code: 'TERM10' } };

// Every case sets up both the parent's book and its coupon; `by` picks which of them the sale
// claims. Either way a bag costs 2880, as 10% off 3200 comes to the same. `isNamed` becomes the
// expected number of rows in `unapproved_prices`, 1 or 0. The parent is switched off only after
// its members and coupon exist, and before the till pulls.
test.each<[string, { own?: number; isOver?: boolean; by: 'book' | 'coupon' }, isNamed: boolean]>([
  ["by their parent's book", { by: 'book' }, false],
  ["with their parent's coupon", { by: 'coupon' }, false],
  ["by their parent's book, though they have their own", { own: 3100, by: 'book' }, true],
  ['by the book of a parent that is no partner any more', { isOver: true, by: 'book' }, true],
  ['with the coupon of a parent that is no partner any more', { isOver: true, by: 'coupon' }, true],
])('what a sub-partner buys %s', async (_, { own, isOver, by }, isNamed) => {
  const price_book_id = await newBook('Union', 2880);
  const parent = await ask('/partners', { name: 'Union', price_book_id });
  const ownBook = own && { price_book_id: await newBook('School', own) };
  const sub = await ask('/partners', { name: 'School', parent_partner_id: parent.id, ...ownBook });
  await ask(`/partners/${sub.id}/members`, AKUA);
  await ask(`/partners/${parent.id}/benefits/coupons`, { code: 'TERM10', percent_off: 10 });
  if (isOver) await ask(`/partners/${parent.id}`, { is_active: false }, 'PATCH');
  await pass(72);
  await cashier.pull();
  await pass(1);
  await cashier.pull();
  const terms: JsonRecord = by === 'book' ? { partner_id: sub.id, price_book_id } : COUPON;
  const { payload, ...row } = sale('sold', 1, { total_cents: 2880, ...AKUA, ...terms });
  const line = { ...payload.items[0], unit_price_cents: 2880, subtotal_cents: 2880 };
  await cashier.push({ ...row, payload: { ...payload, items: [line] } });
  expect(await cloud.rows('unapproved_prices')).toHaveLength(Number(isNamed));
});

// The minimum is 200,000 cents: one bag comes to 2900 and falls short, a hundred come to 290,000
// and pass. In the second case the order is sent with a hundred and then changed to one, so the
// row can only come from the change. That step compares `terms` with `LATER` by identity, so a
// case must pass that very object, not a copy.
test.each([
  ['a bag', 1, {}, true, 1],
  ['a bag, of an order that had been for a hundred', 100, LATER, true, 1],
  ['a bag, where the outlet only warns', 1, {}, false, 0],
  ['a hundred bags', 100, {}, true, 0],
])('a member buys %s at a price that is for ₵2,000 and more', async (_, bags, terms, isBlocked, times) => {
  const price_book_id = await newBook('Wholesale', 2900);
  const partner = await ask('/partners', { name: 'Traders', price_book_id, minimum_order_cents: 200_000 });
  await ask(`/partners/${partner.id}/members`, AKUA);
  const policy = { block_partner_minimum_order: isBlocked };
  const owner = await cloud.signIn('abena');
  await owner.succeed('PUT', `/stores/${manager.storeId}/partner-minimum-order-policy`, policy);
  await rep.pull();
  await pass(1);
  const served = { ...AKUA, ...terms, visit_id: 'visit', partner_id: partner.id, price_book_id };
  const { payload, ...row } = sale('sold', bags, { total_cents: bags * 2900, ...served });
  const line = { ...payload.items[0], unit_price_cents: 2900, subtotal_cents: bags * 2900 };
  await rep.push(visit('visit', AKUA), { ...row, payload: { ...payload, items: [line] } });
  const change = { customer_confirmed: true, items: [{ id: 'sold-line', quantity: 1 }] };
  if (terms === LATER) await rep.succeed('PATCH', '/orders/sold/booking', change);
  expect(await cloud.rows('unapproved_prices')).toHaveLength(times);
});

// The minimum of 160,000 counts before the coupon. At 3200 a bag, 50 bags are exactly 160,000 and
// pass, though 18% off leaves 131,200 to pay. 45 bags are 144,000 and fall short, even when the
// total claims the 131,200 of 50 bags instead of their own 118,080. `total_cents` defaults to 2624
// a bag, so only that last case states it.
test.each([
  ['a bag', 1, true, 1],
  ['a bag, where no book holds for them', 1, false, 0],
  ['just so much before it', 50, true, 0],
  ['less, and pays as if it was more', 45, true, 1, 131_200],
])('a member of a partner who buys for ₵1,600 at least buys %s with a coupon', async (...of) => {
  const [, bags, hasBook, times, total_cents = bags * 2624] = of;
  const ofBook = hasBook && { price_book_id: await newBook('Wholesale', 3100) };
  const partner = await ask('/partners', { name: 'Traders', minimum_order_cents: 160_000, ...ofBook });
  await ask(`/partners/${partner.id}/members`, AKUA);
  await ask(`/partners/${partner.id}/benefits/coupons`, { code: 'TERM18', percent_off: 18 });
  const owner = await cloud.signIn('abena');
  const policy = { block_partner_minimum_order: true };
  await owner.succeed('PUT', `/stores/${manager.storeId}/partner-minimum-order-policy`, policy);
  await pass(72);
  await cashier.pull();
  await pass(1);
  await cashier.pull();
  const metadata = { coupon_code: 'TERM18' };
  await cashier.push(sale('sold', bags, { ...AKUA, metadata, total_cents }));
  expect(await cloud.rows('unapproved_prices')).toHaveLength(times);
});
