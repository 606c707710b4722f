// Which of a customer's columns are phone numbers, for whoever looks somebody up by one.
import { customerPhoneKey } from '#lib/trade/people/phone-keys.ts';
import { type EnteredColumn, enteredColumns, type Row } from './index.ts';

export type PhoneColumn = Extract<EnteredColumn<'customers'>, `${string}phone`>;

export const isPhoneColumn = (column: EnteredColumn<'customers'>): column is PhoneColumn => column.endsWith('phone');

/** By their names: stored in one spelling, and found however somebody types them. */
export const PHONE_COLUMNS = enteredColumns('customers').filter(isPhoneColumn);

/** All numbers of a customer as one text, to search in. */
export const phonesSql = (customer = 'customers'): string =>
  PHONE_COLUMNS.map((column) => `COALESCE(${customer}.${column}, '')`).join(" || ' ' || ");

export const hasPhone = (customer: Pick<Row<'customers'>, PhoneColumn>, key: string, country?: string): boolean =>
  PHONE_COLUMNS.some((column) => customerPhoneKey(customer[column], country) === key);
