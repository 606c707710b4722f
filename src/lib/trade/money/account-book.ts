// Keeps which money has paid which sale, an account at a time.
import { VOIDED } from '../orders/called-off.ts';
import type { Book, Watched } from './money-book.ts';
import { ACCOUNTS_SQL, type AccountRow, PAID_COLUMNS, paidSalesOf } from './paid-sales.ts';

/** Raise it with whatever changes `paidSalesOf`: every file then works its accounts out anew. */
export const ACCOUNT_RULES = 7;

const ofCustomer = (row: string) => `${row}.customer_id`;

/** All that `ACCOUNTS_SQL` reads. */
export const ACCOUNT_PARTS: Record<string, Watched> = {
  credit_transactions: {
    cause: ofCustomer,
    columns: `id store_id customer_id visit_id transaction_id amount_cents type cause cheque_details recorded_by
      created_at deleted_at`.split(/\s+/),
  },
  payment_allocations: {
    cause: ofCustomer,
    columns: `customer_id credit_transaction_id sale_id amount_cents status recorded_by created_at deleted_at`.split(
      ' ',
    ),
  },
  customers: { cause: (row) => `${row}.id`, columns: ['id', 'store_id', 'credit_balance_cents'] },
  sales: {
    cause: ofCustomer,
    columns: ['id', 'customer_id', 'lifecycle_status'],
    matters: (row) => `${row}.customer_id IS NOT NULL AND ${row}.lifecycle_status IN ${VOIDED.list}`,
  },
  money_movements: {
    cause: (row) => `${row}.party_id`,
    columns: ['sale_id', 'entry_id', 'party_id', 'kind'],
    matters: (row) => `${row}.party_id IS NOT NULL AND ${row}.kind = 'payment_back'`,
  },
};

/**
 * `paid` has to come out as the same text that JSON.stringify makes of a row's values in this
 * column order, as the two are compared as strings. `part` stays out of it, so a row that only its
 * number sets apart counts as unchanged.
 */
const KEPT = `SELECT part, json_array(${PAID_COLUMNS.join(', ')}) AS paid FROM paid_sales WHERE party_id = ?`;

const DROP = 'DELETE FROM paid_sales WHERE party_id = ? AND part IN (SELECT value FROM json_each(?))';

/**
 * `key` is the place in the array, from 0: three rows added from 5 on become parts 5, 6 and 7.
 */
const ADD = `INSERT INTO paid_sales (party_id, part, ${PAID_COLUMNS.join(', ')})
  SELECT ?1, ?2 + key, ${PAID_COLUMNS.map((_, at) => `value ->> ${at}`).join(', ')} FROM json_each(?3)`;

/** Only what has changed is written: each payment would otherwise write all that its customer has ever paid. */
export function bookAccounts(file: Book, customerIds: readonly string[]): void {
  const accounts = file.all<AccountRow>(ACCOUNTS_SQL, JSON.stringify(customerIds));
  for (const id of customerIds) {
    const kept = file.all<{ part: string; paid: string }>(KEPT, id);
    // One above the highest part kept, 0 where there is none: parts 0, 1 and 4 give 5. So no new
    // row takes the number of one that stays.
    const next = kept.reduce((most, { part }) => Math.max(most, Number(part) + 1), 0);
    // Equal rows may occur more than once, so each text holds a list of them.
    const left = Map.groupBy(kept, ({ paid }) => paid);
    // Each computed row takes one equal kept row out of `left`, and is added only if none remains:
    // of three alike with two kept, one is added.
    const added = accounts
      .filter(({ customerId }) => customerId === id)
      .flatMap(paidSalesOf)
      .map((row) => PAID_COLUMNS.map((column) => row[column]))
      .filter((values) => !left.get(JSON.stringify(values))?.pop());
    // Must come after the filter above has run: what it left unclaimed no longer holds. A changed
    // amount is thus one row gone and one added.
    const gone = [...left.values()].flat().map(({ part }) => part);
    if (gone.length > 0) file.run(DROP, id, JSON.stringify(gone));
    if (added.length > 0) file.run(ADD, id, next, JSON.stringify(added));
  }
}
