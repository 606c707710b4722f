/*
 * Lists the setup tasks for the current user and store, and copies them to the attention store for
 * the badge. The list is queried again when the user, the connection or one of the listed store
 * fields changes.
 */
import { useEffect } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { listSetupTasks } from '#services/outlets/setup/setup-tasks.ts';
import { useAttentionStore } from '#state/attention-store.ts';
import { useAuthStore } from '#state/auth-store.ts';

/**
 * One shared array keeps its identity between renders, so the badge effect doesn't rerun for an
 * empty list.
 */
const NONE: never[] = [];

/** Built anew each time the screen is shown. */
export function useSetupTasks() {
  const store = useAuthStore((state) => state.selectedStore);
  const userId = useAuthStore((state) => state.user?.id);
  const { isOnline } = useNetworkStatus();
  const { data, loading, reload } = useLocalQuery(
    async (db) => ({ userId, storeId: store?.id, tasks: await listSetupTasks(store, userId, db) }),
    [store?.id, store?.merchant_id, store?.logo_url, store?.banner_image_url, userId, isOnline],
  );
  // On a shared till the next user must not see the owner's list while their own is built.
  const tasks = data && data.userId === userId && data.storeId === store?.id ? data.tasks : NONE;
  // A task without a count adds 1, so counts of 3 and none total 4.
  return {
    tasks,
    primaryTask: tasks[0] ?? null,
    totalCount: tasks.reduce((sum, { count = 1 }) => sum + count, 0),
    hasTasks: tasks.length > 0,
    loading,
    refresh: reload,
  };
}

export function useSetupTasksBadge(): void {
  const { tasks: setupTasks, loading } = useSetupTasks();
  useEffect(() => {
    // Waits for loading to end, so the badge keeps its last tasks meanwhile.
    if (!loading) useAttentionStore.setState({ setupTasks });
  }, [setupTasks, loading]);
}
