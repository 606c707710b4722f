// Whose account it is. Tills find a customer by phone or name, so whoever changes those gives store credit, or a debt, to
// somebody else: those who run the outlet read of it.

import { formatCurrency } from '#lib/money.ts';
import { fieldWord } from '#lib/trade/field-words.ts';
import { mayStillClearSql } from '#lib/trade/money/ledger-rows.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { OPEN_STAGES } from '#lib/trade/orders/fulfillment-stage.ts';
import { customerKindOf, customerPhonesMatch } from '#lib/trade/people/phone-keys.ts';
import { firstText, type JsonRecord } from '#lib/values.ts';
import { save, survivorId } from '../../core/rows.ts';
import type { Row } from '../../core/tables.ts';
import { newOwnerOf, wasShownTo } from '../../customers/shown-to.ts';
import { heardSinceMs } from '../../devices/syncs.ts';
import { displayName } from '../../members/members.ts';
import { tellOfEarlierPay } from '../../messages/earlier-pay.ts';
import { tellOf, withPhone } from '../../messages/send.ts';
import type { AuthoredOperation } from './operation.ts';

const IN_ORDERS = `SELECT total(total_cents) FROM sales WHERE customer_id = ? AND buyer_payment_status = 'paid'
  AND fulfillment_status IN ${OPEN_STAGES.list} AND NOT ${CALLED_OFF.sql('lifecycle_status')}`;

const IN_CHEQUES = `SELECT total(0 - amount_cents) FROM credit_transactions entry WHERE customer_id = ? AND ${mayStillClearSql('entry')}`;

/** Below 0 is store credit. So is what has paid an open order, once that is called off, and a cheque once it clears. */
const heldBy = ({ cloud }: AuthoredOperation, { id, credit_balance_cents: owed }: Row<'customers'>): number =>
  owed > 0 ? owed : owed - cloud.db.number(IN_ORDERS, id) - cloud.db.number(IN_CHEQUES, id);

/** Prices and credit that others agreed with them: whoever has been them for a minute would keep those. */
function hasTerms({ cloud }: AuthoredOperation, { profile_id }: Row<'customers'>): boolean {
  const { credit_limit_cents = null } = cloud.db.get('customer_profiles', profile_id) ?? {};
  return Boolean(credit_limit_cents || (profile_id && cloud.db.find('partner_members', { profile_id })));
}

/** A customer with what they owe or have left here. */
function accountText(authored: AuthoredOperation, customer: Row<'customers'>) {
  const [{ actor }, { name, phone }, cents] = [authored, customer, heldBy(authored, customer)];
  const amount = formatCurrency(Math.abs(cents), actor.store.currency_code);
  const held = cents < 0 ? `had ${amount} of store credit` : `owed ${cents > 0 ? amount : 'nothing'}`;
  const terms = hasTerms(authored, customer) ? ', with prices or credit of their own' : '';
  return `${withPhone(name, phone)} ${held}${terms}`;
}

const wordsOf = (name: string): string[] => name.toLowerCase().split(/\s+/);

const NAMESAKE = `SELECT 1 FROM customers WHERE store_id = ? AND lower(name) = lower(?) AND id <> ? AND deleted_at IS NULL`;

/** Spelled out further, as "Esi" and "Auntie Esi". */
export const isStillCalled = (before: string, after: string): boolean =>
  wordsOf(before).every((word) => wordsOf(after).includes(word));

/**
 * Tills find a customer by their phone, so with another one the account may be somebody else's. So may store credit that
 * nobody could be found by before, and whatever goes by a name. Call before it is saved.
 */
export function tellOfOtherHolder(authored: AuthoredOperation, customer: Row<'customers'>, edited: JsonRecord): void {
  const { cloud, worker } = authored;
  const [before, after, cents] = [customer.phone, firstText(edited.phone), heldBy(authored, customer)];
  const isSamePhone = before ? customerPhonesMatch(before, after) : !after || cents > 0;
  const name = String(edited.name);
  const isNamesake = () => cloud.db.first(NAMESAKE, customer.store_id, name, customer.id) !== undefined;
  const isSameName = name === customer.name || (isStillCalled(customer.name, name) && !isNamesake());
  // Whoever looks for a customer goes by that, too.
  const isSameKind = customerKindOf(edited.party_type) === customerKindOf(customer.party_type);
  // Packers and couriers read all of the name.
  const isUnchanged = isSamePhone && name === customer.name && isSameKind;
  const newOwner = isUnchanged ? undefined : newOwnerOf(cloud, worker.userId, customer);
  const isOthers = newOwner !== undefined && !wasShownTo(cloud, worker.userId, customer);
  const now = withPhone(edited.name, after) + (isSameKind ? '' : `, a ${customerKindOf(edited.party_type)}`);
  const line = `${accountText(authored, customer)}, now ${now}`;
  if (newOwner && !isOthers) tellAsChanged(authored, worker.userId, line, [newOwner]);
  if (isSamePhone && isSameName && !isOthers) return;
  const isServed = !isSamePhone && hasTerms(authored, customer);
  if (cents === 0 && !isServed && !isOthers) noteOtherHolder(authored, customer, now);
  else tellAsChanged(authored, worker.userId, line);
}

function tellAsChanged(
  { cloud, actor }: AuthoredOperation,
  by: string,
  line: string,
  readers?: Row<'store_members'>[],
): void {
  const deed = {
    store_id: actor.store.id,
    by,
    type: 'other_phone',
    subject: `Names and phone numbers of customers changed by ${displayName(cloud, by)}`,
    body: `Whoever has the new name or number is now taken for the customer, with their store credit or debt. Please see whether it is still the same person.`,
    line,
  };
  tellOf(cloud, deed, readers);
}

/** Whoever looks for them reads the notes, too. */
const placeText = ({ address, town, email, notes }: JsonRecord): string =>
  [address, town, email, notes].flatMap((part) => firstText(part) ?? []).join(', ') || 'no address';

/** What customers order is delivered to where their entry says. Call before it is saved. */
export function tellOfOtherAddress(authored: AuthoredOperation, customer: Row<'customers'>, edited: JsonRecord): void {
  const { cloud, actor, worker } = authored;
  const { name, phone, latitude, longitude } = customer;
  // Whoever visits them first says where they are.
  const isElsewhere = latitude !== null && (edited.latitude !== latitude || edited.longitude !== longitude);
  if (placeText(edited) === placeText(customer) && !isElsewhere) return;
  const newOwner = newOwnerOf(cloud, worker.userId, customer);
  if (!newOwner) return;
  const deed = {
    store_id: actor.store.id,
    by: worker.userId,
    type: 'other_phone',
    subject: `Addresses of customers changed by ${displayName(cloud, worker.userId)}`,
    body: 'These customers are in the book of a colleague. What they order is delivered to where their entry says. Please ask them whether that is right.',
    line: `${withPhone(name, phone)}: ${placeText(edited)}, before ${placeText(customer)}`,
  };
  // Their phone may have had no network as the customer was given to a colleague.
  tellOf(cloud, deed, wasShownTo(cloud, worker.userId, customer) ? [newOwner] : undefined);
}

/** A till without a network may still have their debt. */
function noteOtherHolder({ cloud, worker }: AuthoredOperation, { id, name }: Row<'customers'>, now: string): void {
  save(cloud, 'other_holders', {
    id,
    user_id: worker.userId,
    sent_by: cloud.sentBy,
    at: cloud.nowIso(),
    change: `${name}, now ${now}`,
  });
}

/** Call with an entry of an account, and whose it was as its till had it, which may not have heard of the change. */
export function tellOfLateEntry(
  authored: AuthoredOperation,
  { amount_cents, created_at }: Row<'credit_transactions'>,
  customerId: string | null,
): void {
  const { cloud, actor } = authored;
  const other = cloud.db.get('other_holders', customerId);
  if (!other || amount_cents === 0) return;
  const isGone = survivorId(cloud, 'customers', customerId) !== customerId;
  const hasHeard = heardSinceMs(cloud, actor.store.id) >= Date.parse(other.at);
  if (!isGone && hasHeard && created_at >= other.at) return;
  const amount = formatCurrency(Math.abs(amount_cents), actor.store.currency_code);
  const line = `${amount} ${amount_cents < 0 ? 'paid' : 'owed'} by ${other.change}`;
  cloud.asSentBy(other.sent_by, () => tellAsChanged(authored, other.user_id, line));
}

/** Call with what comes of it that two customers are one. */
function tellAsJoined({ cloud, worker }: AuthoredOperation, line: string): void {
  const name = displayName(cloud, worker.userId);
  tellOf(cloud, {
    store_id: worker.store.id,
    by: worker.userId,
    type: 'joined_accounts',
    subject: `Customers joined by ${name}`,
    body: `${name} gave a customer the phone number of another one, so the two are one customer now. Their accounts are one too. Please see whether they really are the same person.`,
    line,
  });
}

/**
 * Whoever gives one customer another's phone lets the other pay that debt, or have that store credit. Two entries of one
 * customer may have one phone, too.
 */
export function tellOfJoinedAccounts(
  authored: AuthoredOperation,
  loser: Row<'customers'>,
  winner: Row<'customers'>,
): void {
  if (heldBy(authored, loser) === 0 && !hasTerms(authored, loser)) {
    // Whoever is paid for both could have made one of them up.
    const { id, name, created_at: time } = loser;
    const inWords = () => `new customer ${name}, who is the same as ${winner.name} now`;
    tellOfEarlierPay(authored.cloud, authored.worker, { paidBy: 'customer', id, time, inWords, takesOff: true });
    if (!isStillCalled(loser.name, winner.name) && !isStillCalled(winner.name, loser.name))
      noteOtherHolder(authored, loser, winner.name);
    return;
  }
  tellAsJoined(authored, [loser, winner].map((customer) => accountText(authored, customer)).join('; '));
}

/** What is on its way to a customer goes where their entry says. Call with what it gains from somebody who may not change it. */
export function tellOfGained(authored: AuthoredOperation, { name, phone }: Row<'customers'>, gained: JsonRecord): void {
  const known = Object.keys(gained).filter((field) => field !== 'is_active' && (gained[field] ?? '') !== '');
  const words = [...new Set(known.map(fieldWord))];
  if (words.length > 0)
    tellAsJoined(authored, `${withPhone(name, phone)} was entered anew, and now has: ${words.join(', ')}`);
}

/** Call with the entries of one customer, and with the one that goes on. */
export function tellOfTakenCustomer(
  authored: AuthoredOperation,
  entries: Row<'customers'>[],
  { created_by: now, primary_owner_id }: Row<'customers'>,
): void {
  const { cloud, actor, worker } = authored;
  const isShown = entries.every((entry) => wasShownTo(cloud, worker.userId, entry));
  const taken = entries.flatMap((entry) => {
    // They are paid by the one as well as by the other. Others may only say that somebody has done it.
    const isOwnDeed = (id: string | null) => id === worker.userId && id === actor.userId;
    const isLost = (id: string | null, after: string | null) => id !== after && !isOwnDeed(id);
    const before =
      (isLost(entry.created_by, now) && entry.created_by) ||
      (isLost(entry.primary_owner_id, primary_owner_id) && entry.primary_owner_id);
    if (!before || (!now && isShown)) return [];
    const how = before === entry.created_by ? 'had brought in' : 'looks after';
    return `${entry.name}, whom ${displayName(cloud, before)} ${how}, counts for ${now ? displayName(cloud, now) : 'nobody'}`;
  });
  // A colleague has one less, whoever had brought them in.
  const names = entries.map(({ name }) => name).join(' and ');
  if (taken.length === 0 && !isShown) taken.push(`${names} of ${displayName(cloud, primary_owner_id)} count as one`);
  for (const line of taken) tellAsJoined(authored, line);
}
