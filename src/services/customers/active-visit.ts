import { withLocalDb } from '#db/connection.ts';
import type { Row } from '#db/schema/index.ts';

const ACTIVE_VISIT_SQL = `
  SELECT * FROM agent_visits WHERE store_id = ? AND agent_user_id = ? AND status = 'active' AND deleted_at IS NULL
  ORDER BY started_at DESC LIMIT 1`;

export const getActiveVisit = (storeId: string, userId: string) =>
  withLocalDb((db) => db.first<Row<'agent_visits'>>(ACTIVE_VISIT_SQL, [storeId, userId]));
