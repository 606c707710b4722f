// The outlet's customer book as a spreadsheet, which another outlet can take in.

import { withLocalDb } from '#db/connection.ts';
import { type CsvValue, csvCell, escapeCsvValue, spreadsheetText } from '#lib/csv.ts';
import { plainAmount } from '#lib/money.ts';
import { BOOK_COLUMN_IDS, type BookColumnId, type BookEntry, bookCell, bookColumn } from './book-columns.ts';
import type { BookScope } from './books/scope.ts';
import { getCustomersByStore } from './customer-list.ts';
import type { Customer } from './types.ts';

const MAX_ROWS = 50_000;

/** A sale to a walk-in names no customer, so what was once counted of them says nothing. */
const ofNamed =
  (figure: (customer: Customer) => CsvValue) =>
  (customer: Customer): CsvValue =>
    customer.is_default ? null : figure(customer);

/** What the outlet reckons: no import takes it over. */
const FIGURES = {
  'Total Purchases': ofNamed((customer) => plainAmount(customer.total_purchases_cents)),
  'Credit Balance': (customer: Customer) => plainAmount(customer.credit_balance_cents),
  'Total Visits': ofNamed((customer) => customer.total_visits),
  'Last Purchase': ofNamed((customer) => customer.last_purchase_at),
  'Created At': (customer: Customer) => customer.created_at,
};

/** Spreadsheets that read the file by position have these first. */
const FIRST: (BookColumnId | keyof typeof FIGURES)[] = [
  'name',
  'phone',
  'email',
  'address',
  'Total Purchases',
  'Credit Balance',
  'Total Visits',
  'Last Purchase',
  'is_active',
  'notes',
  'Created At',
];
const COLUMNS = [...FIRST, ...BOOK_COLUMN_IDS.filter((id) => !FIRST.includes(id))];
const ALWAYS_QUOTED: readonly string[] = ['name', 'address', 'notes'];

const isFigure = (id: string): id is keyof typeof FIGURES => Object.hasOwn(FIGURES, id);

function cellOf(id: (typeof COLUMNS)[number], customer: BookEntry): CsvValue {
  if (isFigure(id)) return FIGURES[id](customer);
  const value = bookCell(id, customer);
  if (ALWAYS_QUOTED.includes(id)) return escapeCsvValue(spreadsheetText(value));
  return typeof value === 'string' ? csvCell(value) : value;
}

/** By the id of the profile. */
const readTerms = async () => {
  const sql = 'SELECT id, business_type, credit_limit_cents, payment_terms_days FROM customer_profiles WHERE kind = ?';
  const rows = await withLocalDb((db) => db.all<Pick<BookEntry, 'id' | 'business_type'>>(sql, ['business']));
  return new Map(rows.map(({ id, ...terms }) => [id, terms]));
};

export async function exportCustomersCsv(storeId: string, scope?: BookScope): Promise<string> {
  const { customers } = await getCustomersByStore({
    ...scope,
    store_id: storeId,
    includeInactive: true,
    limit: MAX_ROWS,
  });
  const terms = await readTerms();
  const lines = customers
    // Who was removed must not take a phone from the one who has it now.
    .toSorted((a, b) => Number(Boolean(a.deleted_at)) - Number(Boolean(b.deleted_at)))
    .map((customer) => {
      const entry = { ...customer, ...terms.get(customer.profile_id ?? '') };
      return COLUMNS.map((id) => cellOf(id, entry)).join(',');
    });
  const header = COLUMNS.map((id) => (isFigure(id) ? id : bookColumn(id).header)).join(',');
  return [header, ...lines].join('\n');
}
