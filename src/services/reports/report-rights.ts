import type { PermissionCheck } from '#services/auth/permissions/role-table.ts';

export const REPORT_LOCKED_MESSAGE = 'You need a manager permission to open this report.';

/** `permission` is an area and an action: `reports:view_sales`. */
export function holdsPermission(can: PermissionCheck, permission: string): boolean {
  const [area = '', action = ''] = permission.split(':');
  return can(area, action);
}
