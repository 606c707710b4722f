import { withLocalDb } from '#db/connection.ts';
import { isTransactionHandle } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { type UnbrickBudget, withUnbrickRetryBudget } from '#db/unbrick.ts';
import { SQL_MAY_WORK } from '../passcodes/local-users.ts';
import { peekCachedUserStores } from '../user-stores.ts';
import type { RoleKey } from './role-table.ts';
import { roleForCapabilityFallback } from './roles.ts';

type MaybeId = string | null | undefined;

export interface MemberRoleLookup {
  role: RoleKey | null;
  /** busy: the database gave no answer, and the role is a guess from the cached outlet list. */
  status: 'ok' | 'busy';
  /** The user was a member of this outlet and is suspended or removed. */
  ended?: boolean;
  /** When the membership last changed. */
  changedAt?: string;
}

const RANKS: Record<string, number> = { owner: 1, merchant_admin: 1, admin: 2, manager: 3 };

const highestRanking = <T extends { role: string }>(holders: T[]): T | undefined =>
  holders.toSorted((a, b) => (RANKS[a.role] ?? 9) - (RANKS[b.role] ?? 9))[0];

async function queryMembership(db: LocalDb, storeId: MaybeId, userId: string): Promise<MemberRoleLookup> {
  const rows = await db.all<{ role: string; may_work: number; updated_at: string }>(
    `SELECT lower(trim(m.role)) AS role, m.updated_at, ${SQL_MAY_WORK} AS may_work
     FROM store_members m LEFT JOIN users u ON u.id = m.user_id
     WHERE m.user_id = ? AND m.store_id = COALESCE(?, m.store_id)`,
    [userId, storeId || null],
  );
  const active = highestRanking(rows.filter((row) => row.may_work));
  if (active) return { role: active.role, status: 'ok', changedAt: active.updated_at };
  if (storeId) return { role: null, status: 'ok', ended: rows.length > 0 };
  const business = await db.first(`SELECT 1 FROM merchants WHERE owner_user_id = ? AND status = 'active'`, [userId]);
  return { role: business ? 'owner' : null, status: 'ok' };
}

/** Without an outlet, the user's highest role anywhere. */
export function roleFromCachedUserStores(storeId: MaybeId): RoleKey | null {
  const stores = (peekCachedUserStores() ?? []).filter((store) => !storeId || store.id === storeId);
  return roleForCapabilityFallback(highestRanking(stores)?.role);
}

/** Without an outlet, the user's highest role anywhere. Never fails. */
export async function lookupStoreMembershipRole(
  storeId: MaybeId,
  userId: MaybeId,
  retry: UnbrickBudget = { maxAttempts: 3, baseDelayMs: 200, budgetMs: 2000 },
  db?: LocalDb,
): Promise<MemberRoleLookup> {
  if (!userId) return { role: null, status: 'ok' };
  try {
    const query = () => withLocalDb((db) => queryMembership(db, storeId, userId), db);
    return await withUnbrickRetryBudget('membership-role', query, retry);
  } catch (error) {
    console.warn('[useStorePermissions] Membership lookup unresolved — unknown, not deny', error);
    return { role: roleFromCachedUserStores(storeId), status: 'busy' };
  }
}

/** Inside a transaction, pass its `db`. */
export async function getStoreMembershipRole(storeId: MaybeId, userId: MaybeId, db?: LocalDb): Promise<RoleKey | null> {
  const found = await (isTransactionHandle(db) && userId
    ? queryMembership(db, storeId, userId)
    : lookupStoreMembershipRole(storeId, userId, undefined, db));
  return found.role;
}

export async function hasWarehouse(db?: LocalDb): Promise<boolean> {
  const sql = `SELECT 1 FROM inventory_locations WHERE deleted_at IS NULL AND location_type = 'warehouse'`;
  return (await withLocalDb((db) => db.first(sql), db)) !== null;
}
