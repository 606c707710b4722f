// What one user may do at one outlet, put together from the membership row, the server's grants and the role table.
import { createFollower } from '#db/following.ts';
import { withTimeoutOr } from '#lib/async.ts';
import { MINUTE_MS, msSince, parseTimeMs, SECOND_MS } from '#lib/time.ts';
import { pairOf, type Right } from '#lib/trade/people/rights.ts';
import { type AuthStoreState, activeStoreId, useAuthStore } from '#state/auth-store.ts';
import { getOdStaffSession, odStaffAllowsAction } from '../console-session.ts';
import { authHooks, sessionEnded } from '../hooks.ts';
import {
  type EffectivePermissions,
  effectiveCan,
  grantsChanged,
  loadCachedPermissions,
  refreshEffectivePermissions,
} from './grants.ts';
import { lookupStoreMembershipRole, type MemberRoleLookup, roleFromCachedUserStores } from './membership-role.ts';
import type { RoleKey } from './role-table.ts';
import { roleForCapabilityFallback } from './roles.ts';
import { resolvePermissionRoleFromWarmState } from './warm-role.ts';

interface AccessSubject {
  userId: string | null;
  storeId: string | null;
  accountRole: string | null;
  storeOwnerUserId: string | null;
}

export interface Access {
  role: RoleKey | null;
  grantCache: EffectivePermissions | null;
  loading: boolean;
  /** The database lookup failed. This is not a denial, so no notice is shown. */
  unresolved: boolean;
}

const NO_ACCESS: Access = { role: null, grantCache: null, loading: false, unresolved: false };
const LOADING: Access = { ...NO_ACCESS, loading: true };

/** How long a screen that has never seen its grants waits for them before the role table decides. */
const FIRST_GRANTS_WAIT_MS = 2 * SECOND_MS;
const BUSY_RETRY_MS = 2 * SECOND_MS;
/** A new screen asks the server again, but not each one of a quick walk through the app. */
const GRANTS_LAST_MS = MINUTE_MS;

export function accessSubjectOf(state: AuthStoreState, askedStoreId?: string | null): AccessSubject {
  const storeId = askedStoreId || state.currentStoreId || activeStoreId(state);
  return {
    userId: state.user?.id ?? null,
    storeId,
    accountRole: state.user?.role ?? null,
    storeOwnerUserId: (state.selectedStore?.id === storeId && state.selectedStore.owner_id) || null,
  };
}

export function accessAllows({ grantCache, role }: Access, resource: string, action: string): boolean {
  const held = getOdStaffSession();
  return held ? odStaffAllowsAction(held.canWrite, action) : effectiveCan(grantCache, role, resource, action);
}

/** True for cached grants that belong to a job the user no longer has. */
function isOutdated(grants: EffectivePermissions, { role, changedAt }: MemberRoleLookup): boolean {
  const otherJob = roleForCapabilityFallback(grants.role) !== roleForCapabilityFallback(role);
  return otherJob && (parseTimeMs(changedAt) ?? 0) > (parseTimeMs(grants.fetchedAt) ?? 0);
}

const memberships = createFollower();

/** Works out the access from local data. `fresh` are grants that the server has just sent. */
async function resolveAccess(
  subject: AccessSubject,
  { previousRole, fresh }: { previousRole?: RoleKey | null; fresh?: EffectivePermissions | null } = {},
): Promise<Access> {
  const { userId, storeId } = subject;
  if (!userId) return NO_ACCESS;
  const consoleSession = getOdStaffSession();
  if (consoleSession) return { ...NO_ACCESS, role: consoleSession.canWrite ? 'owner' : null };

  const lookup = await memberships.read((db) => lookupStoreMembershipRole(storeId, userId, undefined, db));
  if (lookup.ended && !fresh) return NO_ACCESS;
  const cached = storeId ? loadCachedPermissions(storeId, userId) : null;
  const grantCache = fresh ?? (cached && !isOutdated(cached, lookup) ? cached : null);
  const busy = lookup.status === 'busy';
  const role = resolvePermissionRoleFromWarmState({
    ...subject,
    sqliteRole: busy ? null : lookup.role,
    busy,
    previousRole,
    cachedGrantRole: grantCache?.role,
    peekedStoreRole: roleFromCachedUserStores(storeId) ?? lookup.role,
    hasStoreId: storeId !== null,
  });
  return { role, grantCache, loading: false, unresolved: busy && !role && !grantCache?.fullAccess };
}

/** For services, outside any transaction: may the signed-in user do this at the outlet? Asks no server. */
export async function currentUserCan(resource: string, action: string, storeId?: string | null): Promise<boolean> {
  return accessAllows(await resolveAccess(accessSubjectOf(useAuthStore.getState(), storeId)), resource, action);
}

/** By user and outlet, so that a new screen draws its buttons in its first frame. */
const answers = new Map<string, Access>();
sessionEnded.subscribe(() => answers.clear());

const answerKey = ({ userId, storeId }: AccessSubject): string => `${userId}:${storeId}`;

/** What was last found out about this user at this outlet, and never about another. */
export const knownAccess = (subject: AccessSubject): Access => answers.get(answerKey(subject)) ?? LOADING;

/** The same rights, confirmed once more, are no reason for screens to draw and ask anew. */
function saysTheSame(answer: Access, before?: Access): boolean {
  const meaningOf = (access?: Access) =>
    JSON.stringify(access, (key, value) => (key === 'fetchedAt' ? undefined : value));
  return meaningOf(answer) === meaningOf(before);
}

/** Another job may come in the middle of a payment. The register would close over the money that lies on the counter. */
const takesTheTill = (answer: Access, before: Access | undefined): boolean =>
  before !== undefined &&
  !answer.unresolved &&
  (['sales:create', 'payments:process'] as const)
    .map(pairOf)
    .some(([resource, action]) => accessAllows(before, resource, action) && !accessAllows(answer, resource, action));

interface Watch {
  listeners: Set<() => void>;
  /** Asks the server, unless it has just answered. */
  refresh(): void;
  stop(): void;
}

function startWatch(subject: AccessSubject, online: boolean): Watch {
  const { userId, storeId } = subject;
  const listeners = new Set<() => void>();
  let previousRole: RoleKey | null = null;
  let asksServer = false;
  let latestRun = 0;
  let stopped = false;

  async function resolve(fresh?: EffectivePermissions | null): Promise<void> {
    if (stopped) return;
    const run = ++latestRun;
    const access = await resolveAccess(subject, { previousRole, fresh });
    if (stopped || run !== latestRun) return;
    const answer = { ...access, loading: asksServer && !access.grantCache };
    if (takesTheTill(answer, answers.get(answerKey(subject)))) {
      await authHooks.untilServed();
      if (stopped || run !== latestRun) return;
    }
    previousRole = access.role;
    if (!saysTheSame(answer, answers.get(answerKey(subject)))) answers.set(answerKey(subject), answer);
    for (const listener of listeners) listener();
    if (access.unresolved) setTimeout(resolve, BUSY_RETRY_MS);
  }

  function refresh(grantsLastMs = 0): void {
    if (!online || !storeId || !userId || asksServer || getOdStaffSession()) return;
    const fetchedMs = parseTimeMs(loadCachedPermissions(storeId, userId)?.fetchedAt) ?? 0;
    if (msSince(fetchedMs) < grantsLastMs) return;
    asksServer = true;
    // The reply arrives through `grantsChanged`. If none comes, the local result stays.
    const reply = refreshEffectivePermissions(storeId, userId).catch(() => null);
    void withTimeoutOr(reply, FIRST_GRANTS_WAIT_MS, null).then((grants) => {
      asksServer = false;
      if (!grants) void resolve();
    });
  }

  const subscriptions = [
    grantsChanged.subscribe(
      (change) => change.storeId === storeId && change.userId === userId && resolve(change.grants),
    ),
    memberships.changed.subscribe(({ tables, source }) => {
      // The server's grants go by this row.
      if (source !== 'local-write' && tables.includes('store_members')) refresh();
      void resolve();
    }),
  ];
  void resolve();
  return {
    listeners,
    refresh: () => refresh(GRANTS_LAST_MS),
    stop() {
      stopped = true;
      for (const unsubscribe of subscriptions) unsubscribe();
    },
  };
}

const watches = new Map<string, Watch>();
const watchKey = (subject: AccessSubject, online: boolean): string => JSON.stringify([subject, online]);

/** For work that must not stop while the device is too busy to answer: true only where the user is known to lack one of them. */
export async function currentUserLacks(...rights: Right[]): Promise<boolean> {
  const subject = accessSubjectOf(useAuthStore.getState());
  if (!subject.userId) return false;
  // A sale does not wait for what the register's own buttons know at every moment.
  const isWatched = [true, false].some((online) => watches.has(watchKey(subject, online)));
  const known = isWatched ? knownAccess(subject) : LOADING;
  const access = known.loading || known.unresolved ? await resolveAccess(subject) : known;
  return !access.unresolved && rights.map(pairOf).some(([resource, action]) => !accessAllows(access, resource, action));
}

/**
 * Calls `listener` when `knownAccess` has changed. The dozen checks of a screen share one watch: each of its own would
 * read the member's row, and ask a server that the outlet may pay for by the request.
 */
export function watchAccess(subject: AccessSubject, online: boolean, listener: () => void): () => void {
  const key = watchKey(subject, online);
  const watch = watches.get(key) ?? startWatch(subject, online);
  watches.set(key, watch);
  watch.listeners.add(listener);
  watch.refresh();
  return () => {
    watch.listeners.delete(listener);
    if (watch.listeners.size > 0) return;
    watch.stop();
    watches.delete(key);
  };
}
