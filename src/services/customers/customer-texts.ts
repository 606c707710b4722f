// What people type about a customer as plain text. Form, details, search and file follow these lists.
import { isPhoneColumn } from '#db/schema/customer-phones.ts';
import { type EnteredColumn, enteredColumns } from '#db/schema/index.ts';

const SHAPED = [
  'name',
  'phone',
  'party_type',
  'is_active',
  'latitude',
  'longitude',
  'institution_id',
  'employer_institution_id',
  'department_id',
] as const;

/** A column that the form holds as it is. */
export type CustomerText = Exclude<EnteredColumn<'customers'>, (typeof SHAPED)[number]>;

const isText = (column: EnteredColumn<'customers'>): column is CustomerText =>
  !SHAPED.some((shaped) => shaped === column);

export const CUSTOMER_TEXTS = enteredColumns('customers').filter(isText);

/** By which a customer is also found. Notes have a place of their own. */
export const CONTACT_TEXTS = CUSTOMER_TEXTS.filter((column) => column !== 'notes');

/** Further phone numbers, beside the one that everybody has. */
export const OTHER_PHONES: readonly CustomerText[] = CUSTOMER_TEXTS.filter(isPhoneColumn);
