import { seededUuid } from '#lib/seeded-ids.ts';
import { personName, personNameSql } from '#lib/trade/people/person-name.ts';
import { countsAs, GIVEN_JOBS, JOBS, RUNS_OUTLET } from '#lib/trade/people/rights.ts';
import { asRecord, firstText, type JsonRecord } from '#lib/values.ts';
import { passcodeStatus } from '../auth/passcodes.ts';
import type { Call } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { requireOneOf } from '../core/input.ts';
import { conflict } from '../core/refusal.ts';
import { create, save } from '../core/rows.ts';
import type { Patch, Row } from '../core/tables.ts';
import { wire } from '../core/wire.ts';
import { isSameBusiness } from '../devices/admission.ts';
import { pushMembershipChange } from '../messages/web-push.ts';
import { giveVan } from '../stock/locations.ts';
import { type Actor, activeMemberships, holdsAnyRight, membershipOf, requireToGrant } from './access.ts';
import { changingRights } from './past-rights.ts';
import { jobRights, packsOf } from './rights.ts';
import { hasSignedInHere } from './sign-ins.ts';

type Member = Row<'store_members'>;

export const roleDefinitionId = (merchantId: string | null, roleKey: string): string =>
  seededUuid(`role:${merchantId}:${roleKey}`);

export function displayName(cloud: Cloud, userId: string | null): string {
  const user = cloud.db.get('users', userId);
  return personName(user) ?? 'Team member';
}

export const joinSenders = (...senders: (string | null | undefined)[]): string | null =>
  [...new Set(senders.flatMap((ids) => ids?.split(' ') ?? []))].join(' ') || null;

/** All that has come of one record, the first before the others. */
export const uploadsOf = ({ db }: Cloud, entityType: string, id: string): Row<'saved_answers'>[] =>
  db.where('saved_answers', { row_id: id }).filter(({ record_id }) => record_id?.split(':')[1] === entityType);

/** When the cloud first heard of it, whatever has changed of it since, such as the visit on which it was taken. */
export const heardAtOf = (
  cloud: Cloud,
  table: string,
  { id, created_at }: { id: string; created_at: string },
): string => firstText(asRecord(uploadsOf(cloud, table, id)[0]?.answer).server_timestamp) ?? created_at;

/** Behind what counts as somebody's: the colleagues who have sent it. */
export function senderText(cloud: Cloud, by: string | null, senders: string | null): string {
  const names = senders && senders !== by ? senders.split(' ').map((id) => displayName(cloud, id)) : [];
  return names.length > 0 ? `, ${names.length > 1 ? 'say' : 'says'} ${names.join(' and ')}` : '';
}

type Sent = 'inventory' | 'transactions';

/** Devices choose the ids of records, so those of two kinds may have the same. */
const isOfKindSql = (kind: Sent): string => `instr(record_id, ':${kind}:') = instr(record_id, ':')`;

/** Whose word a record is: that of whoever's session has brought it, unless its till could prove this one to be its author's. */
export const sentBySql = (kind: Sent, rowId: string): string =>
  `(SELECT iif(sent.is_proven, substr(sent.record_id, 1, instr(sent.record_id, ':') - 1), sent.sent_by)
    FROM saved_answers sent WHERE sent.row_id = ${rowId} AND ${isOfKindSql(kind)} ORDER BY sent.rowid LIMIT 1)`;

/** Call where a call makes a record at a time that it names: when that was heard, and by whom, is known as of an upload. */
export function noteCalled(cloud: Cloud, kind: Sent, row_id: string): void {
  const [sent_by, answer] = [cloud.userId, { server_timestamp: cloud.nowIso() }];
  const record_id = `${sent_by}:${kind}:${row_id}`;
  const of = { id: `call:${record_id}`, request_hash: '', record_id, row_id };
  save(cloud, 'saved_answers', { ...of, sent_by, device_key: cloud.deviceKey, answer });
}

/** When an upload has brought a record, whatever time that gives. Null where none has. */
export const heardAtSql = (kind: Sent, rowId: string): string =>
  `(SELECT min(answer ->> 'server_timestamp') FROM saved_answers WHERE row_id = ${rowId} AND ${isOfKindSql(kind)})`;

/** No device can have kept it to itself for longer. What a call says is made as it is heard. */
export const madeAfterSql = (kind: Sent, rowId: string): string =>
  `(SELECT min(coalesce(made_after, answer ->> 'server_timestamp')) FROM saved_answers
    WHERE row_id = ${rowId} AND ${isOfKindSql(kind)})`;

/** Over a row `m` of a count. What the cloud has corrected of it, at the same time, is as much its first sender's word. */
export const countSentBySql = `coalesce(${sentBySql('inventory', 'm.id')}, (SELECT ${sentBySql('inventory', 'line.id')}
  FROM inventory_adjustments line WHERE line.product_id = m.product_id AND line.store_id = m.store_id AND line.location_id IS m.location_id
    AND line.created_at = m.created_at AND line.reference_type = 'count' AND line.reference_id = m.reference_id ORDER BY line.rowid LIMIT 1))`;

/** `senderText` in SQL, behind whoever the row says it was `by`. */
export const senderSql = (kind: Sent, rowId: string, by: string): string =>
  `coalesce((SELECT iif(sender.id <> ${by}, ', says ' || ${personNameSql('sender')}, '')
     FROM users sender WHERE sender.id = ${sentBySql(kind, rowId)}), '')`;

/** Whose work a record is, and who says so. Null for nobody's. */
export const namedBySql = (kind: Sent, rowId: string, by: string): string =>
  `(SELECT ${personNameSql('person')} FROM users person WHERE person.id = ${by}) || ${senderSql(kind, rowId, by)}`;

/** Call where a record goes on under another id: it is still its sender's. */
export const keepSenders = ({ db }: Cloud, kind: Sent, before: string, after: string): void =>
  db.run(`UPDATE saved_answers SET row_id = ? WHERE row_id = ? AND ${isOfKindSql(kind)}`, after, before);

export function memberRecord(cloud: Cloud, member: Member): JsonRecord {
  return {
    ...wire(cloud.db, 'store_members', member),
    passcode_status: cloud.db.get('user_passcodes', member.user_id) ? passcodeStatus(cloud, member.user_id) : null,
    packs: packsOf(cloud.db, member.id).map(({ id, name }) => ({ id, name })),
    user: wire(cloud.db, 'users', { id: member.user_id }),
  };
}

export const holdsJob = ({ role }: Member): boolean => role !== 'team_member';

/**
 * Six digits are quickly found from their hash. So a colleague's goes only to a device on which they have entered the
 * passcode at this outlet themselves, and there not to somebody who merely knows the outlet's code.
 */
export function passcodeRecord(call: Call, member: Member, reader: Member): JsonRecord | null {
  const { cloud } = call;
  const mayRead = member.id === reader.id || (holdsJob(reader) && hasSignedInHere(call, member));
  const passcode = mayRead && member.status === 'active' && cloud.db.get('user_passcodes', member.user_id);
  return passcode ? wire(cloud.db, 'user_passcodes', passcode) : null;
}

/** Those whom this member may know of, former ones too. */
export const visibleMembers = (cloud: Cloud, reader: Actor): Member[] =>
  cloud.db
    .where('store_members', { store_id: reader.store.id, deleted_at: null })
    .filter(({ id }) => holdsAnyRight(reader) || id === reader.member.id);

/** Who reads what a person should look into, and what somebody else may have done on a leader's till, be it the owner's. */
export const leadersOf = (cloud: Cloud, store_id: string): Member[] =>
  cloud.db
    .where('store_members', { store_id, status: 'active', deleted_at: null })
    .filter(({ role }) => RUNS_OUTLET.includes(role));

/** What is done at a warehouse stands under an outlet at which its people may never have worked, and some have left since. */
export function memberOfBusiness(cloud: Cloud, storeId: string, userId: string | null): Member | undefined {
  return (
    membershipOf(cloud, storeId, userId ?? '') ??
    cloud.db
      .where('store_members', { user_id: userId ?? '' })
      .find(({ store_id }) => isSameBusiness(cloud, store_id, storeId))
  );
}

/** Who reads of what somebody could do alone. Nobody else decides about the owner, or about who stands in for them and still does. */
export function othersInCharge(cloud: Cloud, store_id: string, userId: string | null): Member[] {
  const member = memberOfBusiness(cloud, store_id, userId);
  if (member?.status === 'active' && countsAs(member.role) === 'owner') return [];
  return leadersOf(cloud, store_id).filter(({ id }) => id !== member?.id);
}

export const isReadAbout = (cloud: Cloud, storeId: string, userId: string | null): boolean =>
  othersInCharge(cloud, storeId, userId).length > 0;

/** Nobody reads about the owner, in whose session a till may send what a colleague has left there without any proof. */
export const readAboutOf = (
  cloud: Cloud,
  storeId: string,
  sentBy: string | null,
  madeBy: string | null,
): string | null => (sentBy !== null && isReadAbout(cloud, storeId, sentBy) ? sentBy : madeBy);

/** The job that a request names. An outlet has one owner. */
export function requireJob(actor: Actor, body: JsonRecord): string {
  const role = requireOneOf(body, 'role', GIVEN_JOBS);
  requireToGrant(actor, jobRights(role));
  return role;
}

/**
 * Anybody can open a business and make an account for the phone number of a colleague to come. They know its passcode, and
 * would be in here as that colleague.
 */
function assertOwnAccount(cloud: Cloud, storeId: string, userId: string): void {
  const made_by = cloud.db.get('accounts', userId)?.made_by;
  if (!made_by || made_by === cloud.db.get('stores', storeId)?.merchant_id) return;
  const sentence =
    'Another business made the account of this phone number. Its owner has to tap “Forgot passcode?” where people sign in, and choose a passcode that nobody else knows. Then try again.';
  throw conflict(sentence, 'PHONE_NOT_PROVEN');
}

/** Call once they have proven their phone number. Until now somebody else may have signed in as them. */
export function giveAccountToOwner(cloud: Cloud, userId: string): void {
  if (!cloud.db.get('accounts', userId)?.made_by) return;
  save(cloud, 'accounts', { id: userId, made_by: null });
  for (const { id } of activeMemberships(cloud, userId)) save(cloud, 'unconfirmed_members', { id });
}

export function assertMayJoin(cloud: Cloud, storeId: string, userId: string): void {
  assertOwnAccount(cloud, storeId, userId);
  const member = membershipOf(cloud, storeId, userId);
  if (member?.status === 'revoked') {
    const sentence = 'This person was a member before. Restore them instead.';
    throw conflict(sentence, 'MEMBERSHIP_RESTORE_REQUIRED', { memberId: member.id });
  }
  if (member) throw conflict('This person is already a member of this outlet.', 'ALREADY_MEMBER');
}

/** Somebody belongs to the business, with their highest job, while they work at one of its outlets. */
function followInBusiness(cloud: Cloud, member: Member): void {
  const merchantId = cloud.db.get('stores', member.store_id)?.merchant_id ?? null;
  const jobs = cloud.db.column<string>(
    `SELECT role FROM store_members m JOIN stores s ON s.id = m.store_id
     WHERE m.user_id = ? AND s.merchant_id = ? AND m.status <> 'revoked'`,
    member.user_id,
    merchantId,
  );
  const highest = Object.keys(JOBS).find((job) => jobs.includes(job));
  save(cloud, 'merchant_members', {
    id: seededUuid(`merchant-member:${merchantId}:${member.user_id}`),
    merchant_id: merchantId,
    user_id: member.user_id,
    role_id: highest && roleDefinitionId(merchantId, highest),
    is_active: highest !== undefined,
  });
}

export function changeMember(cloud: Cloud, member: Member, patch: Patch<'store_members'>): Member {
  const changed = changingRights(cloud, [member.id], () =>
    save(cloud, 'store_members', { ...patch, id: member.id }, { touch: true }),
  );
  followInBusiness(cloud, changed);
  pushMembershipChange(cloud, member, changed);
  return changed;
}

export function addMember(cloud: Cloud, patch: Patch<'store_members'> & { store_id: string; user_id: string }): Member {
  // The outlet's devices have not heard of this person yet.
  save(cloud, 'users', { id: patch.user_id }, { touch: true });
  const member = create(cloud, 'store_members', { accepted_at: cloud.nowIso(), ...patch });
  followInBusiness(cloud, member);
  return member;
}

/** Somebody else was added by a wrong phone number. */
export function giveMembershipTo(cloud: Cloud, member: Member, userId: string): Member {
  if (member.user_id === userId) return member;
  save(cloud, 'users', { id: userId }, { touch: true });
  const moved = save(cloud, 'store_members', { id: member.id, user_id: userId });
  followInBusiness(cloud, member);
  followInBusiness(cloud, moved);
  return moved;
}

/** Call for who goes on no visits any more: what they sell or collect from now on is for the shop's drawer. */
export function endFieldWork(cloud: Cloud, member: Member): void {
  const now = cloud.nowIso();
  const theirs = { store_id: member.store_id, agent_user_id: member.user_id, deleted_at: null };
  for (const { id } of cloud.db.where('agent_visits', { ...theirs, status: 'active' })) {
    save(cloud, 'agent_visits', { id, status: 'ended', ended_at: now });
  }
  for (const { id } of cloud.db.where('agent_duty_sessions', { ...theirs, status: 'open' })) {
    save(cloud, 'agent_duty_sessions', { id, status: 'checked_out', checkout_at: now, checkout_kind: 'manager_force' });
  }
}

export function revokeMember(cloud: Cloud, member: Member, byUserId: string): void {
  const now = cloud.nowIso();
  changeMember(cloud, member, { status: 'revoked', is_active: false, revoked_at: now, revoked_by: byUserId });
  endFieldWork(cloud, member);
  const theirVan = { store_id: member.store_id, assigned_user_id: member.user_id, location_type: 'agent_bag' };
  for (const van of cloud.db.where('inventory_locations', { ...theirVan, deleted_at: null })) giveVan(cloud, van, null);
}
