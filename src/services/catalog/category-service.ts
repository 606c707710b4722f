// Shelf labels: an outlet's own grouping of its goods, which only its staff see.
import { withLocalDb } from '#db/connection.ts';
import { getRow, insertRow } from '#db/rows.ts';
import { enteredRow } from '#db/schema/coerce.ts';
import type { EnteredColumn, Row } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { LIVE_LABEL_SQL } from '#lib/trade/goods/shelf-labels.ts';
import { omit } from '#lib/values.ts';
import { assertCanMutateOffline } from '../auth/session/offline-read-only.ts';
import { toWire } from '../outbox/edit-payload.ts';
import { editRow, enqueue } from '../outbox/enqueue.ts';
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
    name,
    description,
    sort_order: sortOrder,
    is_active: isActive,
  };
  return enteredRow(TABLE, columns);
}

async function write<T>(action: string, work: (db: LocalDb) => Promise<T>): Promise<T> {
  await assertCanMutateOffline();
  return withDbTransaction(work, { reason: `category:${action}` });
}

const readLabel = async (id: string, db: LocalDb) => (await getRow(TABLE, id, db)) as ShelfLabel;

export const createCategory = (input: LabelFields & { storeId: string; name: string; tenantId?: string | null }) =>
  write('create', async (db) => {
    const [id, now] = [newSyncUuid(), nowIso()];
    const fields = { ...columnsOf(input), id, store_id: input.storeId, name: input.name };
    await insertRow(TABLE, { ...fields, created_at: now, updated_at: now }, db);
    const label = await readLabel(id, db);
    const payload = { ...omit(toWire(TABLE, label), ['store_id', 'version', 'is_demo']), tenant_id: label.store_id };
    await enqueue({ entityType: TABLE, entityId: id, operation: 'create', payload }, db);
    requestSync(db);
    return { ...label, tenant_id: input.tenantId ?? null };
  });

async function edit(
  id: string,
  changes: Partial<ShelfLabel>,
  db: LocalDb,
  opened?: object,
): Promise<ShelfLabel | null> {
  const stored = await getRow(TABLE, id, db);
  if (!stored) return null;
  await editRow(TABLE, stored, changes, db, opened);
  requestSync(db);
  return readLabel(id, db);
}

/** Null when there is no such label. `opened` is what a form showed when it was opened. */
export const updateCategory = ({ id, ...input }: LabelFields & { id: string }, opened?: LabelFields) =>
  write('update', (db) => edit(id, { ...columnsOf(input), updated_at: nowIso() }, db, opened && columnsOf(opened)));

/** The row stays, and products keep pointing at it. False when there is no such label. */
export const deleteCategory = (id: string): Promise<boolean> =>
  write('delete', async (db) => {
    const now = nowIso();
    return (await edit(id, { is_active: 0, deleted_at: now, updated_at: now }, db)) !== null;
  });

export const getCategories = (storeId: string, db?: LocalDb): Promise<ShelfLabel[]> =>
  withLocalDb(
    (db) =>
      db.all<ShelfLabel>(
        `SELECT * FROM ${TABLE} WHERE store_id = ? AND is_active = 1 AND deleted_at IS NULL ORDER BY sort_order, name`,
        [storeId],
      ),
    db,
  );

const OFFERED_SQL = `
  SELECT * FROM ${TABLE} pc WHERE ${LIVE_LABEL_SQL} AND (store_id = ?1 OR id = ?2
    OR id IN (SELECT shelf_label_id FROM store_products WHERE store_id = ?1 AND is_active = 1)
    OR id IN (SELECT p.shelf_label_id FROM store_products sp JOIN products p ON p.id = sp.product_id
              WHERE sp.store_id = ?1 AND sp.is_active = 1 AND p.deleted_at IS NULL))
  ORDER BY id IS NOT ?2, store_id <> ?1, sort_order, name`;

/**
 * Where a product can stand at the outlet: under its own labels, and those with which other outlets have sent it goods.
 * The register shows two of one name as one shelf, so only the first is offered, `current` before all.
 */
export async function getOfferedCategories(
  storeId: string,
  current: string | null = null,
  db?: LocalDb,
): Promise<ShelfLabel[]> {
  const labels = await withLocalDb((db) => db.all<ShelfLabel>(OFFERED_SQL, [storeId, current]), db);
  const first = new Map(labels.toReversed().map((label) => [label.name, label]));
  return [...first.values()].sort((a, b) => a.name.localeCompare(b.name));
}

export const categoryService = {
  create: createCategory,
  update: updateCategory,
  delete: deleteCategory,
  getAll: getCategories,
  getOffered: getOfferedCategories,
};
