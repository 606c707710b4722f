// What has not been looked at yet. The counts belong to the device, and outlive a reload.
import { create } from 'zustand';
import { attemptSync } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import { asRecord, firstNumber, firstText, type JsonRecord } from '#lib/values.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { useAttentionStore } from './attention-store.ts';
import { useAuthStore } from './auth-store.ts';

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

interface NotificationCounter extends Counter {
  lastSeenAt: string | null;
  /** When each person last looked, since they share the till. */
  seenBy: Record<string, string>;
  /** By whoever is signed in. */
  lastSeen(): string;
}

const readerId = () => useAuthStore.getState().user?.id ?? '';

export const useNotificationStore = create<NotificationCounter>((set, get) => {
  function write(unreadCount: number, seen: Partial<NotificationCounter> = {}): void {
    set({ unreadCount, ...seen });
    const { lastSeenAt, seenBy } = get();
    attemptSync('[NotificationStore] Failed to persist state:', () =>
      keyValueStorage.setJson(NOTIFICATIONS_KEY, { unreadCount, lastSeenAt, seenBy }),
    );
  }
  return {
    unreadCount: 0,
    lastSeenAt: null,
    seenBy: {},
    lastSeen: () => get().seenBy[readerId()] ?? '',
    setUnreadCount: (count) => write(count),
    incrementUnread: () => write(get().unreadCount + 1),
    markAllAsRead() {
      const lastSeenAt = nowIso();
      write(0, { lastSeenAt, seenBy: { ...get().seenBy, [readerId()]: lastSeenAt } });
    },
    loadFromStorage() {
      const stored = readRecord('[NotificationStore]', NOTIFICATIONS_KEY);
      if (!stored) return;
      const seenBy = asRecord(stored.seenBy) as Record<string, string>;
      set({ unreadCount: firstNumber(stored.unreadCount) ?? 0, lastSeenAt: firstText(stored.lastSeenAt), seenBy });
    },
  };
});

export const useMessageStore = create<Counter & { lastCheckedAt: string | null }>((set, get) => {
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
    markAllAsRead: () => write(0, nowIso()),
    loadFromStorage() {
      const stored = readRecord('[MessageStore]', MESSAGES_KEY);
      if (!stored) return;
      set({ unreadCount: firstNumber(stored.unreadCount) ?? 0, lastCheckedAt: firstText(stored.lastCheckedAt) });
    },
  };
});

useNotificationStore.subscribe(({ unreadCount }) => useAttentionStore.setState({ unreadNotifications: unreadCount }));
useMessageStore.subscribe(({ unreadCount }) => useAttentionStore.setState({ unreadMessages: unreadCount }));
