// A shared till sends what colleagues wrote, so each row is judged by its author's rights, else by the caller's.

import { asRecord, firstText } from '#lib/values.ts';
import type { Cloud } from '../../core/cloud.ts';
import { readToken, signToken } from '../../core/signing.ts';
import { type Actor, membershipOf } from '../../members/access.ts';
import { rightsOf } from '../../members/rights.ts';
import { type Operation, waitFor } from './operation.ts';

export const authorToken = (cloud: Cloud, { userId, store }: Actor): string =>
  signToken(cloud, 'author', { sub: userId, store_id: store.id });

function namedOutletId({ payload, entityId, entityType }: Operation): string | null {
  const { store_id, storeId, tenant_id, data, transaction } = payload;
  const beforeColon = entityId.includes(':') || entityType === 'store_settings' ? entityId.split(':')[0] : null;
  return firstText(store_id, storeId, tenant_id, asRecord(data).store_id, asRecord(transaction).store_id, beforeColon);
}

/** Rows may come after a membership has ended. They keep its rights if they were made before that. */
function actorAt(
  cloud: Cloud,
  storeId: string | null,
  userId: string | null,
  madeAt: string | null,
): Actor | undefined {
  const store = cloud.db.get('stores', storeId);
  const member = store && userId ? membershipOf(cloud, store.id, userId) : undefined;
  if (!store || !member) return undefined;
  const endedAt = member.revoked_at ?? member.suspended_at ?? '';
  const hadRights = member.status === 'active' || (madeAt !== null && madeAt <= endedAt);
  return { userId: member.user_id, store, member, rights: hadRights ? rightsOf(cloud.db, member) : [] };
}

/** Anybody can join by the outlet's code, so a member without any right counts no more than one who has left. */
const isAtWork = (actor: Actor | undefined): boolean => actor?.member.status === 'active' && actor.rights.length > 0;

export function actorFor(cloud: Cloud, caller: Actor, operation: Operation, isShared = false): Actor {
  const author = readToken(cloud, 'author', operation.authorToken);
  const [authorId, authorStoreId] = [firstText(author?.sub), firstText(author?.store_id)];
  const storeId = namedOutletId(operation) ?? (isShared ? authorStoreId : null) ?? caller.store.id;
  const businessOf = (id: string | null) => cloud.db.get('stores', id)?.merchant_id;
  const nearby = (id: string | null) => (isShared && businessOf(id) === businessOf(storeId) ? id : null);

  function callerAt(id: string | null): Actor | undefined {
    const actor = actorAt(cloud, id, caller.userId, operation.madeAt);
    return isAtWork(actor) ? actor : undefined;
  }
  // The sender chooses `madeAt`, so the row of an author who has left needs a caller who still works there.
  function authorAt(id: string | null): Actor | undefined {
    const actor = actorAt(cloud, id, authorId, operation.madeAt);
    return isAtWork(actor) || callerAt(id) ? actor : undefined;
  }

  const actor =
    authorAt(storeId) ?? authorAt(nearby(authorStoreId)) ?? callerAt(storeId) ?? callerAt(nearby(caller.store.id));
  if (!actor)
    throw waitFor('store_session_mismatch', 'This change belongs to another outlet. Sign in there to send it.');
  return actor;
}
