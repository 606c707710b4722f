/*
 * Checks how rows that wait for review become cards, counts and an intro. The tests queue rows
 * straight into the outbox in a refused state, then read them back through the card list and the
 * counter, which have to agree on what one change is. Further tests cover who gets to see a row,
 * which rows "Send all again" takes, and which ones can't be given up. Database and device are set
 * up afresh, so the counts hold nothing but what a test has queued itself.
 */
import { beforeEach, expect, test } from 'vitest';
import { insertRow } from '#db/rows.ts';
import { countChangesWaiting } from '#services/outbox/whole-changes.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { insertUnsentSale, outboxRow, queueChange } from '#tests/outbox.ts';
import { discardOutboundUpload, resolveReviewKeepServer } from './decisions.ts';
import { listReviewCards, reviewIntro, sendAllAgain } from './review-cards.ts';

useTestDatabase();
beforeEach(() => void resetDevice());

/**
 * Shared by the rows below; a test spreads it and overrides what it is about, such as the reason
 * or the author.
 */
const refused = {
  sync_status: 'failed',
  retry_policy_reason: 'needs_review',
  push_attempts: 6,
  last_error: 'Busy',
} as const;

/**
 * Three rows for one sale, tied to it in three ways: the goods by their reference, the sale by its
 * own id, the debt by `transaction_id`. The goods are queued first, so a card led by the sale
 * shows that the order of queueing does not decide.
 */
async function queueRefusedSale(id: string) {
  await insertUnsentSale(id, { total_cents: 1400, payment_method: 'cash' });
  const ofSale = { reference_type: 'sale', reference_id: id };
  return [
    await queueChange('inventory', 'store-1:p1', ofSale, refused),
    await queueChange('transactions', `store-1:${id}`, {}, refused),
    await queueChange('credit_transactions', `debt-${id}`, { transaction_id: id }, refused),
  ] as const;
}

test('a refused sale is one card and counts once, with its goods and its debt', async () => {
  await queueRefusedSale('t1');
  await queueRefusedSale('t2');
  const cards = await listReviewCards();
  expect(cards.map(({ item, others }) => [item.entityType, others.length])).toEqual([
    ['transactions', 2],
    ['transactions', 2],
  ]);
  // All three rows failed with "Busy", yet the line appears once, because the card gathers the
  // detail lines in a set.
  expect(cards[0]).toMatchObject({ explanation: { details: 'Online said: Busy' } });
  expect(reviewIntro(cards)).not.toContain('two phones');
  // Six rows, two changes: the counter has to group as the cards do.
  expect(await countChangesWaiting()).toMatchObject({ failed: 2, needsReview: 2 });
});

test('a change that is not allowed says all that is missing, and then who can help', async () => {
  const ofSale = { transaction_id: 't1' };
  const notAllowed = (to: string) =>
    ({ ...refused, retry_policy_reason: 'non_retriable', last_error: `This phone is not allowed to ${to}.` }) as const;
  await insertUnsentSale('t1', { total_cents: 1400, payment_method: 'cash' });
  await queueChange('transactions', 'store-1:t1', {}, notAllowed('void sales'));
  await queueChange('credit_transactions', 'c1', ofSale, notAllowed('credit accounts'));
  const [card] = await listReviewCards();
  // The parts lack different rights but can share the line on who can help. A set keeps a line
  // where it first came in, so the card takes that line out and adds it again to bring it last.
  expect(card?.explanation.details?.split('\n').at(-1)).toMatch(/^Whoever is allowed/);
});

test('nobody is told of two devices where a change was only not allowed', async () => {
  const notAllowed = { ...refused, retry_policy_reason: 'non_retriable', last_error: 'Not allowed' } as const;
  await queueChange('customers', 'c1', {}, notAllowed);
  expect(reviewIntro(await listReviewCards())).toBe('These did not go online. They are safe on this device.');
  // One row with a version from the cloud is enough to change the intro for the whole list, though
  // the customer is still merely refused.
  await queueChange('products', 'p1', { conflict_hint: { server: { name: 'Theirs' } } }, refused);
  expect(reviewIntro(await listReviewCards())).toContain('two phones');
});

// The unit is queued first and names its product in `product_id`. The product still leads the
// card, with the unit as its one other row.
test('a new price is one change, on the product and on its unit', async () => {
  const stop = { ...refused, operation: 'update' } as const;
  await queueChange('product_uom_stacks', 'u1', { product_id: 'p1', sell_price_cents: 500 }, stop);
  await queueChange('products', 'p1', { price_cents: 500 }, stop);
  expect((await listReviewCards()).map(({ item, others }) => [item.entityType, others.length])).toEqual([
    ['products', 1],
  ]);
  expect(await countChangesWaiting()).toMatchObject({ failed: 1, needsReview: 1 });
});

// No row for the sale itself is queued here, just its goods. The title and the amount therefore
// come from the sale on this device, not from the stock row.
test('the goods of a sale that is online are told as that sale, and can’t be given up', async () => {
  await insertUnsentSale('t1', { total_cents: 1400, payment_method: 'cash' });
  const stock = await queueChange(
    'inventory',
    'store-1:p1',
    { reference_type: 'sale', reference_id: 't1' },
    { ...refused, operation: 'update' },
  );
  const [card] = await listReviewCards();
  expect(card).toMatchObject({ item: { summary: { title: '₵14.00 · Cash' } }, explanation: { title: 'This sale' } });
  // Neither way out may drop the row: one throws, the other answers false, and the row stays
  // failed.
  await expect(resolveReviewKeepServer(stock)).rejects.toThrow('can only be sent again');
  expect(await discardOutboundUpload(stock)).toBe(false);
  expect(await outboxRow(stock)).toMatchObject({ sync_status: 'failed' });
});

test('“Send all again” sends what was refused, and leaves what a person has to choose', async () => {
  const rows = [...(await queueRefusedSale('t1')), ...(await queueRefusedSale('t2'))];
  // Carries a version from the cloud, so a person has to pick one; sending it along with the rest
  // would make that choice for them.
  const disputed = await queueChange('products', 'p1', { conflict_hint: { server: { name: 'Theirs' } } }, refused);
  await sendAllAgain();
  const states = await Promise.all([...rows, disputed].map(async (id) => (await outboxRow(id)).sync_status));
  expect(states).toEqual([...rows.map(() => 'pending'), 'failed']);
});

test('a cashier is asked about sales and about their own changes, not about a manager’s', async () => {
  await queueRefusedSale('t1');
  await queueChange('products', 'p1', {}, { ...refused, created_by_user_id: 'manager' });
  await queueChange('customers', 'c1', {}, { ...refused, created_by_user_id: 'cashier' });
  const cashier = { userId: 'cashier', decidesForAll: false };
  // The sale has no author set and the customer is the cashier's own, which makes two. The
  // manager's product is not hidden altogether: it counts under `needsManager`.
  expect(await countChangesWaiting(cashier)).toMatchObject({ failed: 2, needsReview: 2, needsManager: 1 });
  expect((await listReviewCards(cashier)).map(({ item }) => item.entityType).sort()).toEqual([
    'customers',
    'transactions',
  ]);
  // Whoever decides for all has the same three changes to review.
  expect(await countChangesWaiting({ ...cashier, decidesForAll: true })).toMatchObject({ needsReview: 3 });
});

// The cashier works in two outlets of different businesses, the manager in one of them. A row that
// names the outlet `own` counts as `ofOthers` for the manager; a row that names none stays with
// the manager, since nothing says that it belongs elsewhere.
test.each([
  ['for their own business is hidden from the shop', 'own', { needsReview: 0, ofOthers: 1 }],
  ['for no outlet that they name is not', null, { needsReview: 1, ofOthers: 0 }],
])('what a cashier has left %s', async (_, store_id, counted) => {
  for (const id of ['own', 'shop']) {
    await insertRow('stores', { id, name: id, merchant_id: `business of ${id}` });
    await insertRow('store_members', { id: `cashier at ${id}`, store_id: id, user_id: 'cashier', role: 'cashier' });
  }
  await insertRow('store_members', { id: 'manager', store_id: 'shop', user_id: 'manager', role: 'manager' });
  await queueChange('customers', 'c1', { store_id }, { ...refused, created_by_user_id: 'cashier' });
  expect(await countChangesWaiting({ userId: 'manager', decidesForAll: true })).toMatchObject(counted);
});
