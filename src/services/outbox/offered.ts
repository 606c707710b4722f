// Offered to callers to come: what waits in the outbox, and sending an outlet's settings through it.
import { getRow } from '#db/rows.ts';
import { type EnteredColumn, enteredColumns, type Row, TABLES } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { firstNumber, isFlagOn, parseJson, pick } from '#lib/values.ts';
import { enqueue, enqueueEdit } from './enqueue.ts';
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

const structured = (text: string): unknown => {
  const parsed = parseJson(text);
  return parsed === undefined ? text || null : parsed;
};

const flag = (value: unknown, fallback: boolean): boolean =>
  isFlagOn(value) || (firstNumber(value) === 0 ? false : fallback);

/** An interval of 0 is none. Elsewhere, as for auto-lock, 0 means "never" and must not fall back to the default. */
const isInterval = (column: string): boolean => column.endsWith('_interval_minutes');

function sentValue(column: EnteredColumn<'store_settings'>, row: Row<'store_settings'>): unknown {
  const { kind, default: fallback = null } = TABLES.store_settings.columns[column].spec;
  const value = row[column];
  if (kind === 'json') return structured(String(value ?? ''));
  if (kind === 'flag') return flag(value, fallback === 1);
  if (kind !== 'integer') return value;
  const number = firstNumber(value);
  return number === null || (number === 0 && isInterval(column)) ? fallback : number;
}

/**
 * Queues what was changed of the outlet's settings, or without `before` the row as it stands. Pass the `db` of the
 * transaction that changed it.
 */
export function enqueueStoreSettingsSync(
  storeId: string,
  db?: LocalDb,
  before?: Row<'store_settings'> | null,
): Promise<void> {
  return withOutboxWrite(async (db) => {
    const row = await getRow('store_settings', storeId, db);
    if (!row) return console.warn('[storeSettingsSync] enqueue: no local store_settings row', storeId);
    if (before) {
      await enqueueEdit('store_settings', before, pick(row, enteredColumns('store_settings')), db);
      return requestSync(db);
    }
    const payload = {
      store_id: storeId,
      ...Object.fromEntries(enteredColumns('store_settings').map((column) => [column, sentValue(column, row)])),
      block_business_credit_limit: Number(isFlagOn(row.block_business_credit_limit)),
      version: firstNumber(row.version) || 1,
      created_at: row.created_at,
      updated_at: row.updated_at,
    };
    await enqueue({ entityType: 'store_settings', entityId: storeId, operation: 'update', payload }, db);
    requestSync(db);
  }, db);
}

export { updateBackgroundSyncInterval } from './schedule.ts';

export { getWindowSyncDiagnostics } from './triggers.ts';
