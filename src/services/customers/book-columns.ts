// What is entered about a customer, in one table that the export, its template, the import and the details page follow: a new
// column does not compile until it has its line here.
import type { EnteredColumn, Row } from '#db/schema/index.ts';
import type { CsvValue } from '#lib/csv.ts';
import { plainAmount } from '#lib/money.ts';
import type { BusinessTerms, Customer, PartyType } from './types.ts';

export type BookEntry = Customer & BusinessTerms;

type Entered = EnteredColumn<'customers'> | EnteredColumn<'customer_profiles'>;

interface BookColumn {
  header: string;
  /** Which field of an import reads it. */
  target: string;
  /** What stands in the file, where that is not the stored value. */
  cell?(customer: BookEntry): CsvValue;
  /** In the template. */
  example?: CsvValue;
}

export const PARTY_TYPE_WORDS: Record<PartyType, string> = {
  person: 'Person',
  business: 'Business',
  institution: 'Institution',
};

export const BOOK_COLUMNS = {
  name: { header: 'Name', target: 'name', example: 'Example Provisions' },
  phone: { header: 'Phone', target: 'phone', example: '0241234567' },
  email: { header: 'Email', target: 'email', example: 'shop@example.com' },
  address: { header: 'Address', target: 'address', example: '12 Market Road' },
  town: { header: 'Town', target: 'town', example: 'Kumasi' },
  notes: { header: 'Notes', target: 'notes' },
  is_active: {
    header: 'Status',
    target: 'status',
    cell: ({ is_active }) => (is_active ? 'Active' : 'Inactive'),
    example: 'Active',
  },
  latitude: { header: 'Latitude', target: 'latitude', example: 6.6885 },
  longitude: { header: 'Longitude', target: 'longitude', example: -1.6244 },
  party_type: {
    header: 'Type',
    target: 'party_type',
    cell: ({ party_type }) => PARTY_TYPE_WORDS[party_type as PartyType] ?? PARTY_TYPE_WORDS.person,
    example: PARTY_TYPE_WORDS.business,
  },
  institution_id: {
    header: 'Institution',
    target: 'institution',
    cell: ({ institution_name, employer_institution_name }) => institution_name ?? employer_institution_name,
  },
  /** Shares the column: nobody has both. */
  employer_institution_id: null,
  department_id: { header: 'Department', target: 'department', cell: ({ department_name }) => department_name },
  business_type: { header: 'Business type', target: 'business_type', example: 'Provisions' },
  credit_limit_cents: {
    header: 'Credit limit',
    target: 'credit_limit',
    cell: ({ credit_limit_cents }) => (credit_limit_cents == null ? null : plainAmount(credit_limit_cents)),
    example: '500.00',
  },
  payment_terms_days: { header: 'Payment terms (days)', target: 'payment_terms', example: 30 },
} as const satisfies Record<Entered, BookColumn | null>;

type Columns = typeof BOOK_COLUMNS;

export type BookColumnId = { [Id in keyof Columns]: Columns[Id] extends null ? never : Id }[keyof Columns];

export type BookTarget = Columns[BookColumnId]['target'];

export const BOOK_COLUMN_IDS = (Object.keys(BOOK_COLUMNS) as (keyof Columns)[]).filter(
  (id): id is BookColumnId => BOOK_COLUMNS[id] !== null,
);

export const bookColumn = (id: BookColumnId): BookColumn => BOOK_COLUMNS[id];

export const bookCell = (id: BookColumnId, customer: BookEntry): CsvValue => {
  const { cell } = bookColumn(id);
  return cell ? cell(customer) : (customer as Partial<Row<'customers'>> & BusinessTerms)[id];
};
