import { usePermission } from '#features/auth/use-permission.ts';
import { ordersTabBadgeCashierScope } from '#services/sales/order-queue-scope.ts';
import { useAuthStore } from '#state/auth-store.ts';

/** Who is at the order desk: whose orders they see, and what they may do to them. */
export function useOrderViewer() {
  const storeId = useAuthStore((state) => state.selectedStore?.id ?? '');
  const userId = useAuthStore((state) => state.user?.id ?? null);
  const { can, role, loading } = usePermission();
  return {
    storeId,
    userId,
    role,
    permissionsReady: !loading,
    canFulfil: can('orders', 'fulfill'),
    canTakePayment: can('payments', 'process'),
    scope: ordersTabBadgeCashierScope(can('orders', 'read_all') || can('sales', 'read_all'), userId, role),
  };
}

export type OrderViewer = ReturnType<typeof useOrderViewer>;
