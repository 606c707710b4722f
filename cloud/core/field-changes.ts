// When each field that people fill in was last changed, and by whom. Tills bring their changes late, and of two changes
// of one field the later one stands.
import { coerceValue } from '#db/schema/coerce.ts';
import { asRecord, firstText, isEqual, isRecord, type JsonRecord, parseJson } from '#lib/values.ts';
import { entityIdOf } from './change-log.ts';
import type { Cloud } from './cloud.ts';
import type { Stored, StoredRow } from './database.ts';
import { enteredColumns, oncePerTable, type TableName, tableOf } from './tables.ts';

export interface FieldChange {
  /** By the cloud's clock. */
  made_ms: number;
  /** When it reached the cloud: until then nobody else can have heard of it. Earlier versions didn't note it. */
  saved_ms?: number;
  /** Of the row that it left. Whoever had that row has seen the change. */
  version: number;
  user_id: string | null;
  device_key: string | null;
}

/** What several people may change, with what they set there beside the columns that forms fill in. */
const EDITED: Partial<Record<TableName, string[]>> = {
  products: ['deleted_at'],
  product_uom_stacks: ['deleted_at'],
  product_price_tiers: ['deleted_at'],
  product_categories: ['deleted_at'],
  store_products: ['is_active'],
  store_product_sell_options: ['is_active', 'sell_price_cents'],
  customers: ['deleted_at', 'primary_owner_id'],
  customer_profiles: [],
  store_settings: [],
  stores: [],
  outlet_details: ['marketplace_visibility'],
  fiscal_credentials: ['mode', 'tin', 'branch'],
  // Each save of the account gives it another id.
  payout_profiles: ['profile_id'],
  merchants: ['name', 'entity_type', 'legal_name', 'tin'],
  catalogs: ['name', 'code', 'is_default'],
  inventory_locations: ['name', 'code'],
  warehouse_details: [],
  suppliers: [],
  global_units: [],
  partners: [],
  price_books: [],
  price_book_sell_options: ['sell_price_cents', 'deleted_at'],
  institutions: ['minimum_order_cents', 'notices', 'is_branch'],
  departments: [],
  role_packs: ['name', 'description'],
  store_members: ['role'],
  campaign_opt_ins: ['discount_percentage'],
  // A stage only moves on, so nobody replaces another's.
  sales: ['cashier_id', 'shipping_cents', 'delivery_settlement', 'delivery_payment_status', 'confirmed_delivery_at'],
  agent_targets: [],
  agent_routes: ['zone_name', 'order'],
  agent_route_stops: ['planned_time', 'deleted_at'],
  outlet_product_sales_targets: ['target'],
};

export const editedFields = oncePerTable((table) => {
  const more = EDITED[table];
  return more ? [...enteredColumns(table), ...more] : [];
});

/** One thing in several fields. */
const TOGETHER = [
  ['discount_price_cents', 'discount_percentage'],
  ['latitude', 'longitude'],
  ['cashier_id', 'assigned_to', 'assigned_at'],
  [
    'confirmed_delivery_at',
    'expected_delivery_at',
    'proposed_delivery_at',
    'delivery_date_locked',
    'delivery_date_updated_at',
  ],
];

export const pairOf = (field: string): string[] => TOGETHER.find((fields) => fields.includes(field)) ?? [field];

const idOf = (table: TableName, entityId: string): string => `${table}:${entityId}`;

/** By field. */
export const fieldChanges = ({ db }: Cloud, table: TableName, entityId: string): Partial<Record<string, FieldChange>> =>
  asRecord(db.get('field_changes', idOf(table, entityId))?.fields) as Record<string, FieldChange>;

export const isNewsSince = ({ saved_ms, made_ms }: FieldChange, heardMs: number): boolean =>
  (saved_ms ?? made_ms) > heardMs;

/** For somebody who removes the row and has last seen it then. */
export const changesSince = (
  cloud: Cloud,
  table: TableName,
  entityId: string,
  seenMs: number,
): [string, FieldChange][] =>
  Object.entries(fieldChanges(cloud, table, entityId)).flatMap(([field, change]) =>
    change && isNewsSince(change, seenMs) ? [[field, change]] : [],
  );

/** A discount in percent is worked out anew with each price, so its amount is nobody's change. */
export const isWorkedOut = (field: string, row: JsonRecord): boolean =>
  field === 'discount_price_cents' && Boolean(row.discount_percentage);

/** Rows that are made for an answer that nobody has given until then. All others are made by whoever edits them first. */
const UNTOLD: Partial<Record<TableName, StoredRow>> = {
  // An outlet sells a unit as its product does.
  store_product_sell_options: { is_active: 1 },
  price_book_sell_options: {},
  campaign_opt_ins: {},
  agent_targets: {},
  agent_routes: {},
  agent_route_stops: {},
};

function untold(table: TableName): StoredRow | undefined {
  const given = UNTOLD[table];
  return given && { ...Object.fromEntries(editedFields(table).map((field) => [field, null])), ...given };
}

const isSame = (one: Stored | undefined, other: Stored | undefined): boolean =>
  (one ?? null) === (other ?? null) ||
  (typeof one === 'string' && isEqual(parseJson(one) ?? one, parseJson(String(other)) ?? other));

/** A form and a column may each say it in two ways. */
const orNothing = <Value>(value: Value): Value | null => (value === '' ? null : (value ?? null));

/** Whether a form that held `loaded` when it was opened showed what stands in the field. */
export function wasShown(table: TableName, field: string, loaded: JsonRecord, stands: Stored | undefined): boolean {
  const spec = tableOf(table).columns[field]?.spec;
  const shown = orNothing(loaded[field]);
  return isSame(spec ? coerceValue(spec.kind, shown) : (shown as Stored), orNothing(stands));
}

/** Whoever saw in their form what stood here has decided, and nobody has lost anything. */
function noteReplaced(cloud: Cloud, table: TableName, row: StoredRow, before: StoredRow, known: JsonRecord): void {
  const { loaded, userId: winner } = cloud;
  if (!loaded) return;
  const isRemoved = Boolean(row.deleted_at && !before.deleted_at);
  for (const field of editedFields(table)) {
    const change = known[field] as FieldChange | undefined;
    const isShown = field in loaded || field === 'deleted_at';
    if (!change || change.user_id === winner || !isShown) continue;
    if (!isRemoved && row[field] === before[field]) continue;
    if (wasShown(table, field, loaded, before[field])) continue;
    cloud.replaced.push({ table, field, lost: { ...row, ...before }, won: row, loser: change.user_id, winner });
  }
}

/** While `save` runs, the fields that it changes count as shown with these values. */
export function withLoaded<T>(cloud: Cloud, loaded: unknown, save: () => T): T {
  const outer = cloud.loaded;
  cloud.loaded = isRecord(loaded) ? loaded : outer;
  try {
    return save();
  } finally {
    cloud.loaded = outer;
  }
}

/** An order's confirmed date stands in its details. */
export const withDeliveryDate = (table: TableName, row: StoredRow): StoredRow =>
  table === 'sales' ? { ...row, confirmed_delivery_at: firstText(asRecord(row.source).confirmedDeliveryAt) } : row;

export function noteFieldChanges(cloud: Cloud, table: TableName, saved: StoredRow, stood = untold(table)): void {
  if (!stood || editedFields(table).length === 0) return;
  const isDated = saved.source !== stood.source;
  const [row, before] = isDated ? [withDeliveryDate(table, saved), withDeliveryDate(table, stood)] : [saved, stood];
  const id = idOf(table, entityIdOf(table, row));
  const changed = editedFields(table).filter(
    (field) => (row[field] ?? null) !== (before[field] ?? null) && !isWorkedOut(field, row),
  );
  if (changed.length === 0 && !(cloud.loaded && row.deleted_at)) return;
  noteReplaced(cloud, table, row, before, asRecord(cloud.db.get('field_changes', id)?.fields));
  if (changed.length === 0) return;
  for (const field of changed) cloud.edited.push({ table, field, won: row });
  noteChanged(cloud, table, row, changed);
}

/** Also of a value that somebody has set to what stood there: a change that was made before that must not undo it. */
export function noteChanged(cloud: Cloud, table: TableName, row: StoredRow, fields: readonly string[]): void {
  const id = idOf(table, entityIdOf(table, row));
  const known = cloud.db.get('field_changes', id);
  const { workerId: user_id, deviceKey: device_key, madeMsOf } = cloud;
  const version = Number(row.version);
  const saved_ms = cloud.now();
  const noted = fields.map((field): [string, FieldChange] => [
    field,
    { made_ms: madeMsOf?.(field) ?? saved_ms, saved_ms, version, user_id, device_key },
  ]);
  const changes = JSON.stringify({ ...asRecord(known?.fields), ...Object.fromEntries(noted) });
  cloud.db.put('field_changes', { id, fields: changes }, known as StoredRow | undefined);
}
