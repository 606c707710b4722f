import type { LocalDb } from '#db/types.ts';
import { readActiveVisit } from '#services/customers/active-visit.ts';
import { autoEndForgottenVisits } from './end-visit.ts';
import { refreshActiveVisitsFromServer } from './server-check.ts';
import { type AgentVisit, toAgentVisit } from './visit.ts';

interface Options {
  /** The outlet's own when left out. */
  timezone?: string | null;
  /** Waits for the cloud's list of open visits, which is otherwise asked for on the side. */
  syncFromServer?: boolean;
  /** Falls back on anybody's visit. */
  readAll?: boolean;
}

export async function getActiveVisit(
  storeId: string,
  userId: string,
  options: Options = {},
  db?: LocalDb,
): Promise<AgentVisit | null> {
  await autoEndForgottenVisits(storeId, userId, options.timezone, undefined, db);
  const check = refreshActiveVisitsFromServer(storeId, db);
  if (options.syncFromServer) await check;
  const row =
    (await readActiveVisit(storeId, userId, db)) ?? (options.readAll ? await readActiveVisit(storeId, null, db) : null);
  return row && toAgentVisit(row);
}
