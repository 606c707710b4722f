// Who covers whom, as far as this device knows.
import { withLocalDb } from '#db/connection.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import type { PersonNames } from '#lib/trade/people/person-name.ts';
import { firstText } from '#lib/values.ts';
import { isSalesRepJob } from '#services/auth/permissions/jobs.ts';
import { getStoreMembershipRole } from '#services/auth/permissions/membership-role.ts';
import type { StaffMember } from '#services/auth/staff/staff-member.ts';
import { staffService } from '#services/auth/staff/staff-service.ts';
import { ownerDisplayName, ownerDisplayOrPool, UNNAMED_REP } from './labels.ts';
import { type BookCustomer, isCustomerInSalesRepBook, isUnclaimedCustomer } from './scope.ts';

export type Cover = Row<'customer_service_covers'>;

export interface CoveringOwner {
  /** Null is the pool. */
  ownerUserId: string | null;
  displayName: string;
}

export interface SalesRepOption {
  userId: string;
  displayName: string;
  /** No Sales Rep here any more, whose customers somebody must take over. */
  hasLeft?: boolean;
}

/** A condition on `customer_service_covers cover`. */
export const OPEN_COVER = 'cover.ends_at IS NULL AND cover.deleted_at IS NULL';

/** A condition on `customers c`: those who can stand in a book or in the pool. */
export const ASSIGNABLE = 'c.is_active = 1 AND c.is_default = 0 AND c.deleted_at IS NULL';

const openCovers = (condition: string, params: string[], db?: LocalDb): Promise<Cover[]> =>
  withLocalDb(
    (db) =>
      db.all<Cover>(
        `SELECT * FROM customer_service_covers cover WHERE ${condition} AND ${OPEN_COVER} ORDER BY starts_at DESC`,
        params,
      ),
    db,
  );

export const listOpenCoversForStore = (storeId: string, db?: LocalDb) => openCovers('store_id = ?', [storeId], db);

export const listOpenCoversForRep = (storeId: string, repUserId: string, db?: LocalDb) =>
  openCovers('store_id = ? AND rep_user_id = ?', [storeId, repUserId], db);

/** The latest first. */
export const listOpenCoversForCustomer = (storeId: string, customerId: string, db?: LocalDb) =>
  openCovers('store_id = ? AND customer_id = ?', [storeId, customerId], db);

export const listCoveredCustomerIds = async (storeId: string, repUserId: string, db?: LocalDb): Promise<Set<string>> =>
  new Set((await listOpenCoversForRep(storeId, repUserId, db)).map((cover) => cover.customer_id));

const asOption = ({ userId, displayName, username }: StaffMember): SalesRepOption => ({
  userId,
  displayName: firstText(displayName, username) ?? UNNAMED_REP,
});

export async function listSalesReps(storeId: string, db?: LocalDb): Promise<SalesRepOption[]> {
  return (await staffService.listMembers(storeId, db))
    .filter(({ role, status }) => isSalesRepJob(role) && status === 'active')
    .map(asOption);
}

/** For names in what is past: whoever has worked here. */
export const listColleagues = async (storeId: string): Promise<SalesRepOption[]> =>
  (await staffService.listMembers(storeId)).map(asOption);

/** The Sales Reps, then those who have left and still own customers. */
export async function listBookOwners(storeId: string, db?: LocalDb): Promise<SalesRepOption[]> {
  const owners = withLocalDb(
    (db) =>
      db.all<PersonNames & { userId: string }>(
        `SELECT DISTINCT c.primary_owner_id AS userId, owner.first_name, owner.last_name, owner.username
       FROM customers c LEFT JOIN users owner ON owner.id = c.primary_owner_id
       WHERE c.store_id = ? AND c.primary_owner_id IS NOT NULL AND ${ASSIGNABLE}`,
        [storeId],
      ),
    db,
  );
  const reps = await listSalesReps(storeId, db);
  const left = (await owners).filter(({ userId }) => !reps.some((rep) => rep.userId === userId));
  return [...reps, ...left.map((row) => ({ userId: row.userId, displayName: ownerDisplayName(row), hasLeft: true }))];
}

export async function listCoveringOwners(storeId: string, repUserId: string, db?: LocalDb): Promise<CoveringOwner[]> {
  const rows = await withLocalDb(
    (db) =>
      db.all<PersonNames & { ownerUserId: string | null }>(
        `SELECT DISTINCT c.primary_owner_id AS ownerUserId, owner.first_name, owner.last_name, owner.username
       FROM customer_service_covers cover
       JOIN customers c ON c.id = cover.customer_id AND c.deleted_at IS NULL AND c.is_default = 0
       LEFT JOIN users owner ON owner.id = c.primary_owner_id
       WHERE cover.store_id = ? AND cover.rep_user_id = ? AND ${OPEN_COVER}
       ORDER BY COALESCE(owner.first_name, owner.username, '')`,
        [storeId, repUserId],
      ),
    db,
  );
  return rows.map((row) => ({ ownerUserId: row.ownerUserId, displayName: ownerDisplayOrPool(row.ownerUserId, row) }));
}

/** Leave is not recorded anywhere: a rep counts as away while others cover every customer of theirs. */
export async function listLeaveOwnerIds(storeId: string, db?: LocalDb): Promise<Set<string>> {
  const rows = await withLocalDb(
    (db) =>
      db.all<{ id: string }>(
        `SELECT c.primary_owner_id AS id FROM customers c
       WHERE c.store_id = ? AND c.primary_owner_id IS NOT NULL AND ${ASSIGNABLE}
       GROUP BY c.primary_owner_id
       HAVING MIN(EXISTS (SELECT 1 FROM customer_service_covers cover
         WHERE cover.customer_id = c.id AND cover.rep_user_id <> c.primary_owner_id AND ${OPEN_COVER}))`,
        [storeId],
      ),
    db,
  );
  return new Set(rows.map(({ id }) => id));
}

/** Asked by every screen that takes a customer from its address. */
export async function canViewerOpenCustomer(
  storeId: string | null | undefined,
  viewerUserId: string | null | undefined,
  customer: BookCustomer | null | undefined,
  allowUnclaimed = false,
  db?: LocalDb,
): Promise<boolean> {
  if (!customer) return false;
  if (!storeId || !viewerUserId || !isSalesRepJob(await getStoreMembershipRole(storeId, viewerUserId, db))) return true;
  // The device may hold other outlets too, whose pools are not this rep's to look into.
  if (allowUnclaimed && isUnclaimedCustomer(customer) && (customer.store_id ?? storeId) === storeId) return true;
  return isCustomerInSalesRepBook(customer, viewerUserId, await listCoveredCustomerIds(storeId, viewerUserId, db));
}
