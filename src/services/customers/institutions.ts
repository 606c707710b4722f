// The business clients and their departments that a customer can belong to, kept on the device for offline use.
import { withLocalDb } from '#db/connection.ts';
import { upsertRows } from '#db/rows.ts';
import { coerceRow } from '#db/schema/coerce.ts';
import type { Row } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { asRecord, asRecords, firstText, isFlagOn, type JsonRecord, parseJson } from '#lib/values.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath, withQuery } from '#services/cloud/api-request.ts';

/**
 * Without an institution, or without the flag, the word is Department.
 */
export const getDepartmentLabel = (institution?: { is_branch?: unknown } | null, lowerCase = false): string => {
  const label = isFlagOn(institution?.is_branch) ? 'Branch' : 'Department';
  return lowerCase ? label.toLowerCase() : label;
};

/**
 * Takes a list or its JSON text and gives days of the month, ascending and without repeats: ["31",
 * 3, 3, 40] becomes [3, 31]. Anything that is not a list gives an empty one.
 */
export function sanitizeAssignedDates(value: unknown): number[] {
  const list = typeof value === 'string' ? parseJson(value) : value;
  const days = (Array.isArray(list) ? list : [])
    .map(Number)
    .filter((day) => Number.isInteger(day) && day >= 1 && day <= 31);
  return [...new Set(days)].sort((a, b) => a - b);
}

/**
 * 11 to 13 take "th" in spite of their last digit. Digits without an ending of their own, 0 and 4
 * to 9, fall back to it too: 21st, 12th, 30th.
 */
const ordinal = (day: number): string => day + ((day < 11 || day > 13 ? ['', 'st', 'nd', 'rd'][day % 10] : '') || 'th');

/**
 * [15, 1] reads "1st and 15th of every month". Null means that no valid day is left.
 */
export function formatAssignedDates(value: unknown): string | null {
  const days = sanitizeAssignedDates(value).map(ordinal);
  return days.length > 0 ? `${new Intl.ListFormat('en-US').format(days)} of every month` : null;
}

export async function fetchNamedRows(path: string): Promise<JsonRecord[]> {
  const reply: unknown = await apiClient.get(path, undefined, { suppressPermissionDenied: true });
  const { data } = asRecord(reply);
  // The list may be in data, in data.rows or be the reply itself; the first that is an array
  // counts. Rows without an id or a name are dropped before they reach the tables.
  return asRecords([data, asRecord(data).rows, reply].find(Array.isArray)).filter(({ id, name }) => id && name);
}

/**
 * Adds and updates only: a row that is missing from the reply stays on the device.
 */
function keep(table: 'institutions' | 'departments', fetched: JsonRecord[]): Promise<void> {
  const rows = fetched.map((row) => coerceRow(table, row));
  return withDbTransaction((db) => upsertRows(table, rows, db));
}

export const refreshInstitutions = (storeId: string) =>
  attempt('Failed to fetch institutions', async () => {
    const rows = await fetchNamedRows(withQuery('/institutions/me', { store_id: storeId || undefined, limit: 100 }));
    // An institution that names no outlet counts as belonging to this one. Without a store there
    // is nothing to compare with, and all rows are kept.
    const isHere = (row: JsonRecord) => (firstText(row.outlet_store_id, row.store_id) ?? storeId) === storeId;
    await keep('institutions', storeId ? rows.filter(isHere) : rows);
  });

export const refreshDepartments = (institution_id: string) =>
  attempt('Failed to fetch departments', async () => {
    const rows = await fetchNamedRows(apiPath`/institutions/${institution_id}/departments`);
    // Kept as JSON text, already cleaned, which sanitizeAssignedDates can read back.
    const days = (row: JsonRecord) => JSON.stringify(sanitizeAssignedDates(row.assigned_dates));
    // The institution asked for is written over whatever the row says, because listDepartments
    // finds departments by it.
    await keep(
      'departments',
      rows.map((row) => ({ ...row, institution_id, assigned_dates: days(row) })),
    );
  });

/**
 * The store is bound once and used three times as ?1. Institutions without an outlet show in each
 * store, unless they belong to another merchant. For a store not in the table the subquery gives
 * NULL, so only those without a merchant remain.
 */
export const listInstitutions = (storeId: string, db?: LocalDb) =>
  withLocalDb(
    (db) =>
      db.all<Row<'institutions'>>(
        `SELECT * FROM institutions WHERE deleted_at IS NULL AND COALESCE(outlet_store_id, ?1) = ?1
         AND (merchant_id IS NULL OR merchant_id = (SELECT merchant_id FROM stores WHERE id = ?1))
       ORDER BY name COLLATE NOCASE`,
        [storeId],
      ),
    db,
  );

/**
 * A null institution matches nothing in SQL, so the list is then empty.
 */
export const listDepartments = (institutionId: string | null, db?: LocalDb) =>
  withLocalDb(
    (db) =>
      db.all<Row<'departments'>>(
        'SELECT * FROM departments WHERE institution_id = ? AND deleted_at IS NULL ORDER BY name COLLATE NOCASE',
        [institutionId],
      ),
    db,
  );
