// An outlet as the cloud sends it in one piece.
import type { TableName } from '#db/schema/index.ts';
import { type RowBatches, ShelvedRows } from '#lib/shelved-rows.ts';
import { asRecord, asRecords, firstText, isRecord, type JsonRecord, sumBy } from '#lib/values.ts';

/** Lists that are named as their table. */
const TABLE_LISTS = [
  'products',
  'product_images',
  'global_units',
  'inventory',
  'inventory_locations',
  'inventory_balances',
  'inventory_adjustments',
  'location_assignments',
  'customers',
  'credit_transactions',
] as const;

/** Likewise, and read once. */
const BATCHED_LISTS = [
  'product_uom_stacks',
  'product_price_tiers',
  'store_products',
  'store_product_sell_options',
] as const;

const LISTS = [...TABLE_LISTS, 'members', 'categories', 'media', 'syncMetadata', 'devices'] as const;

/** A list that is left out keeps the local rows; an empty list deletes them. */
const OPTIONAL_LISTS = [
  'customer_profiles',
  'payment_allocations',
  'payment_balance_allocations',
  'use_credit_allocations',
] as const;

/** What may be asked for alone. */
export type SnapshotList = (typeof TABLE_LISTS | typeof OPTIONAL_LISTS)[number];

/** Nine tenths of a busy outlet's snapshot. */
const SALE_LISTS = ['transactions', 'sales'] as const;

/** Those that may be long. They stay packed until the import comes to them. */
export const LONG_LISTS: readonly string[] = [...TABLE_LISTS, ...BATCHED_LISTS, ...OPTIONAL_LISTS, ...SALE_LISTS];

const ROWS: readonly string[] = [...LONG_LISTS, 'transaction_items', 'sale_items'];

/** What a snapshot may change on the device. */
export const SNAPSHOT_TABLES: readonly TableName[] = [
  ...TABLE_LISTS,
  ...BATCHED_LISTS,
  ...OPTIONAL_LISTS,
  ...SALE_LISTS,
  'transaction_items',
  'sale_items',
  'sale_returns',
  'stores',
  'store_settings',
  'merchants',
  'users',
  'store_members',
  'store_devices',
  'product_categories',
];

type Lists<Names extends readonly string[]> = Record<Names[number], JsonRecord[]>;

/** A list is read anew each time, so that its rows are in memory only while they are being saved. */
export interface StoreBootstrapData
  extends Lists<typeof LISTS>,
    Partial<Lists<typeof OPTIONAL_LISTS>>,
    Record<(typeof BATCHED_LISTS)[number], RowBatches> {
  store: JsonRecord & { id: string };
  merchant: JsonRecord | null;
  settings: JsonRecord | null;
  /** Each with its `items`. */
  transactions: RowBatches;
  sales?: RowBatches;
  generatedAt: string | null;
  /** The position in the feed at which the snapshot was taken. */
  oplog_watermark: string | null;
  oplog_mark: string | null;
  /** The newest place in the feed, from which on the cloud was not set back. */
  feed: JsonRecord | null;
  /** Of a short download: older sales that are finished come behind it. */
  sales_since: string | null;
  version: string | null;
  counts: JsonRecord;
  /** Of all lists that may be long. */
  rowCount: number;
}

const rowsOf = (list: unknown): JsonRecord[] =>
  list instanceof ShelvedRows ? [...list.batches()].flat() : asRecords(list);

const lengthOf = (list: unknown): number => (list instanceof ShelvedRows || Array.isArray(list) ? list.length : 0);

function batchesOf(list: unknown, prepare = (row: JsonRecord) => row): RowBatches {
  const rows = list instanceof ShelvedRows ? list : asRecords(list);
  return {
    length: rows.length,
    *takeBatches() {
      for (const batch of Array.isArray(rows) ? [rows] : rows.takeBatches()) yield batch.map(prepare);
    },
  };
}

/** Lines come inside their row, or in a list of their own. */
function withItems(parents: unknown, flatLines: unknown, parentColumn: string): RowBatches {
  const linesByParent = Map.groupBy(asRecords(flatLines), (line) => line[parentColumn]);
  return batchesOf(parents, (parent) =>
    asRecords(parent.items).length > 0 ? parent : { ...parent, items: linesByParent.get(parent.id) ?? [] },
  );
}

export const pickBootstrapMerchant = (reply: JsonRecord): JsonRecord | null =>
  [reply.merchant, reply.business].find(isRecord) ?? null;

/** With what the page itself needs: the rows stay with whoever saves them, but for the lists `kept`. */
export const withoutRows = (reply: JsonRecord, kept: readonly string[] = []): JsonRecord =>
  Object.fromEntries(
    Object.entries(reply).flatMap(([name, value]) => {
      if (!ROWS.includes(name)) return [[name, value]];
      return kept.includes(name) ? [[name, rowsOf(value)]] : [];
    }),
  );

/** Null for a reply without an outlet: that is no snapshot, and must never be taken for an empty outlet. */
export function normalizeBootstrapData(reply: JsonRecord): StoreBootstrapData | null {
  const store = asRecord(reply.store);
  const id = firstText(store.id);
  if (!id) return null;
  const present = [...LISTS, ...OPTIONAL_LISTS.filter((name) => name in reply)];
  const lists = present.map((name) => [name, { get: () => rowsOf(reply[name]) }]);
  const data = {
    ...Object.fromEntries(BATCHED_LISTS.map((name) => [name, batchesOf(reply[name])])),
    rowCount: sumBy(LONG_LISTS, (name) => lengthOf(reply[name])),
    store: { ...store, id },
    merchant: pickBootstrapMerchant(reply),
    settings: isRecord(reply.settings) ? reply.settings : null,
    transactions: withItems(reply.transactions, reply.transaction_items, 'transaction_id'),
    sales: reply.sales == null ? undefined : withItems(reply.sales, reply.sale_items, 'sale_id'),
    generatedAt: firstText(reply.generatedAt, reply.generated_at),
    oplog_watermark: firstText(String(reply.oplog_watermark ?? '')),
    oplog_mark: firstText(reply.oplog_mark),
    feed: isRecord(reply.feed) ? reply.feed : null,
    sales_since: firstText(reply.sales_since),
    version: firstText(reply.version, reply.etag),
    counts: asRecord(reply.counts),
  };
  return Object.defineProperties(data, Object.fromEntries(lists)) as StoreBootstrapData;
}
