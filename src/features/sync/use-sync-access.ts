/*
 * Turns the user's role, permissions and selected store into what they may see and manage in sync,
 * and derives from it the decider that the outbox reads take.
 */
import { useMemo } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { isMerchantHomeRole } from '#services/navigation/paths.ts';
import type { Decider } from '#services/outbox/whole-changes.ts';
import { syncDetailsAccess } from '#services/sync/health/access.ts';
import { useAuthStore } from '#state/auth-store.ts';

export function useSyncAccess() {
  const { can, role } = usePermission();
  const hasActiveStore = useAuthStore((state) => state.selectedStore !== null);
  return syncDetailsAccess({
    merchantHome: isMerchantHomeRole(role),
    settingsRead: can('settings', 'read'),
    hasActiveStore,
  });
}

/** For whom changes wait: a cashier is asked nothing about what a manager has changed. */
export function useDecider(): Decider {
  const { canManageQueue: decidesForAll } = useSyncAccess();
  const userId = useAuthStore((state) => state.user?.id ?? null);
  // Stays the same object until a value changes: effects and queries depend on it, and would start
  // over on each render.
  return useMemo(() => ({ userId, decidesForAll }), [userId, decidesForAll]);
}
