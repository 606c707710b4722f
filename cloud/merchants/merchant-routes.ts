import type { Routes } from '../core/call.ts';
import { wire } from '../core/wire.ts';

interface Belonging {
  id: string;
  owner_user_id: string;
  role_key: string | null;
}

export const merchantRoutes: Routes = {
  'GET /merchants/mine': ({ cloud, caller }) =>
    cloud.db
      .all<Belonging>(
        `SELECT b.id, b.owner_user_id, r.role_key FROM merchants b
         LEFT JOIN merchant_members m ON m.merchant_id = b.id AND m.user_id = ?1 AND m.is_active = 1
         LEFT JOIN role_definitions r ON r.id = m.role_id
         WHERE b.deleted_at IS NULL AND (b.owner_user_id = ?1 OR m.id IS NOT NULL) ORDER BY b.name`,
        caller.userId,
      )
      .map(({ id, owner_user_id, role_key }) => ({
        ...wire(cloud.db, 'merchants', { id }),
        is_owner: owner_user_id === caller.userId,
        member_role_key: role_key,
      })),
};
