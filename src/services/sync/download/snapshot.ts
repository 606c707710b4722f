// An outlet as the cloud sends it in one piece.
import type { TableName } from '#db/schema/index.ts';
import { type RowBatches, ShelvedRows } from '#lib/shelved-rows.ts';
import { asRecord, asRecords, firstText, isRecord, type JsonRecord } from '#lib/values.ts';

/** Lists that are named as their table. */
const TABLE_LISTS = [
  'products',
  'product_images',
  'global_units',
  'product_uom_stacks',
  'product_price_tiers',
  'store_products',
  'store_product_sell_options',
  'inventory',
  'inventory_locations',
  'inventory_balances',
  'inventory_adjustments',
  'location_assignments',
  'customers',
  'credit_transactions',
] as const;

const LISTS = [...TABLE_LISTS, 'members', 'categories', 'media', 'syncMetadata', 'devices'] as const;

/** A list that is left out keeps the local rows; an empty list deletes them. */
const OPTIONAL_LISTS = [
  'customer_profiles',
  'payment_allocations',
  'payment_balance_allocations',
  'use_credit_allocations',
] as const;

/** Nine tenths of a busy outlet's snapshot. */
export const LONG_LISTS = ['transactions', 'sales'] as const;

/** What a snapshot may change on the device. */
export const SNAPSHOT_TABLES: readonly TableName[] = [
  ...TABLE_LISTS,
  ...OPTIONAL_LISTS,
  ...LONG_LISTS,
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

export interface StoreBootstrapData extends Lists<typeof LISTS>, Partial<Lists<typeof OPTIONAL_LISTS>> {
  store: JsonRecord & { id: string };
  merchant: JsonRecord | null;
  settings: JsonRecord | null;
  /** Each with its `items`. */
  transactions: RowBatches;
  sales?: RowBatches;
  generatedAt: string | null;
  /** The position in the feed at which the snapshot was taken. */
  oplog_watermark: string | null;
  version: string | null;
  counts: JsonRecord;
}

/** Lines come inside their row, or in a list of their own. */
function withItems(parents: unknown, flatLines: unknown, parentColumn: string): RowBatches {
  const linesByParent = Map.groupBy(asRecords(flatLines), (line) => line[parentColumn]);
  const withLines = (parent: JsonRecord) =>
    asRecords(parent.items).length > 0 ? parent : { ...parent, items: linesByParent.get(parent.id) ?? [] };
  const rows = parents instanceof ShelvedRows ? parents : asRecords(parents);
  return {
    length: rows.length,
    async *batches() {
      for await (const batch of Array.isArray(rows) ? [rows] : rows.batches()) yield batch.map(withLines);
    },
  };
}

export const pickBootstrapMerchant = (reply: JsonRecord): JsonRecord | null =>
  [reply.merchant, reply.business].find(isRecord) ?? null;

/** Null for a reply without an outlet: that is no snapshot, and must never be taken for an empty outlet. */
export function normalizeBootstrapData(reply: JsonRecord): StoreBootstrapData | null {
  const store = asRecord(reply.store);
  const id = firstText(store.id);
  if (!id) return null;
  const present = [...LISTS, ...OPTIONAL_LISTS.filter((name) => name in reply)];
  return {
    ...(Object.fromEntries(present.map((name) => [name, asRecords(reply[name])])) as Lists<typeof LISTS>),
    store: { ...store, id },
    merchant: pickBootstrapMerchant(reply),
    settings: isRecord(reply.settings) ? reply.settings : null,
    transactions: withItems(reply.transactions, reply.transaction_items, 'transaction_id'),
    sales: reply.sales == null ? undefined : withItems(reply.sales, reply.sale_items, 'sale_id'),
    generatedAt: firstText(reply.generatedAt, reply.generated_at),
    oplog_watermark: firstText(String(reply.oplog_watermark ?? '')),
    version: firstText(reply.version, reply.etag),
    counts: asRecord(reply.counts),
  };
}
