import { hasPhone, phonesSql } from '#db/schema/customer-phones.ts';
import { tablesWith } from '#db/schema/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { leftBehindSql } from '#lib/trade/orders/short-supply.ts';
import { customerKindOf, customerPhoneKey, customerPhonesMatch, likeLastDigits } from '#lib/trade/people/phone-keys.ts';
import { firstText, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick } from '../core/input.ts';
import { conflict } from '../core/refusal.ts';
import { create, mergeId, save, survivorId } from '../core/rows.ts';
import { enteredColumns, type Row } from '../core/tables.ts';
import { displayName, leadersOf } from '../members/members.ts';
import { tellOf, withPhone } from '../messages/send.ts';
import { balanceOf } from './ledger.ts';

export type Customer = Row<'customers'>;

/** The outlet's other customers of that kind who can be reached by a phone. Nobody is the walk-in, whatever number that has. */
export function customersWithPhone(cloud: Cloud, storeId: string, phone: unknown, kind: string, exceptId: unknown) {
  const key = customerPhoneKey(firstText(phone));
  if (!key) return [];
  return cloud.db
    .all<Customer>(
      `SELECT * FROM customers WHERE store_id = ? AND ${phonesSql()} LIKE ? AND deleted_at IS NULL AND NOT is_default ORDER BY rowid`,
      storeId,
      likeLastDigits(key),
    )
    .filter((other) => other.id !== exceptId && customerKindOf(other.party_type) === kind && hasPhone(other, key));
}

/** Who goes by the same phone is the same customer. A further number may be that of a wife with an account of her own. */
export const sameCustomer = (...[cloud, storeId, phone, kind, exceptId]: Parameters<typeof customersWithPhone>) =>
  customersWithPhone(cloud, storeId, phone, kind, exceptId).find((other) =>
    customerPhonesMatch(other.phone, firstText(phone)),
  );

/**
 * What the cloud computes of a customer, from nothing. Sales keep it up to date step by step. The returns of a voided
 * sale go with it.
 */
export function totalsOf(cloud: Cloud, customerId: string): JsonRecord {
  const purchases = cloud.db.first<JsonRecord>(
    `SELECT coalesce(sum(cents), 0) AS total_purchases_cents, count(sales_id) AS total_visits,
       max(iif(sales_id IS NULL, NULL, created_at)) AS last_purchase_at
     FROM (SELECT total_cents - coalesce(metadata ->> 'outstandingReductionCents', 0)
             - coalesce((SELECT ${leftBehindSql('s')} FROM sales s WHERE s.id = t.id), 0) AS cents, created_at,
             (SELECT id FROM sales WHERE id = t.id) AS sales_id
           FROM transactions t
           WHERE customer_id = ? AND NOT ${CALLED_OFF.sql('payment_status')} AND deleted_at IS NULL AND NOT EXISTS (
             SELECT 1 FROM transactions sold WHERE sold.id = t.payment_ref AND ${CALLED_OFF.sql('sold.payment_status')}))`,
    customerId,
  );
  return { ...purchases, credit_balance_cents: balanceOf(cloud, customerId) };
}

/**
 * The business-wide profile behind a customer: the one they have, the one of their phone, or a new one. Partner prices go with
 * it, so whoever adds a customer can't choose one.
 */
export function settleProfile(
  cloud: Cloud,
  merchant_id: string | null,
  customer: JsonRecord,
  sent: JsonRecord,
): string | null {
  const kind = customerKindOf(customer.party_type);
  const phone_key = customerPhoneKey(firstText(customer.phone));
  const linked = cloud.db.find('customer_profiles', { id: firstText(customer.profile_id), merchant_id });
  const ofPhone = phone_key
    ? cloud.db.find('customer_profiles', { merchant_id, phone_key, kind, deleted_at: null })
    : undefined;
  if (!linked && !phone_key && kind === 'person') return null;

  // A person who is made a business leaves their own profile, which other outlets may share, and becomes its owner.
  const formerSelf = kind === 'business' && linked?.kind === 'person' ? linked : undefined;
  const known = (formerSelf ? undefined : linked) ?? ofPhone;
  const profile = create(cloud, 'customer_profiles', {
    ...(known ? { id: known.id } : { merchant_id, kind, display_name: customer.name }),
    ...(phone_key && !ofPhone && { phone_key }),
    ...(kind === 'business' && pick(sent, enteredColumns('customer_profiles'))),
  });
  if (kind === 'business') linkOwner(cloud, profile, { owner_profile_id: formerSelf?.id, ...sent });
  // Their partner prices go with them.
  const member =
    formerSelf && cloud.db.find('partner_members', { customer_id: firstText(customer.id), profile_id: formerSelf.id });
  if (member) save(cloud, 'partner_members', { id: member.id, profile_id: profile.id });
  return profile.id;
}

function linkOwner(cloud: Cloud, { id, merchant_id }: Row<'customer_profiles'>, sent: JsonRecord): void {
  const contact = { business_profile_id: id, role: 'owner' };
  if (cloud.db.find('customer_profile_contacts', { ...contact, deleted_at: null })) return;
  const display_name = firstText(sent.owner_name);
  const owner =
    cloud.db.find('customer_profiles', { id: firstText(sent.owner_profile_id), merchant_id }) ??
    (display_name ? create(cloud, 'customer_profiles', { merchant_id, kind: 'person', display_name }) : undefined);
  if (owner) create(cloud, 'customer_profile_contacts', { ...contact, person_profile_id: owner.id });
}

/** By a Sales Rep themselves, out of the store pool. */
export const CLAIMED = 'Claimed';

/** A partner's prices are looked for by the profile, and each belongs to one partner. */
function keepPartner(cloud: Cloud, loserId: string, winnerId: string): void {
  const [loser, winner] = [loserId, winnerId].map((id) => cloud.db.get('customers', id));
  if (!loser?.profile_id || !winner?.profile_id || winner.is_default) return;
  const ofProfile = ({ profile_id }: Customer) => cloud.db.find('partner_members', { profile_id, deleted_at: null });
  const member = ofProfile(loser);
  if (member?.customer_id === loserId && !ofProfile(winner))
    save(cloud, 'partner_members', { id: member.id, profile_id: winner.profile_id });
}

/** Everything of the loser goes to the winner, now and whenever a late row still names the loser. */
export function mergeCustomer(cloud: Cloud, loserId: string, winnerId: string): void {
  keepPartner(cloud, loserId, winnerId);
  mergeId(cloud, 'customers', loserId, winnerId);
  for (const table of tablesWith('customer_id')) {
    for (const { id } of cloud.db.where(table, { customer_id: loserId }))
      save(cloud, table, { id, customer_id: winnerId });
  }
  const loser = cloud.db.get('customers', loserId);
  if (loser) {
    save(cloud, 'customers', {
      ...totalsOf(cloud, loserId),
      id: loserId,
      is_active: false,
      // Who was deleted in the month of their entry was brought in by nobody.
      deleted_at: loser.deleted_at ?? cloud.nowIso(),
    });
  }
  save(cloud, 'customers', { ...totalsOf(cloud, winnerId), id: winnerId });
}

export function endOpenCovers(cloud: Cloud, customerId: string): void {
  for (const { id } of cloud.db.where('customer_service_covers', {
    customer_id: customerId,
    ends_at: null,
    deleted_at: null,
  })) {
    save(cloud, 'customer_service_covers', { id, ends_at: cloud.nowIso() });
  }
}

export function removeCustomer(cloud: Cloud, { id, is_default, credit_balance_cents, deleted_at }: Customer): void {
  if (deleted_at) return;
  if (is_default) throw conflict('The walk-in customer cannot be removed.', 'DEFAULT_CUSTOMER');
  if (credit_balance_cents > 0)
    throw conflict('This customer still owes money and cannot be deleted.', 'CUSTOMER_OWES');
  endOpenCovers(cloud, id);
  save(cloud, 'customers', { id, is_active: false, deleted_at: cloud.nowIso() });
}

/** Anybody can pay a pesewa for them, and spend what they had before by their phone number. */
function tellOfOldCredit(cloud: Cloud, { id, store_id, name, phone }: Customer, cents: number): void {
  const store = cloud.db.get('stores', store_id);
  if (!store || cents <= 0) return;
  // A debt may be booked only once it is due, by nobody.
  const entry = cloud.changes.findLast(({ table, row }) => table === 'credit_transactions' && row.customer_id === id);
  const sender =
    entry?.workerId ?? cloud.db.get('transactions', firstText(entry?.row.transaction_id))?.cashier_id ?? null;
  const [by, amount] = [displayName(cloud, sender), formatCurrency(cents, store.currency_code)];
  const deed = {
    store_id,
    by: sender,
    type: 'joined_accounts',
    subject: `Store credit of deleted customers, brought back by ${by}`,
    body: `${by} sent money of customers who had been deleted, so they are back, with all that they had before. Please see whether whoever has their phone number now is the same person.`,
    line: `${withPhone(name, phone)} was deleted, and is back with ${amount} of store credit`,
  };
  // A sale may bear the name of somebody who has not made it.
  const readers = entry?.by ? undefined : leadersOf(cloud, store_id);
  cloud.asSentBy(entry?.sentBy ?? null, () => tellOf(cloud, deed, readers));
}

/**
 * A debt may reach a customer who was deleted, and so may store credit, as from a cheque that clears or an order that is
 * cancelled. They come back with it, or nobody could collect or spend it. Credit that they had before stays behind. Call
 * after each request.
 */
export function restoreAccountHolders(cloud: Cloud): void {
  cloud.logChanges();
  /** What the deleted ones owed before this request. A row that is merely written once more changes nothing. */
  const owedBefore = new Map<string, number>();
  for (const { table, row, before } of cloud.changes)
    if (table === 'customers' && row.deleted_at && !owedBefore.has(String(row.id)))
      owedBefore.set(String(row.id), Number((before ?? row).credit_balance_cents));
  if (owedBefore.size === 0) return;
  const sql = 'SELECT * FROM customers WHERE deleted_at IS NOT NULL AND id IN (SELECT value FROM json_each(?))';
  const known = cloud.db.all<Customer>(sql, JSON.stringify([...owedBefore.keys()]));
  // Who has paid all that they owed stays deleted, and so does who is one customer with another now.
  const due = known.filter(({ id, credit_balance_cents: owed }) => {
    const before = owedBefore.get(id);
    return before !== owed && (owed !== 0 || (Number(before) < 0 && survivorId(cloud, 'customers', id) === id));
  });
  cloud.each(due, (customer) => {
    const { id, store_id, phone, party_type, created_at, deleted_at } = customer;
    tellOfOldCredit(cloud, customer, 0 - (owedBefore.get(id) ?? 0));
    const successor = sameCustomer(cloud, store_id, phone, customerKindOf(party_type), id);
    // Deleted in the month of their entry, they count as brought in by nobody, and go on to.
    const wasNews = deleted_at?.slice(0, 7) === created_at.slice(0, 7);
    if (successor) mergeCustomer(cloud, id, successor.id);
    else save(cloud, 'customers', { id, is_active: true, deleted_at: null, ...(wasNews && { created_by: null }) });
  });
}
