import { usePermission } from '#features/auth/use-permission.ts';
import { isMerchantHomeRole } from '#services/navigation/paths.ts';
import { syncDetailsAccess } from '#services/sync/health/access.ts';
import { useAuthStore } from '#stores/auth-store.ts';

export function useSyncAccess() {
  const { can, role } = usePermission();
  const hasActiveStore = useAuthStore((state) => state.selectedStore !== null);
  return syncDetailsAccess({
    merchantHome: isMerchantHomeRole(role),
    settingsRead: can('settings', 'read'),
    hasActiveStore,
  });
}
