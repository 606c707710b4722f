/*
 * Gathers what needs attention from sync, stock, orders, setup and inbox, and returns it as
 * grouped items. The facts and the user's rights go separately into `buildAttentionItems`, and its
 * list passes through `useSteadyOrder` before it is grouped. The one piece of state held here is a
 * counter for asking again.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useInventoryAlerts } from '#features/inventory/alerts/use-inventory-alerts.ts';
import { useNewOrders } from '#features/orders/use-new-order-count.ts';
import { useSetupTasks } from '#features/outlets/setup/use-setup-tasks.ts';
import { useSteadyOrder } from '#features/shared/use-steady-order.ts';
import { useQueueSummary } from '#features/sync/use-queue-summary.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { jobMayAutoFetchMerchantOrg } from '#services/auth/permissions/jobs.ts';
import { buildAttentionItems, groupAttentionItems } from '#services/sync/health/attention-items.ts';
import { useAttentionStore } from '#state/attention-store.ts';
import {
  getPendingPullUserMessage,
  isDeviceUpdateAttention,
  useSyncAttentionStore,
} from '#state/sync-attention-store.ts';
import { isFieldWorkspace, useWorkspaceModeStore } from '#state/workspace-mode-store.ts';

export function useAttentionReviewItems() {
  const { isOnline } = useNetworkStatus();
  const { can, role, loading } = usePermission();
  const { isSyncing, hasPendingPull, reason, upgradeMessage } = useSyncAttentionStore();
  const { anomaly, unreadMessages, unreadNotifications } = useAttentionStore();
  // The number itself means nothing. Each change gives `useQueueSummary` a new argument, which is
  // how a refresh reaches it.
  const [refreshes, setRefreshes] = useState(0);
  const setup = useSetupTasks();
  const stock = useInventoryAlerts();
  const newOrders = useNewOrders();
  const queue = useQueueSummary(isOnline, refreshes);

  // An `anomaly` of 'uploads' sets both anomaly flags, another non-null value only the first. An
  // order count that is still undefined goes in as 0, and `isReading` below keeps that 0 from
  // passing for an answer.
  const items = buildAttentionItems(
    {
      isOnline,
      isSyncing,
      deviceUpdate: hasPendingPull && isDeviceUpdateAttention(reason),
      deviceUpdateMessage: getPendingPullUserMessage(reason, upgradeMessage),
      queue,
      anomalyNeedsAttention: anomaly !== null,
      anomalyHasPendingErrors: anomaly === 'uploads',
      setupTasks: setup.tasks,
      lowStockCount: stock.lowStockCount,
      outOfStockCount: stock.outOfStockCount,
      newOrderCount: newOrders ?? 0,
      unreadMessages,
      unreadNotifications,
    },
    {
      canReadInventory: can('inventory', 'read'),
      canReadOrders: can('orders', 'read') || can('orders', 'fulfill'),
      canReadInbox: can('sales', 'create') || can('inventory', 'read') || can('orders', 'read'),
      canSeeSetupTasks: jobMayAutoFetchMerchantOrg(role),
      isFieldWorkspace: useWorkspaceModeStore(isFieldWorkspace),
    },
  );
  // What this device knows comes at once and in its order. The cloud's part may take long, and joins at the end.
  const isReading = loading || stock.loading || newOrders === undefined || queue.unknown === 'reading';
  // Undefined stands for a list that is not ready, which differs from a finished list with no
  // items.
  const shown = useSteadyOrder(isReading ? undefined : items);
  // Setup tasks still loading keep `loading` true but are not part of `isReading`, so they don't
  // hold back the other items.
  return {
    groups: groupAttentionItems(shown),
    loading: isReading || setup.loading,
    refresh: () => setRefreshes((count) => count + 1),
  };
}
