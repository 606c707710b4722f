// Who owes the outlet money. Every list, total and badge here counts the same customers.

import { withLocalDb } from '#db/connection.ts';
import { phonesSql } from '#db/schema/customer-phones.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { counted } from '#lib/quantity.ts';
import { holdsSearch } from '#lib/search.ts';
import { DAY_MS, nowMs, parseTimeMs } from '#lib/time.ts';
import { firstText, statusWord, sumBy } from '#lib/values.ts';
import { isSalesRepJob } from '#services/auth/permissions/jobs.ts';
import { type BookScope, type Condition, viewerBookSql } from '../books/scope.ts';
import { countOpenChequesForStore } from '../cheques/queue.ts';

/** On `customers c`. */
export const CUSTOMER_HAS_DUE_PREDICATE_C = 'c.credit_balance_cents > 0';

export type DueBookScope = BookScope;

export interface CustomerOutstandingRow {
  customerId: string;
  name: string;
  phone: string | null;
  /** All numbers, to search in. */
  phones?: string;
  dueCents: number;
  /**
   * Inactive customers stay in the list while they owe; this flag lets the caller tell them apart.
   */
  isActive: boolean;
}

export interface CollectionDueRow extends Pick<CustomerOutstandingRow, 'customerId' | 'name' | 'dueCents'> {
  openSince: string | null;
  ageDays: number | null;
  ageLabel: string;
}

/**
 * paymentFollowUp is a number of customers, not of sales or payments: one debtor counts once,
 * whatever they owe.
 */
export interface CollectionsMenuBadge {
  openCheques: number;
  paymentFollowUp: number;
  total: number;
}

export function customerDueScopeFromSalesRepViewerId(id: string | null | undefined): DueBookScope | undefined {
  const viewerUserId = firstText(id);
  return viewerUserId ? { ownerBook: 'book', viewerUserId } : undefined;
}

/** A Sales Rep's own book; for everybody else no scope, which is the whole outlet. */
export const customerDueListScopeForMembership = (viewer: { viewerUserId?: string | null; role?: string | null }) =>
  isSalesRepJob(viewer.role) ? customerDueScopeFromSalesRepViewerId(viewer.viewerUserId) : undefined;

/**
 * The shared WHERE clause that keeps the list and the total in step, so a change to who counts as
 * a debtor belongs here. The query must name the table customers c. The parameters follow the
 * question marks: the store first, then those of the book.
 */
function debtorsOf(storeId: string, scope?: DueBookScope): Condition {
  const book = viewerBookSql(scope);
  return {
    sql: `c.store_id = ? AND ${CUSTOMER_HAS_DUE_PREDICATE_C} AND c.deleted_at IS NULL AND ${book.sql}`,
    params: [storeId, ...book.params],
  };
}

export async function queryStoreOutstandingCredit(storeId: string, scope?: DueBookScope, db?: LocalDb) {
  const { sql, params } = debtorsOf(storeId, scope);
  const query = `SELECT SUM(c.credit_balance_cents) AS cents, COUNT(*) AS count FROM customers c WHERE ${sql}`;
  const row = await withLocalDb((db) => db.first<{ cents: number | null; count: number }>(query, params), db);
  // SUM over no rows is NULL in SQL while COUNT is 0, so an outlet without debtors needs the
  // fallback to report 0 cents.
  return { outstandingCents: row?.cents ?? 0, debtorCount: row?.count ?? 0 };
}

/** The largest Due first. */
export async function listCustomerOutstandingRows(
  storeId: string,
  scope?: DueBookScope,
  db?: LocalDb,
): Promise<CustomerOutstandingRow[]> {
  const { sql, params } = debtorsOf(storeId, scope);
  // A blank name is shown as 'Customer', but the sort uses the stored c.name. The name settles the
  // order between equal balances, without regard to case.
  const rows = await withLocalDb(
    (db) =>
      db.all<Omit<CustomerOutstandingRow, 'isActive'> & { isActive: number }>(
        `SELECT c.id AS customerId, COALESCE(NULLIF(trim(c.name), ''), 'Customer') AS name, c.phone,
         ${phonesSql('c')} AS phones,
         c.credit_balance_cents AS dueCents, c.is_active AS isActive
       FROM customers c WHERE ${sql} ORDER BY c.credit_balance_cents DESC, c.name COLLATE NOCASE`,
        params,
      ),
    db,
  );
  // The flag comes back from the database as a number. Anything but 1 is taken as inactive.
  return rows.map((row) => ({ ...row, isActive: row.isActive === 1 }));
}

export function filterCustomerOutstandingRows(rows: readonly CustomerOutstandingRow[], search: string) {
  // A search that starts with 0 and goes on with at least two digits or spaces is also tried as a
  // phone number. '024 4' loses its leading 0 and the space and becomes '244', which is found
  // inside +233244…. Later zeros are kept.
  const text = statusWord(search);
  // Phones are stored as +233244…, and said as 024 4….
  const digits = /^0[\d\s]{2,}$/.test(text) ? text.replace(/^0|\s/g, '') : null;
  // phones falls back to the single phone when the row has no phones field. Both may be null, so
  // the digit match has to allow for that.
  return rows.filter(
    ({ name, phone, phones = phone, customerId }) =>
      holdsSearch(search, name, phones, customerId) || (digits !== null && phones?.includes(digits)),
  );
}

export const summarizeCustomerOutstandingRows = (rows: readonly { dueCents: number }[]) => ({
  count: rows.length,
  dueCents: sumBy(rows, (row) => row.dueCents),
});

export const summarizeCollections = summarizeCustomerOutstandingRows;

export function formatCollectionAge(openSince: string | null | undefined, now: Date | number = nowMs()) {
  const sinceMs = parseTimeMs(openSince);
  if (sinceMs === null) return { ageDays: null, ageLabel: 'Age unknown' };
  // Whole days, rounded down: 36 hours is 1 day. A start in the future, as from a device clock
  // that is behind, gives 0 instead of a negative age.
  const ageDays = Math.max(0, Math.floor((Number(now) - sinceMs) / DAY_MS));
  return { ageDays, ageLabel: counted(ageDays, 'day') };
}

/**
 * Without a store there is nothing to ask, so the answer is 0 and no query runs.
 */
export const countPaymentFollowUpTickets = async (
  storeId: string | null | undefined,
  options: { bookScope?: DueBookScope } = {},
  db?: LocalDb,
): Promise<number> => (storeId ? (await queryStoreOutstandingCredit(storeId, options.bookScope, db)).debtorCount : 0);

/** Cheques are counted over the whole outlet, debtors within the book. */
export async function loadCollectionsMenuBadge(
  storeId: string,
  options: { bookScope?: DueBookScope } = {},
  db?: LocalDb,
): Promise<CollectionsMenuBadge> {
  // The two counts run side by side. Only the debtor count is wrapped in attempt: when it fails
  // the badge still shows the cheques, with 0 for follow-up, while an error from the cheque count
  // rejects the whole badge.
  const [openCheques, debtors] = await Promise.all([
    countOpenChequesForStore(storeId, db),
    attempt('[collections] Debtors could not be counted:', () => countPaymentFollowUpTickets(storeId, options, db)),
  ]);
  return { openCheques, paymentFollowUp: debtors ?? 0, total: openCheques + (debtors ?? 0) };
}
