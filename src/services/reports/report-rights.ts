import { pairOf, type Right } from '#lib/trade/people/rights.ts';
import type { PermissionCheck } from '#services/auth/permissions/role-table.ts';

export const REPORT_LOCKED_MESSAGE = 'You need a manager permission to open this report.';

/** The cloud names it with the report, so it may be one that only a newer till knows. */
export const holdsPermission = (can: PermissionCheck, permission: string): boolean =>
  can(...pairOf(permission as Right));
