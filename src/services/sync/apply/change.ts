import { asRecord, firstNumber, firstText, isFlagOn, type JsonRecord } from '#lib/values.ts';

/** One change of the cloud, as the appliers take it. */
export interface SyncChange {
  table: string;
  operation: 'create' | 'update' | 'delete';
  entity_id?: string | null;
  /** The whole row, as the change left it. */
  data?: JsonRecord | null;
  server_timestamp?: string | null;
  version?: number | null;
  source?: string;
}

/** The cloud retires rows of these by switching them off. */
const SOFT_RETIRE_TABLES = [
  'store_product_sell_options',
  'location_assignments',
  'merchant_members',
  'role_definitions',
  'global_units',
];

export function normalizeOplogChange(change: JsonRecord): SyncChange {
  const table = firstText(change.table, change.table_name) ?? '';
  const data = asRecord(change.data);
  const sentAs = firstText(change.operation)?.toLowerCase();
  const isGone =
    sentAs === 'delete' ||
    Boolean(data.deleted_at) ||
    isFlagOn(data.deleted) ||
    (SOFT_RETIRE_TABLES.includes(table) && data.is_active === false);
  const isNew = sentAs === 'insert' || sentAs === 'create';
  return {
    ...change,
    table,
    operation: isGone ? 'delete' : isNew ? 'create' : 'update',
    entity_id: firstText(change.entity_id, data.id),
    data: isGone ? { ...data, deleted: true } : data,
    server_timestamp: firstText(change.server_timestamp),
    version: firstNumber(change.version),
  };
}
