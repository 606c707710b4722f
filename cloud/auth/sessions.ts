import { DAY_MS, MINUTE_MS } from '#lib/time.ts';
import { firstNumber, firstText } from '#lib/values.ts';
import type { Caller } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { Refusal } from '../core/refusal.ts';
import { create, save } from '../core/rows.ts';
import { readToken, signToken } from '../core/signing.ts';
import type { Patch, Row } from '../core/tables.ts';
import { businessIdOf, deviceRefusal, isBlockedAt, isSameBusiness, isSameDevice } from '../devices/admission.ts';
import { membershipOf } from '../members/access.ts';
import { tellOfNewPlace } from '../members/new-places.ts';
import { noteSignIn, type Place, signInsNear } from '../members/sign-ins.ts';
import { endSessions } from './ended-sessions.ts';

type Session = Row<'sessions'>;

const ACCESS_LIFE_MS = DAY_MS;
const REFRESH_LIFE_MS = 60 * DAY_MS;
/** Two tabs may refresh at once, and an answer may be lost. */
const REFRESH_GRACE_MS = MINUTE_MS;

const sessionOver = (): Refusal => new Refusal(401, 'Your session has ended. Please sign in again.');

export function accessToken(
  cloud: Cloud,
  { userId, sessionId, storeId }: Omit<Caller, 'deviceId'>,
  issuedMs = cloud.now(),
): string {
  const ctx = {
    store_id: storeId,
    merchant_id: cloud.db.get('stores', storeId)?.merchant_id ?? null,
    role: (storeId && membershipOf(cloud, storeId, userId)?.role) ?? null,
  };
  const claims = { sub: userId, sid: sessionId, store_id: storeId, ctx, iat: Math.floor(issuedMs / 1000) };
  return signToken(cloud, 'access', claims, issuedMs + ACCESS_LIFE_MS);
}

function tokenPair(cloud: Cloud, { id, user_id, store_id, generation, refreshed_at }: Session) {
  const issuedMs = Date.parse(refreshed_at);
  return {
    token: accessToken(cloud, { userId: user_id, sessionId: id, storeId: store_id }, issuedMs),
    refresh_token: signToken(cloud, 'refresh', { sid: id, generation }, issuedMs + REFRESH_LIFE_MS),
    session_id: id,
  };
}

function signedIn(cloud: Cloud, session: Session): Session {
  tellOfNewPlace(cloud, session);
  noteSignIn(cloud, session);
  return session;
}

export const startSession = (cloud: Cloud, person: Place) =>
  tokenPair(cloud, signedIn(cloud, create(cloud, 'sessions', { ...person, refreshed_at: cloud.nowIso() })));

/** The session goes on at another outlet, or on the device that it names first. */
export const moveSession = (cloud: Cloud, id: string, to: Patch<'sessions'>): void =>
  void signedIn(cloud, save(cloud, 'sessions', { ...to, id }));

/** A passcode opens all outlets of its owner. Who works for another business than they signed in at has signed in there, too. */
export function noteWorkplace(cloud: Cloud, { userId, sessionId, storeId }: Caller, store_id: string): void {
  if (storeId && isSameBusiness(cloud, storeId, store_id)) return;
  if (membershipOf(cloud, store_id, userId)?.status !== 'active') return;
  const { device_id, device_proof, ...session } = requireSession(cloud, sessionId);
  const isHere = (place: Place) => isSameDevice(place.device_id, device_id) && place.device_proof === device_proof;
  if (!signInsNear(cloud, userId, store_id).some(isHere))
    signedIn(cloud, { ...session, device_id, device_proof, store_id });
}

export function requireSession(cloud: Cloud, id: unknown): Session {
  const session = cloud.db.get('sessions', firstText(id));
  if (session && !session.revoked_at) return session;
  // A bare 401 would only ask for the passcode, and leave the till open.
  if (session && isBlockedAt(cloud, session.store_id, session.device_id)) throw deviceRefusal('device_blocked');
  throw sessionOver();
}

export function refreshSession(cloud: Cloud, refreshToken: unknown) {
  const claims = readToken(cloud, 'refresh', refreshToken);
  const session = requireSession(cloud, claims?.sid);
  const { id, generation, refreshed_at } = session;
  const sent = firstNumber(claims?.generation) ?? -1;
  // One that this cloud signed and does not know yet is from before it was set back to a backup.
  if (sent >= generation) {
    return tokenPair(cloud, save(cloud, 'sessions', { id, generation: sent + 1, refreshed_at: cloud.nowIso() }));
  }
  const justReplaced = sent === generation - 1 && cloud.now() - Date.parse(refreshed_at) <= REFRESH_GRACE_MS;
  if (!justReplaced) throw sessionOver();
  return tokenPair(cloud, session);
}

/** Of people who have signed in at this business. They may have looked into another one since. */
const EARLIER_SQL = `SELECT t.* FROM sessions t JOIN sessions own ON own.id = ? AND t.rowid < own.rowid
  WHERE t.revoked_at IS NULL AND t.user_id IN (SELECT user_id FROM sign_ins JOIN stores s ON s.id = store_id
    WHERE coalesce(s.merchant_id, s.id) = ?)`;

/**
 * A sign-out without a network never arrives, and somebody may have kept a copy of what proved the session. Whoever works on
 * the device next shows that it is over.
 */
export function endSessionsLeftHere(cloud: Cloud, { sessionId, deviceId }: Caller, store: Row<'stores'>): void {
  const earlier = cloud.db.all<Session>(EARLIER_SQL, sessionId, businessIdOf(store));
  endSessions(
    cloud,
    earlier.filter(({ device_id }) => isSameDevice(device_id, deviceId)),
  );
}

/** The session of a token, be it over. */
export const sessionIdOf = (cloud: Cloud, purpose: 'access' | 'refresh', token: unknown): string | null =>
  firstText(readToken(cloud, purpose, token)?.sid);

export const bearerOf = (authorization: string | undefined): string | undefined =>
  authorization?.match(/^Bearer (.+)$/i)?.[1];

/** The device that the session named first, whichever it names now. Its label may have changed since. */
export function deviceOfSession(cloud: Cloud, { id, device_id }: Session, named: string | null): string | null {
  if (!device_id && named) cloud.write(() => moveSession(cloud, id, { device_id: named }));
  return !device_id || isSameDevice(device_id, named) ? named : device_id;
}

/** Who calls, and on which device. */
export function requireCaller(cloud: Cloud, token: unknown, namedDeviceId: string | null): Caller {
  const claims = readToken(cloud, 'access', token);
  const session = requireSession(cloud, claims?.sid);
  return {
    userId: session.user_id,
    sessionId: session.id,
    storeId: firstText(claims?.store_id),
    deviceId: deviceOfSession(cloud, session, namedDeviceId),
  };
}
