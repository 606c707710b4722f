// What has not been looked at yet. The counts belong to the device, and outlive a reload.
import { create } from 'zustand';
import { attemptSync } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import { asRecord, firstNumber, firstText, type JsonRecord } from '#lib/values.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { useAttentionStore } from './attention-store.ts';

const NOTIFICATIONS_KEY = '@notification_unread_count';
const MESSAGES_KEY = '@pos/message-store';

interface Counter {
  unreadCount: number;
  setUnreadCount(count: number): void;
  incrementUnread(): void;
  markAllAsRead(): void;
  loadFromStorage(): void;
}

const readRecord = (tag: string, key: string): JsonRecord | undefined =>
  attemptSync(`${tag} Failed to load from storage:`, () => {
    const text = keyValueStorage.getItem(key);
    return text === null ? undefined : asRecord(JSON.parse(text));
  });

export const useNotificationStore = create<Counter & { lastSeenAt: string | null }>((set, get) => {
  function write(unreadCount: number, lastSeenAt = get().lastSeenAt): void {
    set({ unreadCount, lastSeenAt });
    attemptSync('[NotificationStore] Failed to persist state:', () =>
      keyValueStorage.setJson(NOTIFICATIONS_KEY, { unreadCount, lastSeenAt }),
    );
  }
  return {
    unreadCount: 0,
    lastSeenAt: null,
    setUnreadCount: (count) => write(count),
    incrementUnread: () => write(get().unreadCount + 1),
    markAllAsRead: () => write(0, nowIso()),
    loadFromStorage() {
      const stored = readRecord('[NotificationStore]', NOTIFICATIONS_KEY);
      if (stored) set({ unreadCount: firstNumber(stored.unreadCount) ?? 0, lastSeenAt: firstText(stored.lastSeenAt) });
    },
  };
});

export const useMessageStore = create<Counter & { lastCheckedAt: string | null; decrementUnread(): void }>(
  (set, get) => {
    function write(unreadCount: number, lastCheckedAt = get().lastCheckedAt): void {
      set({ unreadCount, lastCheckedAt });
      attemptSync('[MessageStore] Failed to persist state:', () =>
        keyValueStorage.setJson(MESSAGES_KEY, { unreadCount, lastCheckedAt }),
      );
    }
    return {
      unreadCount: 0,
      lastCheckedAt: null,
      setUnreadCount: (count) => write(count),
      incrementUnread: () => write(get().unreadCount + 1),
      decrementUnread: () => write(Math.max(0, get().unreadCount - 1)),
      markAllAsRead: () => write(0, nowIso()),
      loadFromStorage() {
        const stored = readRecord('[MessageStore]', MESSAGES_KEY);
        if (!stored) return;
        set({ unreadCount: firstNumber(stored.unreadCount) ?? 0, lastCheckedAt: firstText(stored.lastCheckedAt) });
      },
    };
  },
);

useNotificationStore.subscribe(({ unreadCount }) => useAttentionStore.setState({ unreadNotifications: unreadCount }));
useMessageStore.subscribe(({ unreadCount }) => useAttentionStore.setState({ unreadMessages: unreadCount }));
