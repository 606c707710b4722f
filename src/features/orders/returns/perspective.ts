// The returns view of the order history: its filters, its rows, and which of them is open.
import { firstText, statusWord } from '#lib/values.ts';
import { isPartPaidMoneyLabel, PART_PAID_MONEY_LABEL } from '#services/sales/part-paid.ts';

type Text = string | null | undefined;

export const ORDER_RETURNS_QUICK_DATE_PRESETS = ['today', 'thisWeek', 'thisMonth', 'lastMonth'] as const;
export const ORDER_RETURNS_DATE_PRESETS = ['all', ...ORDER_RETURNS_QUICK_DATE_PRESETS] as const;
export const ORDER_RETURNS_DEFAULT_DATE_PRESET = 'today';
export const ORDER_RETURNS_STATUS_KEYS = [
  'new',
  'approved',
  'processing',
  'packing',
  'packed',
  'ready_for_delivery',
  'out_for_delivery',
  'delivered',
  'closed',
  'cancelled',
  'others',
] as const;
export const ORDER_RETURNS_DEFAULT_STATUSES: readonly string[] = [];
export const ORDER_RETURNS_EMPTY_COPY =
  'No matching orders for this range. Try another date or filter. Return items and view receipt stay on the selected ticket.';

export const isOrderReturnsHost = (view: string, isOtherPerspective?: boolean): boolean =>
  view === 'history' && !isOtherPerspective;

/** On a phone the ticket opens inside the list, never as a page of its own. */
export const shouldExpandOrderReturnsRow = (isSplit: boolean, expandedId: Text, rowId: string): boolean =>
  !isSplit && expandedId === rowId;

export const toggleOrderReturnsStatusFilter = (statuses: readonly string[], key: string): string[] =>
  statuses.includes(key) ? statuses.filter((each) => each !== key) : [...statuses, key];

export const orderReturnsListSubtitle = (row: {
  institutionName?: Text;
  dateLabel?: Text;
  methodLabel?: Text;
}): string =>
  [row.institutionName, row.dateLabel, row.methodLabel?.trim() !== 'N/A' && row.methodLabel]
    .flatMap((part) => firstText(part) ?? [])
    .join(' · ');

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

export const normalizeSaleIdForMatch = (id: unknown): string => statusWord(String(id ?? ''));

export function findOrderByFocusSaleId<T extends { id: string }>(orders: readonly T[], focusSaleId: Text): T | null {
  const id = normalizeSaleIdForMatch(focusSaleId);
  return (id && orders.find((order) => normalizeSaleIdForMatch(order.id) === id)) || null;
}

/** An open order that the list no longer holds is let go, unless another screen has just sent the user to it. */
export const shouldClearOrderReturnsSelection = (view: {
  isOrderReturns: boolean;
  isOrderReturnsSplit: boolean;
  expandedHistoryOrderId: Text;
  selectedOrderReturns: unknown;
  isLoading: boolean;
  focusSaleId: Text;
}): boolean =>
  view.isOrderReturns &&
  view.isOrderReturnsSplit &&
  !!view.expandedHistoryOrderId &&
  !view.selectedOrderReturns &&
  !view.isLoading &&
  normalizeSaleIdForMatch(view.focusSaleId) !== normalizeSaleIdForMatch(view.expandedHistoryOrderId);
