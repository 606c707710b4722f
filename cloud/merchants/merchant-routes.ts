/*
 * Tells a caller which businesses they belong to, and who works in one of them. The list of
 * businesses starts from a query over ownership and active membership, which belongsTo then
 * narrows by device and by rights. The team is put together per outlet from the actors that the
 * caller has there, followed by the members who have no outlet. Both parts of the team describe
 * people through personOf.
 */
import { type Call, described, withAccount } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { wire } from '../core/wire.ts';
import { businessDenialOf } from '../devices/admission.ts';
import { actorsInBusiness, actorsOf, can, holdsAnyRight } from '../members/access.ts';
import { inBusiness, type WorkCall } from '../members/entries.ts';
import { displayName } from '../members/members.ts';
import { packsOf } from '../members/rights.ts';
import { merchantCalls } from './calls.ts';

/**
 * The role_key is null for an owner without an active membership, and also when the membership's
 * role has no definition, because both joins are left joins.
 */
interface Belonging {
  id: string;
  owner_user_id: string;
  role_key: string | null;
}

function personOf(cloud: Cloud, userId: string) {
  const { username, phone, email } = cloud.db.get('users', userId) ?? {};
  return { userId, username, displayName: displayName(cloud, userId), phone, email };
}

/**
 * A suspended job still ties a person to an outlet, since only revoked ones are passed over. A job
 * in another business does not count.
 */
const UNASSIGNED_SQL = `SELECT id, user_id FROM merchant_members b WHERE merchant_id = ?1 AND is_active = 1 AND NOT EXISTS (
  SELECT 1 FROM store_members m JOIN stores s ON s.id = m.store_id
  WHERE m.user_id = b.user_id AND s.merchant_id = ?1 AND m.status <> 'revoked')`;

/** Only the outlets where the caller may see the staff. */
function teamOf(call: WorkCall) {
  const { cloud } = call;
  const { merchant_id } = call.actor.store;
  const outlets = actorsInBusiness(call, merchant_id)
    .filter((actor) => can(actor, 'staff:read'))
    .map(({ store }) => ({
      id: store.id,
      name: store.name,
      storeCode: store.store_code,
      members: cloud.db
        .where('store_members', { store_id: store.id, deleted_at: null })
        .filter(({ status }) => status !== 'revoked')
        .map(({ id, user_id, role, status }) => ({
          ...personOf(cloud, user_id),
          memberId: id,
          storeId: store.id,
          role,
          status,
          packs: packsOf(cloud.db, id).map(({ id, name }) => ({ id, name })),
        })),
    }));
  // The query looks at the outlets of the whole business, not just those listed above. Somebody
  // who works only where the caller may not see the staff therefore appears in neither list.
  const unassigned = cloud.db
    .all<{ id: string; user_id: string }>(UNASSIGNED_SQL, merchant_id)
    .map(({ id, user_id }) => ({ ...personOf(cloud, user_id), memberId: id, role: 'team_member' }));
  return { outlets, unassigned };
}

/** Whether the caller may know a business from within: as its owner, or by a job at one of its outlets. */
function belongsTo(call: Call, businessId: string, ownerId: string): boolean {
  // For an owner the device alone decides. When it is denied the answer is false, even if the
  // owner also has a job at an outlet.
  if (ownerId === call.caller.userId) return !businessDenialOf(call.cloud, businessId, call.caller.deviceId);
  return actorsOf(call).some((actor) => actor.store.merchant_id === businessId && holdsAnyRight(actor));
}

/**
 * A job at an outlet is not enough for the list: without ownership or an active merchant_members
 * row, the query drops the business before belongsTo is asked.
 */
export const merchantRoutes = described(merchantCalls, {
  'GET /merchants/mine': withAccount((call) =>
    call.cloud.db
      .all<Belonging>(
        `SELECT b.id, b.owner_user_id, r.role_key FROM merchants b
         LEFT JOIN merchant_members m ON m.merchant_id = b.id AND m.user_id = ?1 AND m.is_active = 1
         LEFT JOIN role_definitions r ON r.id = m.role_id
         WHERE b.deleted_at IS NULL AND (b.owner_user_id = ?1 OR m.id IS NOT NULL) ORDER BY b.name`,
        call.caller.userId,
      )
      .filter(({ id, owner_user_id }) => belongsTo(call, id, owner_user_id))
      .map(({ id, owner_user_id, role_key }) => ({
        ...wire(call.cloud.db, 'merchants', { id }),
        is_owner: owner_user_id === call.caller.userId,
        member_role_key: role_key,
      })),
  ),

  'GET /merchants/:merchantId/team': inBusiness('staff:read', teamOf),
});
