import { index, json, key, NOW, table, text, time } from './declare.ts';

/**
 * The device's key-value store; every service writes its own keys, with insert-or-replace. Holds the schema's
 * version stamp too (`schema:version`, `schema:verified_at`). Not synced.
 */
export const app_state = table({
  key: key, // namespaced by a prefix; read exactly or by prefix
  value: text, // text, also for numbers and times; records as JSON; to clear, delete the row
});

/**
 * The ledger of repairs: one that has run on this database; written by the repair pass, which runs one-time
 * repairs only when their id is missing here. Not synced.
 */
export const schema_repairs = table({
  id: key, // like `repair.stores.business_id`
  description: text.default(''),
  applied_at: time.default(NOW),
});

/**
 * A push message or debug event of this device; written by the notification history service, which keeps 50 rows
 * and 7 days. Not synced.
 */
export const notification_history = table({
  id: key,
  type: text,
  title: text,
  body: text.orNull,
  data: json.orNull,
  action: text.default('received'), // received, synced, dismissed, tapped
  action_at: time,
  received_at: time,
  store_id: text.orNull,
  store_name: text.orNull,
  created_at: time.default(NOW), // never read
}).with(index('idx_notification_history_received_at', 'received_at'));
