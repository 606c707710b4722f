/*
 * Loads the collections counts for the selected store and viewer, returns them, and copies them to
 * the attention store. They are read again on a timer, when a sync ends and when the page becomes
 * visible.
 */
import { useEffect } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { MINUTE_MS } from '#lib/time.ts';
import {
  type CollectionsMenuBadge,
  customerDueListScopeForMembership,
  loadCollectionsMenuBadge,
} from '#services/customers/collecting/debtors.ts';
import { syncEvents } from '#services/outbox/sync-events.ts';
import { useAttentionStore } from '#state/attention-store.ts';
import { useAuthStore } from '#state/auth-store.ts';

const REFRESH_MS = 5 * MINUTE_MS;

/**
 * Stands in until there are figures, so callers need not handle undefined.
 */
const NOTHING: CollectionsMenuBadge = { openCheques: 0, paymentFollowUp: 0, total: 0 };

/** Counts the open cheques and the viewer's debtors, and keeps the menu's figures in step. */
export function useCollectionsDrawerBadge(): CollectionsMenuBadge {
  const storeId = useAuthStore((auth) => auth.selectedStore?.id);
  const viewerUserId = useAuthStore((auth) => auth.user?.id);
  const { role, loading } = usePermission();
  const bookScope = customerDueListScopeForMembership({ viewerUserId, role });
  // While the permissions load, the role is not settled and the scope could be wrong, so no count
  // is made. The scope enters the dependencies by its owner, not as an object, so an equal scope
  // in a new object does not load again.
  const { data: badge, reload } = useLocalQuery(
    async (db) => (storeId && !loading ? loadCollectionsMenuBadge(storeId, { bookScope }, db) : NOTHING),
    [storeId, viewerUserId, loading, bookScope?.ownerBook],
  );

  useEffect(() => {
    const onVisibility = () => document.visibilityState === 'visible' && reload();
    const timer = setInterval(reload, REFRESH_MS);
    // Fires at both ends of a sync; only the end can have brought new rows.
    const unsubscribe = syncEvents.subscribe((isSyncing) => {
      if (!isSyncing) reload();
    });
    document.addEventListener('visibilitychange', onVisibility);
    return () => {
      clearInterval(timer);
      unsubscribe();
      document.removeEventListener('visibilitychange', onVisibility);
    };
  }, [reload]);

  // Skipped until a first result exists, so the store keeps its earlier figures instead of
  // dropping to zero.
  useEffect(() => {
    if (badge) useAttentionStore.setState({ openCheques: badge.openCheques, paymentFollowUps: badge.paymentFollowUp });
  }, [badge]);
  return badge ?? NOTHING;
}
