/*
 * Keeps a flag, a message and a tone that tell a screen whether it may sell. One refresh function
 * sets all three: it runs on mount, every five seconds and at the end of each sync. `guardSell`
 * answers from the last result without checking anew, and shows the message if selling is locked.
 */
import { useCallback, useEffect, useState } from 'react';
import { SECOND_MS } from '#lib/time.ts';
import { showAlert } from '#platform/alerts.ts';
import { isOnline } from '#platform/network.ts';
import {
  getOfflineSalesBlockMessage,
  getStaleSyncBannerTone,
  isCatchingUpForLong,
  isOfflineSalesBlocked,
} from '#services/auth/session/offline-read-only.ts';
import { syncEvents } from '#services/outbox/sync-events.ts';

const REFRESH_MS = 5 * SECOND_MS;

/** A device that has been offline for a day may browse but not sell. A failed check also locks sales. */
export function useOfflineSalesLock() {
  const [salesBlocked, setSalesBlocked] = useState(false);
  const [blockMessage, setBlockMessage] = useState(() => getOfflineSalesBlockMessage());
  const [blockTone, setBlockTone] = useState<ReturnType<typeof getStaleSyncBannerTone>>('info');

  // Without dependencies its identity stays the same, so the effect below starts its timer and its
  // subscription only once per mount.
  const refreshSalesLock = useCallback(async () => {
    try {
      const [blocked, online] = await Promise.all([isOfflineSalesBlocked(), isOnline()]);
      setSalesBlocked(blocked);
      // Catching up counts only while the device is locked and online. Offline it can't catch up,
      // so false is passed then.
      const escalated = isCatchingUpForLong(blocked && online);
      setBlockMessage(getOfflineSalesBlockMessage(online, { escalated }));
      setBlockTone(getStaleSyncBannerTone(online, escalated));
    } catch (error) {
      console.warn('[registerSale] Offline sales check failed', error);
      // The tone stays as the last good check left it. The message is asked for without a
      // connection state, since that may be the very thing that couldn't be read.
      setSalesBlocked(true);
      setBlockMessage(getOfflineSalesBlockMessage());
    }
  }, []);

  useEffect(() => {
    void refreshSalesLock();
    const timer = setInterval(refreshSalesLock, REFRESH_MS);
    const unsubscribe = syncEvents.subscribe((isSyncing) => {
      // The start of a sync changes nothing yet; only its end can lift the lock.
      if (!isSyncing) void refreshSalesLock();
    });
    return () => {
      clearInterval(timer);
      unsubscribe();
    };
  }, [refreshSalesLock]);

  function guardSell(): boolean {
    if (salesBlocked) showAlert('Read-only', blockMessage);
    return !salesBlocked;
  }

  return { salesBlocked, blockMessage, blockTone, guardSell, refreshSalesLock };
}
