import { useEffect, useRef, useState } from 'react';
import { createFollower } from '#db/following.ts';
import { usePermission } from '#features/auth/use-permission.ts';
import { useSyncEnd } from '#features/shared/use-sync-end.ts';
import { MINUTE_MS, msSince, nowMs } from '#lib/time.ts';
import { countStockAlerts } from '#services/catalog/stock/stock-alerts.ts';
import { useAttentionStore } from '#state/attention-store.ts';
import { useAuthStore } from '#state/auth-store.ts';

const REFRESH_MS = 5 * MINUTE_MS;
const LEAST_GAP_MS = 2000;
/** Every sale ends in a sync. Where counting is slow, the next count waits this many times as long as the last took. */
const REST_FACTOR = 400;

const NONE = { lowStockCount: 0, outOfStockCount: 0 };

/** Outlives the screens: the next one that shows the count need not repeat it while nothing has changed. */
const last = { storeId: '', counts: NONE, countedAt: 0, isOutdated: false };

const stock = createFollower();
stock.changed.subscribe(() => {
  last.isOutdated = true;
});

const isStillRight = (storeId: string) =>
  last.storeId === storeId && !last.isOutdated && msSince(last.countedAt) < REFRESH_MS;

/**
 * Counting reads every product, so it goes by the clock and by syncs, and not after each sale. Most syncs of an idle
 * till bring nothing, and cause no count.
 */
export function useInventoryAlerts() {
  const storeId = useAuthStore((auth) => auth.selectedStore?.id);
  const [answer, setAnswer] = useState<{ storeId: string; counts: typeof NONE }>();
  const force = useRef<() => void>(null);
  const afterRest = useRef<() => void>(null);

  useEffect(() => {
    if (!storeId) return;
    const state = { isCurrent: true, running: 0, startedAt: 0, restsUntil: 0, counts: NONE };
    let resting: ReturnType<typeof setTimeout> | undefined;
    const load = async (isForced: boolean) => {
      if (document.visibilityState !== 'visible') return;
      if (!isForced && (state.running > 0 || nowMs() < Math.max(state.startedAt + LEAST_GAP_MS, state.restsUntil)))
        return;
      state.running += 1;
      state.startedAt = nowMs();
      last.isOutdated = false;
      try {
        state.counts = await stock.read((db) => countStockAlerts(storeId, db));
        Object.assign(last, { storeId, counts: state.counts, countedAt: nowMs() });
      } catch (error) {
        console.error('[useInventoryAlerts] Error loading stats:', error);
      }
      state.running -= 1;
      state.restsUntil = nowMs() + Math.min(MINUTE_MS, (nowMs() - state.startedAt) * REST_FACTOR);
      if (state.isCurrent) setAnswer({ storeId, counts: state.counts });
    };
    const ask = () => void load(false);
    force.current = () => void load(true);
    if (isStillRight(storeId)) {
      state.counts = last.counts;
      setAnswer({ storeId, counts: last.counts });
    } else force.current();
    afterRest.current = () => {
      if (!last.isOutdated) return;
      clearTimeout(resting);
      resting = setTimeout(() => void load(true), state.restsUntil - nowMs());
    };
    const timer = setInterval(ask, REFRESH_MS);
    document.addEventListener('visibilitychange', ask);
    return () => {
      state.isCurrent = false;
      force.current = null;
      afterRest.current = null;
      clearTimeout(resting);
      clearInterval(timer);
      document.removeEventListener('visibilitychange', ask);
    };
  }, [storeId]);

  const refresh = () => force.current?.();
  useSyncEnd(() => afterRest.current?.());
  const counts = answer && answer.storeId === storeId ? answer.counts : NONE;
  const totalAlerts = counts.lowStockCount + counts.outOfStockCount;
  return { ...counts, totalAlerts, loading: Boolean(storeId) && answer?.storeId !== storeId, refresh };
}

/** The alert leads to the stock list, so only those who may open it get one. */
export function useStockAlertsBadge(): void {
  const { totalAlerts, loading } = useInventoryAlerts();
  const stockAlerts = usePermission().can('inventory', 'read') ? totalAlerts : 0;
  useEffect(() => {
    if (!loading) useAttentionStore.setState({ stockAlerts });
  }, [stockAlerts, loading]);
}
