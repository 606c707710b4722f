// The cloud takes only UUIDs. A placeholder always becomes the same UUID, so that all rows that name it still agree.
import { sha1 } from '@noble/hashes/legacy.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { deleteRow, insertRow } from '#db/rows.ts';
import type { Row, TableName } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { uuidFromHex } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { asRecord } from '#lib/values.ts';
import { FRESH_START, patchOutboxRows } from './marks.ts';
import { selectOutboxRows } from './queries.ts';
import { SQL_OPEN } from './rules.ts';
import type { OutboxRow } from './types.ts';

/**
 * Part of what is hashed. With another text the same placeholder would give another UUID, and rows
 * healed later would no longer match those healed before.
 */
export const LOCAL_PLACEHOLDER_UUID_NAMESPACE = 'tavo:local-placeholder-id:v1';
/**
 * Stands in `sale_id` where a payment settles the earlier balance and not a sale.
 */
export const EARLIER_BALANCE_LINE_ID = '__earlier_balance__';

/**
 * The whole string must fit: "local-17-ab" does, "store-1:local-17-ab" doesn't. Prefixed ids must
 * therefore be split first.
 */
export const isLocalPlaceholderId = (value: unknown): value is string =>
  typeof value === 'string' && /^local-\d+-[0-9a-f]+$/i.test(value);

export const uuidForLocalPlaceholder = (placeholder: string): string =>
  uuidFromHex(bytesToHex(sha1(utf8ToBytes(`${LOCAL_PLACEHOLDER_UUID_NAMESPACE}\0${placeholder}`))), 5);

/**
 * The columns that are searched for placeholders. An id and the references to it must both be
 * listed, or they no longer match after healing. The table names also serve as the entity types of
 * the uploads to heal.
 */
const ID_COLUMNS: [TableName, string[]][] = [
  ['transactions', ['id']],
  ['transaction_items', ['transaction_id']],
  ['sales', ['id']],
  ['sale_items', ['sale_id']],
  ['receipts', ['transaction_id']],
  ['credit_transactions', ['id', 'transaction_id']],
  ['payment_allocations', ['id', 'credit_transaction_id', 'sale_id']],
  ['payment_balance_allocations', ['id', 'credit_transaction_id']],
  ['use_credit_allocations', ['id', 'sale_id']],
];

const TABLES = ID_COLUMNS.map(([table]) => table);

const healed = (value: unknown) => (isLocalPlaceholderId(value) ? uuidForLocalPlaceholder(value) : value);

async function findPlaceholders(db: LocalDb) {
  const found: { table: TableName; column: string; placeholder: string }[] = [];
  for (const [table, columns] of ID_COLUMNS) {
    for (const column of columns) {
      // GLOB narrows the search, and the stricter pattern then decides. DISTINCT yields one update
      // for each placeholder and column, however many rows share it.
      const rows = await db.all<{ id: string }>(
        `SELECT DISTINCT ${column} AS id FROM ${table} WHERE ${column} GLOB 'local-*'`,
      );
      found.push(
        ...rows.filter(({ id }) => isLocalPlaceholderId(id)).map(({ id }) => ({ table, column, placeholder: id })),
      );
    }
  }
  return found;
}

const findEarlierBalanceRows = (db: LocalDb) =>
  db.all<Row<'payment_allocations'>>('SELECT * FROM payment_allocations WHERE sale_id = ?', [EARLIER_BALANCE_LINE_ID]);

/** What the row should say instead, or null when it is right. */
function healedEntry(row: OutboxRow) {
  // Written out anew, so that spacing in the stored text doesn't pass for a change in the
  // comparison below.
  const stored = JSON.stringify(asRecord(row.payload));
  // The reviver reaches values at any depth, such as a sale's id inside its items. Keys stay as
  // they are.
  const payload = asRecord(JSON.parse(stored, (_key, value) => healed(value)));
  const paysEarlierBalance = row.entity_type === 'payment_allocations' && payload.sale_id === EARLIER_BALANCE_LINE_ID;
  // An undefined `sale_id` is left out by JSON.stringify, so the moved allocation goes up without
  // it.
  const entry = {
    entity_type: paysEarlierBalance ? 'payment_balance_allocations' : row.entity_type,
    entity_id: row.entity_id.split(':').map(healed).join(':'),
    payload: JSON.stringify(paysEarlierBalance ? { ...payload, sale_id: undefined } : payload),
  };
  // The entity type needs no check of its own: when it changes, `sale_id` leaves the payload, so
  // the payload differs too.
  return entry.entity_id === row.entity_id && entry.payload === stored ? null : entry;
}

const findLedgerUploads = (db: LocalDb) =>
  selectOutboxRows(`${SQL_OPEN} AND entity_type IN ${SQL_LIST}`, [listOf(TABLES)], db);

/** False when the payment has a balance allocation already, so that this one is dropped. */
async function moveToBalanceAllocations(allocation: Row<'payment_allocations'>, db: LocalDb): Promise<boolean> {
  const existing = await db.first(
    'SELECT 1 FROM payment_balance_allocations WHERE credit_transaction_id = ? AND deleted_at IS NULL',
    [allocation.credit_transaction_id],
  );
  if (!existing) await insertRow('payment_balance_allocations', allocation, db);
  await deleteRow('payment_allocations', allocation.id, db);
  return !existing;
}

async function rewrite(db: LocalDb) {
  const counts = { rewritten: 0, requeued: 0 };
  const dropped = new Set<unknown>();
  // Moves come first, since a moved row may itself carry placeholders, which the next loop then
  // finds in its new table.
  for (const allocation of await findEarlierBalanceRows(db)) {
    // Kept in healed form, because the upload may name the allocation by its placeholder or
    // already by its UUID.
    if (!(await moveToBalanceAllocations(allocation, db))) dropped.add(healed(allocation.id));
    counts.rewritten += 1;
  }
  for (const { table, column, placeholder } of await findPlaceholders(db)) {
    const sql = `UPDATE ${table} SET ${column} = ? WHERE ${column} = ?`;
    counts.rewritten += (await db.run(sql, [uuidForLocalPlaceholder(placeholder), placeholder])).changes;
  }
  for (const row of await findLedgerUploads(db)) {
    const settled = { sync_status: 'synced', synced_at: nowIso() } as const;
    const patch = dropped.has(healed(row.entity_id)) ? settled : healedEntry(row);
    // The patch is spread last, so that 'synced' stands for a dropped allocation whatever the
    // fresh start sets.
    if (patch) counts.requeued += await patchOutboxRows(row.id, { ...FRESH_START, ...patch }, db);
  }
  return counts;
}

const needsHealing = async (db: LocalDb) =>
  (await findPlaceholders(db)).length > 0 ||
  (await findEarlierBalanceRows(db)).length > 0 ||
  (await findLedgerUploads(db)).some(healedEntry);

/** Replaces placeholders in the sale and ledger tables and in their unsent uploads, all or none. */
export async function healLocalPlaceholderIds(db?: LocalDb): Promise<{ rewritten: number; requeued: number }> {
  // Looks first, so that no transaction is opened when nothing needs healing. `rewrite` searches
  // again inside its transaction and doesn't rely on this result.
  if (!(await withLocalDb(needsHealing, db))) return { rewritten: 0, requeued: 0 };
  return withDbTransaction(rewrite, { db, label: 'heal-local-placeholder-ids' });
}
