/*
 * Turns stored visit rows into the shape the app works with, and holds the rules of a visit's
 * life: who may end it, which statuses count as ended, and whether an incoming status may replace
 * the local one. It works on the values handed in and touches no database; a duration without an
 * end also reads the clock. The check for ending a visit throws, while the other rules answer with
 * a value for the caller to act on.
 */
import type { Row } from '#db/schema/index.ts';
import { nowMs, parseTimeMs, SECOND_MS } from '#lib/time.ts';
import { ENDED_WITH_DAY, STALE_VISIT_POLICY_NOTE } from '#lib/trade/field/reasons.ts';
import type { PermissionCheck } from '#services/auth/permissions/role-table.ts';
import { FieldError } from '../field-error.ts';

/** One Sales Rep's presence at one customer. */
export interface AgentVisit extends Omit<Row<'agent_visits'>, 'synced' | 'deleted_at'> {
  customer_name: string | null;
  agent_name: string | null;
  /** In lists only. */
  sale_count?: number;
  sale_total_cents?: number;
}

export type VisitRow = Row<'agent_visits'> & Partial<AgentVisit>;

export const FORCE_END_VISIT_NOTE = 'Force-ended by store manager.';

/** By a manager, or because nobody ended it in time. */
export const wasEndedForRep = ({ notes }: Pick<AgentVisit, 'notes'>): boolean =>
  [FORCE_END_VISIT_NOTE, ENDED_WITH_DAY.manager_force, STALE_VISIT_POLICY_NOTE].includes(notes ?? '');

/**
 * Because of `||`, an empty string becomes null just as a missing value does, an empty status
 * becomes 'active', and a version of 0 becomes 1.
 */
export const toAgentVisit = ({ synced, deleted_at, ...row }: VisitRow): AgentVisit => ({
  ...row,
  merchant_id: row.merchant_id || null,
  status: row.status || 'active',
  ended_at: row.ended_at || null,
  notes: row.notes || null,
  unproductive_reason: row.unproductive_reason || null,
  version: row.version || 1,
  customer_name: row.customer_name || null,
  agent_name: row.agent_name || null,
});

export const isEndedVisitStatus = (status?: string | null): boolean => status === 'ended' || status === 'cancelled';

/** The cloud's word never reopens a visit. */
export const shouldApplyIncomingVisit = (statuses: { localStatus?: string | null; incomingStatus?: string | null }) =>
  !(isEndedVisitStatus(statuses.localStatus) && statuses.incomingStatus === 'active');

/**
 * Ids are compared as strings, since the server may list them as numbers: local ['7', '8'] against
 * [7] leaves ['8']. An empty server list returns every local id.
 */
export function localActiveIdsMissingFromServer(localIds: readonly string[], serverIds: readonly (string | number)[]) {
  const listed = new Set(serverIds.map(String));
  return localIds.filter((id) => !listed.has(id));
}

export const canForceEndVisits = (can: PermissionCheck): boolean =>
  can('visits', 'read_all') || can('agents', 'manage');

/**
 * Without the check on `userId`, a missing visit and an undefined user would compare as equal.
 */
export const isOwnVisit = (visit?: Pick<AgentVisit, 'agent_user_id'> | null, userId?: string | null): boolean =>
  Boolean(userId) && visit?.agent_user_id === userId;

export function assertCanEndVisit(end: { visitAgentUserId: string; actorUserId: string; allowManage?: boolean }): void {
  if (end.visitAgentUserId !== end.actorUserId && !end.allowManage) {
    throw new FieldError('FORBIDDEN', 'You can only end your own visits');
  }
}

/** "4m 7s", and from an hour on "2h 15m". Without an end, until now. */
export function formatVisitDuration(startedAt: string | null | undefined, endedAt?: string | null): string {
  const [start, end] = [parseTimeMs(startedAt), endedAt ? parseTimeMs(endedAt) : nowMs()];
  if (start === null || end === null || end < start) return '—';
  // Rounded before it is split, so 59.6 seconds become 60 and read "1m 0s", not "0m 60s".
  const seconds = Math.round((end - start) / SECOND_MS);
  const minutes = Math.floor(seconds / 60);
  return minutes < 60 ? `${minutes}m ${seconds % 60}s` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`;
}
