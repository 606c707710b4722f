// When each field that people fill in was last changed, and by whom. Tills bring their changes late, and of two changes
// of one field the later one stands.
import { asRecord, type JsonRecord } from '#lib/values.ts';
import { entityIdOf } from './change-log.ts';
import type { Cloud } from './cloud.ts';
import type { Stored } from './database.ts';
import { enteredColumns, oncePerTable, type TableName } from './tables.ts';

export interface FieldChange {
  /** By the cloud's clock. */
  made_ms: number;
  /** Of the row that it left. Whoever had that row has seen the change. */
  version: number;
  user_id: string | null;
  device_key: string | null;
}

/** What people change offline, with what they set there beside the columns that forms fill in. */
const EDITED_OFFLINE: Partial<Record<TableName, string[]>> = {
  products: [],
  product_uom_stacks: [],
  product_price_tiers: [],
  product_categories: [],
  store_products: ['is_active'],
  store_product_sell_options: ['is_active', 'sell_price_cents'],
  customers: [],
  customer_profiles: [],
  store_settings: [],
};

const fieldsOf = oncePerTable((table) => {
  const more = EDITED_OFFLINE[table];
  return more ? [...enteredColumns(table), ...more] : [];
});

const idOf = (table: TableName, entityId: string): string => `${table}:${entityId}`;

/** By field. */
export const fieldChanges = ({ db }: Cloud, table: TableName, entityId: string): Partial<Record<string, FieldChange>> =>
  asRecord(db.get('field_changes', idOf(table, entityId))?.fields) as Record<string, FieldChange>;

/** A discount in percent is worked out anew with each price, so its amount is nobody's change. */
const isWorkedOut = (field: string, row: JsonRecord): boolean =>
  field === 'discount_price_cents' && Boolean(row.discount_percentage);

/** An outlet sells a unit as its product does until it has a row for it. All other rows are made by whoever edits them first. */
const UNTOLD: Partial<Record<TableName, Record<string, Stored>>> = {
  store_product_sell_options: { is_active: 1, sell_price_cents: null },
};

export function noteFieldChanges(
  cloud: Cloud,
  table: TableName,
  row: Record<string, Stored>,
  before = UNTOLD[table],
): void {
  if (!before) return;
  const changed = fieldsOf(table).filter((field) => row[field] !== before[field] && !isWorkedOut(field, row));
  if (changed.length === 0) return;
  const { userId: user_id, deviceKey: device_key, madeMsOf } = cloud;
  const version = Number(row.version);
  const noted = changed.map((field): [string, FieldChange] => [
    field,
    { made_ms: madeMsOf?.(field) ?? cloud.now(), version, user_id, device_key },
  ]);
  const id = idOf(table, entityIdOf(table, row));
  const known = cloud.db.get('field_changes', id) as Record<string, Stored> | undefined;
  const fields = JSON.stringify({ ...asRecord(known?.fields), ...Object.fromEntries(noted) });
  cloud.db.put('field_changes', { id, fields }, known);
}
