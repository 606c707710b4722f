// Reading an outlet's customer book.

import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { escapeLike } from '#db/like.ts';
import { PHONE_COLUMNS } from '#db/schema/customer-phones.ts';
import type { LocalDb } from '#db/types.ts';
import { storedPhonePart } from '#lib/trade/people/phone-keys.ts';
import { UserError } from '#lib/user-error.ts';
import { type BookScope, type Condition, joinConditions, viewerBookSql } from './books/scope.ts';
import { CONTACT_TEXTS } from './customer-texts.ts';
import type { Customer } from './types.ts';

// Only persons have a department, and theirs is their employer's.
const COLUMNS = `c.*, institution.name AS institution_name,
  COALESCE(institution.is_branch, employer.is_branch) AS institution_is_branch,
  employer.name AS employer_institution_name, department.name AS department_name`;

/**
 * The joins are LEFT joins because most links are empty for a given party type; an inner join
 * would drop a customer who lacks any one of them.
 */
const TABLES = `customers c
  LEFT JOIN institutions institution ON institution.id = c.institution_id
  LEFT JOIN institutions employer ON employer.id = c.employer_institution_id
  LEFT JOIN departments department ON department.id = c.department_id`;

/** Of a customer `c`. */
export const CONTACT_COLUMNS = CONTACT_TEXTS.map((column) => `c.${column}`);

/**
 * Removing a customer also sets is_active to 0, so this one condition hides the removed as well as
 * the switched off.
 */
const ACTIVE = 'c.is_active = 1';

/**
 * These are spliced into the SQL as they stand, so they must remain constants. A balance above
 * zero is money owed to the outlet, below zero is credit of the customer.
 */
const CREDIT_FILTERS = {
  all: 'TRUE',
  with_credit: 'c.credit_balance_cents > 0',
  no_credit: 'c.credit_balance_cents <= 0',
  switched_off_owing: `c.credit_balance_cents > 0 AND (c.is_active = 0 OR COALESCE(c.deleted_at, '') <> '')`,
};

interface CustomerListOptions extends BookScope {
  store_id: string;
  query?: string;
  includeInactive?: boolean;
  limit?: number;
  offset?: number;
  creditFilter?: keyof typeof CREDIT_FILTERS;
}

/**
 * The count and the balance summary cover everybody who matches, not just the customers on this
 * page.
 */
interface CustomerPage {
  customers: (Customer & { has_pending_sync: boolean })[];
  totalCount: number;
  hasMore: boolean;
  balanceSummary: { owingCount: number; dueCents: number; creditCents: number };
}

type BalanceSnapshot = Pick<Customer, 'id' | 'credit_balance_cents' | 'updated_at'>;

/**
 * Keeps a piece of SQL together with its parameters, which must be as many as its placeholders and
 * in the same order.
 */
const where = (sql: string, ...params: string[]): Condition => ({ sql, params });

/**
 * The text is escaped so that a typed % or _ stands for itself. The column goes into the SQL as it
 * is and must never come from input.
 */
const contains = (column: string, text: string): Condition =>
  where(`${column} LIKE ? ESCAPE '\\'`, `%${escapeLike(text)}%`);

/**
 * Blank text matches everybody. Otherwise one hit in any column is enough. The phone columns are
 * always read from the alias `c`, so the calling query must name the customers table that way.
 */
export function matching(columns: readonly string[], text: string): Condition {
  if (!text.trim()) return where('TRUE');
  const conditions = columns.map((column) => contains(column, text));
  // A number typed in local form would not be found as plain text in the stored form, so its
  // comparable part is searched for too: "024 481" finds +233244812717.
  const phonePart = storedPhonePart(text);
  if (phonePart !== null) conditions.push(...PHONE_COLUMNS.map((column) => contains(`c.${column}`, phonePart)));
  return joinConditions('OR', conditions);
}

/** Whatever the customer's outlet or state: old sales keep their names. */
export const getCustomerById = (id: string, db?: LocalDb): Promise<Customer | null> =>
  withLocalDb((db) => db.first<Customer>(`SELECT ${COLUMNS} FROM ${TABLES} WHERE c.id = ?`, [id]), db);

/**
 * For callers that cannot go on without the customer. Inactive and removed ones are returned as
 * well.
 */
export async function requireCustomer(id: string, db?: LocalDb): Promise<Customer> {
  const customer = await getCustomerById(id, db);
  if (!customer) throw new UserError('Customer not found');
  return customer;
}

export function getCustomersByStore(options: CustomerListOptions, db?: LocalDb): Promise<CustomerPage> {
  const { limit = 50, offset = 0, creditFilter = 'all' } = options;
  // Both queries below share this condition, so the totals and the page agree. The switched-off
  // filter has to lift the active-only rule, which would otherwise hide the very customers it
  // looks for.
  const { sql, params } = joinConditions('AND', [
    where('c.store_id = ?', options.store_id),
    where(options.includeInactive || creditFilter === 'switched_off_owing' ? 'TRUE' : ACTIVE),
    where(CREDIT_FILTERS[creditFilter]),
    matching(['c.name', 'c.phone', ...CONTACT_COLUMNS], options.query?.trim() ?? ''),
    viewerBookSql(options),
  ]);
  return withLocalDb(async (db) => {
    // This query joins nothing, so the shared condition may name only columns of `c`. Comparisons
    // yield 1 or 0, so their total is a count. Balances of 700, -200 and 0 give one owing, 700 due
    // and 200 in credit. TOTAL gives 0 where SUM would give null for no rows.
    const totals = await db.first<{ totalCount: number } & CustomerPage['balanceSummary']>(
      `SELECT COUNT(*) AS totalCount, TOTAL(c.credit_balance_cents > 0) AS owingCount,
         TOTAL(MAX(0, c.credit_balance_cents)) AS dueCents, TOTAL(MAX(0, -c.credit_balance_cents)) AS creditCents
       FROM customers c WHERE ${sql}`,
      params,
    );
    // The id settles the order among equal names; without it a customer could show up on two pages
    // or on none. The offset is the last placeholder and so follows the parameters of the
    // condition.
    const rows = await db.all<Customer & { has_pending_sync: number }>(
      `SELECT ${COLUMNS}, EXISTS (SELECT 1 FROM sync_queue q
         WHERE q.entity_type = 'customers' AND q.entity_id = c.id AND q.sync_status = 'pending') AS has_pending_sync
       FROM ${TABLES} WHERE ${sql} ORDER BY c.is_default DESC, c.name, c.id LIMIT ${limit} OFFSET ?`,
      [...params, offset],
    );
    const { totalCount = 0, owingCount = 0, dueCents = 0, creditCents = 0 } = totals ?? {};
    return {
      customers: rows.map((row) => ({ ...row, has_pending_sync: row.has_pending_sync === 1 })),
      totalCount,
      hasMore: offset + rows.length < totalCount,
      balanceSummary: { owingCount, dueCents, creditCents },
    };
  }, db);
}

/** For the till: the walk-in first; then, without a text, whoever bought last. */
export function quickSearch(
  storeId: string,
  text: string,
  scope?: BookScope,
  limit = 10,
  db?: LocalDb,
): Promise<Customer[]> {
  // The search by institution name works here because this query includes the joined tables.
  const { sql, params } = joinConditions('AND', [
    where(`c.store_id = ? AND ${ACTIVE}`, storeId),
    matching(['c.name', 'c.phone', 'institution.name'], text),
    viewerBookSql(scope),
  ]);
  // Customers who never bought have no date and go to the end, ordered by name.
  const order = text.trim() ? 'c.name' : 'c.last_purchase_at DESC NULLS LAST, c.name';
  return withLocalDb(
    (db) =>
      db.all<Customer>(
        `SELECT ${COLUMNS} FROM ${TABLES} WHERE ${sql} ORDER BY c.is_default DESC, ${order} LIMIT ${limit}`,
        params,
      ),
    db,
  );
}

/**
 * The ids travel as one list parameter, so the SQL is the same for any number of them. Unknown ids
 * are simply absent, and no order is promised.
 */
export function getCustomerBalanceSnapshots(ids: readonly string[], db?: LocalDb): Promise<BalanceSnapshot[]> {
  const sql = `SELECT id, credit_balance_cents, updated_at FROM customers WHERE id IN ${SQL_LIST}`;
  return withLocalDb((db) => db.all<BalanceSnapshot>(sql, [listOf(ids)]), db);
}
