/*
 * Ends sessions by stamping `revoked_at` on their rows, which stay in place; both narrower helpers
 * go through `endSessions`.
 */
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';

/**
 * A session that has already ended keeps its first time, so ending it twice is harmless.
 */
export function endSessions(cloud: Cloud, sessions: Row<'sessions'>[]): void {
  const revoked_at = cloud.nowIso();
  for (const { id } of sessions.filter((session) => !session.revoked_at)) save(cloud, 'sessions', { id, revoked_at });
}

export const endSession = (cloud: Cloud, id: string | null): void =>
  endSessions(cloud, cloud.db.where('sessions', { id }));

/** Whoever knows only the old passcode is out, wherever they are signed in. */
export const endOtherSessions = (cloud: Cloud, userId: string, ownSessionId: string | null): void =>
  endSessions(
    cloud,
    cloud.db.where('sessions', { user_id: userId }).filter(({ id }) => id !== ownSessionId),
  );
