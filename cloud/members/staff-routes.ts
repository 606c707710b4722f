/*
 * Answers requests about the members of an outlet: hiring, jobs and grants, passcodes, suspension,
 * removal and audit events. The entry wrappers find the actor, and colleagueOf or employeeOf then
 * finds the member whom the path names. Before rights are given or a passcode is set for somebody
 * else, the actor's own rights are compared with those at stake. Hiring marks accounts that
 * existed before in unconfirmed_members, and the passcode routes read that mark to leave such
 * accounts to their owners.
 */
import { ALL_RIGHTS, KNOWN_RIGHTS } from '#lib/trade/people/rights.ts';
import { asRecords, firstText, isFlagOn } from '#lib/values.ts';
import { createUser, setPhone, userByPhone } from '../auth/accounts.ts';
import {
  checkCurrentPasscode,
  isPasscode,
  requirePasscode,
  setPasscode,
  settleFirstPasscode,
} from '../auth/passcodes.ts';
import { type Call, described, oncePerForm, withAccount } from '../core/call.ts';
import { chosenIn, requirePhone, requireText, textList } from '../core/input.ts';
import { conflict, found, invalid } from '../core/refusal.ts';
import { remove, save } from '../core/rows.ts';
import { digest } from '../core/signing.ts';
import type { Row } from '../core/tables.ts';
import { isSameBusiness } from '../devices/admission.ts';
import {
  type Actor,
  actorOf,
  actorsOf,
  can,
  isOwner,
  membershipOf,
  missingRight,
  noAccess,
  requireRight,
  requireToGrant,
} from './access.ts';
import { staffCalls } from './calls.ts';
import { ANY_MEMBER, atOutlet, entry, type WorkCall } from './entries.ts';
import { settleFieldStock } from './field-stock.ts';
import {
  addMember,
  assertMayJoin,
  changeMember,
  endFieldWork,
  giveMembershipTo,
  memberRecord,
  passcodeRecord,
  requireJob,
  revokeMember,
  visibleMembers,
} from './members.ts';
import { changingRights } from './past-rights.ts';
import { ANY_RIGHT, MICRO_ROLE_NAMES, microRights, rightsOf } from './rights.ts';

type Member = Row<'store_members'>;

const MAX_AUDIT_EVENTS = 20;

/**
 * Status and the three suspension fields change together, so that no old reason stays on an active
 * member. Unsuspend and restore both use it.
 */
const NOT_SUSPENDED = { status: 'active', suspended_at: null, suspended_by: null, suspension_reason: null };

const withPasscode = (call: Call, reader: Actor, member: Member) => ({
  member: memberRecord(call.cloud, member),
  passcode: passcodeRecord(call, member, reader.member),
});

/**
 * True when the path names the caller's own membership. The passcode route uses it, so that people
 * without staff:update can still change their own.
 */
const ofMember = entry(actorOf, ({ actor, params }) => actor.member.id === params.memberId);

/**
 * A member of another outlet gets the same answer as an unknown id. Status is not looked at, so
 * revoked members come through and the routes must check for them. Whoever holds all rights can be
 * reached only by an owner.
 */
function colleagueOf(call: WorkCall): { actor: Actor; member: Member } {
  const { actor } = call;
  const member = call.cloud.db.get('store_members', call.params.memberId);
  const colleague = found(member?.store_id === actor.store.id && member, 'Member');
  if (rightsOf(call.cloud.db, colleague).includes(ALL_RIGHTS) && !isOwner(actor)) throw missingRight(ALL_RIGHTS);
  return { actor, member: colleague };
}

/**
 * Goes by the job, so it refuses even an owner who names themselves: an owner cannot be demoted,
 * suspended or removed through these routes. The passcode routes use colleagueOf instead, as
 * owners change their passcode too.
 */
function employeeOf(call: WorkCall): { actor: Actor; member: Member } {
  const colleague = colleagueOf(call);
  if (colleague.member.role === 'owner') throw conflict('This cannot be done to the owner.');
  return colleague;
}

interface Names {
  first_name: string;
  last_name: string | null;
}

function hire(call: WorkCall, names: Names, phone: string | null, id: string | null = null) {
  const { cloud, body } = call;
  const { actor } = call;
  const role = requireJob(actor, body);
  const known = userByPhone(cloud, phone);
  // Checked before anything is written. A known account is reused as it stands, and the names in
  // the form are then ignored.
  if (known) assertMayJoin(cloud, actor.store.id, known.id);
  const user =
    known ?? createUser(cloud, { ...names, phone, role, username: firstText(body.username) }, actor.store.merchant_id);
  // Only a new account takes the passcode of the form. Otherwise knowing a phone number would be
  // enough to replace somebody's passcode.
  if (!known) setPasscode(cloud, user.id, requirePasscode(body, 'passcode'), call.caller);
  const invited = { invited_by: actor.userId, invited_at: cloud.nowIso() };
  const member = addMember(cloud, { ...(id && { id }), store_id: actor.store.id, user_id: user.id, role, ...invited });
  // From here on assertManagesEverywhere refuses to set this passcode, and correctHire takes the
  // account for somebody else's.
  if (known) save(cloud, 'unconfirmed_members', { id: member.id });
  settleFieldStock(cloud, actor.store, member, body.field_stock);
  return { ...withPasscode(call, actor, member), reusedExistingUser: known !== undefined };
}

/**
 * What was corrected after a lost answer. An account that the first try made takes the right number, or gives way to the
 * one that has it. Somebody else's, found by the wrong number, is left as it was.
 */
function correctHire(call: WorkCall, member: Member, names: Names, phone: string) {
  const { cloud, body, actor } = call;
  // The first try made the account if nobody has a session on it and the membership bears no mark
  // of an earlier account.
  const hasSignedIn = cloud.db.find('sessions', { user_id: member.user_id }) !== undefined;
  const isMadeHere = !hasSignedIn && !cloud.db.get('unconfirmed_members', member.id);
  // Somebody may have given them more since, here or elsewhere.
  requireToGrant(actor, rightsOf(cloud.db, member));
  // The number, names and passcode of this account may change below, which reaches every outlet
  // where it is a member.
  if (isMadeHere) assertManagesEverywhere(call, actor, member);
  const known = userByPhone(cloud, phone);
  // An unused number is nobody's. The member's own number is not another's if the account was made
  // here. In the remaining cases the number leads to somebody else's account, which keeps its
  // names and passcode.
  const isOthers = known !== undefined && !(isMadeHere && known.id === member.user_id);
  if (known && known.id !== member.user_id) assertMayJoin(cloud, actor.store.id, known.id);
  const user =
    known ??
    (isMadeHere
      ? { id: member.user_id }
      : createUser(cloud, { ...names, phone, role: member.role }, actor.store.merchant_id));
  // The membership moves to the account that has the right number, so the one made by mistake
  // gives up its own.
  if (isMadeHere && user.id !== member.user_id) setPhone(cloud, member.user_id, null);
  if (!isOthers) {
    setPhone(cloud, user.id, phone);
    save(cloud, 'users', { id: user.id, ...names });
    if (!isPasscode(cloud, user.id, body.passcode))
      setPasscode(cloud, user.id, requirePasscode(body, 'passcode'), call.caller);
  }
  // Work on with the returned row: the old `member` still names the earlier user.
  const moved = giveMembershipTo(cloud, member, user.id);
  // The mark has to fit the account that the membership now points to, so one left by the first
  // try is removed when the account is not another's.
  if (isOthers) save(cloud, 'unconfirmed_members', { id: member.id });
  else remove(cloud, 'unconfirmed_members', { id: member.id });
  const hired = changeMember(cloud, moved, { role: requireJob(actor, body) });
  return { ...withPasscode(call, actor, hired), reusedExistingUser: isOthers };
}

/**
 * What the body leaves out stays as held. If nothing changes it returns before asking for
 * roles:manage, so a job can be changed without that right. The lists are compared as joined text,
 * so order counts: a,b against b,a is a change.
 */
function saveGrants({ cloud, body }: Call, actor: Actor, member: Member): void {
  const held = cloud.db.get('member_grants', member.id);
  const pack_ids = chosenIn({ pack_ids: held?.pack_ids, ...body }, 'pack_ids', textList(held?.pack_ids));
  const role_ids = textList(body.role_ids ?? held?.role_ids);
  if (String(pack_ids) === String(textList(held?.pack_ids)) && String(role_ids) === String(textList(held?.role_ids)))
    return;
  requireRight(actor, 'roles:manage');
  const { merchant_id } = actor.store;
  // An unknown id has no merchant and is refused just like a pack of another business.
  if (pack_ids.some((id) => cloud.db.get('role_packs', id)?.merchant_id !== merchant_id)) {
    throw invalid('pack_ids', 'One of these role packs does not exist.');
  }
  const roles = role_ids.map((id) => cloud.db.get('role_definitions', id));
  if (roles.some((role) => role?.merchant_id !== merchant_id))
    throw invalid('role_ids', 'One of these roles does not exist.');
  // Only what is added is weighed against the actor's rights. With a held and a,b asked for, only
  // b counts; taking something away needs no more than roles:manage.
  const added = (ids: string[], before: unknown) => ids.filter((id) => !textList(before).includes(id));
  const inPacks = added(pack_ids, held?.pack_ids).flatMap((id) => textList(cloud.db.get('role_packs', id)?.role_ids));
  requireToGrant(actor, microRights(cloud.db, [...inPacks, ...added(role_ids, held?.role_ids)]));
  // Roles whose key is not among the micro-role names are dropped here without an error.
  const microRoleIds = roles.flatMap((role) => (role && MICRO_ROLE_NAMES[role.role_key] ? role.id : []));
  // Runs inside changingRights, so that the rights held until now are kept for work that arrives
  // later.
  changingRights(cloud, [member.id], () =>
    save(cloud, 'member_grants', { id: member.id, pack_ids, role_ids: microRoleIds }),
  );
}

/** A passcode opens every outlet of its user, with all their rights, so whoever sets it must hold as many. */
function assertManagesEverywhere({ cloud }: Call, actor: Actor, member: Member): void {
  // An outlet only needs a phone number to add somebody, and nobody asks them.
  if (cloud.db.get('unconfirmed_members', member.id))
    throw conflict(
      'This person had an account before. Only they can change its passcode until they have signed in here.',
    );
  // Suspended memberships count too, only revoked ones are passed over.
  for (const each of cloud.db.where('store_members', { user_id: member.user_id, deleted_at: null })) {
    if (each.status === 'revoked') continue;
    const sameBusiness = isSameBusiness(cloud, each.store_id, actor.store.id);
    // Comes before the refusal below. Otherwise another business could block passcode changes here
    // merely by adding the person's number.
    if (!sameBusiness && cloud.db.get('unconfirmed_members', each.id)) continue;
    if (!sameBusiness)
      throw conflict('This person also works for another business. They must reset their own passcode.');
    // Example: the member also has inventory:adjust at a second outlet of the business. An actor
    // without that right is refused, even if it plays no part here.
    const beyond = rightsOf(cloud.db, each).find((right) => !can(actor, right));
    if (beyond) throw missingRight(beyond);
  }
}

/** At whichever of the caller's outlets. */
const whereMet = entry((call, ...needs) => {
  const actors = actorsOf(call);
  // One fitting need at one outlet is enough. A route that names no need refuses everybody, since
  // `some` on an empty list is false.
  const actor = actors.find((each) => needs.some((need) => can(each, need)));
  if (!actor) throw missingRight(needs[0] ?? ANY_RIGHT);
  return actor;
});

export const staffRoutes = described(staffCalls, {
  // Only for those who hire: it tells who stands behind a number.
  'POST /users/search-by-phone': whereMet('staff:create', ({ cloud, body }) => {
    const user = userByPhone(cloud, requireText(body, 'phone'));
    return { found: !!user, user: user ? { id: user.id, firstName: user.first_name, username: user.username } : null };
  }),

  'GET /stores/:storeId/staff/me/permissions': atOutlet(ANY_MEMBER, (call) => {
    const { actor } = call;
    return { role: actor.member.role, full_access: isOwner(actor), permissions: actor.rights, known: KNOWN_RIGHTS };
  }),

  'GET /stores/:storeId/staff/me/status': withAccount(({ cloud, params, caller }) => {
    const store = found(cloud.db.get('stores', params.storeId), 'Outlet');
    // Looks the membership up itself and answers with its status, whichever that is. Only somebody
    // without one is refused.
    const member = membershipOf(cloud, store.id, caller.userId);
    if (!member) throw noAccess('not_member');
    return { status: member.status, storeName: store.name };
  }),

  'DELETE /stores/:storeId/staff/me': atOutlet(ANY_MEMBER, (call) => {
    const { member, userId } = call.actor;
    checkCurrentPasscode(call, 'passcode');
    if (member.role === 'owner') throw conflict('The owner cannot leave the outlet.');
    revokeMember(call.cloud, member, userId);
    return { memberId: member.id };
  }),

  'GET /stores/:storeId/staff': atOutlet(ANY_MEMBER, (call) => {
    // Revoked members are left out even when the flag is on.
    const shown = isFlagOn(call.query.include_suspended) ? ['active', 'suspended'] : ['active'];
    const { actor } = call;
    const members = visibleMembers(call.cloud, actor);
    return {
      members: members
        .filter(({ status }) => shown.includes(status))
        .map((member) => withPasscode(call, actor, member)),
    };
  }),

  'POST /stores/:storeId/staff': atOutlet('staff:create', (call) => {
    // The first word becomes the first name and the rest the last name: "One Two Three" gives
    // "One" and "Two Three".
    const [first_name = '', ...rest] = requireText(call.body, 'displayName').split(/\s+/);
    // The number is optional here, but one that is given must pass requirePhone.
    const phone = firstText(call.body.phone) && requirePhone(call.body);
    return hire(call, { first_name, last_name: firstText(rest.join(' ')) }, phone);
  }),

  'POST /stores/:storeId/staff/create-member': atOutlet('staff:create', (call) => {
    const names = { first_name: requireText(call.body, 'firstName'), last_name: firstText(call.body.lastName) };
    const phone = requirePhone(call.body);
    // A repeated form finds the member of the first try and corrects it instead of hiring twice.
    return oncePerForm(call, 'store_members', { store_id: call.actor.store.id }, (id, first) =>
      first ? correctHire(call, first, names, phone) : hire(call, names, phone, id),
    );
  }),

  'PATCH /stores/:storeId/staff/:memberId/role': atOutlet('staff:update', (call) => {
    const { cloud, body } = call;
    const { actor, member } = employeeOf(call);
    // A member without a version counts as 1, so the first change gives 2.
    const [roleVersion, roleUpdatedAt] = [(member.role_version ?? 1) + 1, cloud.nowIso()];
    const role = requireJob(actor, body);
    const changed = changeMember(cloud, member, { role, role_version: roleVersion, role_updated_at: roleUpdatedAt });
    saveGrants(call, actor, changed);
    // Must follow saveGrants, because rightsOf reads the grants: visits:create from a pack keeps
    // field work going after a change of job.
    if (!rightsOf(cloud.db, changed).includes('visits:create')) endFieldWork(cloud, changed);
    settleFieldStock(cloud, actor.store, changed, body.field_stock);
    return { member: { ...memberRecord(cloud, changed), roleVersion, roleUpdatedAt }, roleVersion, roleUpdatedAt };
  }),

  'PATCH /stores/:storeId/staff/:memberId/passcode': ofMember('staff:update', (call) => {
    const { actor, member } = colleagueOf(call);
    // One's own needs no right over the staff, but the old one: the till may have been left open.
    if (member.id === actor.member.id) {
      settleFirstPasscode(call);
      return withPasscode(call, actor, member);
    }
    assertManagesEverywhere(call, actor, member);
    const passcode = requirePasscode(call.body, 'passcode');
    setPasscode(call.cloud, member.user_id, passcode, call.caller, isFlagOn(call.body.requireRotation));
    return withPasscode(call, actor, member);
  }),

  'POST /stores/:storeId/staff/:memberId/passcode/reminder': atOutlet('staff:update', (call) => {
    const { actor, member } = colleagueOf(call);
    assertManagesEverywhere(call, actor, member);
    // Without a passcode there is nothing to renew, so this refuses before anything is saved.
    const { user_id } = found(call.cloud.db.get('user_passcodes', member.user_id), 'Passcode');
    save(call.cloud, 'user_passcodes', { user_id, requires_rotation: true, updated_by: actor.userId });
    return withPasscode(call, actor, member);
  }),

  'DELETE /stores/:storeId/staff/:memberId': atOutlet('staff:update', (call) => {
    const { actor, member } = employeeOf(call);
    // Removing somebody twice is no error, and the second time changes nothing.
    if (member.status !== 'revoked') revokeMember(call.cloud, member, actor.userId);
  }),

  'POST /stores/:storeId/staff/:memberId/suspend': atOutlet('staff:update', (call) => {
    const { actor, member } = employeeOf(call);
    // Otherwise suspending and then unsuspending would make a removed member active again without
    // going through restore.
    if (member.status === 'revoked') throw conflict('This person is no longer a member.');
    changeMember(call.cloud, member, {
      status: 'suspended',
      suspended_at: call.cloud.nowIso(),
      suspended_by: actor.userId,
      suspension_reason: firstText(call.body.reason),
    });
  }),

  'POST /stores/:storeId/staff/:memberId/unsuspend': atOutlet('staff:update', (call) => {
    const { actor, member } = employeeOf(call);
    if (member.status === 'revoked') throw conflict('This person is no longer a member.');
    // Giving rights back counts as granting them, so the actor must hold them too.
    requireToGrant(actor, rightsOf(call.cloud.db, member));
    changeMember(call.cloud, member, NOT_SUSPENDED);
  }),

  'POST /stores/:storeId/staff/:memberId/restore': atOutlet('staff:update', (call) => {
    const { actor, member } = employeeOf(call);
    const role = call.body.role ? requireJob(actor, call.body) : member.role;
    // Weighed with the job they will have, plus whatever their grants still hold. rightsOf does
    // not look at status, so this works for a revoked member.
    requireToGrant(actor, rightsOf(call.cloud.db, { ...member, role }));
    changeMember(call.cloud, member, { ...NOT_SUSPENDED, role, is_active: true, revoked_at: null, revoked_by: null });
  }),

  'POST /stores/:storeId/audit-events': atOutlet(ANY_MEMBER, (call) => {
    const { store, userId } = call.actor;
    const events = asRecords(call.body.events);
    if (events.length > MAX_AUDIT_EVENTS) throw invalid('events', `Send at most ${MAX_AUDIT_EVENTS} events at once.`);
    const device_id = firstText(call.body.device_id);
    for (const event of events) {
      // The id comes from the content, so an event that is sent again lands on the same row
      // instead of adding another. Two events that are exactly alike from one person and device
      // also become one.
      const id = digest(JSON.stringify([store.id, userId, device_id, event]));
      save(call.cloud, 'audit_events', { id, store_id: store.id, user_id: userId, device_id, event });
    }
  }),
});
