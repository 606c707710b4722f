import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { findOpenDutySession, findUndoableDutySession, inferForgottenDuty } from './duty-session-service.ts';
import { followOpenVisit } from './visits/cart-visit.ts';

/** Where a rep's day stands, once a forgotten one is closed and the cart holds the open visit. */
export async function loadRepDay(storeId: string, userId: string, bagLocationId?: string | null, db?: LocalDb) {
  // A read-only device cannot close it, and must still show the day.
  await attempt('[AgentsHome] forgotten day not closed', () =>
    inferForgottenDuty({ storeId, agentUserId: userId }, db),
  );
  const [activeVisit, session, undoable] = await Promise.all([
    followOpenVisit(storeId, userId, bagLocationId, db),
    findOpenDutySession(storeId, userId, db),
    findUndoableDutySession(storeId, userId, undefined, db),
  ]);
  return { activeVisit, session, undoable: session ? null : undoable };
}
