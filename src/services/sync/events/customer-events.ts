// Customers and their accounts.
import { getRow, updateRow } from '#db/rows.ts';
import { enteredColumns } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { nowIso } from '#lib/time.ts';
import { asRecord, firstNumber, firstText, type JsonRecord } from '#lib/values.ts';
import { resolveAndValidateCreditTransactionScope } from '#services/customers/ledger/credit-scope.ts';
import { hasOwnVersion } from '#services/outbox/kept-here.ts';
import { countOutboxRows, hasPending } from '#services/outbox/queries.ts';
import { SQL_OPEN } from '#services/outbox/rules.ts';
import { writeServerRows } from '../apply/apply-change.ts';
import { readStandInsForUnsent } from '../apply/tables/ledger.ts';
import { isReadPast } from '../pull/pull-run.ts';
import {
  carriedColumns,
  currentStoreId,
  isOvertaken,
  leaveToPull,
  makesRowWhole,
  note,
  TAG,
  writeEvent,
} from './handling.ts';

/**
 * Applies customer changes and credit ledger rows from socket events to the local database. Each
 * of the two handlers first takes its ids and data out of the event and drops one that lacks an
 * id, then compares and writes inside the callback given to writeEvent. That callback returns the
 * names of the tables it touched, an empty list where there is nothing to do, or the result of
 * leaveToPull where the event must not be written. A customer event sets columns to the values it
 * carries, while a credit event writes a ledger row and lets that write move the balance.
 */
const CUSTOMER_COLUMNS = [
  ...enteredColumns('customers'),
  'total_purchases_cents',
  'credit_balance_cents',
  'total_visits',
  'last_purchase_at',
  'is_default',
  'created_by',
  'primary_owner_id',
];

/**
 * Outbox entries hold the id of the ledger row, not of the customer, hence the subselect. Its one
 * parameter is the customer's id.
 */
const UNSENT_LEDGER_ROWS = `entity_type = 'credit_transactions' AND ${SQL_OPEN}
  AND entity_id IN (SELECT id FROM credit_transactions WHERE customer_id = ?)`;

/**
 * A missing version counts as 0, so such an event cannot change a customer that is already here.
 * With version 3 stored, an event of version 3 is dropped and one of version 4 goes on to the next
 * test.
 */
export async function onCustomerUpdate(event: JsonRecord): Promise<void> {
  const id = firstText(event.customerId, event.id);
  note('customer:update', `id=${id ?? 'missing'} v=${event.version}`);
  if (!id) return console.warn(`${TAG} customer:update missing id payload`);
  const changes = asRecord(event.changes);
  const columns = carriedColumns('customers', CUSTOMER_COLUMNS, changes);
  if (Object.keys(columns).length === 0) return;
  await writeEvent('customer:update', async (db) => {
    if (await hasOwnVersion('customers', id, db))
      return leaveToPull('Skipping socket customer update; local outbox still open');
    const [stored, version] = [await getRow('customers', id, db), firstNumber(event.version) ?? 0];
    if (stored && version <= (stored.version ?? 0)) return [];
    // The write below sets the event's version on the row. If other columns were still missing,
    // later news of that same version would be dropped as old.
    if (stored && !makesRowWhole('customers', CUSTOMER_COLUMNS, changes, stored, version))
      return leaveToPull('Skipping socket customer update; it is not the whole change', { id });
    // The cloud's balance lacks what was recorded here and is not sent.
    if ((await countOutboxRows(UNSENT_LEDGER_ROWS, [id], db)) > 0) delete columns.credit_balance_cents;
    await updateRow('customers', id, { ...columns, version, updated_at: firstText(event.timestamp) ?? nowIso() }, db);
    console.info(`${TAG} Updated customer`, id);
    return ['customers'];
  });
}

/** Moves the balance by the difference from the stored row, so a row that comes again, or by the feed, counts once. */
export async function applyPeerCreditTransaction(db: LocalDb, row: JsonRecord, storeId: string): Promise<boolean> {
  if (!row.id || !row.customer_id || !storeId) return false;
  await writeServerRows(db, 'credit_transactions', [{ ...row, store_id: storeId, type: row.type ?? 'payment' }]);
  return true;
}

export async function onCreditUpdate(event: JsonRecord): Promise<void> {
  const row = asRecord(event.changes);
  const [id, customerId] = [firstText(row.id), firstText(row.customer_id)];
  note('credit:update', `id=${event.id ?? 'missing'} customer=${event.customerId ?? customerId ?? 'missing'}`);
  if (!id || !customerId) return;
  await writeEvent('credit:update', async (db) => {
    if ((await hasPending('credit_transactions', id, db)) || (await readStandInsForUnsent(db)).has(id)) {
      return leaveToPull('Skipping socket credit apply; local outbox still open');
    }
    const [customer, stored] = [await getRow('customers', customerId, db), await getRow('credit_transactions', id, db)];
    // A ledger row whose customer is not here is not written, as there is no balance for it to
    // move.
    if (!customer || isOvertaken(stored, row.version)) return [];
    if ((!stored || stored.deleted_at) && isReadPast(row.updated_at))
      return leaveToPull('Skipping socket credit apply; it was taken back', { id });
    const stores = new Set((await db.all<{ id: string }>('SELECT id FROM stores')).map((store) => store.id));
    const contextStoreId = await currentStoreId();
    // The store comes from the row, the open store and the customer together, and is checked
    // against the stores known here. The resolved id then replaces the row's own store_id.
    const scope = resolveAndValidateCreditTransactionScope({ ...row, contextStoreId, customer }, stores);
    if (!scope.ok) return void console.warn(`${TAG} Skipping credit:update with invalid scope`, scope.error);
    return (await applyPeerCreditTransaction(db, row, scope.storeId)) ? ['customers', 'credit_transactions'] : [];
  });
}
