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
): Promise<AgentVisit | null> {
  await autoEndForgottenVisits(storeId, userId, options.timezone);
  const check = refreshActiveVisitsFromServer(storeId);
  if (options.syncFromServer) await check;
  const row =
    (await readActiveVisit(storeId, userId)) ?? (options.readAll ? await readActiveVisit(storeId, null) : null);
  return row && toAgentVisit(row);
}
