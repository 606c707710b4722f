import { ALL_RIGHTS, countsAs } from '#lib/trade/people/rights.ts';
import { asRecord, asRecords, firstText } from '#lib/values.ts';
import type { Call } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { found, invalid, Refusal } from '../core/refusal.ts';
import type { Row } from '../core/tables.ts';
import { admitDevice, denialOf } from '../devices/admission.ts';
import { ANY_RIGHT, type HeldRight, type Need, rightsOf, SALES_REPS } from './rights.ts';

/** Somebody at work in an outlet. */
export interface Actor {
  userId: string;
  store: Row<'stores'>;
  member: Row<'store_members'>;
  rights: readonly HeldRight[];
}

const LOST_MEMBERSHIP: Record<string, string> = {
  suspended: 'Your access to this outlet is suspended.',
  revoked: 'You are no longer a member of this outlet.',
  not_member: 'You are not a member of this outlet.',
};

export const membershipOf = (cloud: Cloud, storeId: string, userId: string): Row<'store_members'> | undefined =>
  cloud.db.find('store_members', { store_id: storeId, user_id: userId, deleted_at: null });

export const activeMemberships = (cloud: Cloud, userId: string): Row<'store_members'>[] =>
  cloud.db.where('store_members', { user_id: userId, status: 'active', deleted_at: null });

/** An outlet of the business at which somebody works. */
export function workplaceIn(cloud: Cloud, merchantId: string | null, userId: string | null): Row<'stores'> | undefined {
  const stores = activeMemberships(cloud, userId ?? '').map(({ store_id }) => cloud.db.get('stores', store_id));
  return stores.find((store) => store?.merchant_id === merchantId);
}

export const noAccess = (reason: string): Refusal =>
  new Refusal(403, LOST_MEMBERSHIP[reason] ?? 'Your membership is not active.', { reason });

/** For the notice on the screen, which puts a right into words. */
const permissionOf = (need?: Need): string | undefined =>
  typeof need === 'string' && need !== ANY_RIGHT ? need : undefined;

export const missingRight = (need: Need): Refusal =>
  typeof need === 'object'
    ? new Refusal(403, `Only ${need === SALES_REPS ? 'a Sales Rep' : 'the owner or a manager'} can do this.`)
    : new Refusal(403, 'You are not allowed to do this.', { permission: permissionOf(need) });

export const isOwner = (actor: Actor): boolean => actor.rights.includes(ALL_RIGHTS);

/** Anybody can join by an outlet's code. Until they are given a job they see nothing of it. */
export const holdsAnyRight = (actor: Actor): boolean => actor.rights.length > 0;

export function can(actor: Actor, need: Need): boolean {
  if (typeof need === 'object') return need.includes(countsAs(actor.member.role));
  return need === ANY_RIGHT ? holdsAnyRight(actor) : isOwner(actor) || actor.rights.includes(need);
}

/** Any one of the needs will do. */
export function requireRight(actor: Actor, ...needs: Need[]): Actor {
  const [first] = needs;
  if (first && !needs.some((need) => can(actor, need))) throw missingRight(first);
  return actor;
}

/** Nobody hands out more than they hold: a manager could otherwise give themselves the payout account. */
export function requireToGrant(actor: Actor, rights: readonly HeldRight[]): void {
  const permission = rights.find((right) => !can(actor, right));
  if (permission) throw new Refusal(403, 'You can only give rights that you hold yourself.', { permission });
}

export function activeActor(cloud: Cloud, storeId: string, userId: string): Actor {
  const store = found(cloud.db.get('stores', storeId), 'Outlet');
  const member = membershipOf(cloud, storeId, userId);
  if (member?.status !== 'active') throw noAccess(member?.status ?? 'not_member');
  return { userId, store, member, rights: rightsOf(cloud.db, member) };
}

/** Whether they meet one of the needs at that outlet now. */
export const worksAt = (cloud: Cloud, storeId: string, userId: string, ...needs: Need[]): boolean =>
  membershipOf(cloud, storeId, userId)?.status === 'active' &&
  needs.some((need) => can(activeActor(cloud, storeId, userId), need));

export const currentOutletId = (call: Call): string | null =>
  firstText(call.header('X-Store-Id'), call.header('X-Tenant-Id'), call.caller.storeId);

/** The caller at this outlet, on a device that it lets in, meeting one of `needs` if any are named. */
export function actorAt({ cloud, caller }: Call, storeId: string, ...needs: Need[]): Actor {
  const actor = activeActor(cloud, storeId, caller.userId);
  admitDevice(cloud, actor, caller.deviceId);
  return requireRight(actor, ...needs);
}

/** The caller at the outlet that the call is about. */
export function actorOf(call: Call, ...needs: Need[]): Actor {
  const { params, query, body } = call;
  const storeId = firstText(params.storeId, query.store_id, query.storeId, body.store_id, currentOutletId(call));
  if (!storeId) throw invalid('store_id', 'Choose an outlet first.');
  return actorAt(call, storeId, ...needs);
}

/**
 * Who has lost their job may still bring what they did in it, and gets nothing back but the answer to that, and whether
 * the cloud has lost it since: a device then names the place up to which it was told.
 */
export function senderOf(call: Call): Actor {
  const { cloud, caller, body } = call;
  const [first] = asRecords(body.operations);
  const sent = asRecord(first?.payload);
  const storeId = firstText(currentOutletId(call), sent.store_id, asRecord(sent.transaction).store_id);
  const store = cloud.db.get('stores', storeId);
  const member = store && membershipOf(cloud, store.id, caller.userId);
  const bringsNothing = !first && !firstText(asRecord(body.feed).mark);
  if (bringsNothing || !member || member.status === 'active') return actorOf(call);
  const actor = { userId: caller.userId, store, member, rights: [] };
  admitDevice(cloud, actor, caller.deviceId);
  return actor;
}

const atAllOutlets = ({ cloud, caller }: Call): Actor[] =>
  activeMemberships(cloud, caller.userId)
    .filter(({ store_id }) => cloud.db.find('stores', { id: store_id, deleted_at: null }))
    .map(({ store_id }) => activeActor(cloud, store_id, caller.userId));

const isAdmitted = ({ cloud, caller }: Call, actor: Actor): boolean => !denialOf(cloud, actor, caller.deviceId);

/** The caller at each outlet that lets them in from this device. */
export const actorsOf = (call: Call): Actor[] => atAllOutlets(call).filter((actor) => isAdmitted(call, actor));

/** Those of one business where the caller has a job, at least one. */
export function actorsInBusiness(call: Call, merchantId: string | null | undefined, need?: Need): [Actor, ...Actor[]] {
  const actors = atAllOutlets(call).filter((actor) => actor.store.merchant_id === merchantId && holdsAnyRight(actor));
  const [first, ...others] = actors.filter((actor) => isAdmitted(call, actor));
  if (first) return [first, ...others];
  for (const actor of actors) admitDevice(call.cloud, actor, call.caller.deviceId);
  throw new Refusal(403, 'You do not work for this business.', { permission: permissionOf(need) });
}

/** The caller at an outlet of this business where they meet one of `needs`, the current one if it will do. */
export function businessActorOf(call: Call, merchantId: string | null | undefined, ...needs: Need[]): Actor {
  const current = currentOutletId(call);
  const actors = actorsInBusiness(call, merchantId, needs[0]);
  actors.sort((a, b) => Number(b.store.id === current) - Number(a.store.id === current));
  return requireRight(actors.find((each) => needs.some((need) => can(each, need))) ?? actors[0], ...needs);
}

/** The outlet that something of the business is made for: the one that the call names, else the only one there is. */
export function outletMadeFor(call: Call, merchant_id: string | null, ...needs: Need[]): Row<'stores'> | undefined {
  const outlets = call.cloud.db.where('stores', { merchant_id, deleted_at: null });
  const named = firstText(call.body.store_id);
  if (!named) return outlets.length === 1 ? outlets[0] : undefined;
  const { id } = found(
    outlets.find((outlet) => outlet.id === named),
    'Outlet',
  );
  return actorAt(call, id, ...needs).store;
}

/**
 * The caller at one outlet of the business in the path: a right at one is none at its neighbour. Who does not work there
 * lacks the right. Told of a lost membership, they would be signed out where they do.
 */
export function businessOutletActorOf(call: Call, storeId: unknown, ...needs: Need[]): Actor {
  const { merchant_id } = businessActorOf(call, call.params.merchantId).store;
  const { id } = found(
    call.cloud.db.find('stores', { id: firstText(storeId), merchant_id, deleted_at: null }),
    'Outlet',
  );
  if (membershipOf(call.cloud, id, call.caller.userId)?.status !== 'active') throw missingRight(needs[0] ?? ALL_RIGHTS);
  return actorAt(call, id, ...needs);
}
