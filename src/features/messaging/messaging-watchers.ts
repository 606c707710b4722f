import { useEffect } from 'react';
import { attempt } from '#lib/attempt.ts';
import { MINUTE_MS } from '#lib/time.ts';
import { showInfoToast } from '#platform/toast.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { messageService } from '#services/messaging/message-service.ts';
import { notificationHistoryService } from '#services/messaging/notification-history.ts';
import { recountNotifications } from '#services/messaging/push-handling.ts';
import { syncDebugEvents } from '#services/sync/signals.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useMessageStore, useNotificationStore } from '#state/unread-stores.ts';
import { usePushNotifications } from './use-push-notifications.ts';

/** An idle till pays for each request. */
const RECOUNT_MS = 5 * MINUTE_MS;

/** No event tells of a new message, and a till may have no push, so the count is asked for. */
function useUnreadMessageCount(): void {
  const storeId = useAuthStore((state) => state.selectedStore?.id);
  const userId = useAuthStore((state) => (state.authMode === 'online' ? state.user?.id : undefined));
  const { isOnline } = useNetworkStatus();

  useEffect(() => {
    if (!storeId || !userId || !isOnline) return;
    let isCurrent = true;
    const ask = async ({ announce }: { announce: boolean }) => {
      if (document.visibilityState !== 'visible') return;
      const count = await attempt('[Messages] Could not count the unread', () =>
        messageService.getUnreadCount(storeId),
      );
      const { unreadCount, setUnreadCount } = useMessageStore.getState();
      if (!isCurrent || count === undefined || count === unreadCount) return;
      setUnreadCount(count);
      if (announce && count > unreadCount) showInfoToast('You have a new message');
    };
    const askAgain = () => void ask({ announce: true });
    void ask({ announce: false });
    const timer = setInterval(askAgain, RECOUNT_MS);
    document.addEventListener('visibilitychange', askAgain);
    return () => {
      isCurrent = false;
      clearInterval(timer);
      document.removeEventListener('visibilitychange', askAgain);
    };
  }, [storeId, userId, isOnline]);
}

/** Mounted while somebody is signed in. */
export function MessagingWatchers(): null {
  const userId = useAuthStore((state) => state.user?.id);
  useEffect(() => {
    useMessageStore.getState().loadFromStorage();
    useNotificationStore.getState().loadFromStorage();
    return syncDebugEvents.subscribe(notificationHistoryService.addDebugEvent);
  }, []);
  useEffect(() => {
    if (userId) void attempt('[Notifications] Could not count the unread', recountNotifications);
  }, [userId]);
  useUnreadMessageCount();
  usePushNotifications();
  return null;
}
