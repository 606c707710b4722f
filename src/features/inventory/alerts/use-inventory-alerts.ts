import { useEffect, useRef, useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useSyncEnd } from '#features/shared/use-sync-end.ts';
import { MINUTE_MS, nowMs } from '#lib/time.ts';
import { countStockAlerts } from '#services/catalog/stock/stock-alerts.ts';
import { useAttentionStore } from '#stores/attention-store.ts';
import { useAuthStore } from '#stores/auth-store.ts';

const REFRESH_MS = 5 * MINUTE_MS;
const LEAST_GAP_MS = 2000;

const NONE = { lowStockCount: 0, outOfStockCount: 0 };

/** Counting reads every product, so it goes by the clock and by syncs, and not after each sale. */
export function useInventoryAlerts() {
  const storeId = useAuthStore((auth) => auth.selectedStore?.id);
  const [answer, setAnswer] = useState<{ storeId: string; counts: typeof NONE }>();
  const force = useRef<() => void>(null);

  useEffect(() => {
    if (!storeId) return;
    const state = { isCurrent: true, running: 0, startedAt: 0, counts: NONE };
    const load = async (isForced: boolean) => {
      if (document.visibilityState !== 'visible') return;
      if (!isForced && (state.running > 0 || nowMs() - state.startedAt < LEAST_GAP_MS)) return;
      state.running += 1;
      state.startedAt = nowMs();
      try {
        state.counts = await countStockAlerts(storeId);
      } catch (error) {
        console.error('[useInventoryAlerts] Error loading stats:', error);
      }
      state.running -= 1;
      if (state.isCurrent) setAnswer({ storeId, counts: state.counts });
    };
    const ask = () => void load(false);
    force.current = () => void load(true);
    force.current();
    const timer = setInterval(ask, REFRESH_MS);
    document.addEventListener('visibilitychange', ask);
    return () => {
      state.isCurrent = false;
      force.current = null;
      clearInterval(timer);
      document.removeEventListener('visibilitychange', ask);
    };
  }, [storeId]);

  const refresh = () => force.current?.();
  useSyncEnd(refresh);
  const counts = answer && answer.storeId === storeId ? answer.counts : NONE;
  const totalAlerts = counts.lowStockCount + counts.outOfStockCount;
  return { ...counts, totalAlerts, loading: Boolean(storeId) && answer?.storeId !== storeId, refresh };
}

/** The alert leads to the stock list, so only those who may open it get one. */
export function useStockAlertsBadge(): void {
  const { totalAlerts } = useInventoryAlerts();
  const stockAlerts = usePermission().can('inventory', 'read') ? totalAlerts : 0;
  useEffect(() => useAttentionStore.setState({ stockAlerts }), [stockAlerts]);
}
