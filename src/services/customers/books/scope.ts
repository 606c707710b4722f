// A Sales Rep's book is the customers they own and those they cover. Everybody else sees the whole outlet.

import { WALK_IN_CUSTOMER_NAME } from '#lib/trade/people/walk-in.ts';
import { firstText, isFlagOn } from '#lib/values.ts';
import { isSalesRepJob } from '#services/auth/permissions/jobs.ts';
import type { Customer } from '../types.ts';

export interface BookScope {
  /**
   * "book" is no key of its own: it matches nothing in conditionsOfKey, and viewerBookSql then
   * takes owned and covered customers together.
   */
  ownerBook?: 'all' | 'book' | 'mine' | 'unclaimed' | 'covering' | 'covering_scopes';
  viewerUserId?: string | null;
  /** For "covering": whose customers. Null is the pool, absent is anybody's. */
  coveringOwnerId?: string | null;
  /** For "covering_scopes": "mine", "unclaimed", "covering:pool" and "covering:<owner's id>". */
  coveringScopeKeys?: readonly string[];
}

/** A condition on `customers c`. */
export interface Condition {
  /**
   * Each question mark takes the next entry of params, so the two have to be built in the same
   * order.
   */
  sql: string;
  params: string[];
}

export const UNCLAIMED_SCOPE_KEY = 'unclaimed';

/**
 * Null, absent and empty all give "covering:pool"; owner "u7" gives "covering:u7".
 */
export const coveringChipKey = (ownerUserId?: string | null): string => `covering:${ownerUserId || 'pool'}`;

export const isCoveringKey = (key: string): boolean => key.startsWith('covering:');

/** Null is the pool. */
export function coveringKeyOwnerId(key: string): string | null {
  // A key of another sort also gives null, just like the pool, so isCoveringKey has to be asked
  // first, as conditionsOfKey does.
  const ownerId = isCoveringKey(key) ? key.slice('covering:'.length) : '';
  return ownerId && ownerId !== 'pool' ? ownerId : null;
}

/**
 * The brackets keep an OR group whole inside an AND. The list needs at least one condition, since
 * an empty one would leave bare brackets, which is not valid SQL.
 */
export const joinConditions = (word: 'AND' | 'OR', conditions: readonly Condition[]): Condition => ({
  sql: `(${conditions.map(({ sql }) => sql).join(` ${word} `)})`,
  params: conditions.flatMap(({ params }) => params),
});

/**
 * The pool needs IS NULL: in SQL, "= ?" with a null parameter matches no row.
 */
export const ownedBy = (ownerId: string | null): Condition =>
  ownerId ? { sql: 'c.primary_owner_id = ?', params: [ownerId] } : { sql: 'c.primary_owner_id IS NULL', params: [] };

/**
 * Leaves the walk-in customer out by name; the is_default test is added around it by
 * viewerBookSql.
 */
const UNCLAIMED: Condition = {
  sql: '(c.primary_owner_id IS NULL AND c.is_active = 1 AND c.deleted_at IS NULL AND c.name <> ?)',
  params: [WALK_IN_CUSTOMER_NAME],
};

function coveredBy(repId: string, ownerId?: string | null): Condition {
  // EXISTS asks only whether there is an open cover, so several covers by the same rep do not
  // repeat the customer.
  const covered = {
    sql: `EXISTS (SELECT 1 FROM customer_service_covers cover WHERE cover.customer_id = c.id
      AND cover.rep_user_id = ? AND cover.ends_at IS NULL AND cover.deleted_at IS NULL)`,
    params: [repId],
  };
  // Undefined and null differ here: undefined takes covered customers of any owner, null only
  // those in the pool.
  return ownerId === undefined ? covered : joinConditions('AND', [covered, ownedBy(ownerId)]);
}

function conditionsOfKey(key: string, repId: string): Condition[] {
  if (key === 'mine') return [ownedBy(repId)];
  if (key === UNCLAIMED_SCOPE_KEY) return [UNCLAIMED];
  // An unknown key adds no condition instead of failing.
  return isCoveringKey(key) ? [coveredBy(repId, coveringKeyOwnerId(key))] : [];
}

function chosenParts({ ownerBook, coveringOwnerId, coveringScopeKeys = [] }: BookScope, repId: string): Condition[] {
  if (ownerBook === 'covering') return [coveredBy(repId, coveringOwnerId)];
  const keys = ownerBook === 'covering_scopes' ? coveringScopeKeys : [ownerBook ?? ''];
  return keys.flatMap((key) => conditionsOfKey(key, repId));
}

/** The walk-in customer is in nobody's book. */
export function viewerBookSql(scope: BookScope = {}): Condition {
  const repId = firstText(scope.viewerUserId);
  // Without a viewer, or with "all", nothing is narrowed and the walk-in customer stays in too.
  if (!repId || (scope.ownerBook ?? 'all') === 'all') return { sql: 'TRUE', params: [] };
  const chosen = chosenParts(scope, repId);
  // With no usable key the whole book is shown, not an empty list. The keys "mine" and
  // "covering:pool" for rep "u7" give two parts joined by OR, with "u7" twice in the parameters.
  const parts = chosen.length > 0 ? chosen : [ownedBy(repId), coveredBy(repId)];
  return joinConditions('AND', [{ sql: 'c.is_default = 0', params: [] }, joinConditions('OR', parts)]);
}

/**
 * Everything but the id may be absent, so partly loaded customers can be tested;
 * isUnclaimedCustomer takes a missing is_active as active.
 */
export type BookCustomer = Pick<Customer, 'id'> &
  Partial<Pick<Customer, 'store_id' | 'name' | 'is_default' | 'is_active' | 'deleted_at' | 'primary_owner_id'>>;

/** In the pool, where any Sales Rep may claim them. */
export const isUnclaimedCustomer = (customer: BookCustomer): boolean =>
  !isFlagOn(customer.is_default) &&
  isFlagOn(customer.is_active ?? true) &&
  !customer.deleted_at &&
  customer.name?.trim() !== WALK_IN_CUSTOMER_NAME &&
  !firstText(customer.primary_owner_id);

export function isCustomerInSalesRepBook(
  customer: BookCustomer,
  repUserId: string | null | undefined,
  coveredIds: Iterable<string> = [],
): boolean {
  const repId = firstText(repUserId);
  if (!repId || isFlagOn(customer.is_default)) return false;
  // The covered ids come from the caller and hold customer ids; nothing here checks whether those
  // covers are still open.
  return customer.primary_owner_id === repId || [...coveredIds].includes(customer.id);
}

/** A Sales Rep owns whom they add; anybody else adds to the picked rep's book, or to the pool. */
export function assignCreateOwnership(input: {
  actorUserId?: string | null;
  actorRole?: string | null;
  pickedOwnerId?: string | null;
}): { created_by: string | null; primary_owner_id: string | null } {
  const actor = firstText(input.actorUserId);
  // A Sales Rep's picked owner is ignored. Without an actor the owner is null as well, even if one
  // was picked, so the customer starts in the pool.
  const owner = isSalesRepJob(input.actorRole) ? actor : firstText(input.pickedOwnerId);
  return { created_by: actor, primary_owner_id: actor && owner };
}
