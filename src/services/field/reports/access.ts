// Whose fieldwork somebody may see: every rep's, their own, or none.

import { firstText } from '#lib/values.ts';
import { canDrillToFieldLedger } from '#services/auth/permissions/field-grants.ts';
import type { PermissionCheck } from '#services/auth/permissions/role-table.ts';

type UserId = string | null | undefined;

/**
 * Store-wide access takes precedence, so the two flags are never both true. Any one of the three
 * grants is enough for somebody's own reports.
 */
export function fieldReportAccess(can: PermissionCheck): { storeWide: boolean; ownOnly: boolean } {
  const storeWide = canDrillToFieldLedger(can);
  const works = can('agents', 'read') || can('visits', 'read') || can('visits', 'create');
  return { storeWide, ownOnly: works && !storeWide };
}

export const canOpenStoreFieldReports = (can: PermissionCheck): boolean => fieldReportAccess(can).storeWide;

export const canOpenOwnFieldReports = (can: PermissionCheck): boolean => fieldReportAccess(can).ownOnly;

export const hasFieldReports = (can: PermissionCheck): boolean =>
  canOpenStoreFieldReports(can) || canOpenOwnFieldReports(can);

const ownReportAgentId = (userId: UserId): string | null => firstText(userId);

/** Without a rep, an own report would be everybody's. */
export function requireOwnReportAgent(userId: UserId): string {
  const agentUserId = ownReportAgentId(userId);
  if (!agentUserId) throw new Error('OWN_REPORT_AGENT_REQUIRED');
  return agentUserId;
}

/**
 * Read the scope before agentUserId: null stands for every rep under 'store' and for nobody under
 * 'none'. Somebody with access to their own reports but no user id gets 'none' here, where
 * requireOwnReportAgent would throw.
 */
export function storeFieldReportScope({ can, userId }: { can: PermissionCheck; userId: UserId }) {
  if (canOpenStoreFieldReports(can)) return { scope: 'store', agentUserId: null } as const;
  const agentUserId = canOpenOwnFieldReports(can) ? ownReportAgentId(userId) : null;
  return agentUserId ? ({ scope: 'own', agentUserId } as const) : ({ scope: 'none', agentUserId: null } as const);
}
