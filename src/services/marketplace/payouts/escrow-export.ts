/*
 * Turns payout transfers, activity events and ledger rows into CSV text or a printable HTML page.
 * For each kind of row one function takes the caller's date and money formatters and returns a
 * list of columns, each with a header and a way to read its text from a row. Both builders accept
 * such a list with rows of the same type, so a column added once appears in either format. The
 * builders return strings and save or print nothing themselves.
 */
import { buildCsv, spreadsheetText } from '#lib/csv.ts';
import { html, htmlDocument } from '#lib/html.ts';
import { escrowActivityDetailText } from './activity.ts';
import {
  type EscrowActivityEvent,
  type EscrowTransfer,
  escrowActivityLabel,
  escrowTransferStatusLabel,
  type MoneyFormatter,
} from './escrow-history.ts';
import type { PayoutLedgerRow } from './ledger.ts';

/**
 * A column must give a string, so empty values have to be settled before a builder reads them.
 */
export interface EscrowExportColumn<Row> {
  header: string;
  value(row: Row): string;
}

export interface EscrowExportFormatters {
  when(iso: string | null): string;
  money: MoneyFormatter;
}

type Columns<Row> = readonly EscrowExportColumn<Row>[];
type Entry = EscrowTransfer | EscrowActivityEvent;

/**
 * The order in which the keys are written is the order of the columns. A header that looks like a
 * whole number would break this, as JavaScript lists such keys first. A null value becomes an
 * empty cell.
 */
const columnsOf = <Row>(values: Record<string, (row: Row) => string | null>): Columns<Row> =>
  Object.entries(values).map(([header, value]) => ({ header, value: (row) => value(row) ?? '' }));

/**
 * Looks up the text by kind, and the count matters only for a batch.
 */
const typeOf = ({ kind, itemCount }: Entry): string =>
  ({ batch: `Batch (${itemCount} holds)`, collect: 'Collect', goods: 'Goods' })[kind];

/**
 * Each item is formatted in its own currency, with ' | ' between items so that a batch fits in one
 * cell.
 */
const contentsOf = ({ items }: Entry, money: MoneyFormatter): string =>
  items.map((item) => `${item.type}:${item.id} ${money(item.amountCents, item.currency)}`).join(' | ');

export const escrowHistoryExportColumns = ({ when, money }: EscrowExportFormatters) =>
  columnsOf<EscrowTransfer>({
    When: (row) => when(row.createdAt),
    Amount: (row) => money(row.amountCents, row.currency),
    'Sent To': (row) => row.destination,
    'Queued By': (row) => row.actorName || 'System',
    Type: typeOf,
    Contents: (row) => contentsOf(row, money),
    Status: (row) => escrowTransferStatusLabel(row.status),
    'Failure reason': (row) => row.providerError,
    'Payment Ref': (row) => row.paymentRef,
    'Sale ID': (row) => row.saleId,
  });

export const escrowPayoutExportColumns = ({ when, money }: EscrowExportFormatters) =>
  columnsOf<PayoutLedgerRow>({
    When: (row) => when(row.dateIso),
    Reference: (row) => row.reference,
    Customer: (row) => row.customerName,
    Type: (row) => (row.kind === 'collect' ? 'Collect' : 'Goods'),
    // A ledger row carries no currency, so the formatter is called without one here and for the
    // store share.
    Amount: (row) => money(row.grossCents),
    'Store share': (row) => money(row.netCents),
    Status: (row) => row.stateLabel,
    'Escrow Status': (row) => row.escrowStatus,
    // A selected quantity of zero or none gives way to the base quantity. Collect rows have no
    // items in the ledger, so their cell is empty.
    Contents: (row) =>
      row.items.map((item) => `${item.productName} x${item.selectedQuantity || item.baseQuantity}`).join(' | '),
  });

export const escrowActivityExportColumns = ({ when, money }: EscrowExportFormatters) =>
  columnsOf<EscrowActivityEvent>({
    When: (row) => when(row.createdAt),
    Status: (row) => escrowActivityLabel(row.eventType),
    By: (row) => row.actorName || 'System',
    // A missing amount leaves the cell empty, so that it can't be read as a true zero.
    Amount: (row) => (row.amountCents === null ? null : money(row.amountCents)),
    Type: typeOf,
    Contents: (row) => contentsOf(row, money),
    Details: (row) => escrowActivityDetailText(row, money),
    'Payment Ref': (row) => row.paymentRef,
    'Sale ID': (row) => row.saleId,
  });

/**
 * Values pass through spreadsheetText before they reach buildCsv, while headers go in as written.
 * Cells follow the order of the columns, which keeps them under their headers.
 */
export const buildEscrowCsv = <Row>(rows: readonly Row[], columns: Columns<Row>): string =>
  buildCsv(
    columns.map(({ header }) => header),
    rows.map((row) => columns.map(({ value }) => spreadsheetText(value(row)))),
  );

/**
 * The wide page makes room for the many columns, and the rule on tr keeps a row from being split
 * across two pages.
 */
const STYLES = `@page { size: landscape } body { font: 11px/1.4 system-ui, sans-serif; margin: 24px } h1 { font-size: 20px; margin: 0 }
  table { width: 100%; border-collapse: collapse; font-variant-numeric: tabular-nums } tr { break-inside: avoid }
  th, td { padding: 5px 6px; border-bottom: 1px solid #bbb; text-align: left; vertical-align: top }`;

export function buildEscrowPdfHtml<Row>(
  title: string,
  subtitle: string,
  rows: readonly Row[],
  columns: Columns<Row>,
): string {
  const head = columns.map(({ header }) => html`<th>${header}</th>`);
  // Reads the same column list as the head, so cells and headers can't drift apart.
  const body = rows.map((row) => html`<tr>${columns.map(({ value }) => html`<td>${value(row)}</td>`)}</tr>`);
  return htmlDocument(
    title,
    STYLES,
    html`<h1>${title}</h1><p>${subtitle}</p><table><thead><tr>${head}</tr></thead><tbody>${body}</tbody></table>`,
  );
}
