import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { DAY_MS, HOUR_MS, MINUTE_MS, nowMs } from '#lib/time.ts';
import type { NotificationHistoryItem } from '#services/messaging/notification-history.ts';

export function ageLabel(time: string): string {
  const age = nowMs() - Date.parse(time);
  if (age < MINUTE_MS) return 'Just now';
  if (age < HOUR_MS) return `${Math.floor(age / MINUTE_MS)}m ago`;
  if (age < DAY_MS) return `${Math.floor(age / HOUR_MS)}h ago`;
  return age < 7 * DAY_MS ? `${Math.floor(age / DAY_MS)}d ago` : formatStoreDateTime(time);
}

function lineOf({ receivedAt, type, action, storeName, storeId, title, body }: NotificationHistoryItem): string {
  const store = storeName ?? storeId ?? 'store: n/a';
  return `[${receivedAt}] type=${type} action=${action} store=${store} title=${title}${body && ` | ${body}`}`;
}

export const copyBufferOf = (entries: NotificationHistoryItem[]): string =>
  entries.map(lineOf).join('\n') || 'No notification log yet.';
