import { withLocalDb } from '#db/connection.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';

type NamedVisit = Row<'agent_visits'> & { customer_name: string | null };

const ACTIVE_VISIT_SQL = `
  SELECT v.*, c.name AS customer_name FROM agent_visits v LEFT JOIN customers c ON c.id = v.customer_id
  WHERE v.store_id = ?1 AND (?2 IS NULL OR v.agent_user_id = ?2) AND v.status = 'active' AND v.deleted_at IS NULL
  ORDER BY v.started_at DESC, v.id DESC LIMIT 1`;

/** The row as it is stored; of any rep when none is named. Screens ask the visit service, which ends leftovers first. */
export const readActiveVisit = (storeId: string, userId: string | null, db?: LocalDb) =>
  withLocalDb((db) => db.first<NamedVisit>(ACTIVE_VISIT_SQL, [storeId, userId]), db);
