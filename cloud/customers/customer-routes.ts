/*
 * Answers the customer calls: checking a phone, claiming, transferring, covering, listing debts
 * and recruits, and deleting on recommendation. `atOutlet` wraps a handler with the rights it asks
 * for and gives it the actor, whose store then narrows the lookups. Handlers that act on one
 * customer mostly go through `customerOf`, and two of them then ask `assertInBook` whether a Sales
 * Rep may touch that customer. Claim and transfer both end in `handOver`, which keeps the owner
 * and the history in step. Approving and dismissing share `decideRecommendation`.
 */
import { parseTimeMs } from '#lib/time.ts';
import { customerKindOf } from '#lib/trade/people/phone-keys.ts';
import { clamp, firstNumber, firstText } from '#lib/values.ts';
import { type Call, described } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { changesSince } from '../core/field-changes.ts';
import { pick, requireText } from '../core/input.ts';
import { conflict, found, invalid, Refusal } from '../core/refusal.ts';
import { create, save, survivorId } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { wire } from '../core/wire.ts';
import { type Actor, membershipOf } from '../members/access.ts';
import { atOutlet, type WorkCall } from '../members/entries.ts';
import { displayName } from '../members/members.ts';
import { SALES_REPS } from '../members/rights.ts';
import { customerCalls } from './calls.ts';
import { CLAIMED, type Customer, customersWithPhone, endOpenCovers, removeCustomer } from './customers.ts';

const MANAGE = 'agents:manage';

const IN_BOOK_SQL = `(primary_owner_id = @user OR id IN (SELECT customer_id FROM customer_service_covers
  WHERE store_id = @store AND rep_user_id = @user AND ends_at IS NULL AND deleted_at IS NULL))`;

function customerOf({ cloud, params, body }: Call, { store }: Actor): Customer {
  // The path wins over the body, so one helper serves routes with `:customerId` and the
  // recommendation, which sends `customer_id`. The id is exchanged for the survivor's before the
  // lookup.
  const id = survivorId(cloud, 'customers', params.customerId ?? requireText(body, 'customer_id'));
  // The store is part of the filter, so a customer of another outlet is answered like one that
  // does not exist.
  return found(cloud.db.find('customers', { id, store_id: store.id }), 'Customer');
}

function assertInBook(cloud: Cloud, { member, userId, store }: Actor, customer: Customer): void {
  // Only the role `agent` is held to a book; other roles pass here and are limited by the rights
  // of the route alone.
  if (member.role !== 'agent') return;
  const sql = `SELECT 1 FROM customers WHERE id = @id AND ${IN_BOOK_SQL}`;
  if (cloud.db.first(sql, { id: customer.id, user: userId, store: store.id })) return;
  throw new Refusal(403, 'This customer is not in your book.', { code: 'CUSTOMER_COVER_REQUIRED', refresh: true });
}

function requireColleague({ cloud, body }: Call, { store }: Actor, field: string): string {
  const userId = requireText(body, field);
  // Someone without a membership gives undefined here, which is not 'active' either, so strangers
  // and inactive members get the same answer.
  if (membershipOf(cloud, store.id, userId)?.status !== 'active')
    throw invalid(field, 'This person does not work at this outlet.');
  return userId;
}

function handOver(cloud: Cloud, customer: Customer, to_owner: string | null, reason: string | null) {
  // Handing a customer to the present owner writes no history, so a repeated claim leaves one
  // entry, not two. The save below runs in either case.
  if (customer.primary_owner_id !== to_owner) {
    create(cloud, 'customer_owner_history', {
      customer_id: customer.id,
      from_owner: customer.primary_owner_id,
      to_owner,
      reason,
    });
  }
  const handed = save(cloud, 'customers', { id: customer.id, primary_owner_id: to_owner });
  return { data: pick(handed, ['id', 'primary_owner_id', 'version', 'updated_at', 'created_by']) };
}

/** Whoever recommended it had not seen what was changed since. */
function noteEditsLost(cloud: Cloud, customer: Row<'customers'>, recommendedAt: string): void {
  // Both sides are full copies of the customer that differ in `deleted_at`; which field was edited
  // is told by `field`.
  const won = { ...customer, deleted_at: cloud.nowIso() };
  // One entry arises per field changed since the recommendation. A time that cannot be parsed
  // becomes 0, which takes in changes from 1970 on, so too many are reported rather than none.
  for (const [field, { user_id }] of changesSince(cloud, 'customers', customer.id, parseTimeMs(recommendedAt) ?? 0))
    cloud.replaced.push({
      table: 'customers',
      field,
      lost: { ...customer },
      won,
      loser: user_id,
      winner: cloud.userId,
    });
}

function decideRecommendation(call: WorkCall, status: 'approved' | 'dismissed') {
  const { cloud, params } = call;
  const filter = { id: params.id, store_id: call.actor.store.id };
  const {
    id,
    customer_id,
    status: before,
    created_at,
  } = found(cloud.db.find('customer_delete_recommendations', filter), 'Recommendation');
  // The same decision may be sent again: approved then approve passes, approved then dismiss is a
  // conflict.
  if (before !== 'pending' && before !== status) throw conflict(`This recommendation is already ${before}.`);
  const customer = cloud.db.get('customers', customer_id);
  // On a repeated approval the customer is already deleted, so the removal is skipped and only the
  // status is saved again.
  if (customer && !customer.deleted_at && status === 'approved') {
    // Must come before the removal, so that nothing the removal writes can count among the lost
    // edits.
    noteEditsLost(cloud, customer, created_at);
    removeCustomer(cloud, customer);
  }
  return { data: save(cloud, 'customer_delete_recommendations', { id, status }) };
}

export const customerRoutes = described(customerCalls, {
  'POST /sync/customers/check-phone': atOutlet(['customers:create', 'customers:update', 'sales:create'], (call) => {
    const { phone, kind, party_type, exclude_customer_id } = call.body;
    const { store } = call.actor;
    // `kind` goes first and `party_type` is read only when `kind` is null or left out.
    const kindOfCaller = customerKindOf(kind ?? party_type);
    const others = customersWithPhone(call.cloud, store.id, phone, kindOfCaller, exclude_customer_id);
    // Inactive customers may share the phone. When it is free the handler returns nothing.
    if (others.some(({ is_active }) => is_active)) throw conflict('A customer with this phone number already exists.');
  }),

  'POST /stores/:storeId/customers/:customerId/claim': atOutlet(SALES_REPS, (call) => {
    const { actor } = call;
    const customer = customerOf(call, actor);
    if (customer.is_default) throw conflict('The walk-in customer cannot be claimed.');
    // The caller's own customer passes, so a claim sent twice succeeds twice; only a different
    // owner is a conflict.
    if (customer.primary_owner_id && customer.primary_owner_id !== actor.userId) {
      throw conflict('Another Sales Rep has already claimed this customer.', 'CUSTOMER_ALREADY_CLAIMED');
    }
    return handOver(call.cloud, customer, actor.userId, CLAIMED);
  }),

  'POST /stores/:storeId/customers/:customerId/transfer': atOutlet(MANAGE, (call) => {
    const { actor } = call;
    const customer = customerOf(call, actor);
    // An empty or absent id means the pool, hence null. The colleague is checked before the covers
    // end, so a wrong id is refused with nothing changed.
    const ownerId = call.body.to_owner_id ? requireColleague(call, actor, 'to_owner_id') : null;
    endOpenCovers(call.cloud, customer.id);
    return handOver(call.cloud, customer, ownerId, firstText(call.body.reason));
  }),

  'POST /stores/:storeId/customers/:customerId/covers': atOutlet(MANAGE, (call) => {
    const { cloud, body, actor } = call;
    // Serves twice: as the filter that looks for an open cover and as the base of the new row.
    // Building it already refuses an unknown customer or colleague.
    const cover = {
      store_id: actor.store.id,
      customer_id: customerOf(call, actor).id,
      rep_user_id: requireColleague(call, actor, 'rep_user_id'),
    };
    const id = firstText(body.id);
    // A cover found under the sent id is returned as stored, and the reason sent this time is
    // dropped.
    const repeated = cloud.db.get('customer_service_covers', id);
    if (repeated && repeated.customer_id !== cover.customer_id) throw conflict('This id belongs to another cover.');
    // Skipped for a repeat, which would otherwise collide with the very cover that its first
    // sending opened. Ended covers do not match, so a rep can cover the same customer again later.
    if (!repeated && cloud.db.find('customer_service_covers', { ...cover, ends_at: null, deleted_at: null })) {
      throw conflict('This Sales Rep already covers this customer.', 'OPEN_COVER_EXISTS');
    }
    const start = { id, starts_at: cloud.nowIso(), reason: firstText(body.reason), created_by: actor.userId };
    return {
      data: wire(
        cloud.db,
        'customer_service_covers',
        repeated ?? create(cloud, 'customer_service_covers', { ...cover, ...start }),
      ),
    };
  }),

  'POST /stores/:storeId/customers/:customerId/covers/:coverId/end': atOutlet(MANAGE, (call) => {
    const { cloud, params } = call;
    const filter = { id: params.coverId, store_id: call.actor.store.id };
    const { id, ends_at } = found(cloud.db.find('customer_service_covers', filter), 'Cover');
    // An end already set is written back unchanged, so a second call does not move it.
    save(cloud, 'customer_service_covers', { id, ends_at: ends_at ?? cloud.nowIso() });
    return { data: wire(cloud.db, 'customer_service_covers', { id }) };
  }),

  'GET /stores/:storeId/customers/:customerId/owner-history': atOutlet('customers:read', (call) => {
    const { actor } = call;
    const customer = customerOf(call, actor);
    assertInBook(call.cloud, actor, customer);
    const history = call.cloud.db.where('customer_owner_history', { customer_id: customer.id });
    // Reversing must come before the cut: it puts the newest rows in front, and `slice` keeps the
    // front. A limit of 0 gives 1 row, 1000 gives 200.
    return { data: history.reverse().slice(0, clamp(firstNumber(call.query.limit) ?? 50, 1, 200)) };
  }),

  'GET /stores/:storeId/customers/owner-history': atOutlet(MANAGE, ({ cloud, actor, query }) => {
    // The number is written into the SQL text instead of being bound, so it is first made whole
    // and bounded: 12.7 becomes 12 and 900 becomes 500.
    const limit = clamp(Math.trunc(firstNumber(query.limit) ?? 50), 1, 500);
    const sql = `SELECT history.*, c.name AS customer_name FROM customer_owner_history history
      JOIN customers c ON c.id = history.customer_id WHERE c.store_id = ? ORDER BY history.created_at DESC LIMIT ${limit}`;
    return { data: cloud.db.all(sql, actor.store.id) };
  }),

  'GET /stores/:storeId/customers/outstanding': atOutlet('customers:read', (call) => {
    const { store, userId } = call.actor;
    // The book condition applies to whoever calls, whatever the role, so a manager sees only
    // customers personally owned or covered.
    const customers = call.cloud.db.all(
      `SELECT id, name, credit_balance_cents AS due_cents FROM customers
       WHERE store_id = @store AND credit_balance_cents > 0 AND deleted_at IS NULL AND ${IN_BOOK_SQL} ORDER BY due_cents DESC`,
      { store: store.id, user: userId },
    );
    return { customers };
  }),

  'GET /stores/:storeId/customers/recruiting': atOutlet([MANAGE, 'agents:read'], (call) => {
    const { cloud, query } = call;
    const store_id = call.actor.store.id;
    const month = query.month || cloud.nowIso().slice(0, 7);
    // Dates are compared as text, so day 31 does for any month: "2024-02-29" sorts before
    // "2024-02-31". `from` and `to` fall back separately.
    const [from, to] = [query.from || `${month}-01`, query.to || `${month}-31`];
    // Cuts the time to the length of the bound, so the last day counts in full: "2024-05-31T18:00"
    // becomes "2024-05-31", which is not later than that day.
    const isBy = (last: string, time: string) => time.slice(0, last.length) <= last;
    // Deleted customers stay in this list because `created` needs them; the walk-in customer is
    // left out of both counts.
    const known = cloud.db.where('customers', { store_id, is_default: 0 });
    const customers = known.filter(({ deleted_at }) => !deleted_at);
    // Whoever is deleted or merged later was brought in all the same: reps are paid by this.
    const created = known.filter(
      ({ created_at, deleted_at }) =>
        created_at >= from && isBy(to, created_at) && !(deleted_at && isBy(to, deleted_at)),
    );
    // A customer added on 3 May and deleted on 10 June counts for May, but one deleted on 20 May
    // does not. Null counts those without a recorded creator.
    const createdBy = (userId: string | null) => created.filter(({ created_by }) => created_by === userId).length;
    const ownedBy = (userId: string | null) =>
      customers.filter(({ primary_owner_id }) => primary_owner_id === userId).length;
    // Active reps appear even with two zeros. Other members need at least one customer created or
    // owned, so a manager who added one is listed.
    const rows = cloud.db
      .where('store_members', { store_id, deleted_at: null })
      .filter(
        ({ user_id, role, status }) =>
          (role === 'agent' && status === 'active') || createdBy(user_id) + ownedBy(user_id) > 0,
      )
      .map(({ user_id }) => ({
        user_id,
        display_name: displayName(cloud, user_id),
        created: createdBy(user_id),
        owned: ownedBy(user_id),
      }));
    return { store_pool_owned: ownedBy(null), unattributed_created: createdBy(null), rows };
  }),

  'POST /stores/:storeId/customer-delete-recommendations': atOutlet('customers:update', (call) => {
    const { cloud, actor } = call;
    const customer = customerOf(call, actor);
    assertInBook(cloud, actor, customer);
    const reason = requireText(call.body, 'reason', 8);
    // Also filter and new row in one: while a pending recommendation exists it is returned and the
    // new reason is not stored. Once decided, it no longer matches and a fresh one can be made.
    const waiting = { store_id: actor.store.id, customer_id: customer.id, status: 'pending' };
    const names = { customer_name: customer.name, recommended_by_name: displayName(cloud, actor.userId) };
    const recommendation =
      cloud.db.find('customer_delete_recommendations', waiting) ??
      create(cloud, 'customer_delete_recommendations', { ...waiting, ...names, reason });
    return { data: recommendation };
  }),

  'GET /stores/:storeId/customer-delete-recommendations': atOutlet(MANAGE, (call) => {
    // An empty status falls back to "pending" just as a missing one does.
    const filter = { store_id: call.actor.store.id, status: call.query.status || 'pending' };
    return { data: call.cloud.db.where('customer_delete_recommendations', filter).reverse() };
  }),

  'POST /stores/:storeId/customer-delete-recommendations/:id/approve': atOutlet(MANAGE, (call) =>
    decideRecommendation(call, 'approved'),
  ),

  'POST /stores/:storeId/customer-delete-recommendations/:id/dismiss': atOutlet(MANAGE, (call) =>
    decideRecommendation(call, 'dismissed'),
  ),
});
