/*
 * Checks what a person's decision in review does to the outbox row and to the record on this
 * device. Most tests queue a row in the parked state, settle it by keeping one version, by
 * discarding it or by deciding on an orphan payment, and then read back the row, the table or the
 * open queue. The first ones check how a waiting row is named. Others cover what must be refused:
 * giving up a sale that the cloud lacks, or settling a row a second time.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { getRow, insertRow } from '#db/rows.ts';
import { nowIso } from '#lib/time.ts';
import { outboxHooks } from '#services/outbox/hooks.ts';
import { ALLOCATION_PARENT_REVIEW_MESSAGE } from '#services/outbox/parent-wait.ts';
import { listOpenQueueItems } from '#services/outbox/queries.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { insertUnsentSale, outboxRow, queueChange } from '#tests/outbox.ts';
import { applyChangeToDatabase } from '../apply/apply-change.ts';
import { reconcileDefaultCustomerRemovalRows } from './customer-removals.ts';
import { discardOutboundUpload, resolveReviewKeepDevice, resolveReviewKeepServer } from './decisions.ts';
import { markOrphanDecisionNeedsDecider, resolveOrphanPayment } from './orphan-payment.ts';
import { orphanPaymentCard } from './orphan-payment-card.ts';
import { listNeedsReview } from './review-list.ts';

const db = useTestDatabase();
beforeEach(() => void resetDevice());

/**
 * The state in which a row waits for a person; the review list and the decisions take it from
 * here.
 */
const parked = { sync_status: 'failed', retry_policy_reason: 'needs_review', push_attempts: 6 } as const;
const shop = { id: 'c1', store_id: 's', name: 'Corner Shop', created_at: nowIso(), updated_at: nowIso() };
const payloadOf = async (id: string) => JSON.parse((await outboxRow(id)).payload);

// Five ways to a name: a visit through its `customer_id`, a customer through the row's own id, an
// unknown customer by its shortened id, a sale by its id without the store in front, and a product
// by the name in the cloud's version.
test.each([
  ['agent_visits', 'v1', { customer_id: 'c1' }, 'Visit at Corner Shop'],
  ['customers', 'c1', {}, 'Corner Shop'],
  ['customers', '123456789012', {}, 'Customer 12345678…'],
  ['transactions', 'store-1:abc', {}, 'Sale abc'],
  ['products', 'p1', { conflict_hint: { server: { name: 'Rice' } } }, 'Rice'],
])('Review names a row of %s %s', async (entityType, entityId, payload, entityLabel) => {
  await insertRow('customers', shop);
  await queueChange(entityType, entityId, payload, parked);
  expect(await listNeedsReview()).toMatchObject([{ entityLabel }]);
});

test('a refused debt payment says whose it is and how much', async () => {
  await insertRow('customers', shop);
  // The ledger holds a payment as a negative amount in hundredths: -38500 is shown as ₵385.00,
  // without the sign.
  await queueChange('credit_transactions', 'p1', { customer_id: 'c1', type: 'payment', amount_cents: -38500 }, parked);
  expect(await listNeedsReview()).toMatchObject([
    { summary: { title: 'Payment from Corner Shop', detail: '₵385.00' } },
  ]);
});

test('keeping this device’s version sends it above the cloud’s', async () => {
  const id = await queueChange('products', 'p1', { version: 2 }, { ...parked, last_server_version: 7 });
  await resolveReviewKeepDevice(id);
  expect(await outboxRow(id)).toMatchObject({ sync_status: 'pending', push_attempts: 0, retry_policy_reason: null });
  // One above the 7 last seen from the cloud. Counting from the payload's own 2 would give 3,
  // which the cloud has already passed.
  expect(await payloadOf(id)).toMatchObject({ version: 8, conflict_resolution: 'client_wins' });
});

test('a parked sale that is sent after all is followed by the payment that had passed it', async () => {
  const accepted = { sync_status: 'synced', server_timestamp: nowIso() } as const;
  const sale = await queueChange('transactions', 'store-1:t1', { paid: false }, parked);
  // This later change of the same sale went up while the sale was parked. Once the older one is
  // sent, it would leave the sale unpaid online, so the payment has to follow it again.
  await queueChange('transactions', 'store-1:t1', { paid: true }, accepted);
  // Another sale, accepted in the same way, which must not be queued again.
  await queueChange('transactions', 'store-1:t2', {}, accepted);
  await resolveReviewKeepDevice(sale);
  // The order matters as much as the count: unpaid first, paid last.
  expect((await listOpenQueueItems()).map((row) => JSON.parse(row.payload).paid)).toEqual([false, true]);
});

test('keeping the cloud’s version writes it here, and the settled row can’t be sent after all', async () => {
  // The copy here has version 9 and the cloud's has 4. The choice must win all the same, although
  // a lower version would otherwise pass for old.
  await insertRow('customers', { ...shop, version: 9 });
  const id = await queueChange(
    'customers',
    'c1',
    { conflict_hint: { server: { ...shop, name: 'Theirs', version: 4 } } },
    parked,
  );
  await resolveReviewKeepServer(id);
  expect(await getRow('customers', 'c1')).toMatchObject({ name: 'Theirs' });
  // The settled row is no longer open to review, so the opposite choice finds nothing to act on.
  await expect(resolveReviewKeepDevice(id)).rejects.toThrow('Review item not found');
});

test('keeping the cloud’s version takes the colleague’s edit that was parked behind this one', async () => {
  await insertRow('product_categories', { id: 'k1', store_id: 'store-1', name: 'Mine', version: 9 });
  const id = await queueChange('product_categories', 'k1', { name: 'Mine' }, parked);
  const data = { id: 'k1', store_id: 'store-1', name: 'Theirs', version: 8 };
  // Comes in through the feed while an edit of the same category waits, so the name here stays
  // "Mine". The row carries no conflict hint: the version taken below can come only from this
  // parked change.
  await applyChangeToDatabase(db, { table: 'product_categories', operation: 'update', data });
  expect(await getRow('product_categories', 'k1')).toMatchObject({ name: 'Mine' });
  await resolveReviewKeepServer(id);
  expect(await getRow('product_categories', 'k1')).toMatchObject({ name: 'Theirs' });
});

test('a sale that the cloud never had can’t be given up; a later change of one that it has can', async () => {
  await insertUnsentSale('t1');
  const sale = await queueChange('transactions', 'store-1:t1', {}, parked);
  await expect(resolveReviewKeepServer(sale)).rejects.toThrow('Online does not have this sale');
  // Discarding is no way round it: it answers false where keeping the cloud's version throws.
  expect(await discardOutboundUpload(sale)).toBe(false);

  // An accepted row for the same sale proves that the cloud has it. Its id lacks the store in
  // front, so both forms have to be recognised as one sale.
  await queueChange('transactions', 't1', {}, { sync_status: 'synced', server_timestamp: nowIso() });
  await resolveReviewKeepServer(sale);
  expect(await getRow('transactions', 't1')).toMatchObject({ upload_intent: 0 });
});

// Both the state and the type count: a customer row can be dropped once it has failed but not
// while it is being sent, and sales and orders stay even when failed.
test.each([
  ['customers', 'failed', true],
  ['customers', 'processing', false],
  ['sales', 'failed', false],
  ['orders', 'failed', false],
] as const)('discarding a row of %s that is %s', async (entityType, sync_status, dropped) => {
  expect(await discardOutboundUpload(await queueChange(entityType, 'x', {}, { sync_status }))).toBe(dropped);
  expect(await listOpenQueueItems()).toHaveLength(dropped ? 0 : 1);
});

test('the walk-in customer comes back, unless it is being folded into another', async () => {
  await insertRow('customers', { ...shop, is_default: 1, is_active: 0, deleted_at: nowIso() });
  // A plain removal, which is taken back: its row leaves the queue and the customer is active
  // again.
  await queueChange('customers', 'c1', { is_active: 0 }, { operation: 'update' });
  // A removal that names the customer to merge into has to go through, so its row is the one left
  // in the queue.
  const folding = { merge_into_customer_id: 'c2', consolidation_reason: 'duplicate_default_customer' };
  const id = await queueChange('customers', 'c1', folding, { operation: 'delete' });
  expect(await reconcileDefaultCustomerRemovalRows()).toEqual(['c1']);
  expect(await getRow('customers', 'c1')).toMatchObject({ is_active: 1, deleted_at: null });
  expect(await listOpenQueueItems()).toMatchObject([{ id }]);
});

test('an unlinked payment is decided by a manager, and a decision in doubt can only be confirmed', async () => {
  const keepLocalAllocationAsCustomerCredit = vi.fn(async () => {});
  outboxHooks.hang({ keepLocalAllocationAsCustomerCredit });
  await insertRow('customers', shop);
  // Half an hour before midnight UTC. Read in a zone one hour ahead, this would be 6 March, but
  // the card has to say 5 Mar.
  const payment = { customer_id: 'c1', amount_cents: 5000, created_at: '2024-03-05T23:30:00Z' };
  const id = await queueChange('payment_allocations', 'a1', payment, {
    ...parked,
    last_error: ALLOCATION_PARENT_REVIEW_MESSAGE,
  });
  const card = async () => orphanPaymentCard((await listNeedsReview())[0]!.orphanPayment!);
  expect((await card()).body).toBe("Corner Shop paid ₵50.00 on 5 Mar. We couldn't link it to the order it was for.");

  await expect(resolveOrphanPayment(id, 'try_again', { role: 'cashier' })).rejects.toThrow('Only an owner or manager');
  // The capital and the trailing space are deliberate: a role written like this still counts as
  // manager.
  expect(await resolveOrphanPayment(id, 'keep_as_credit', { role: 'Manager ', userId: 'm' })).toBe(true);
  expect(keepLocalAllocationAsCustomerCredit).toHaveBeenCalledWith('a1');
  const { review_decision: first } = await payloadOf(id);

  // Puts the decided row back into review, with the choice still in its payload. From here on the
  // card offers that choice alone.
  await markOrphanDecisionNeedsDecider(id);
  expect((await card()).choices).toEqual(['keep_as_credit']);
  // False rather than an error, even for an owner: the other choice is no longer open, and the row
  // stays as it was.
  expect(await resolveOrphanPayment(id, 'try_again', { role: 'owner' })).toBe(false);
  await resolveOrphanPayment(id, 'keep_as_credit', { role: 'owner', userId: 'o' });
  // The id is still that of the first decision, while `decided_by` has moved from `m` to `o`.
  expect(await payloadOf(id)).toMatchObject({ status: 'reversed', review_decision: { id: first.id, decided_by: 'o' } });
});
