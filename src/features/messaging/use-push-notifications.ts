/*
 * Passes sync pushes to the membership and sync handling while the component that uses the hook is
 * mounted. One effect listens for pushes. A second one needs a store, a user and a connection: it
 * registers with the server and checks again each time the page becomes visible.
 */
import { useEffect, useEffectEvent, useRef } from 'react';
import { attempt } from '#lib/attempt.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { checkAfterResume, handleSyncPush, type MembershipCallbacks } from '#services/messaging/push-handling.ts';
import { pushService } from '#services/messaging/push-service.ts';
import { type PushContext, type SyncPushMessage, storeIdOfPush } from '#services/messaging/sync-push-message.ts';
import { useAuthStore } from '#state/auth-store.ts';

export function usePushNotifications(callbacks: MembershipCallbacks = {}) {
  const storeId = useAuthStore((state) => state.selectedStore?.id);
  const userId = useAuthStore((state) => state.user?.id);
  const { isOnline } = useNetworkStatus();
  const hasRegistered = useRef(false);

  // An effect event sees the current storeId and callbacks, so the listener can be attached once
  // and still judge by the outlet that is open now. A tapped push that names no store counts as
  // one for that outlet and is dropped.
  const handle = useEffectEvent((message: SyncPushMessage, context: PushContext) => {
    // One for the open outlet was handled when it arrived, and may be long out of date when it is tapped.
    if (context.source === 'tap' && (storeIdOfPush(message) ?? storeId) === storeId) return;
    void attempt('[usePushNotifications] Error handling sync:', () => handleSyncPush(message, context, callbacks));
  });

  useEffect(() => {
    pushService.onSyncNotification((message, context) => handle(message, context));
    return pushService.removeListeners;
  }, []);

  useEffect(() => {
    if (!storeId || !userId || !isOnline) return;
    if (!hasRegistered.current) {
      void pushService.registerWithServer().then((isDone) => {
        // A false result leaves the flag down, so registration is tried again when the effect next
        // runs, for example once the connection is back.
        hasRegistered.current ||= isDone;
      });
    }
    const onVisible = () => document.visibilityState === 'visible' && void checkAfterResume(storeId, userId);
    document.addEventListener('visibilitychange', onVisible);
    return () => document.removeEventListener('visibilitychange', onVisible);
  }, [storeId, userId, isOnline]);

  return {
    // Goes around handle, so the tap rule and its error logging don't apply, and the caller gets
    // the promise.
    triggerSync: (scope: string) => handleSyncPush({ type: 'sync', scope }, undefined, callbacks),
    isRegistered: pushService.isRegistered(),
    getToken: pushService.getToken,
  };
}
