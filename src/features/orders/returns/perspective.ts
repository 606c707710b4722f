// The returns view of the order history: its filters, its rows, and which of them is open.
import { firstText, statusWord } from '#lib/values.ts';
import { isPartPaidMoneyLabel, PART_PAID_MONEY_LABEL } from '#services/sales/part-paid.ts';

type Text = string | null | undefined;

export const ORDER_RETURNS_DEFAULT_DATE_PRESET = 'today';
export const ORDER_RETURNS_EMPTY_COPY =
  'No matching orders for this range. Try another date or filter. Return items and view receipt stay on the selected ticket.';

/**
 * Parts without text are dropped, and so is a method of 'N/A', so no stray separator is left.
 * Institution 'Depot', no date and method 'Cash' give 'Depot · Cash'.
 */
export const orderReturnsListSubtitle = (row: {
  institutionName?: Text;
  dateLabel?: Text;
  methodLabel?: Text;
}): string =>
  [row.institutionName, row.dateLabel, row.methodLabel?.trim() !== 'N/A' && row.methodLabel]
    .flatMap((part) => firstText(part) ?? [])
    .join(' · ');

/**
 * The first match wins, so the order of the checks matters: a failed payment shows as failed even
 * if its money label says part paid, and part paid goes before unpaid. 'Paid' is the answer when
 * nothing else fits and there is no display label.
 */
export function orderReturnsTrailingMeta(row: {
  paymentStatus?: Text;
  moneyStatusLabel?: Text;
  displayStatusLabel?: Text;
}): {
  label: string;
  tone: 'danger' | 'warning' | 'neutral';
} {
  const status = statusWord(row.paymentStatus);
  if (status === 'failed' || status === 'declined') return { label: 'Failed', tone: 'danger' };
  if (isPartPaidMoneyLabel(row.moneyStatusLabel)) return { label: PART_PAID_MONEY_LABEL, tone: 'warning' };
  if (['pending', 'processing', 'unpaid', 'awaiting'].includes(status)) return { label: 'Unpaid', tone: 'warning' };
  return { label: firstText(row.displayStatusLabel) ?? 'Paid', tone: 'neutral' };
}

/**
 * Null and undefined become empty text first, rather than the words 'null' and 'undefined'.
 */
export const normalizeSaleIdForMatch = (id: unknown): string => statusWord(String(id ?? ''));

/**
 * Both ids go through the same normalising before they are compared. A missing focus id gives null
 * without a search.
 */
export function findOrderByFocusSaleId<T extends { id: string }>(orders: readonly T[], focusSaleId: Text): T | null {
  const id = normalizeSaleIdForMatch(focusSaleId);
  return (id && orders.find((order) => normalizeSaleIdForMatch(order.id) === id)) || null;
}
