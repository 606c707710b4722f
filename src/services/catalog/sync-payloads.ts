import { type Row, tableOf } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { asRecord, type JsonRecord } from '#lib/values.ts';
import { pendingLocalImagePath } from '#platform/images/image-paths.ts';
import { enqueue } from '../outbox/enqueue.ts';

/** A stored row as it travels: flags as booleans, without the columns in `leftOut`. */
function toPayload(table: 'products' | 'product_uom_stacks', row: JsonRecord, leftOut: string[]): JsonRecord {
  const entries = Object.entries(tableOf(table).columns)
    .filter(([name]) => name in row && !leftOut.includes(name))
    .map(([name, { spec }]) => [name, spec.kind === 'flag' && row[name] !== null ? row[name] === 1 : row[name]]);
  return Object.fromEntries(entries);
}

export const stackRowToSyncPayload = (row: Partial<Row<'product_uom_stacks'>>): JsonRecord =>
  toPayload('product_uom_stacks', row, ['version']);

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

/** Queues the whole row. The stored version stays the cloud's: by it the cloud tells what was changed here. */
export async function queueProductUpdate(row: Row<'products'>, db: LocalDb): Promise<void> {
  const payload = productRowToSyncPayload({ ...row, version: row.version + 1 });
  await enqueue({ entityType: 'products', entityId: row.id, operation: 'update', payload }, db);
}
