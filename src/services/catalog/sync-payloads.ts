import { type Row, tableOf } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { asRecord, type JsonRecord } from '#lib/values.ts';
import { pendingLocalImagePath } from '#platform/images/image-paths.ts';
import { enqueue } from '../outbox/enqueue.ts';
import { markSuperseded } from '../outbox/marks.ts';
import { selectOutboxRows } from '../outbox/queries.ts';
import type { OutboxRow } from '../outbox/types.ts';

/** A stored row as it travels: flags as booleans, without the columns in `leftOut`. */
function toPayload(table: 'products' | 'product_uom_stacks', row: JsonRecord, leftOut: string[]): JsonRecord {
  const entries = Object.entries(tableOf(table).columns)
    .filter(([name]) => row[name] !== undefined && !leftOut.includes(name))
    .map(([name, { spec }]) => [name, spec.kind === 'flag' && row[name] !== null ? row[name] === 1 : row[name]]);
  return Object.fromEntries(entries);
}

export const stackRowToSyncPayload = (row: Partial<Row<'product_uom_stacks'>>): JsonRecord =>
  toPayload('product_uom_stacks', row, ['version']);

/** Some columns of a product that has no row yet. */
export const productFieldsToSyncPayload = (columns: Partial<Row<'products'>>): JsonRecord => ({
  ...toPayload('products', columns, []),
  spec_values: asRecord(columns.spec_values),
});

export type ProductSyncPayload = JsonRecord & { id: string };

/** Carries `tax_exempt` too: the cloud's rows are whole, so what it never heard of is reset by the next pull. */
export function productRowToSyncPayload(row: Row<'products'>, alsoListAtStoreIds: string[] = []): ProductSyncPayload {
  // A photo that waits for its upload has a path that means nothing on another device.
  const onlyHere = pendingLocalImagePath(row.image_path) ? ['image_path'] : [];
  return {
    ...toPayload('products', row, ['business_id', 'image_updated_at', 'is_demo', 'deleted_at', ...onlyHere]),
    id: row.id,
    tenant_id: row.store_id,
    is_active: row.is_active === 1,
    spec_values: asRecord(row.spec_values),
    ...(alsoListAtStoreIds.length > 0 && { also_list_at_store_ids: alsoListAtStoreIds }),
  };
}

// These errors are about a listing: the cloud did take the product.
const REFUSED_CREATE = `entity_type = 'products' AND entity_id = ? AND operation = 'create'
  AND sync_status = 'failed' AND retry_policy_reason = 'non_retriable'
  AND last_error NOT LIKE '%OFF_CATALOG%' AND last_error NOT LIKE '%origin_listing_skipped%'`;

/** Returns the entry, if the product has one. The cloud doesn't know the product then. */
export async function withdrawRefusedCreate(productId: string, db: LocalDb): Promise<OutboxRow | undefined> {
  const [refused] = await selectOutboxRows(REFUSED_CREATE, [productId], db);
  if (refused) await markSuperseded(refused.id, 'Superseded by newer local product intent', db);
  return refused;
}

/** Queues the whole row. The stored version stays the cloud's: by it the cloud tells what was changed here. */
export async function queueProductUpdate(row: Row<'products'>, db: LocalDb): Promise<void> {
  const refused = await withdrawRefusedCreate(row.id, db);
  if (refused) {
    const first = asRecord(refused.payload);
    // Its opening stock: what was sold since has movements of its own.
    const payload = { ...first, ...productRowToSyncPayload(row), stock_quantity: first.stock_quantity };
    await enqueue({ entityType: 'products', entityId: row.id, operation: 'create', payload }, db);
    return;
  }
  const payload = productRowToSyncPayload({ ...row, version: row.version + 1 });
  await enqueue({ entityType: 'products', entityId: row.id, operation: 'update', payload }, db);
}
