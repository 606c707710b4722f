// The figures above each view's list.
import { counted } from '#lib/quantity.ts';
import { sumBy } from '#lib/values.ts';
import { hasFailedPayout } from '#services/marketplace/payouts/hold-rules.ts';
import { type ProductSalesRow, soldOfLines } from '#services/reports/orders/product-sales.ts';
import { countTickets, type TicketSum } from '#services/reports/orders/ticket-sums.ts';
import type { OrderTicket } from '#services/reports/orders/tickets.ts';
import {
  isStandingSale,
  type PickRow,
  quantityOfLines,
  type SoldLine,
  ticketsValueCents,
} from '#services/reports/orders/view-rows.ts';
import { type MetricsRibbonItem, moneyFigure, type StatStripItem } from '#ui/index.ts';

type Tickets = readonly OrderTicket[];

const count = (key: string, label: string, value: number | string) => ({ key, label, value: String(value) });

const distinct = (values: readonly string[]): number => new Set(values).size;

const money = (label: string, cents: number, currency: string) => ({
  key: 'value',
  label,
  emphasize: true,
  ...moneyFigure(cents, currency),
});

/** A nought would be read as an answer. */
export const untilLoaded = <Item extends StatStripItem>(data: unknown, items: Item[]): Item[] =>
  data ? items : items.map((item) => ({ ...item, value: '—', fullValue: undefined }));

export function orderReturnsStatStripItems(rows: readonly TicketSum[], currency: string): StatStripItem[] {
  const sales = rows.filter(isStandingSale);
  const [orders, inStore] = [countTickets(sales), countTickets(sales.filter((row) => row.saleChannel === 'pos'))];
  return [
    count('orders', 'Orders', orders),
    money('Value', ticketsValueCents(rows), currency),
    count('in_store', 'In-store', inStore),
    count('online', 'Online', orders - inStore),
  ];
}

export function deliveryScheduleStatStripItems(rows: Tickets, days: number, currency: string): StatStripItem[] {
  const at = (status: string) => rows.filter((row) => row.displayStatusKey === status).length;
  return [
    count('orders', 'Orders', rows.length),
    money(
      'Value',
      sumBy(rows, (row) => row.dueCents),
      currency,
    ),
    count('days', 'Delivery days', days),
    count('ready', 'Ready / Out', `${at('ready_for_delivery')} / ${at('out_for_delivery')}`),
  ];
}

export const paymentStatStripItems = (
  rows: Tickets,
  label: string,
  dueCents: number,
  currency: string,
): StatStripItem[] => [
  count('orders', 'Orders', rows.length),
  money(label, dueCents, currency),
  count('failed', 'Failed', rows.filter((row) => ['failed', 'processing'].includes(row.paymentStatus)).length),
  count('unpaid', 'Unpaid', rows.filter((row) => row.dueCents > 0).length),
];

/** Unit by unit, as long as one takes that in at a glance. */
function unitsHint(units: string): string {
  return units.split(' · ').length > 4 ? 'A carton counts as one' : units;
}

export const lineItemCards = (
  products: readonly ProductSalesRow[],
  { orders, units, isGrouped }: { orders: number; units: string; isGrouped: boolean },
  currency: string,
): MetricsRibbonItem[] => [
  { ...count('products', 'Products', products.length), icon: 'pricetag-outline' },
  {
    ...count('qty', 'Qty sold', quantityOfLines(products)),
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
    icon: 'layers-outline',
    tone: 'neutral',
  },
  {
    ...money(
      'Sales value',
      sumBy(products, (row) => row.salesCents),
      currency,
    ),
    hint: 'Before coupons and returns',
    icon: 'cash-outline',
    tone: 'success',
  },
  { ...count('orders', 'Orders', orders), icon: 'receipt-outline' },
];

export const warehouseCards = (rows: readonly PickRow[], lines: readonly SoldLine[]): MetricsRibbonItem[] => [
  { ...count('products', 'Products', rows.length), icon: 'cube-outline' },
  {
    ...count('qty', 'Total qty', quantityOfLines(rows)),
    hint: unitsHint(soldOfLines(lines)),
    icon: 'layers-outline',
    tone: 'neutral',
  },
  { ...count('orders', 'Orders', distinct(rows.flatMap((row) => row.references))), icon: 'receipt-outline' },
  {
    ...count('orgs', 'Institutions', distinct(rows.flatMap((row) => row.institutions))),
    icon: 'business-outline',
    tone: 'success',
  },
];

export function escrowPayoutCards(rows: Tickets, currency: string): MetricsRibbonItem[] {
  const at = (status: string) => rows.filter((row) => row.escrowStatus === status).length;
  return [
    { ...count('orders', 'Orders', rows.length), icon: 'receipt-outline' },
    {
      ...money(
        'Value',
        sumBy(rows, (row) => row.dueCents),
        currency,
      ),
      hint: 'Still due from buyers',
      icon: 'cash-outline',
      tone: 'success',
    },
    {
      ...count('held', 'Held', at('held_in_escrow')),
      hint: `Queued ${at('release_queued')}`,
      icon: 'lock-closed-outline',
      tone: 'warning',
    },
    {
      ...count('issues', 'Disputed / Failed', `${at('disputed')} / ${rows.filter(hasFailedPayout).length}`),
      icon: 'shield-outline',
      tone: 'danger',
    },
  ];
}
