// The files of the order reports. Money is in major units.

import { formatStoreDate, formatStoreDateTime } from '#lib/calendar/index.ts';
import { buildCsv, type CsvValue, spreadsheetText } from '#lib/csv.ts';
import { centsToDollars } from '#lib/money.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { soldUnit } from '#lib/trade/goods/unit-name.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import type { CustomerOutstandingRow } from '#services/customers/collecting/debtors.ts';
import { saleOriginLabel } from '#services/sales/sale-origin.ts';
import type { OrderReportRow } from './order-row.ts';
import type { ProductSalesRow } from './product-sales.ts';
import { customerLabelOf, methodLabelOf } from './ticket-words.ts';
import { isReturnTicket, type OrderTicket } from './tickets.ts';
import { outstandingCents, type PickRow, type SoldLine } from './view-rows.ts';

/**
 * A column: its heading and how to read its cell from a row.
 */
type Field<Row> = [title: string, value: (row: Row) => CsvValue];
/**
 * `dueCents` may be absent here, and `paymentStatusOf` then takes it as 0.
 */
type Ticket = OrderReportRow & Partial<Pick<OrderTicket, 'dueCents'>>;

/**
 * Text goes through `spreadsheetText`, so a product called =Rice is written as '=Rice and is not
 * run as a formula. Numbers pass untouched, which keeps a return's total of -40 a number.
 */
const guarded = (value: CsvValue): CsvValue => (typeof value === 'string' ? spreadsheetText(value) : value);

/**
 * Headings and cells come from the same list of fields, so they cannot get out of step.
 */
const csvOf = <Row>(rows: readonly Row[], fields: readonly Field<Row>[]): string =>
  buildCsv(
    fields.map(([title]) => title),
    rows.map((row) => fields.map(([, value]) => guarded(value(row)))),
  );

/**
 * The keys decide which columns appear and in what order. A key with no field is dropped without
 * an error.
 */
const chosen = <Row>(fields: Record<string, Field<Row>>, keys: readonly string[]): Field<Row>[] =>
  keys.map((key) => fields[key]).filter((field) => field !== undefined);

/** A return that only lowered a debt went back by no method. */
const storedMethodOf = (row: Ticket) =>
  isReturnTicket(row) && row.totalCents === 0 ? methodLabelOf(row) : row.paymentMethod;

/** The till closes a sale whose cheque has yet to clear, or whose rest is owed. */
function paymentStatusOf({ paymentStatus, valueCents, dueCents = 0 }: Ticket): string {
  // Only a stored `completed` or `pending` is corrected by what is due; other statuses stand. Of a
  // sale worth 10000, 4000 due gives `partially_paid`, and all 10000 due, as with an uncleared
  // cheque, gives `pending`.
  if (dueCents <= 0 || !['completed', 'pending'].includes(paymentStatus)) return paymentStatus;
  return dueCents < valueCents ? 'partially_paid' : 'pending';
}

/**
 * The order of the keys is the default order of columns in the history file. `satisfies` keeps
 * each key known to the type checker, so the builders below can take fields out by name.
 */
const ticketFields = (timeZone: string) =>
  ({
    orderId: ['Order ID', (row) => orderNumber(row.id, row.paymentRef)],
    date: ['Order Date', (row) => formatStoreDateTime(row.orderDate, timeZone)],
    status: ['Status', (row) => row.displayStatusLabel],
    source: ['Source', (row) => row.sourceLabel],
    payment: ['Payment', (row) => `${storedMethodOf(row) ?? 'N/A'} / ${paymentStatusOf(row)}`],
    customer: ['Customer', customerLabelOf],
    institution: ['Institution', (row) => row.institutionName ?? 'N/A'],
    salesperson: ['Salesperson', (row) => row.cashierName ?? 'Unassigned'],
    delivery: ['Delivery Date', (row) => formatStoreDate(row.expectedDeliveryAt, timeZone)],
    items: ['Items', (row) => `${roundQuantity(row.quantityTotal)} qty across ${row.itemCount} lines`],
    total: ['Total', (row) => centsToDollars(row.valueCents)],
  }) satisfies Record<string, Field<Ticket>>;

/**
 * Replaces two of the ticket fields when the file is about sales: the money's standing instead of
 * the order's, and the origin ahead of the source.
 */
const SALES_FIELDS: Record<string, Field<Ticket>> = {
  status: ['Status', (row) => row.moneyStatusLabel],
  source: ['Source', (row) => `${saleOriginLabel(row.origin)} · ${row.sourceLabel}`],
};

export function buildHistoryCsv(
  rows: readonly Ticket[],
  timeZone: string,
  { keys, isSales }: { keys?: readonly string[]; isSales?: boolean } = {},
): string {
  // A key that is overwritten keeps its first place, so the sales columns stand where the ticket
  // columns stood. Spreading a false or undefined `isSales` adds nothing.
  const fields = { ...ticketFields(timeZone), ...(isSales && SALES_FIELDS) };
  return csvOf(rows, chosen<Ticket>(fields, keys ?? Object.keys(fields)));
}

/**
 * One row for an order, with its products joined in a single cell, so that a delivery is not
 * spread over several rows.
 */
export function buildDeliveryScheduleCsv(rows: readonly Ticket[], timeZone: string): string {
  const { delivery, customer, institution, status, total } = ticketFields(timeZone);
  return csvOf(rows, [
    delivery,
    customer,
    ['Contact', (row) => row.customerPhone],
    institution,
    status,
    ['Products', (row) => row.items.map((item) => `${item.productName} x${item.soldQuantity}`).join('; ')],
    ['Items', (row) => roundQuantity(row.quantityTotal)],
    total,
  ]);
}

/**
 * Asks for whole tickets, because what is owed cannot be worked out from rows that may lack
 * `dueCents`.
 */
export function buildOutstandingCsv(rows: readonly OrderTicket[], timeZone: string): string {
  const { orderId, customer, status, delivery, total } = ticketFields(timeZone);
  return csvOf(rows, [
    orderId,
    customer,
    ['Payment Method', (row) => row.paymentMethod ?? 'N/A'],
    ['Payment Status', paymentStatusOf],
    status,
    delivery,
    total,
    ['Owes', (row) => centsToDollars(outstandingCents(row))],
  ]);
}

export const buildDebtorsCsv = (rows: readonly CustomerOutstandingRow[]): string =>
  csvOf(rows, [
    ['Customer', (row) => row.name],
    ['Contact', (row) => row.phone],
    ['Owes', (row) => centsToDollars(row.dueCents)],
  ]);

/**
 * Writes each row it is given: choosing the orders that are in escrow is up to the caller.
 */
export function buildEscrowPayoutCsv(rows: readonly Ticket[], timeZone: string): string {
  const { orderId, customer, status, delivery, total } = ticketFields(timeZone);
  return csvOf(rows, [
    orderId,
    ['Order Date', (row) => formatStoreDate(row.orderDate, timeZone)],
    customer,
    ['Sold By', (row) => row.cashierName],
    ['Escrow Status', (row) => row.escrowStatus],
    ['Payout Status', (row) => row.payoutStatus],
    ['Hold Reason', (row) => row.escrowHoldReason],
    ['Dispute Reason', (row) => row.escrowDisputeReason],
    status,
    delivery,
    total,
  ]);
}

/**
 * One row for each sold line, with the order's own columns repeated beside it. An order of 100
 * with three lines shows 100 as its total three times, so only the line totals can be added up.
 */
export function buildLineItemsCsv(lines: readonly SoldLine[], timeZone: string, keys: readonly string[]): string {
  // Wraps each ticket column so that it reads from the line's order, which saves writing those
  // columns a second time.
  const ofOrder = Object.entries(ticketFields(timeZone)).map(([key, [title, value]]): [string, Field<SoldLine>] => [
    key,
    [title, (line) => value(line.order)],
  ]);
  const fields: Record<string, Field<SoldLine>> = {
    ...Object.fromEntries(ofOrder),
    product: ['Product', (line) => line.productName],
    sku: ['Item code', (line) => line.productSku],
    productId: ['Product ID', (line) => line.productId],
    uom: ['UOM', (line) => soldUnit(line)],
    quantity: ['Quantity', (line) => line.quantity],
    unitPrice: ['Unit Price', (line) => centsToDollars(line.unitPriceCents)],
    lineTotal: ['Line Total', (line) => centsToDollars(line.subtotalCents)],
    orderTotal: ['Order Total', (line) => centsToDollars(line.order.valueCents)],
  };
  return csvOf(lines, chosen(fields, keys));
}

/**
 * Shared by the product file and the pick file, so a `PickRow` has to offer all that these getters
 * read.
 */
const PRODUCT_FIELDS: Field<ProductSalesRow>[] = [
  ['Product', (row) => row.productName],
  ['Item code', (row) => row.productSku],
  ['Qty', (row) => row.qtyLabel],
  ['UOM', (row) => row.uomLabel],
];

/**
 * A null unit price means the goods went at more than one price, and is written as Mixed. A price
 * of 0 is still written as 0.
 */
export const buildProductsCsv = (rows: readonly ProductSalesRow[]): string =>
  csvOf(rows, [
    ...PRODUCT_FIELDS,
    ['Unit Price', (row) => (row.unitPriceCents === null ? 'Mixed' : centsToDollars(row.unitPriceCents))],
    ['Sales value', (row) => centsToDollars(row.salesCents)],
    ['Orders', (row) => row.orderCount],
    ['Lines', (row) => row.lineCount],
  ]);

/**
 * The references and institutions behind a product are joined in one cell each, which keeps one
 * row for each product.
 */
export const buildPickCsv = (rows: readonly PickRow[]): string =>
  csvOf<PickRow>(rows, [
    ...PRODUCT_FIELDS,
    ['Orders', (row) => row.references.join('; ')],
    ['Institutions', (row) => row.institutions.join('; ')],
  ]);
