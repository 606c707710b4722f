// How a receipt writes its amounts, times, quantities and names.
import { formatStoreDate, formatStoreTime } from '#lib/calendar/index.ts';
import { centsToDollars, formatAmount, knownCurrency } from '#lib/money.ts';
import { quantityText } from '#lib/quantity.ts';
import { dotted, firstText } from '#lib/values.ts';
import { formatCustomerDirectoryId } from '#services/customers/account/history-csv.ts';
import { WALK_IN_RECEIPT_NAME } from '#services/sales/receipt-data.ts';
import type { ReceiptData, ReceiptItem } from './types.ts';

const LOCALE = 'en-GH';

/**
 * The currency is settled once, and the returned function reuses the same Intl formatter for every
 * amount in cents. Keep that function for a whole receipt, since building a formatter costs far
 * more than using one.
 */
export function moneyWriter(currencyCode?: string | null): (cents: number) => string {
  const currency = knownCurrency(currencyCode);
  // Intl.NumberFormat throws a RangeError for a code that is not three letters, so such a currency
  // is put as it stands before a plain amount.
  if (!/^[a-z]{3}$/i.test(currency)) return (cents) => `${currency} ${formatAmount(cents)}`;
  const { format } = new Intl.NumberFormat(LOCALE, { style: 'currency', currency });
  // Browsers that ship without Ghana's locale spell the cedi out.
  return (cents) => format(centsToDollars(cents)).replace(/GHS\s/, 'GH₵');
}

export const formatDate = (moment: number | string, timeZone: string): string => formatStoreDate(moment, timeZone);

/** 02:07 pm */
export function formatTime(moment: number | string, timeZone: string): string {
  const [hour = '', minute] = formatStoreTime(moment, timeZone).split(':');
  // Text without a colon yields no minute, and the moment is then printed just as it came.
  if (!minute) return String(moment);
  // 14:07 becomes 02:07 pm. Midnight and noon both leave 0 after % 12, which || turns into 12:
  // 00:07 reads 12:07 am and 12:07 reads 12:07 pm.
  return `${String(Number(hour) % 12 || 12).padStart(2, '0')}:${minute} ${Number(hour) < 12 ? 'am' : 'pm'}`;
}

/** The label and its value, or nothing when there is no value. */
export const labelled = (label: string, value: string | null | undefined): string | null =>
  value ? label + value : null;

export const formatQuantityValue = (quantity: number): string => quantityText(Number.isFinite(quantity) ? quantity : 0);

/**
 * A selected quantity of 0 is kept; only a missing one falls back to the item's own quantity.
 */
export const getDisplayQuantity = (item: ReceiptItem): string =>
  formatQuantityValue(item.selected_quantity ?? item.quantity);

const unitOf = (item: ReceiptItem) => firstText(item.selected_uom_abbreviation, item.selected_uom_name);

/**
 * Needs both a unit and a factor other than 1; a missing factor counts as 1.
 */
const isSoldInPacks = (item: ReceiptItem): boolean => unitOf(item) !== null && (item.conversion_factor ?? 1) !== 1;

/**
 * A unit "Box" with factor 12 reads "Box (12 base units)"; with factor 1 it is just "Box", and
 * without a unit null.
 */
export const getUnitDescriptor = (item: ReceiptItem): string | null =>
  isSoldInPacks(item)
    ? `${unitOf(item)} (${formatQuantityValue(item.conversion_factor ?? 1)} base units)`
    : unitOf(item);

export const formatBaseQuantity = (item: ReceiptItem): string | null =>
  isSoldInPacks(item) ? `Base qty: ${formatQuantityValue(item.base_quantity ?? item.quantity)}` : null;

export const formatReturnedAnnotation = ({ returned_quantity: returned }: ReceiptItem): string | null =>
  returned && returned > 0 ? `Returned: ${formatQuantityValue(returned)}` : null;

export const getAppInfoLine = (app: ReceiptData['app']): string =>
  dotted(app?.name ?? 'Tavo POS', app?.platform, app?.channel);

export function getCompactCustomerLine(customer: ReceiptData['customer']): string {
  // For a walk-in only the name is considered, so a phone or email stored with it stays off this
  // line.
  const others = customer?.isWalkIn ? [] : [customer?.institutionName, customer?.phone, customer?.email];
  return firstText(customer?.name, ...others) ?? WALK_IN_RECEIPT_NAME;
}

export function customerLines(customer: ReceiptData['customer']): string[] {
  if (!customer || customer.isWalkIn) return [getCompactCustomerLine(customer)];
  // Order here is order on paper. The flatMap at the end drops null and empty entries, so a
  // missing detail leaves no blank line.
  return [
    customer.name,
    labelled('Org: ', customer.institutionName),
    labelled('Dept: ', customer.departmentName),
    labelled('Tel: ', customer.phone),
    labelled('To: ', customer.deliveryAddress),
    customer.email,
    labelled('ID: ', customer.id && formatCustomerDirectoryId(customer.id)),
  ].flatMap((line) => line || []);
}
