// Reading an outbox row's record and outlet. The table holds every outlet's rows and has no column for it.
import { asRecord, firstText, type JsonRecord } from '#lib/values.ts';

const STORE_PREFIXED_TYPES = ['transactions', 'inventory', 'inventory_adjustments'];

export const SALE_ENTITY_TYPES = ['transactions', 'sales'];

/** The record's own id, without the outlet that sales and stock carry in front of it. */
export function queueRecordId(entityType: string, entityId: string): string {
  const colon = entityId.indexOf(':');
  const isPrefixed = STORE_PREFIXED_TYPES.includes(entityType) && colon > 0 && colon < entityId.length - 1;
  return isPrefixed ? entityId.slice(colon + 1) : entityId;
}

export const payloadStoreId = (payload: JsonRecord): string | null =>
  firstText(
    payload.store_id,
    payload.storeId,
    payload.tenant_id,
    asRecord(payload.data).store_id,
    asRecord(payload.transaction).store_id,
  );

/** For filtering outbox rows. */
export const isOfStore =
  (storeId: string) =>
  ({ payload }: { payload: unknown }): boolean =>
    payloadStoreId(asRecord(payload)) === storeId;

/** The outbox names a sale by its id, or by its outlet and its id. */
export const saleMirrorEntityIds = (saleId: string, storeId?: string | null): string[] =>
  storeId && storeId !== saleId ? [saleId, `${storeId}:${saleId}`] : [saleId];
