// A till's backup comes back to it once it has lost its database. Whoever works there may have left it, and written anything
// into it, so it brings back only what its uploads say. All else the till downloads.

import { asRecord, asRecords, firstText, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick } from '../core/input.ts';
import { digest } from '../core/signing.ts';
import type { Row } from '../core/tables.ts';
import { memberOfBusiness } from '../members/members.ts';
import { noteUnproven } from '../sync/push/authors.ts';
import { namedOutletId } from '../sync/push/operation.ts';

/**
 * What waits for another business is in the backup of its own outlet. Nobody here would ever see it, nor what waits for somebody
 * who has never worked here.
 */
function isOfBusiness(cloud: Cloud, store: Row<'stores'>, row: JsonRecord): boolean {
  const { payload, entity_id, entity_type, created_by_user_id: authorId } = row;
  const upload = { payload: asRecord(payload), entityId: String(entity_id), entityType: String(entity_type) };
  const outletId = namedOutletId(upload);
  return (
    (outletId === null || cloud.db.get('stores', outletId)?.merchant_id === store.merchant_id) &&
    (authorId == null || memberOfBusiness(cloud, store.id, String(authorId)) !== undefined)
  );
}

const SAID = ['entity_type', 'entity_id', 'operation', 'payload', 'created_by_user_id'];

/** By which record a row beside the uploads is known. */
const HELD_BY = {
  transactions: ['transactions', 'id'],
  transaction_items: ['transactions', 'transaction_id'],
  sales: ['transactions', 'id'],
  sale_items: ['transactions', 'sale_id'],
  credit_transactions: ['credit_transactions', 'id'],
  customers: ['customers', 'id'],
} as const;

/** The rows of records that are not here yet, each as its upload tells it. */
function unsentRows(cloud: Cloud, uploads: JsonRecord[], related: JsonRecord): JsonRecord {
  const told = new Map<string, JsonRecord>();
  for (const { entity_type, entity_id, payload } of uploads) {
    const key = `${entity_type} ${String(entity_id).split(':').at(-1)}`;
    const said = asRecord(payload);
    told.set(key, { ...told.get(key), ...asRecord(said.transaction ?? said) });
  }
  const tables = Object.entries(HELD_BY).map(([table, [holder, key]]) => {
    const rows = asRecords(related[table]).flatMap((row) => {
      const id = row[key];
      const said = told.get(`${holder} ${id}`);
      if (typeof id !== 'string' || !said || cloud.db.get(holder, id)) return [];
      return table === holder ? { ...pick(row, ['synced', 'upload_intent']), ...said, id } : row;
    });
    return [table, rows];
  });
  return Object.fromEntries(tables);
}

export function givenBack(cloud: Cloud, store: Row<'stores'>, { pack, left_by }: Row<'device_backups'>): JsonRecord {
  const { related, ...others } = asRecord(pack);
  // Its uploads come without a proof, so none is given back of which it isn't noted who has left it.
  const queue = asRecords(others.queue).filter(({ id }) => id && id === firstText(id));
  const said = (row: JsonRecord) => digest(JSON.stringify(SAID.map((name) => row[name])));
  if (left_by) for (const row of queue) noteUnproven(cloud, String(row.id), left_by, said(row));
  // The ids stay, as the till reckons its checksum by them.
  const uploads = queue.map((row) => (isOfBusiness(cloud, store, row) ? row : pick(row, ['id'])));
  return {
    ...others,
    queue: uploads,
    ...(related !== undefined && { related: unsentRows(cloud, uploads, asRecord(related)) }),
  };
}
