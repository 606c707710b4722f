// A file's rows held against what the outlet has. Nothing is written, and a bad file is an answer, not an error.

import { withLocalDb } from '#db/connection.ts';
import { PHONE_COLUMNS } from '#db/schema/customer-phones.ts';
import type { Row } from '#db/schema/index.ts';
import { numberText } from '#lib/quantity.ts';
import { storeCountryCode } from '../duplicates.ts';
import { classifyCustomerImportRows, type ImportOutcome, summarizeCustomerImport } from './classify.ts';
import type { IndexedCustomer } from './duplicate-index.ts';
import { buildCustomerImportRow } from './import-row.ts';
import { MAX_CUSTOMER_IMPORT_ROWS, type MappedRows } from './mapped-rows.ts';

/**
 * A skipped row in the form of a list of errors, with the phone and email as the file had them.
 */
interface InvalidRecord {
  /** 0 for the file as a whole. */
  row: number;
  error: string;
  data: { name?: string; phone?: string; email?: string };
  match?: ImportOutcome['match'];
}

export type ImportValidation = ReturnType<typeof validationOf>;

/**
 * Sorts the outcomes into ready and skipped. Rows that need a review are in neither list but stay
 * in outcomes, so valid and invalid need not add up to total: 10 rows with 6 ready, 3 skipped and
 * 1 for review give 10, 6 and 3.
 */
export function validationOf(storeId: string, outcomes: ImportOutcome[], fileError?: string, truncated = false) {
  const validRecords = outcomes.flatMap(({ status, record }) =>
    status === 'ready' && record ? { ...record, store_id: storeId } : [],
  );
  const invalidRecords: InvalidRecord[] = outcomes
    .filter(({ status }) => status === 'skipped')
    .map(({ row, reason = 'Skipped', name, original: { phone, email }, match }) => ({
      row,
      error: reason,
      data: { name, phone, email },
      match,
    }));
  // Counted as invalid but not in total, since it is no row of the file: the 3 above become 4.
  if (fileError) invalidRecords.push({ row: 0, error: fileError, data: {} });
  const stats = { total: outcomes.length, valid: validRecords.length, invalid: invalidRecords.length };
  return { validRecords, invalidRecords, outcomes, summary: summarizeCustomerImport(outcomes), truncated, stats };
}

/**
 * Reads what the outlet has once, then judges the rows in memory, so a long file costs no query
 * for each row.
 */
export async function validateCustomerImportRows(storeId: string, { rows, truncated }: MappedRows) {
  const known = await withLocalDb(async (db) => {
    const institutions = await db.all<Row<'institutions'>>('SELECT * FROM institutions WHERE deleted_at IS NULL');
    const departments = await db.all<Row<'departments'>>('SELECT * FROM departments WHERE deleted_at IS NULL');
    // Active customers come before those switched off, because isSwitchedOff is 0 for them and the
    // list is ordered by it.
    return {
      institutions,
      departments,
      knownInstitutionIds: new Set(institutions.map(({ id }) => id)),
      knownDepartmentIds: new Set(departments.map(({ id }) => id)),
      existing: await db.all<IndexedCustomer>(
        `SELECT id, name, ${PHONE_COLUMNS}, email, town, address, party_type, is_active = 0 AS isSwitchedOff FROM customers
         WHERE store_id = ? AND deleted_at IS NULL ORDER BY isSwitchedOff`,
        [storeId],
      ),
      storeCountry: await storeCountryCode(storeId, db),
    };
  });
  // Rows are first built one by one and then classified together, against the same known data.
  const outcomes = classifyCustomerImportRows(
    rows.map((row) => buildCustomerImportRow(row, known)),
    known,
  );
  // Rows up to the limit are still checked and returned; the message joins them as an error of the
  // file, with row 0.
  const stopped = `Stopped at ${numberText(MAX_CUSTOMER_IMPORT_ROWS)} customers. Split the rest into another file.`;
  return validationOf(storeId, outcomes, truncated ? stopped : undefined, truncated);
}
