import { DAY_MS, MINUTE_MS } from '#lib/time.ts';
import { firstText } from '#lib/values.ts';
import type { Caller } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { Refusal } from '../core/refusal.ts';
import { create, save } from '../core/rows.ts';
import { readToken, signToken } from '../core/signing.ts';
import type { Row } from '../core/tables.ts';
import { membershipOf } from '../members/access.ts';

type Session = Row<'sessions'>;

const ACCESS_LIFE_MS = DAY_MS;
const REFRESH_LIFE_MS = 60 * DAY_MS;
/** Two tabs may refresh at once, and an answer may be lost. */
const REFRESH_GRACE_MS = MINUTE_MS;

export const sessionOver = (): Refusal => new Refusal(401, 'Your session has ended. Please sign in again.');

export function accessToken(cloud: Cloud, { userId, sessionId, storeId }: Caller, issuedMs = cloud.now()): string {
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

export const startSession = (cloud: Cloud, userId: string, storeId: string | null) =>
  tokenPair(cloud, create(cloud, 'sessions', { user_id: userId, store_id: storeId, refreshed_at: cloud.nowIso() }));

function liveSession(cloud: Cloud, id: unknown): Session | undefined {
  const session = cloud.db.get('sessions', firstText(id));
  return session?.revoked_at ? undefined : session;
}

export function refreshSession(cloud: Cloud, refreshToken: unknown) {
  const claims = readToken(cloud, 'refresh', refreshToken);
  const session = liveSession(cloud, claims?.sid);
  if (!claims || !session) throw sessionOver();
  const { id, generation, refreshed_at } = session;
  if (claims.generation === generation) {
    return tokenPair(cloud, save(cloud, 'sessions', { id, generation: generation + 1, refreshed_at: cloud.nowIso() }));
  }
  const justReplaced =
    claims.generation === generation - 1 && cloud.now() - Date.parse(refreshed_at) <= REFRESH_GRACE_MS;
  if (!justReplaced) throw sessionOver();
  return tokenPair(cloud, session);
}

export function endSession(cloud: Cloud, id: unknown): void {
  const session = liveSession(cloud, id);
  if (session) save(cloud, 'sessions', { id: session.id, revoked_at: cloud.nowIso() });
}

export const bearerOf = (authorization: string | undefined): string | undefined =>
  authorization?.match(/^Bearer (.+)$/i)?.[1];

export function callerOf(cloud: Cloud, token: unknown): Caller | null {
  const claims = readToken(cloud, 'access', token);
  const session = liveSession(cloud, claims?.sid);
  return session ? { userId: session.user_id, sessionId: session.id, storeId: firstText(claims?.store_id) } : null;
}
