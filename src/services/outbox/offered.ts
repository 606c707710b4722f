// Offered to callers to come: what waits in the outbox, and sending an outlet's settings through it.
import { getRow } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { DEFAULT_LOW_STOCK_THRESHOLD } from '#lib/trade/stock-status.ts';
import { firstNumber, isFlagOn, parseJson } from '#lib/values.ts';
import { enqueue } from './enqueue.ts';
import { SALE_ENTITY_TYPES, saleMirrorEntityIds } from './entity.ts';
import { withOutboxWrite } from './marks.ts';
import { hasOpenOutbox } from './queries.ts';
import { openRowCount } from './summary.ts';
import { requestSync } from './triggers.ts';
import type { SyncQueueSummary } from './types.ts';

export function buildSyncQueueDisplayCounts(summary: Omit<SyncQueueSummary, 'synced' | 'total'>) {
  const { pending, processing, failed, needsReview } = summary;
  return { pending, processing, failed, needsReview, openOutbound: openRowCount(summary) };
}

export const SERVER_FAULT_RETRY_REASON = 'server_fault';

/** Does this device hold a change of the sale that is still unsent? */
export async function hasPendingLocalSaleMirror(
  sale: { id?: string | null; storeId?: string | null; uploadIntent?: unknown },
  db?: LocalDb,
): Promise<boolean> {
  if (!sale.id) return false;
  return (
    isFlagOn(sale.uploadIntent) || hasOpenOutbox(SALE_ENTITY_TYPES, saleMirrorEntityIds(sale.id, sale.storeId), db)
  );
}

export async function hasPendingLocalSaleOnDb(db: LocalDb, id: string, storeId?: string | null): Promise<boolean> {
  const local = await db.first<{ upload_intent: number; store_id: string }>(
    'SELECT upload_intent, store_id FROM transactions WHERE id = ?',
    [id],
  );
  return hasPendingLocalSaleMirror({ id, storeId: storeId ?? local?.store_id, uploadIntent: local?.upload_intent }, db);
}

const structured = (text: string | null): unknown => {
  const parsed = parseJson(text);
  return parsed === undefined ? text || null : parsed;
};

const flag = (value: unknown, fallback: boolean): boolean =>
  isFlagOn(value) || (firstNumber(value) === 0 ? false : fallback);

const nonZero = (value: unknown, fallback: number): number => firstNumber(value) || fallback;

/** Queues the outlet's settings row as it stands. Pass the `db` of the transaction that changed it. */
export function enqueueStoreSettingsSync(storeId: string, db?: LocalDb): Promise<void> {
  return withOutboxWrite(async (db) => {
    const row = await getRow('store_settings', storeId, db);
    if (!row) return console.warn('[storeSettingsSync] enqueue: no local store_settings row', storeId);
    const payload = {
      store_id: storeId,
      receipt_template: structured(row.receipt_template),
      tax_configuration: structured(row.tax_configuration),
      payment_methods: structured(row.payment_methods),
      delivery_pricing_policy: structured(row.delivery_pricing_policy),
      offline_mode_enabled: flag(row.offline_mode_enabled, true),
      sync_interval_minutes: nonZero(row.sync_interval_minutes, 15),
      bootstrap_interval_minutes: nonZero(row.bootstrap_interval_minutes, 60),
      // For auto-lock and the low-stock warning, 0 means "never" and must not fall back to the default.
      auto_lock_minutes: firstNumber(row.auto_lock_minutes) ?? 30,
      low_stock_alert_enabled: flag(row.low_stock_alert_enabled, true),
      low_stock_threshold: firstNumber(row.low_stock_threshold) ?? DEFAULT_LOW_STOCK_THRESHOLD,
      auto_backup_enabled: flag(row.auto_backup_enabled, true),
      currency_code: row.currency_code,
      timezone: row.timezone,
      business_hours: structured(row.business_hours),
      max_product_discount_percent: firstNumber(row.max_product_discount_percent),
      block_partner_minimum_order: flag(row.block_partner_minimum_order, false),
      block_business_credit_limit: Number(isFlagOn(row.block_business_credit_limit)),
      version: nonZero(row.version, 1),
      created_at: row.created_at,
      updated_at: row.updated_at,
    };
    await enqueue({ entityType: 'store_settings', entityId: storeId, operation: 'update', payload }, db);
    requestSync(db);
  }, db);
}

export { updateBackgroundSyncInterval } from './schedule.ts';

export { getWindowSyncDiagnostics } from './triggers.ts';
