import type { PermissionCheck } from '#services/auth/permissions/role-table.ts';

export function syncDetailsAccess(user: { merchantHome: boolean; settingsRead: boolean; hasActiveStore: boolean }) {
  const manages = user.merchantHome || user.settingsRead;
  return { canView: user.hasActiveStore, canManageStorage: manages, canManageQueue: manages };
}

/** @public */
export const canSeeOwnSyncUploads = (can: PermissionCheck): boolean =>
  can('sales', 'create') || can('visits', 'create') || can('agents', 'read');
