// Brings a file up to the declared schema. It looks before it changes, and only ever adds.
import { attempt } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import { dbHooks } from '../hooks.ts';
import { hasColumn, introspectLocalSchema } from '../introspection.ts';
import { watchMoney } from '../money-watch.ts';
import { TABLE_NAMES, tableOf } from '../schema/index.ts';
import { CURRENT_LOCAL_SCHEMA_VERSION } from '../schema/shape.ts';
import { createTableSql } from '../schema/sql.ts';
import { SCHEMA_LAST_HEAL_AT_KEY } from '../schema-faults.ts';
import { keepStatistics } from '../statistics.ts';
import type { LocalDb } from '../types.ts';
import { PUT_APP_STATE_SQL, stampLocalSchemaVersion } from '../version-stamp.ts';
import { FOLLOW_UPS, MIRRORED_COLUMN_ENSURES } from './columns.ts';
import { createIndexes } from './indexes.ts';

/**
 * The id is the key in schema_repairs. Changing the id of a data repair would make it run again on
 * files that have already had it.
 */
interface Repair {
  id: string;
  description: string;
}

interface DataRepair extends Repair {
  /** False leaves the repair for a later open. */
  apply(db: LocalDb): Promise<boolean>;
}

/**
 * Without adjustments there is nothing to reconcile, and the repair counts as done. With
 * adjustments but no registered hook it returns false, so a later open tries again.
 */
async function reconcileFloorStock(db: LocalDb): Promise<boolean> {
  if (!(await db.first('SELECT 1 FROM inventory_adjustments'))) return true;
  const reconcile = dbHooks.reconcileAllFloorInventoryFromLedger;
  if (reconcile) console.log('[LocalDbMigration] Inventory ledger reconcile', await reconcile(db));
  return reconcile !== null;
}

/** Fetched only where an earlier build has left rows: the sign-in on a new till needs none of it. */
const ofOldRows =
  (tables: string[], fetch: () => Promise<(db: LocalDb) => Promise<void>>) =>
  async (db: LocalDb): Promise<boolean> => {
    // One row in any of the tables is enough to need the repair. If all are empty, it is recorded
    // as done without fetching its code.
    if (!(await db.first(tables.map((table) => `SELECT 1 FROM ${table}`).join(' UNION ALL ')))) return true;
    // A failed fetch gives undefined, so the till opens and the repair waits. An error from the
    // repair itself is not caught here and fails the whole pass.
    const repair = await attempt('[LocalDbMigration] A repair could not be fetched', fetch);
    await repair?.(db);
    return repair !== undefined;
  };

/** Each runs once for a file. */
const DATA_REPAIRS: DataRepair[] = [
  {
    id: 'repair.products.discount_uom_param_swap',
    description: 'Healed products discount↔uom UPDATE param swap + rewritten failed product queue payloads',
    apply: ofOldRows(['products'], async () => (await import('./shifted-discounts.ts')).repairShiftedDiscounts),
  },
  {
    id: 'repair.inventory.floor_ledger_reconcile_2026_08_08',
    description: 'Reconciled floor inventory.quantity from movements ledger',
    apply: reconcileFloorStock,
  },
  {
    id: 'repair.payment_methods.one_spelling',
    description: 'Payment methods are stored in one spelling',
    apply: ofOldRows(
      ['transactions', 'sales', 'orders', 'credit_transactions'],
      async () => (await import('./payment-methods.ts')).respellPaymentMethods,
    ),
  },
  {
    id: 'repair.ledger.facts_from_notes',
    description: 'Filled the columns of facts that stood in notes alone',
    apply: ofOldRows(
      ['credit_transactions', 'transactions'],
      async () => (await import('./facts-from-notes.ts')).fillFactsFromNotes,
    ),
  },
];

/**
 * Compares the file with the declared tables and columns, and returns what it added so that the
 * caller can record it.
 */
async function addWhatIsMissing(db: LocalDb): Promise<Repair[]> {
  const shape = await introspectLocalSchema(db);
  const tables = TABLE_NAMES.filter((table) => !shape.tables[table]).map((table) => ({
    id: `repair.${table}.table`,
    description: `Created ${table} table`,
    sql: createTableSql(table, tableOf(table)),
  }));
  // Columns are added just to tables that were there before; a table created in this pass gets its
  // columns from its own statement.
  const columns = MIRRORED_COLUMN_ENSURES.filter(
    ({ table, column }) => shape.tables[table] && !hasColumn(shape, table, column),
  ).map(({ id, table, column, sql }) => ({ id, sql, description: `Added ${table}.${column}` }));

  const repairs = [...tables, ...columns];
  // All tables and columns must exist before the follow-ups run: the one for products.business_id
  // reads stores.business_id, which may have been added in this same loop.
  for (const { sql } of repairs) await db.exec(sql);
  for (const sql of columns.flatMap(({ id }) => FOLLOW_UPS[id] ?? [])) await db.exec(sql);
  // A file that lacked nothing gets no new time, so that opening it writes nothing here.
  if (repairs.length > 0) await db.run(PUT_APP_STATE_SQL, [SCHEMA_LAST_HEAL_AT_KEY, nowIso()]);
  return repairs;
}

async function repairData(db: LocalDb): Promise<Repair[]> {
  const applied: Repair[] = [];
  for (const repair of DATA_REPAIRS) {
    const isDone = await db.first('SELECT 1 FROM schema_repairs WHERE id = ?', [repair.id]);
    // A repair that returns false is left out of the result, gets no row in schema_repairs and is
    // therefore tried at the next open.
    if (!isDone && (await repair.apply(db))) applied.push(repair);
  }
  return applied;
}

/** `db` is a transaction's handle: a pass that fails leaves the file as it was. */
export async function applyMigrations(db: LocalDb): Promise<void> {
  // Columns come before indexes, which may cover them, and a follow-up may have dropped an index
  // that createIndexes is to make again.
  const added = await addWhatIsMissing(db);
  await createIndexes(db);
  await keepStatistics(db);
  // The data repairs run after the columns are added, since they may fill them: the facts from
  // notes go into tender, cause and request_key.
  const applied = [...added, ...(await repairData(db))];
  await watchMoney(db);
  // The records are written in the same transaction as the repairs, so neither stands without the
  // other. A repair id that is already recorded gets the new time.
  await db.runMany(
    'INSERT OR REPLACE INTO schema_repairs (id, description, applied_at) VALUES (?, ?, ?)',
    applied.map(({ id, description }) => [id, description, nowIso()]),
  );
  await stampLocalSchemaVersion(db);
  if (applied.length === 0) console.log('[LocalDbMigration] Critical schema verified', CURRENT_LOCAL_SCHEMA_VERSION);
  else
    console.log(
      '[LocalDbMigration] Critical schema repair completed',
      applied.map(({ id }) => id),
    );
}
