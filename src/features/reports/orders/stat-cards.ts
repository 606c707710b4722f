// The figures above each view's list, the answer first.
import { formatCurrency } from '#lib/money.ts';
import { counted, numberText } from '#lib/quantity.ts';
import { sumBy } from '#lib/values.ts';
import { hasFailedPayout } from '#services/marketplace/payouts/hold-rules.ts';
import { countTickets } from '#services/reports/commercial-sales.ts';
import { type ProductSalesRow, soldOfLines } from '#services/reports/orders/product-sales.ts';
import type { TicketSum } from '#services/reports/orders/ticket-sums.ts';
import type { OrderTicket } from '#services/reports/orders/tickets.ts';
import {
  isStandingSale,
  outstandingCents,
  type PickRow,
  quantityOfLines,
  type SoldLine,
  ticketsValueCents,
} from '#services/reports/orders/view-rows.ts';
import { moneyFigure, type PageStat } from '#ui/index.ts';

type Tickets = readonly OrderTicket[];

/**
 * Numbers are formatted here. A string goes through unchanged, which lets a card show a pair such
 * as "3 / 1".
 */
const count = (label: string, value: number | string): PageStat => ({
  label,
  value: typeof value === 'number' ? numberText(value) : value,
});

/**
 * Repeated values count once, so an order that turns up under three products is still one order.
 */
const distinct = (values: readonly string[]): number => new Set(values).size;

const money = (label: string, cents: number, currency: string): PageStat => ({
  label,
  ...moneyFigure(cents, currency),
});

/** A nought would be read as an answer. */
export const untilLoaded = (data: unknown, items: PageStat[]): PageStat[] =>
  data ? items : items.map((item) => ({ ...item, value: '—', fullValue: undefined }));

/**
 * The value is taken over the rows as given, while the three counts leave out what is not a
 * standing sale.
 */
export function orderReturnsStatStripItems(rows: readonly TicketSum[], currency: string): PageStat[] {
  const sales = rows.filter(isStandingSale);
  // Online is the remainder, so the two channels add up to Orders: 12 orders with 9 from the till
  // leave 3. A sale with any channel other than 'pos' lands there.
  const [orders, inStore] = [countTickets(sales), countTickets(sales.filter((row) => row.saleChannel === 'pos'))];
  return [
    money('Value', ticketsValueCents(rows), currency),
    count('Orders', orders),
    count('In-store', inStore),
    count('Online', orders - inStore),
  ];
}

/** On these pages the value of an order is what its buyer has still to pay. */
const toCollect = (rows: Tickets, currency: string): PageStat => ({
  ...money(
    'Value',
    sumBy(rows, (row) => row.dueCents),
    currency,
  ),
  hint: 'Still due from buyers',
});

export function deliveryScheduleStatStripItems(rows: Tickets, days: number, currency: string): PageStat[] {
  // Compares the status key exactly, so an order at another stage is in neither half of the pair
  // and shows up in Orders alone.
  const at = (status: string) => rows.filter((row) => row.displayStatusKey === status).length;
  return [
    toCollect(rows, currency),
    count('Orders', rows.length),
    count('Delivery days', days),
    count('Ready / Out', `${at('ready_for_delivery')} / ${at('out_for_delivery')}`),
  ];
}

/** An order's unpaid delivery fee is on no customer's account. */
function feesHint(rows: Tickets, withFees: boolean, currency: string): string | undefined {
  // What is outstanding beyond the customer's due is the delivery fee. A row with 6500 outstanding
  // and 5000 due adds 1500. A sum of zero or less gives no hint. The withFees flag picks the word
  // and changes no amount, so the caller has to pass the one that fits its dueCents.
  const cents = sumBy(rows, (row) => outstandingCents(row) - row.dueCents);
  return cents > 0 ? `${withFees ? 'With' : 'Without'} ${formatCurrency(cents, currency)} for delivery` : undefined;
}

/** A rep's customers may owe it on other people's sales, which are not among `rows`. */
export const paymentStatStripItems = (
  rows: Tickets,
  {
    label,
    dueCents,
    isOwnCount,
    withFees,
  }: { label: string; dueCents: number; isOwnCount: boolean; withFees: boolean },
  currency: string,
): PageStat[] => [
  { ...money(label, dueCents, currency), hint: feesHint(rows, withFees, currency) },
  count(isOwnCount ? 'Your orders' : 'Orders', rows.length),
  count('Failed', rows.filter((row) => ['failed', 'processing'].includes(row.paymentStatus)).length),
  count('Unpaid', rows.filter((row) => row.dueCents > 0).length),
];

/** Unit by unit, as long as one takes that in at a glance. */
function unitsHint(units: string): string {
  // Relies on the units being joined by ' · '. Four parts are shown as they are; a fifth makes the
  // text too long, and the general sentence takes its place.
  return units.split(' · ').length > 4 ? 'A carton counts as one' : units;
}

/**
 * The number of orders is passed in because it cannot be had from the products: an order for two
 * products is behind two of these rows. Ungrouped, the quantity hint is the row count, a colon and
 * the units; grouped, it is the units alone. Filtering out empty parts keeps a stray colon away.
 */
export const lineItemCards = (
  products: readonly ProductSalesRow[],
  { orders, units, isGrouped }: { orders: number; units: string; isGrouped: boolean },
  currency: string,
): PageStat[] => [
  {
    ...money(
      'Sales value',
      sumBy(products, (row) => row.salesCents),
      currency,
    ),
    hint: 'Before coupons and returns',
  },
  count('Products', products.length),
  {
    ...count('Qty sold', quantityOfLines(products)),
    hint: [
      !isGrouped &&
        counted(
          sumBy(products, (row) => row.lineCount),
          'row',
        ),
      unitsHint(units),
    ]
      .filter(Boolean)
      .join(': '),
  },
  count('Orders', orders),
];

/**
 * The total comes from rows and its hint from lines, so both must describe the same goods. A row
 * can carry several orders and institutions, hence the flattening before they are counted.
 */
export const warehouseCards = (rows: readonly PickRow[], lines: readonly SoldLine[]): PageStat[] => [
  count('Products', rows.length),
  { ...count('Total qty', quantityOfLines(rows)), hint: unitsHint(soldOfLines(lines)) },
  count('Orders', distinct(rows.flatMap((row) => row.references))),
  count('Institutions', distinct(rows.flatMap((row) => row.institutions))),
];

export function escrowPayoutCards(rows: Tickets, currency: string): PageStat[] {
  // Held and Queued are separate statuses, so a queued payout is not part of the Held figure.
  // Failed goes by the payout rule instead of this status.
  const at = (status: string) => rows.filter((row) => row.escrowStatus === status).length;
  return [
    toCollect(rows, currency),
    count('Orders', rows.length),
    { ...count('Held', at('held_in_escrow')), hint: `Queued ${at('release_queued')}` },
    count('Disputed / Failed', `${at('disputed')} / ${rows.filter(hasFailedPayout).length}`),
  ];
}
