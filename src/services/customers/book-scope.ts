// A Sales Rep's book is the customers they own and those they cover. Everybody else sees the whole outlet.
import { firstText } from '#lib/values.ts';
import { isSalesRepJob } from '#services/auth/permissions/jobs.ts';
import { WALK_IN_CUSTOMER_NAME } from './walk-in-rules.ts';

export interface BookScope {
  ownerBook?: 'all' | 'book' | 'mine' | 'unclaimed' | 'covering' | 'covering_scopes';
  viewerUserId?: string | null;
  /** For "covering": whose customers. Null is the pool, absent is anybody's. */
  coveringOwnerId?: string | null;
  /** For "covering_scopes": "mine", "unclaimed", "covering:pool" and "covering:<owner's id>". */
  coveringScopeKeys?: readonly string[];
}

/** A condition on `customers c`. */
export interface Condition {
  sql: string;
  params: string[];
}

export const joinConditions = (word: 'AND' | 'OR', conditions: readonly Condition[]): Condition => ({
  sql: `(${conditions.map(({ sql }) => sql).join(` ${word} `)})`,
  params: conditions.flatMap(({ params }) => params),
});

const ownedBy = (ownerId: string | null): Condition =>
  ownerId ? { sql: 'c.primary_owner_id = ?', params: [ownerId] } : { sql: 'c.primary_owner_id IS NULL', params: [] };

const UNCLAIMED: Condition = {
  sql: '(c.primary_owner_id IS NULL AND c.is_active = 1 AND c.deleted_at IS NULL AND c.name <> ?)',
  params: [WALK_IN_CUSTOMER_NAME],
};

function coveredBy(repId: string, ownerId?: string | null): Condition {
  const covered = {
    sql: `EXISTS (SELECT 1 FROM customer_service_covers cover WHERE cover.customer_id = c.id
      AND cover.rep_user_id = ? AND cover.ends_at IS NULL AND cover.deleted_at IS NULL)`,
    params: [repId],
  };
  return ownerId === undefined ? covered : joinConditions('AND', [covered, ownedBy(ownerId)]);
}

function conditionsOfKey(key: string, repId: string): Condition[] {
  if (key === 'mine') return [ownedBy(repId)];
  if (key === 'unclaimed') return [UNCLAIMED];
  const ownerId = /^covering:(.*)$/.exec(key)?.[1];
  return ownerId === undefined ? [] : [coveredBy(repId, ownerId === 'pool' ? null : ownerId)];
}

function chosenParts({ ownerBook, coveringOwnerId, coveringScopeKeys = [] }: BookScope, repId: string): Condition[] {
  if (ownerBook === 'covering') return [coveredBy(repId, coveringOwnerId)];
  const keys = ownerBook === 'covering_scopes' ? coveringScopeKeys : [ownerBook ?? ''];
  return keys.flatMap((key) => conditionsOfKey(key, repId));
}

/** The walk-in customer is in nobody's book. */
export function viewerBookSql(scope: BookScope = {}): Condition {
  const repId = firstText(scope.viewerUserId);
  if (!repId || (scope.ownerBook ?? 'all') === 'all') return { sql: 'TRUE', params: [] };
  const chosen = chosenParts(scope, repId);
  const parts = chosen.length > 0 ? chosen : [ownedBy(repId), coveredBy(repId)];
  return joinConditions('AND', [{ sql: 'c.is_default = 0', params: [] }, joinConditions('OR', parts)]);
}

/** A Sales Rep owns whom they add; anybody else adds to the picked rep's book, or to the pool. */
export function assignCreateOwnership(input: {
  actorUserId?: string | null;
  actorRole?: string | null;
  pickedOwnerId?: string | null;
}): { created_by: string | null; primary_owner_id: string | null } {
  const actor = firstText(input.actorUserId);
  const owner = isSalesRepJob(input.actorRole) ? actor : firstText(input.pickedOwnerId);
  return { created_by: actor, primary_owner_id: actor && owner };
}
