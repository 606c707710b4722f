// The older, shorter layout of a receipt.
import { wholeCents } from '#lib/money.ts';
import { resolveStoreTimezone } from '#lib/time-zone.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { asRecord, firstText, sumBy } from '#lib/values.ts';
import type { PaperSize } from '#platform/bridge/paper.ts';
import { WALK_IN_RECEIPT_NAME } from '#services/sales/receipt-data.ts';
import { ESCPOS } from '../escpos/commands.ts';
import { getProfileById } from '../escpos/profiles.ts';
import { printable, spread } from '../escpos/text.ts';
import type { ReceiptData } from '../receipt/types.ts';
import {
  customerLines,
  formatDate as formatDay,
  formatTime,
  getAppInfoLine,
  labelled,
  moneyWriter,
} from '../receipt/wording.ts';
import { formatTotalLine, truncate } from './helpers.ts';

export function formatDate(moment: ReceiptData['transaction']['transaction_date']): string {
  // No store zone is given, so the resolver has to settle on one by itself; both the day and the
  // time use it, so they cannot fall on different sides of midnight.
  const zone = resolveStoreTimezone(undefined);
  return `${formatDay(moment, zone)}, ${formatTime(moment, zone)}`;
}

export const formatCurrency = (cents: number, currencyCode?: string | null): string => moneyWriter(currencyCode)(cents);

export function generateReceiptESCPOS(
  receipt: ReceiptData,
  paperSize: PaperSize,
  profileId = 'escpos_standard',
): string {
  const { store, transaction: sale, items, customer, app, receiptType } = receipt;
  const { commands } = getProfileById(profileId);
  // Any size but 80mm is laid out on 30 columns.
  const width = paperSize === '80mm' ? 48 : 30;
  const money = (cents: number) => formatCurrency(cents, store.currency_code);
  // Each text passes through `printable` before the line feed is added, so a command hidden in a
  // name does not reach the printer while the layout's own commands do. Empty and false texts are
  // left out without a blank line.
  const lines = (...texts: (string | false | null | undefined)[]) =>
    texts.map((text) => (text ? printable(text) + commands.lineFeed : '')).join('');
  const bold = (text: string) => commands.boldOn + lines(text) + commands.boldOff;
  const total = (label: string, cents: number) => formatTotalLine(label, money(cents), width);
  const [double, single] = ['='.repeat(width), '-'.repeat(width)];

  const isWalkIn = !customer || customer.isWalkIn;
  // A walk-in buyer gets a single line, the given name or the standard one. For a known customer
  // the id is blanked before the lines are made.
  const buyer = isWalkIn
    ? [firstText(customer?.name) ?? WALK_IN_RECEIPT_NAME]
    : customerLines({ ...customer, id: undefined });
  const when = formatDate(sale.transaction_date);
  const goods = items.flatMap((item) => {
    // The quantity as the customer chose it comes first: 2 at 500 cents reads 2xGH₵5.00 in cedis.
    const price = `${item.selected_quantity ?? item.quantity}x${money(item.unit_price_cents)}`;
    // The name is cut to 22 characters on narrow paper and 40 on wide, which leaves room beside
    // it. The base quantity follows only when the conversion factor is not 1; a missing factor
    // counts as 1.
    return [
      spread(`${truncate(item.product_name, width - 8)} ${price}`, money(item.subtotal_cents), width),
      labelled('  ', firstText(item.selected_uom_abbreviation, item.selected_uom_name)),
      (item.conversion_factor ?? 1) !== 1 && `  Base qty: ${item.base_quantity ?? item.quantity}`,
    ];
  });
  const subtotal = sumBy(items, (item) => item.subtotal_cents);
  // Tax is what the total has beyond the items: 1150 against 1000 gives 150. Its line is printed
  // only above zero.
  const tax = sale.total_amount_cents - subtotal;
  // The change comes from loose metadata, hence the conversion, and is read for cash sales only.
  const change = sale.payment_method === 'cash' ? wholeCents(asRecord(sale.metadata).change) : 0;

  // `join` writes null and undefined as nothing but false as a word. A condition that can be false
  // therefore belongs inside `lines`, as with the tax, and not directly in this array.
  return [
    commands.init + commands.center,
    (app?.name || app?.platform || app?.channel) && lines(getAppInfoLine(app), double),
    bold(store.name) + lines(store.location, store.phone),
    commands.left + lines(double),
    receiptType && lines(receiptType.toUpperCase(), double),
    lines('CUSTOMER', ...buyer, double),
    lines(
      when,
      `TXN: ${orderNumber(sale.id, sale.payment_reference)}`,
      labelled('CASHIER ', sale.cashier_name),
      single,
    ),
    lines(...goods, single, total('Subtotal:', subtotal), tax > 0 && total('Tax:', tax), double),
    bold(total('TOTAL:', sale.total_amount_cents)) + lines(double),
    lines(sale.payment_method.toUpperCase() + (change > 0 ? ` | Change: ${money(change)}` : '')),
    lines(labelled('Ref: ', sale.payment_reference), single),
    commands.center + lines('Thank you!'),
    sale.id && commands.qrCode(`TXID:${sale.id}`),
    ESCPOS.FEED_LINES(2) + commands.cut,
  ].join('');
}
