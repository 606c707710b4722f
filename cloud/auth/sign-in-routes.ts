/*
 * Brings people to a session: by phone and passcode, by picking a member of an outlet, or by
 * registering a verified phone. These paths end in signIn, which records the device when there is
 * an outlet and then starts the session. Phones are proved in two steps: a one-time code is
 * exchanged for a signed token with its own purpose, and the later call shows that token with the
 * same phone. Further handlers refresh, move and end sessions, and reset a forgotten passcode.
 */
import { MINUTE_MS, SECOND_MS, toIso } from '#lib/time.ts';
import { firstText, isFlagOn } from '#lib/values.ts';
import { described, type OpenCall, open, withAccount } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick, requirePhone, requireText } from '../core/input.ts';
import { conflict, invalid, Refusal } from '../core/refusal.ts';
import { remove, save } from '../core/rows.ts';
import { digest, readToken, signToken } from '../core/signing.ts';
import { wire } from '../core/wire.ts';
import { deviceIdOf, deviceKeyOf, seeDevice } from '../devices/admission.ts';
import { activeActor, activeMemberships, actorAt } from '../members/access.ts';
import { displayName, giveAccountToOwner } from '../members/members.ts';
import { saveOwnDetails } from '../members/names.ts';
import { deviceProofOf, noteProof } from '../members/sign-ins.ts';
import { storeByCode } from '../stores/outlets.ts';
import { createUser, setPassword, userByPhone, userWith } from './accounts.ts';
import { signInCalls } from './calls.ts';
import { endSession } from './ended-sessions.ts';
import { forgiveTries, judgeTry, requireGuessedStore } from './guesses.ts';
import {
  phoneKey,
  RESEND_AFTER_MS,
  redeemResetCode,
  redeemSignUpCode,
  sendResetCode,
  sendSignUpCode,
} from './one-time-codes.ts';
import { isPasscode, passcodeStatus, requirePasscode, setPasscode } from './passcodes.ts';
import { accessToken, bearerOf, moveSession, refreshSession, sessionIdOf, startSession } from './sessions.ts';

/**
 * Holds for the token that proves a phone and for the one that allows a passcode reset.
 */
const VERIFICATION_LIFE_MS = 30 * MINUTE_MS;

function signIn(call: OpenCall, userId: string, storeId: string | null) {
  const { cloud } = call;
  // Without an outlet there is no actor: no device is recorded, and the answer has null for store
  // and membershipId.
  const actor = storeId ? activeActor(cloud, storeId, userId) : null;
  const [device_id, device_proof] = [deviceIdOf(call), deviceProofOf(call)];
  if (actor) {
    // Signing in at an outlet confirms the membership. onlyOutletOf reads the same rows, so from
    // the next sign-in on this outlet counts as confirmed.
    remove(cloud, 'unconfirmed_members', { id: actor.member.id });
    // From here on somebody can block it, also when it never opens the outlet.
    const browser = call.header('User-Agent')?.slice(0, 300);
    const device = seeDevice(cloud, actor, device_id, { metadata: browser ? { modelName: browser } : {} });
    if (device) noteProof(cloud, device, device_proof);
  }
  return {
    ...startSession(cloud, { user_id: userId, store_id: storeId, device_id, device_proof }),
    user: wire(cloud.db, 'users', { id: userId }),
    store: actor && pick(actor.store, ['id', 'name']),
    membershipId: actor?.member.id ?? null,
    passcode: passcodeStatus(cloud, userId),
  };
}

/**
 * Null for whoever works nowhere: a newcomer, or somebody who was dismissed and may be invited elsewhere. An outlet that
 * has added them unasked makes nobody choose.
 */
function onlyOutletOf(cloud: Cloud, userId: string): string | null {
  const active = activeMemberships(cloud, userId);
  const confirmed = active.filter(({ id }) => !cloud.db.get('unconfirmed_members', id));
  // One confirmed outlet wins over any number of unconfirmed ones: with A confirmed and B not, the
  // answer is A. With two confirmed, or with two unconfirmed and none confirmed, the user has to
  // choose.
  if (confirmed.length === 1) return confirmed[0]?.store_id ?? null;
  if (active.length > 1) {
    // Built from all active memberships and not just the confirmed ones, so an outlet that added
    // the user unasked can still be picked.
    const choices = active.map(({ id, role, store_id }) => ({
      store: pick(wire(cloud.db, 'stores', { id: store_id }), ['id', 'name', 'logo_url']),
      role,
      memberId: id,
    }));
    // The choices travel in the refusal itself. The client then repeats the sign-in with storeId
    // in the body, which skips this function.
    throw conflict('Choose the outlet to sign in to.', undefined, {
      user: wire(cloud.db, 'users', { id: userId }),
      choices,
    });
  }
  // At most one membership is left here, and it is unconfirmed; with none, the session starts
  // without an outlet.
  return active[0]?.store_id ?? null;
}

function signInByPhone(call: OpenCall) {
  const { cloud, body } = call;
  const phone = requireText(body, 'phone');
  // An unknown phone gets its phoneKey in place of a user id. The tries are judged under that key,
  // no passcode is found for it, and the refusal is the same as for a wrong passcode.
  const userId = userByPhone(cloud, phone)?.id ?? phoneKey(phone);
  const wrong = new Refusal(401, 'Invalid phone number or passcode.');
  judgeTry(call, userId, isPasscode(cloud, userId, body.passcode), wrong);
  // Evaluated after the judging, so the list of outlets that onlyOutletOf may throw is not shown
  // to somebody with a wrong passcode.
  return signIn(call, userId, firstText(body.storeId) ?? onlyOutletOf(cloud, userId));
}

/** A sign-up that broke off before its passcode leaves the number free: whoever proves it again goes on with that account. */
function isPhoneTaken(cloud: Cloud, phone: string): boolean {
  const user = userByPhone(cloud, phone);
  // The number is free if nobody has it, or if its user has both an unfinished profile and no
  // passcode. Either a finished profile or a passcode makes it taken.
  return !!user && !(user.must_complete_profile && !cloud.db.get('user_passcodes', user.id));
}

export const signInRoutes = described(signInCalls, {
  'GET /healthz': open(() => ({ ok: true })),

  'POST /auth/login': open(signInByPhone),

  'POST /auth/login-passcode': open(signInByPhone),

  'GET /auth/store/:code/members': open((call) => {
    const { cloud, params } = call;
    const store = requireGuessedStore(call, storeByCode(cloud, requireText(params, 'code')));
    const members = cloud.db.where('store_members', { store_id: store.id, status: 'active', deleted_at: null });
    return {
      store: { name: store.name },
      members: members.map(({ id, user_id, role }) => ({ id, displayName: displayName(cloud, user_id), role })),
    };
  }),

  'POST /auth/store/store-login': open((call) => {
    const { cloud, body } = call;
    const wrong = new Refusal(401, 'Invalid passcode.');
    const member = cloud.db.get('store_members', requireText(body, 'member_id'));
    // An unknown member has no user to judge a try for, so the refusal is thrown directly, in the
    // same words as for a wrong passcode.
    if (!member) throw wrong;
    judgeTry(call, member.user_id, isPasscode(cloud, member.user_id, body.passcode), wrong);
    // The outlet comes from the membership row, so the caller cannot name another one.
    return { ...signIn(call, member.user_id, member.store_id), store_id: member.store_id };
  }),

  'POST /auth/refresh': open(({ cloud, body }) => refreshSession(cloud, body.refresh_token)),

  'POST /auth/context': withAccount((call) => {
    const { cloud, body, caller } = call;
    const { store, member } = actorAt(call, requireText(body, 'store_id'));
    // Entering an outlet this way confirms the membership, just as signIn does.
    remove(cloud, 'unconfirmed_members', { id: member.id });
    moveSession(cloud, caller.sessionId, { store_id: store.id });
    // The caller still carries the outlet it came with, so the new one has to be put over it
    // before signing.
    return { token: accessToken(cloud, { ...caller, storeId: store.id }), store: pick(store, ['id', 'name']) };
  }),

  'POST /auth/logout': open(({ cloud, body, header }) => {
    const own = sessionIdOf(cloud, 'access', bearerOf(header('Authorization')));
    // A refresh token in the body alone decides which session ends, even if it cannot be read. The
    // access token counts only when none is sent.
    const id = body.refresh_token ? sessionIdOf(cloud, 'refresh', body.refresh_token) : own;
    endSession(cloud, id);
    // Only an explicit false counts. A device that leaves the field out has not said that
    // everything was sent.
    if (body.has_unsent === false && cloud.db.get('sessions', id)) save(cloud, 'sessions', { id, left_nothing: 1 });
  }),

  'POST /auth/check-phone': open(({ cloud, body }) => ({ available: !isPhoneTaken(cloud, requirePhone(body)) })),

  'POST /auth/send-otp': open((call) => {
    sendSignUpCode(call, requirePhone(call.body), isFlagOn(call.body.isDemo));
    return { retryAfterSeconds: RESEND_AFTER_MS / SECOND_MS };
  }),

  'POST /auth/verify-otp': open((call) => {
    const { cloud, body } = call;
    const phone = requirePhone(body);
    redeemSignUpCode(call, phone);
    // One moment serves both the token and the answer, so the expiry that the client sees is the
    // one that is signed.
    const expiresMs = cloud.now() + VERIFICATION_LIFE_MS;
    return {
      verificationToken: signToken(cloud, 'phone', { phone: phoneKey(phone) }, expiresMs),
      verifiedAt: cloud.nowIso(),
      verificationExpiresAt: toIso(expiresMs),
    };
  }),

  'POST /auth/register': open((call) => {
    const { cloud, body } = call;
    const phone = requirePhone(body);
    if (isPhoneTaken(cloud, phone)) throw conflict('This phone number is already registered.');
    // A missing or unreadable token gives undefined, which never equals the key, so it is refused
    // like a token for another phone.
    if (readToken(cloud, 'phone', body.otp_verification_token)?.phone !== phoneKey(phone)) {
      throw new Refusal(403, 'This phone number is not verified.');
    }
    const unfinished = userByPhone(cloud, phone);
    // isPhoneTaken has let this phone through, so a user found here has no passcode and an
    // unfinished profile. The account is kept and gets the new password; the e-mail address and
    // user name in the body are not read.
    if (unfinished) {
      saveOwnDetails(cloud, unfinished.id, { first_name: firstText(body.first_name) ?? undefined });
      setPassword(cloud, unfinished.id, requireText(body, 'password'));
      return signIn(call, unfinished.id, null);
    }
    const email = firstText(body.email);
    if (email && userWith(cloud, 'email', email)) throw conflict('This e-mail address is already in use.');
    const user = createUser(cloud, {
      phone,
      email,
      username: requireText(body, 'username'),
      first_name: firstText(body.first_name),
      country_code: firstText(body.country_code) ?? 'GH',
      must_complete_profile: isFlagOn(body.defer_profile_completion),
    });
    setPassword(cloud, user.id, requireText(body, 'password'));
    return signIn(call, user.id, null);
  }),

  // An unknown phone is treated alike, so the answer does not tell who has an account.
  'POST /auth/request-passcode-reset': open((call) => sendResetCode(call, requirePhone(call.body))),

  'POST /auth/verify-passcode-reset': open((call) => {
    const { cloud, body } = call;
    const phone = requirePhone(body);
    redeemResetCode(call, phone);
    const user = userByPhone(cloud, phone);
    if (!user) throw invalid('code', 'That code is not right.');
    // The version ties the token to the passcode as it stands now. Once the passcode changes, the
    // stored version no longer matches and the token is spent.
    const claims = { sub: user.id, version: passcodeStatus(cloud, user.id).version };
    return { verification_token: signToken(cloud, 'passcode-reset', claims, cloud.now() + VERIFICATION_LIFE_MS) };
  }),

  'POST /auth/reset-passcode': open((call) => {
    const { cloud, body, header } = call;
    const user = userByPhone(cloud, requirePhone(body));
    const claims = readToken(cloud, 'passcode-reset', body.verification_token);
    const deviceId = deviceIdOf(call);
    // Identifies one reset on one device, by the digest of its token and the key of the device.
    // Without a device there is no request_hash, so nothing is saved and a repeat is not
    // recognised.
    const own = {
      id: `reset:${digest(String(body.verification_token))}`,
      request_hash: deviceId && deviceKeyOf(deviceId),
    };
    const { version } = passcodeStatus(cloud, user?.id ?? '');
    if (!user || claims?.sub !== user.id || claims.version !== version) {
      // The device may not have had the answer to its first try.
      const isRepeat = user && claims?.sub === user.id && claims.version === version - 1 && own.request_hash;
      // Say the token was made at version 3 and the first try moved the passcode to 4. The repeat
      // has 3, which is 4 - 1, and succeeds quietly if the same device sends the same token and
      // the same new passcode. Nothing is written again.
      if (isRepeat && cloud.db.find('saved_answers', own) && isPasscode(cloud, user.id, body.new_passcode)) return;
      throw invalid('verification_token', 'This reset has expired. Ask for a new code.');
    }
    // This row is what a repeat is recognised by. Its answer is empty because the call returns
    // nothing.
    if (own.request_hash) save(cloud, 'saved_answers', { ...own, answer: {} });
    // If the reset comes from a device that is signed in, its own session is the one that
    // setPasscode spares.
    const sessionId = sessionIdOf(cloud, 'access', bearerOf(header('Authorization')));
    setPasscode(cloud, user.id, requirePasscode(body, 'new_passcode'), { userId: user.id, sessionId });
    forgiveTries(cloud, user.id);
    giveAccountToOwner(cloud, user.id);
  }),
});
