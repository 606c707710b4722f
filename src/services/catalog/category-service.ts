// Shelf labels: an outlet's own grouping of its goods, which only its staff see.
import { withLocalDb } from '#db/connection.ts';
import { getRow, insertRow, updateRow } from '#db/rows.ts';
import { enteredRow } from '#db/schema/coerce.ts';
import type { EnteredColumn, Row } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import type { JsonRecord } from '#lib/values.ts';
import { assertCanMutateOffline } from '../auth/session/offline-read-only.ts';
import { enqueue } from '../outbox/enqueue.ts';
import { requestSync } from '../outbox/triggers.ts';

const TABLE = 'product_categories';

export type ShelfLabel = Row<typeof TABLE>;

interface LabelFields {
  name?: string | null;
  description?: string | null;
  sortOrder?: number | null;
  isActive?: boolean;
}

function columnsOf({ name, description, sortOrder, isActive }: LabelFields) {
  const columns: Record<EnteredColumn<typeof TABLE>, unknown> = {
    ...{ name, description, sort_order: sortOrder, is_active: isActive },
  };
  return enteredRow(TABLE, columns);
}

async function write<T>(action: string, work: (db: LocalDb) => Promise<T>): Promise<T> {
  await assertCanMutateOffline();
  return withDbTransaction(work, { changed: [TABLE], reason: `category:${action}` });
}

async function queue(db: LocalDb, operation: 'create' | 'update', label: ShelfLabel, fields: JsonRecord) {
  const { id, store_id: tenant_id, updated_at } = label;
  const payload = { id, tenant_id, is_active: label.is_active === 1, updated_at, ...fields };
  await enqueue({ entityType: TABLE, entityId: id, operation, payload }, db);
  requestSync(db);
}

async function queueWhole(db: LocalDb, operation: 'create' | 'update', id: string): Promise<ShelfLabel> {
  const label = (await getRow(TABLE, id, db)) as ShelfLabel;
  const { created_at } = label;
  await queue(db, operation, label, { ...enteredRow(TABLE, label), is_active: label.is_active === 1, created_at });
  return label;
}

export const createCategory = (input: LabelFields & { storeId: string; name: string; tenantId?: string | null }) =>
  write('create', async (db) => {
    const [id, now] = [newSyncUuid(), nowIso()];
    const label = { ...columnsOf(input), id, store_id: input.storeId, name: input.name };
    await insertRow(TABLE, { ...label, created_at: now, updated_at: now }, db);
    return { ...(await queueWhole(db, 'create', id)), tenant_id: input.tenantId ?? null };
  });

/** Null when there is no such label. */
export const updateCategory = ({ id, ...input }: LabelFields & { id: string }) =>
  write('update', async (db) => {
    const stored = await getRow(TABLE, id, db);
    if (!stored) return null;
    await updateRow(TABLE, id, { ...columnsOf(input), version: stored.version + 1, updated_at: nowIso() }, db);
    return queueWhole(db, 'update', id);
  });

/** The row stays, and products keep pointing at it. False when there is no such label. */
export const deleteCategory = (id: string): Promise<boolean> =>
  write('delete', async (db) => {
    const stored = await getRow(TABLE, id, db);
    if (!stored) return false;
    const now = nowIso();
    const changes = { is_active: 0, deleted_at: now, updated_at: now };
    await updateRow(TABLE, id, changes, db);
    await queue(db, 'update', { ...stored, ...changes }, { deleted_at: now });
    return true;
  });

export const getCategories = (storeId: string): Promise<ShelfLabel[]> =>
  withLocalDb((db) =>
    db.all<ShelfLabel>(
      `SELECT * FROM ${TABLE} WHERE store_id = ? AND is_active = 1 AND deleted_at IS NULL ORDER BY sort_order, name`,
      [storeId],
    ),
  );

export const categoryService = {
  create: createCategory,
  update: updateCategory,
  delete: deleteCategory,
  getAll: getCategories,
};
