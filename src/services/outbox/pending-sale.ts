// Asked before anything from the cloud overwrites a sale: does this device hold a change of it that is still unsent?
import type { LocalDb } from '#db/types.ts';
import { isFlagOn } from '#lib/values.ts';
import { SALE_ENTITY_TYPES } from './entity.ts';
import { hasOpenOutbox } from './queries.ts';

/** The outbox names a sale by its id, or by its outlet and its id. */
export const saleMirrorEntityIds = (saleId: string, storeId?: string | null): string[] =>
  storeId && storeId !== saleId ? [saleId, `${storeId}:${saleId}`] : [saleId];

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
