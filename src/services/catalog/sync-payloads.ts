import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { asRecord, firstText, type JsonRecord, omit } from '#lib/values.ts';
import { pendingLocalImagePath } from '#platform/images/image-paths.ts';
import { toWire } from '../outbox/edit-payload.ts';
import { enqueueEdit } from '../outbox/enqueue.ts';
import { markSuperseded } from '../outbox/marks.ts';
import { selectOutboxRows } from '../outbox/queries.ts';

export const stackRowToSyncPayload = (row: Partial<Row<'product_uom_stacks'>>): JsonRecord =>
  omit(toWire('product_uom_stacks', row), ['version']);

/** Some columns of a product that has no row yet. */
export const productFieldsToSyncPayload = (columns: Partial<Row<'products'>>): JsonRecord => ({
  ...toWire('products', columns),
  spec_values: asRecord(columns.spec_values),
});

/** A photo that waits for its upload has a path that means nothing on another device. */
const withoutLocalPhoto = (columns: JsonRecord): JsonRecord =>
  pendingLocalImagePath(firstText(columns.image_path)) ? omit(columns, ['image_path']) : columns;

export type ProductSyncPayload = JsonRecord & { id: string };

/** Carries `tax_exempt` too: the cloud's rows are whole, so what it never heard of is reset by the next pull. */
export function productRowToSyncPayload(row: Row<'products'>, alsoListAtStoreIds: string[] = []): ProductSyncPayload {
  return {
    ...omit(withoutLocalPhoto(toWire('products', row)), ['business_id', 'image_updated_at', 'is_demo', 'deleted_at']),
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

/** For a product that is deleted. The cloud doesn't know it then. */
export async function withdrawRefusedCreate(productId: string, db: LocalDb): Promise<void> {
  const refused = await selectOutboxRows(REFUSED_CREATE, [productId], db);
  await markSuperseded(
    refused.map(({ id }) => id),
    'Superseded by newer local product intent',
    db,
  );
}

/** What a percentage comes to depends on the price, which somebody else may have changed by the time this arrives. */
const withoutWorkedOutDiscount = (stored: Row<'products'>, changes: Partial<Row<'products'>>) =>
  (changes.discount_percentage === undefined ? stored : changes).discount_percentage
    ? omit(changes, ['discount_price_cents'])
    : changes;

export const queueProductEdit = (
  stored: Row<'products'>,
  changes: Partial<Row<'products'>>,
  db: LocalDb,
  opened?: object,
) => enqueueEdit('products', stored, withoutLocalPhoto(withoutWorkedOutDiscount(stored, changes)), db, { opened });
