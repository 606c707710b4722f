/*
 * Takes invitations from the offer to the answer, and lets people join by an outlet's code.
 * Whether an invitation still stands is worked out at each reading, from its date and the
 * inviter's present rights, and listing, answering and the search for duplicates all go by that
 * result. Accepting and joining both end in a new member, but only accepting brings the job and
 * van that somebody at the outlet chose.
 */
import { newSyncUuid } from '#lib/ids.ts';
import { DAY_MS, toIso } from '#lib/time.ts';
import { asRecord, isFlagOn } from '#lib/values.ts';
import { requireGuessedStore } from '../auth/guesses.ts';
import { checkCurrentPasscode, requirePasscode, setPasscode, settleFirstPasscode } from '../auth/passcodes.ts';
import { type Call, described, oncePerForm, withAccount } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick, requireText } from '../core/input.ts';
import { conflict, found } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { storeByCode } from '../stores/outlets.ts';
import { activeActor, can, membershipOf } from './access.ts';
import { invitationCalls } from './calls.ts';
import { atOutlet } from './entries.ts';
import { settleFieldStock } from './field-stock.ts';
import { addMember, assertMayJoin, displayName, memberRecord, passcodeRecord, requireJob } from './members.ts';
import { jobRights } from './rights.ts';

type Invitation = Row<'invitations'>;

/**
 * An invitation made on the 1st at 10:00 ends on the 8th at 10:00.
 */
export const INVITATION_LIFE_MS = 7 * DAY_MS;

/** Nobody comes in by the word of somebody who could not give that job any more. */
function isStillBacked(cloud: Cloud, { store_id, inviter_user_id, role }: Invitation): boolean {
  // Must come first, because `activeActor` throws for anybody who is not an active member, and one
  // such inviter would break the whole list.
  if (membershipOf(cloud, store_id, inviter_user_id)?.status !== 'active') return false;
  const inviter = activeActor(cloud, store_id, inviter_user_id);
  // The right to hire is not enough: an inviter who has since lost even one right of the offered
  // job no longer backs the invitation.
  return can(inviter, 'staff:create') && jobRights(role).every((right) => can(inviter, right));
}

/**
 * The row itself stays pending. An invitation whose inviter gets the missing rights back before
 * the date therefore counts as pending again, while one that was answered keeps its answer.
 */
const statusOf = (cloud: Cloud, invitation: Invitation): string => {
  const { status, expires_at } = invitation;
  // At the exact moment of `expires_at` it is already over.
  const hasEnded = expires_at <= cloud.nowIso() || !isStillBacked(cloud, invitation);
  return status === 'pending' && hasEnded ? 'expired' : status;
};

/**
 * The choice of van that is stored with the invitation is not part of the record.
 */
const invitationRecord = (cloud: Cloud, invitation: Invitation) => ({
  ...pick(invitation, ['id', 'store_id', 'role', 'invitee_user_id', 'expires_at', 'created_at']),
  status: statusOf(cloud, invitation),
  store_name: cloud.db.get('stores', invitation.store_id)?.name,
  inviter_name: displayName(cloud, invitation.inviter_user_id),
  invitee_name: displayName(cloud, invitation.invitee_user_id),
  invitee_phone: cloud.db.get('users', invitation.invitee_user_id)?.phone,
});

function list({ cloud, query }: Call, filter: Partial<Invitation>) {
  const records = cloud.db.where('invitations', filter).map((invitation) => invitationRecord(cloud, invitation));
  // Filtered after the status is worked out, as a query on the rows would list ended invitations
  // as pending. The order from the database is turned round.
  return { invitations: records.filter(({ status }) => !query.status || status === query.status).reverse() };
}

/**
 * `whose` ties the invitation to the outlet or to the invitee, so an id that belongs to somebody
 * else is simply not found. A second answer is refused with the status that the first one left.
 */
function answer({ cloud, params }: Call, whose: Partial<Invitation>, status: string): Invitation {
  const invitation = found(cloud.db.find('invitations', { ...whose, id: params.invitationId }), 'Invitation');
  const current = statusOf(cloud, invitation);
  if (current !== 'pending') throw conflict(`This invitation is already ${current}.`);
  return save(cloud, 'invitations', { id: invitation.id, status });
}

export const invitationRoutes = described(invitationCalls, {
  'GET /users/me/invitations': withAccount((call) => list(call, { invitee_user_id: call.caller.userId })),

  'GET /stores/:storeId/invitations': atOutlet('staff:read', (call) => list(call, { store_id: call.actor.store.id })),

  'POST /stores/:storeId/invitations': atOutlet('staff:create', (call) => {
    const { cloud, body } = call;
    const { actor } = call;
    const invitee = found(cloud.db.get('users', requireText(body, 'userId')), 'User');
    return oncePerForm(call, 'invitations', { store_id: actor.store.id }, (id, first) => {
      // A form sent again after the invitation was answered or ran out gets it back as it stands,
      // and the checks below are not repeated.
      if (first && statusOf(cloud, first) !== 'pending') return { invitation: invitationRecord(cloud, first) };
      assertMayJoin(cloud, actor.store.id, invitee.id);
      const parties = { store_id: actor.store.id, invitee_user_id: invitee.id };
      // The form's own id is left out, or a repeated form would be refused as a duplicate of
      // itself. Expired and declined invitations do not stand in the way of a new one.
      const isPending = (earlier: Invitation) => earlier.id !== id && statusOf(cloud, earlier) === 'pending';
      if (cloud.db.where('invitations', parties).some(isPending)) {
        throw conflict('This person has already been invited.');
      }
      // A repeated form that is still pending is saved again under its own id, with a fresh date
      // of expiry. `requireJob` gets the inviter along with the body, as the job is given in their
      // name.
      const invitation = save(cloud, 'invitations', {
        ...parties,
        id: id ?? newSyncUuid(),
        role: requireJob(actor, body),
        inviter_user_id: actor.userId,
        field_stock: body.field_stock,
        expires_at: toIso(cloud.now() + INVITATION_LIFE_MS),
      });
      return { invitation: invitationRecord(cloud, invitation) };
    });
  }),

  'DELETE /stores/:storeId/invitations/:invitationId': atOutlet('staff:create', (call) => {
    // The filter on the actor's own outlet keeps the right to hire at one outlet from cancelling
    // the invitations of another.
    answer(call, { store_id: call.actor.store.id }, 'cancelled');
  }),

  'POST /stores/invitations/:invitationId/decline': withAccount((call) => {
    answer(call, { invitee_user_id: call.caller.userId }, 'declined');
  }),

  'POST /stores/invitations/:invitationId/accept': withAccount((call) => {
    const { cloud, body, caller } = call;
    const invitation = answer(call, { invitee_user_id: caller.userId }, 'accepted');
    const store = found(cloud.db.get('stores', invitation.store_id), 'Outlet');
    assertMayJoin(cloud, store.id, caller.userId);
    // The flag counts only if the account has a passcode to keep. A newcomer who sends it without
    // having one still goes through `settleFirstPasscode`.
    const keepsPasscode = isFlagOn(body.useDefaultPasscode) && cloud.db.get('user_passcodes', caller.userId);
    if (!keepsPasscode) settleFirstPasscode(call);
    // Role and inviter come from the stored invitation and not from the body, so the person who
    // accepts cannot choose another job.
    const member = addMember(cloud, {
      store_id: store.id,
      user_id: caller.userId,
      role: invitation.role,
      invited_by: invitation.inviter_user_id,
      invited_at: invitation.created_at,
    });
    // The inviter made this choice, and the newcomer cannot be asked to confirm it.
    settleFieldStock(cloud, store, member, { ...asRecord(invitation.field_stock), confirm_in_use: true });
    return { membership: memberRecord(cloud, member), store: pick(store, ['id', 'name']) };
  }),

  // Anybody can learn an outlet's code, so it brings no rights: a manager hands out the job afterwards.
  'POST /stores/join': withAccount((call) => {
    const { cloud, body, caller } = call;
    const store = requireGuessedStore(call, storeByCode(cloud, requireText(body, 'storeCode')));
    assertMayJoin(cloud, store.id, caller.userId);
    // An account that has a passcode must prove it, and the one sent never replaces it. An account
    // without one gets the sent passcode as its first.
    if (cloud.db.get('user_passcodes', caller.userId)) checkCurrentPasscode(call, 'passcode');
    else setPasscode(cloud, caller.userId, requirePasscode(body, 'passcode'), caller);
    // The role is fixed here, and a `role` in the body is not read.
    const member = addMember(cloud, { store_id: store.id, user_id: caller.userId, role: 'team_member' });
    return {
      store: pick(store, ['id', 'name', 'store_code']),
      membership: { ...memberRecord(cloud, member), passcode: passcodeRecord(call, member, member) },
    };
  }),
});
