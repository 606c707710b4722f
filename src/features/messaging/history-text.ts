import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { DAY_MS, HOUR_MS, MINUTE_MS, nowMs } from '#lib/time.ts';
import { isOfSync, type NotificationHistoryItem } from '#services/messaging/notification-history.ts';

export function ageLabel(time: string): string {
  const age = nowMs() - Date.parse(time);
  if (age < MINUTE_MS) return 'Just now';
  if (age < HOUR_MS) return `${Math.floor(age / MINUTE_MS)}m ago`;
  if (age < DAY_MS) return `${Math.floor(age / HOUR_MS)}h ago`;
  return age < 7 * DAY_MS ? `${Math.floor(age / DAY_MS)}d ago` : formatStoreDateTime(time);
}

/** What the log's events mean to whoever works here, by how their titles begin. */
const EVENTS: [title: string, words: string][] = [
  ['sync:watchdog', 'A sync took too long, and starts anew'],
  ['sync:', 'The cloud did not answer. Syncing rests for a moment'],
  ['push:start', 'Sending changes to the cloud'],
  ['push:ok', 'Changes have reached the cloud'],
  ['push:error', 'Changes could not be sent yet. They are safe here'],
  ['pull:oplog:start', 'Looking for changes in the cloud'],
  ['pull:oplog:bootstrap_required', 'This outlet has to be downloaded again'],
  ['pull:oplog:', 'Changes in the cloud could not be fetched yet'],
  ['socket:last_sync:', 'Connected to the cloud'],
  ['socket:product:', 'A product was changed on another device'],
  ['socket:inventory:', 'Stock was changed on another device'],
  ['socket:customer:', 'A customer was changed on another device'],
  ['socket:credit:', "A customer's balance was changed on another device"],
  ['socket:transaction:created', 'A sale was made on another device'],
  ['socket:transaction:', 'A sale was changed on another device'],
  ['socket:order:inserted', 'A new order came in'],
  ['socket:order:', 'An order was changed on another device'],
  ['socket:sale:', 'An order was changed on another device'],
  ['socket:', 'There are changes in the cloud'],
  ['', 'This device exchanged changes with the cloud'],
];

/** How an entry reads on the screen. Support gets it as it was written. */
export function entryWords(entry: NotificationHistoryItem): { title: string; body: string } {
  const { type, title, body } = entry;
  if (!isOfSync(entry)) return { title, body };
  if (type !== 'sync_debug') return { title: 'There are changes in the cloud', body: '' };
  return { title: EVENTS.find(([start]) => title.startsWith(start))?.[1] ?? '', body: '' };
}

function lineOf({ receivedAt, type, action, storeName, storeId, title, body }: NotificationHistoryItem): string {
  const store = storeName ?? storeId ?? 'store: n/a';
  return `[${receivedAt}] type=${type} action=${action} store=${store} title=${title}${body && ` | ${body}`}`;
}

export const copyBufferOf = (entries: NotificationHistoryItem[]): string =>
  entries.map(lineOf).join('\n') || 'No notification log yet.';
