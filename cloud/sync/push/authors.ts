// A shared till sends what colleagues wrote, so each row is judged by its author's rights, else by the caller's.

import { DAY_MS, parseTimeMs } from '#lib/time.ts';
import { isNarrowed, queuedWords } from '#lib/trade/people/queued-proof.ts';
import { firstNumber, firstText, type JsonRecord } from '#lib/values.ts';
import type { Caller } from '../../core/call.ts';
import type { Cloud } from '../../core/cloud.ts';
import { save } from '../../core/rows.ts';
import { digest, hasExpired, narrowToken, readNarrowed, readToken, signToken, wholeToken } from '../../core/signing.ts';
import { denialOf, deviceKeyOf, isBlockedAt, isSameBusiness } from '../../devices/admission.ts';
import { type Actor, can, holdsAnyRight, membershipOf } from '../../members/access.ts';
import { hasEverHadJob, heldBy } from '../../members/past-rights.ts';
import { hasSignedInOn } from '../../members/sign-ins.ts';
import { mayLackRecords } from '../feed.ts';
import { judgedMsOf } from './made-at.ts';
import { type AuthoredOperation, namedOutletId, type Operation, requestHash, waitFor } from './operation.ts';
import { begunMsOf, isOfOwnSale } from './own-sales.ts';

/** Each handshake brings a new one, so only a till that stays offline for longer outlives it. */
const TOKEN_LIFE_MS = 60 * DAY_MS;

const claimsFor = (cloud: Cloud, { userId, store }: Actor, device: string | null): JsonRecord => ({
  sub: userId,
  store_id: store.id,
  device,
  issued_ms: cloud.now(),
});

const signed = (cloud: Cloud, claims: JsonRecord): string =>
  signToken(cloud, 'author', claims, cloud.now() + TOKEN_LIFE_MS);

/** Proves to this device's uploads who wrote a row. It opens nothing. */
export const authorToken = (cloud: Cloud, actor: Actor, { deviceId, sessionId: sid }: Caller): string | null =>
  deviceId && signed(cloud, { ...claimsFor(cloud, actor, deviceKeyOf(deviceId)), sid });

/** By the sender of each request: a till sends the same few with every row. */
const knownClaims = new WeakMap<Actor, Map<string, JsonRecord | null>>();
const ownTokens = new WeakMap<Actor, string>();

const changeOf = (operation: Operation): string => `${operation.id}:${requestHash(operation)}`;

/** What an earlier answer proves of this row alone, or its till, as its author signed out. */
function readProof(cloud: Cloud, token: string, operation: Operation): JsonRecord | null {
  const claims = readNarrowed(cloud, 'author', token, changeOf(operation));
  return claims
    ? { row: digest(changeOf(operation)), ...claims }
    : readNarrowed(cloud, 'author', token, queuedWords(operation.sent));
}

function claimsOf(cloud: Cloud, caller: Actor, operation: Operation, madeMs: number): JsonRecord | null {
  const { authorToken: token } = operation;
  if (typeof token !== 'string') return null;
  const known = knownClaims.get(caller) ?? new Map<string, JsonRecord | null>();
  knownClaims.set(caller, known);
  if (!known.has(token)) known.set(token, readToken(cloud, 'author', token, 0));
  const claims = known.get(token) ?? readProof(cloud, token, operation);
  // Proofs of earlier versions name their row as well.
  const isOfAnother = claims?.row && claims.row !== digest(changeOf(operation));
  return !claims || isOfAnother || hasExpired(claims, madeMs) ? null : claims;
}

/** As its author has left it on a till: a whole token can be copied, and sent with anything. */
export const isProvenAlone = (cloud: Cloud, caller: Actor, operation: Operation): boolean =>
  isNarrowed(String(operation.authorToken)) && claimsOf(cloud, caller, operation, 0) !== null;

export const provenAuthorId = (cloud: Cloud, caller: Actor, operation: Operation): string | null =>
  firstText(claimsOf(cloud, caller, operation, 0)?.sub);

/**
 * A token of an earlier version names no device and no end. What was written with one may still wait on a till, so it
 * counts as if it had been given when the cloud was updated.
 */
function readAuthorToken(cloud: Cloud, caller: Actor, operation: Operation, madeMs: number): JsonRecord | null {
  const claims = claimsOf(cloud, caller, operation, madeMs);
  if (!claims || 'device' in claims) return claims;
  const issued_ms = parseTimeMs(cloud.db.get('cloud_state', 'author_tokens_name_devices')?.value) ?? 0;
  return cloud.now() < issued_ms + TOKEN_LIFE_MS ? { ...claims, device: cloud.deviceKey, issued_ms } : null;
}

/**
 * Whether a colleague has sent as somebody's what was made after they had signed out there, or while they were still signed
 * in: another's page ends that before it sends anything. Nor is it theirs if nothing waited as they signed out: their till
 * then forgets their token, but somebody else may have kept a copy, or they have signed in there again without a network.
 */
export function isMadeInAbsence(cloud: Cloud, caller: Actor, authored: AuthoredOperation): boolean {
  if (authored.actor.userId === caller.userId) return false;
  const claims = claimsOf(cloud, caller, authored, 0);
  const session = cloud.db.get('sessions', firstText(claims?.sid));
  // What the cloud had taken before it was set back to a backup may be of a session that has come back with that.
  const isSentAgain = claims?.row && mayLackRecords(cloud);
  if (!session || (isSentAgain && !session.revoked_at)) return false;
  if (session.left_nothing && !isSentAgain) return true;
  return judgedMsOf(cloud, authored, caller.store.id) > (parseTimeMs(session.revoked_at) ?? -Infinity);
}

/**
 * Proves whose this row is, and nothing of any other. Its device keeps that when it has forgotten the author's token: a
 * cloud that was set back to a backup gets the row again.
 */
export function authorProof(cloud: Cloud, caller: Actor, operation: Operation): string | null {
  if (!cloud.deviceKey) return null;
  const claims = claimsOf(cloud, caller, operation, 0);
  if (claims?.row) return String(operation.authorToken);
  const own = ownTokens.get(caller) ?? signed(cloud, claimsFor(cloud, caller, cloud.deviceKey));
  ownTokens.set(caller, own);
  const token = claims ? String(operation.authorToken) : own;
  return narrowToken(isNarrowed(token) ? wholeToken(cloud, 'author', token) : token, changeOf(operation));
}

/**
 * Call with a row that comes without a proof, and who has sent it or left it in a backup, and in which words there. Whoever only
 * signs in next has not, but whoever writes something else under its id has.
 */
export function noteUnproven(cloud: Cloud, id: string, user_id: string, said?: string): void {
  const known = cloud.db.get('unproven_rows', id);
  if (!known || (said && said !== known.said)) save(cloud, 'unproven_rows', { id, user_id, said });
}

interface Author {
  userId: string;
  storeId: string;
  /** When they wrote the row: never before they had the token, whatever the sender says. */
  atMs: number;
}

/** Whoever is shown to have written the row, by a token that held at the time. It may have ended since. */
function authorOf(cloud: Cloud, caller: Actor, operation: Operation, madeMs: number): Author | null {
  const claims = readAuthorToken(cloud, caller, operation, madeMs);
  const [userId, storeId] = [firstText(claims?.sub), firstText(claims?.store_id)];
  if (!userId || !storeId || claims?.device !== cloud.deviceKey) return null;
  // Whoever still signs in offline with the old passcode need not be its owner.
  const changedMs = parseTimeMs(cloud.db.get('user_passcodes', userId)?.last_rotated_at) ?? 0;
  const issuedMs = firstNumber(claims.issued_ms) ?? 0;
  const hasEnded = changedMs > issuedMs && madeMs > changedMs;
  return hasEnded ? null : { userId, storeId, atMs: Math.max(madeMs, issuedMs) };
}

type Job = Pick<Actor, 'store' | 'member'> & { heldAt: ReturnType<typeof heldBy> };

/**
 * Whose work a new row is. A shared till sends what colleagues did, also without a proof of theirs where they signed in
 * offline. Where it names nobody, or somebody who was never on that till, it is its author's own.
 */
export function workerOf({ cloud, actor, worker }: AuthoredOperation, named: unknown): string {
  const userId = firstText(named) ?? worker.userId;
  if (userId === worker.userId || userId === actor.userId || can(actor, 'sales:read_all')) return userId;
  const member = membershipOf(cloud, actor.store.id, userId);
  const mayBeBy =
    member && hasSignedInOn(cloud, cloud.deviceKey, userId, actor.store.id) && hasEverHadJob(cloud, member);
  return mayBeBy ? userId : worker.userId;
}

/** By the sender of each request, which asks for the same few with every row. No row changes who works where. */
const knownJobs = new WeakMap<Actor, Map<string, Job | undefined>>();

function jobOf(cloud: Cloud, caller: Actor, storeId: string, userId: string): Job | undefined {
  const known = knownJobs.get(caller) ?? new Map<string, Job | undefined>();
  knownJobs.set(caller, known);
  const key = `${storeId}:${userId}`;
  if (!known.has(key)) {
    const store = cloud.db.get('stores', storeId);
    const member = store && membershipOf(cloud, store.id, userId);
    known.set(key, member && { store, member, heldAt: heldBy(cloud, member) });
  }
  return known.get(key);
}

/**
 * Somebody with the job and rights that they had at an outlet at that time: a row may come after they were given others,
 * or have left. Undefined without any, as for whoever only joined by the outlet's code.
 */
function actorAt(userId: string, job: Job | undefined, atMs: number): Actor | undefined {
  if (!job) return undefined;
  const { store, member, heldAt } = job;
  const { role, rights } = heldAt(atMs);
  const then = member.role === role ? member : { ...member, role };
  return rights.length > 0 ? { userId, store, member: then, rights } : undefined;
}

/**
 * Only somebody who works at the row's outlet now may send it there, be it a colleague's: the sender chooses `madeAt`.
 * A row without a proven author is judged as the sender's own, who vouches for it. But what its author has sold there comes
 * up with them, wherever they work by now, and with any other outlet of the business.
 */
export function actorFor(
  cloud: Cloud,
  caller: Actor,
  operation: Operation,
  isShared = false,
): Pick<AuthoredOperation, 'actor' | 'worker' | 'today'> {
  const namedId = namedOutletId(operation);
  const madeMs = judgedMsOf(cloud, operation, namedId ?? caller.store.id);
  const author = authorOf(cloud, caller, operation, madeMs);
  const storeId = namedId ?? (isShared ? author?.storeId : null) ?? caller.store.id;
  const isNear = (id: string) => id === storeId || (isShared && isSameBusiness(cloud, id, storeId));

  const findActor = (userId: string, storeIds: string[], atMs: number): Actor | undefined => {
    for (const id of storeIds) {
      const actor = isNear(id) ? actorAt(userId, jobOf(cloud, caller, id, userId), atMs) : undefined;
      if (actor) return actor;
    }
    return undefined;
  };
  const writerOf = ({ userId, storeId: homeId, atMs }: Author) => {
    const then = findActor(userId, [storeId, homeId], atMs);
    if (then && can(then, 'sales:create')) return then;
    const member = jobOf(cloud, caller, storeId, userId)?.member;
    const begunMs = member && begunMsOf(cloud, member, operation, atMs);
    return begunMs ? findActor(userId, [storeId], begunMs) : then;
  };
  /** A till has no proof of who signed in without a network. Whoever is there once it has one sends what they all did. */
  const saidWorker = ({ userId, store }: Actor) => {
    const { queuedBy } = operation;
    const isHere = queuedBy && queuedBy !== userId && hasSignedInOn(cloud, cloud.deviceKey, queuedBy, store.id);
    return isHere && !author ? findActor(queuedBy, [store.id], madeMs) : undefined;
  };
  const here = findActor(caller.userId, [storeId, caller.store.id], cloud.now());
  // The call has been let in by its own outlet alone.
  const isLetIn = here?.store.id === caller.store.id || (here && !denialOf(cloud, here, cloud.deviceKey));
  const sender = isLetIn ? here : undefined;
  const writer = author && writerOf(author);
  if (sender && !writer) return { actor: sender, worker: saidWorker(sender) ?? sender };
  if (sender && writer) {
    const today = findActor(writer.userId, [writer.store.id], cloud.now());
    // Also for a manager who was a cashier for a moment: times are off by as much as the line was slow.
    if (today && writer.rights.every((right) => can(today, right))) return { actor: today, worker: today };
    return { actor: writer, worker: writer, today };
  }

  const isFromHere =
    author?.userId === caller.userId || (holdsAnyRight(caller) && isSameBusiness(cloud, caller.store.id, storeId));
  if (writer && isFromHere && !isBlockedAt(cloud, storeId, cloud.deviceKey) && isOfOwnSale(cloud, writer, operation))
    return { actor: writer, worker: writer };
  throw waitFor('store_session_mismatch', 'This change belongs to another outlet. Sign in there to send it.');
}
