// The outlet's list of money still to come in: which orders are on it, how they read, and who owes what.
import { METHOD_NAMES } from '#lib/trade/money/payment-methods.ts';
import { listedAs, STAGE_ORDER } from '#lib/trade/orders/fulfillment-stage.ts';
import { dotted, firstText, statusWord, sumBy } from '#lib/values.ts';
import {
  type CustomerOutstandingRow,
  filterCustomerOutstandingRows,
  summarizeCustomerOutstandingRows,
} from '#services/customers/collecting/debtors.ts';
import { methodLabel } from '../payments/policy/methods.ts';

type Text = string | null | undefined;

export const PAYMENT_FOLLOW_UP_STATUS_KEYS = listedAs(STAGE_ORDER);
export const PAYMENT_FOLLOW_UP_DEFAULT_DATE_PRESET = 'all';
export const PAYMENT_FOLLOW_UP_EMPTY_COPY =
  'No customers owe money at this outlet for the current filters. Each line is a customer Due (same as the customer page). Open Filters to widen the date or statuses for order history.';

/** Of a Sales Rep's own sales in a period. The same customers may owe on other people's. */
export const OWN_SALES_EMPTY_COPY =
  'No customers owe money on your sales for the current filters. Open Filters to widen the date or statuses.';

export interface PaymentState {
  buyerPaid: boolean;
  paymentStatus?: Text;
}

export interface FollowUpTicket {
  dueCents: number;
  customerId?: Text;
  customerName?: Text;
  customerPhone?: Text;
}

/**
 * A paid order stays on the list while its payment reads failed or processing.
 */
export const isPaymentFollowUpTicket = (order: PaymentState): boolean =>
  !order.buyerPaid || ['failed', 'processing'].includes(statusWord(order.paymentStatus));

/**
 * The name for cod is put in last, so it wins over one that METHOD_NAMES may have.
 */
export const formatPaymentFollowUpMethodLabel = (method: Text): string =>
  methodLabel(method, { ...METHOD_NAMES, cod: 'Cash on delivery' });

/**
 * Turns placeholders into null, so that they do not end up in a subtitle as if they were facts.
 * The caller names further blanks, such as the dash that stands for a missing date.
 */
function known(label: Text, ...blanks: string[]): string | null {
  const text = firstText(label);
  return text && !['N/A', ...blanks].includes(text) ? text : null;
}

export const paymentFollowUpTicketSubtitle = (labels: { methodLabel?: Text; dateLabel?: Text }): string =>
  dotted(known(labels.methodLabel), known(labels.dateLabel, '—'));

export function paymentFollowUpListSubtitle(labels: { institutionName?: Text; methodLabel?: Text; dueLabel?: Text }) {
  // Checked before the word "Due" is put in front, or a missing date would read "Due —".
  const due = known(labels.dueLabel, '—');
  return dotted(firstText(labels.institutionName), known(labels.methodLabel), due && `Due ${due}`);
}

/**
 * Picks one label, and the first match wins: a failed payment, then one in process, then an unpaid
 * delivery fee, then the order's own money status. An order with both a failed payment and an
 * unpaid fee reads "Failed".
 */
export function paymentFollowUpTrailingMeta(
  order: Pick<PaymentState, 'paymentStatus'> & {
    deliverySettlement?: Text;
    deliveryPaymentStatus?: Text;
    shippingCents?: number;
    moneyStatusLabel?: Text;
  },
): { label: string; tone: 'danger' | 'warning' } {
  const status = statusWord(order.paymentStatus);
  if (status === 'failed') return { label: 'Failed', tone: 'danger' };
  if (status === 'processing') return { label: 'Processing', tone: 'danger' };
  // The fee matters here when the store collects it and it is above 0. A missing shippingCents
  // counts as 0.
  const collectsFee = order.deliverySettlement === 'store_collect' && (order.shippingCents ?? 0) > 0;
  if (collectsFee && order.deliveryPaymentStatus === 'unpaid') return { label: 'Fee unpaid', tone: 'warning' };
  return { label: firstText(order.moneyStatusLabel) ?? 'Unpaid', tone: 'warning' };
}

/**
 * The tickets in view, and whether they cover all time. The flag decides which of the two amounts
 * a customer's row shows.
 */
interface FollowUpRange {
  tickets: readonly FollowUpTicket[];
  allTime: boolean;
}

/** Over all time it is the Due of the customer's page; in a date range, what that range's tickets still owe. */
export const paymentFollowUpCustomerDueCents = (input: FollowUpRange & { customerDueCents: number }): number =>
  input.allTime ? input.customerDueCents : sumBy(input.tickets, (ticket) => ticket.dueCents);

/**
 * Joins the customers who owe with the customers found on the tickets, one row per id. Someone who
 * is on one side alone still gets a row, filled from whatever is known.
 */
export function buildPaymentFollowUpCustomerRows(
  input: FollowUpRange & {
    customers: readonly (Omit<CustomerOutstandingRow, 'dueCents'> & { customerDueCents: number })[];
    search?: string;
  },
): CustomerOutstandingRow[] {
  const customers = new Map(input.customers.map((customer) => [customer.customerId, customer]));
  const ticketsOf = Map.groupBy(input.tickets, (ticket) => firstText(ticket.customerId) ?? '');
  // Tickets without a customer were grouped under the empty key. They have nobody to be listed
  // under, so they go.
  ticketsOf.delete('');
  // The Set keeps an id that is on both sides from giving two rows. In each row the customer's own
  // details come before those on their first ticket.
  const rows = [...new Set([...customers.keys(), ...ticketsOf.keys()])].map((customerId) => {
    const [customer, tickets = []] = [customers.get(customerId), ticketsOf.get(customerId)];
    return {
      customerId,
      name: firstText(customer?.name, tickets[0]?.customerName) ?? 'Customer',
      phone: customer?.phone ?? tickets[0]?.customerPhone ?? null,
      dueCents: paymentFollowUpCustomerDueCents({
        ...input,
        tickets,
        customerDueCents: customer?.customerDueCents ?? 0,
      }),
      isActive: customer?.isActive ?? true,
    };
  });
  // In a date range this also drops customers without tickets in it, as their sum is 0. Someone
  // with a Due of 5000 and tickets for 1200 in the range is listed with 1200.
  const owing = rows.filter((row) => row.dueCents > 0);
  // Largest amount first, and by name where amounts are equal. The search comes after this.
  owing.sort((a, b) => b.dueCents - a.dueCents || a.name.localeCompare(b.name));
  return filterCustomerOutstandingRows(owing, input.search ?? '');
}

/**
 * The header adds up the rows in the same way as the list of debtors does, so the two cannot drift
 * apart.
 */
export const paymentFollowUpHeaderSummary = summarizeCustomerOutstandingRows;
