// The blocks that several templates share.
import { wholeCents } from '#lib/money.ts';
import { clearedDebtCents } from '#lib/trade/money/refunds.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { asRecord, asRecords, firstNumber, firstText, sumBy } from '#lib/values.ts';
import { EVAT_LABEL_COLUMNS, type EvatReceiptView, evatPrintedBanners } from '#services/sales/fiscal/evat-view.ts';
import { givenBackBy } from '#services/sales/money-back/words.ts';
import { methodLabel } from '#services/sales/payments/policy/methods.ts';
import {
  buildReceiptAccountNoteLines,
  discountOfSale,
  pickReceiptPhone,
  tenderOfSale,
} from '#services/sales/receipt-data.ts';
import type { Slip } from '../escpos/slip.ts';
import { columnsOf, truncate } from '../escpos/text.ts';
import {
  formatChequeClearanceStatus,
  formatSalePaymentMethodLabel,
  isToClear,
  resolveCashChequeSplit,
} from './payment-labels.ts';
import type { ReceiptData, ReceiptItem } from './types.ts';
import {
  customerLines,
  formatBaseQuantity,
  formatReturnedAnnotation,
  getAppInfoLine,
  getDisplayQuantity,
  getUnitDescriptor,
  labelled,
} from './wording.ts';

/** A receipt's data, with all that the options and the outlet decide. */
export interface Receipt extends ReceiptData {
  date: string;
  time: string;
  evat: EvatReceiptView;
  customFooter?: string;
  money(cents: number): string;
}

/**
 * A note that is null stays without a line, so callers can pass optional notes without checking
 * them first.
 */
export const indented = (...notes: (string | null)[]) => notes.map((note) => labelled('  ', note));

export const itemNotes = (item: ReceiptItem) =>
  indented(getUnitDescriptor(item), formatBaseQuantity(item), formatReturnedAnnotation(item));

export const phoneLine = ({ store }: Receipt) => labelled('Tel: ', pickReceiptPhone(store.phone));

/**
 * An empty footer counts as none. A footer of several lines replaces just the usual first line;
 * what a template prints after it stays.
 */
export const thanksLines = ({ customFooter }: Receipt, usual: string) => (customFooter || usual).split('\n');

export const accountNotes = ({ transaction, money }: Receipt) => buildReceiptAccountNoteLines(transaction, money);

/**
 * Null when the change is zero, negative or not recorded, which lets callers leave the words out
 * as well.
 */
export function changeGiven({ transaction, money }: Receipt): string | null {
  const change = wholeCents(asRecord(transaction.metadata).change);
  return change > 0 ? money(change) : null;
}

/**
 * A stated tax of 0 stands, and only a missing one is worked out. A total of 133,000 over lines of
 * 132,000 gives 1,000. Where a discount brings the total below the lines, the result is 0 and not
 * a negative tax.
 */
const taxCents = ({ transaction, items }: Receipt): number =>
  transaction.tax_cents ?? Math.max(0, transaction.total_amount_cents - sumBy(items, (item) => item.subtotal_cents));

/**
 * Taken from the total and not from the lines, so that subtotal and tax add up to it: 132,000 with
 * 22,000 tax prints GH₵1,100.00.
 */
export const preTaxSubtotal = (receipt: Receipt): string =>
  receipt.money(receipt.transaction.total_amount_cents - taxCents(receipt));

/**
 * Leaves the slip centred if it wrote something and as it was if not, so each template sets its
 * own alignment afterwards.
 */
export function writeAppInfo(slip: Slip, { app }: Receipt, rule: '-' | '=' = '='): void {
  const line = getAppInfoLine(app);
  if (line) slip.align('center').lines(line).rule(rule);
}

export function writeCustomerAndType(slip: Slip, receipt: Receipt): void {
  slip.lines('CUSTOMER', ...customerLines(receipt.customer)).rule('=');
  // The second rule depends on the answer; without it, a receipt with no type, number or copy mark
  // would show two rules in a row.
  if (writeType(slip, receipt)) slip.rule('=');
}

/** What the slip is about. Answers whether there was anything to write. */
export function writeType(slip: Slip, { receiptType, originalNumber, isCopy }: Receipt): boolean {
  // A missing type is tested as an empty text and gives "For".
  const what = /return/i.test(receiptType ?? '') ? 'Return of' : 'For';
  slip.lines(receiptType?.toUpperCase(), labelled(`${what} TXN# `, originalNumber));
  if (isCopy) slip.bold('COPY');
  return Boolean(receiptType || originalNumber || isCopy);
}

export function writeItemsTable(slip: Slip, { items, money }: Receipt): void {
  for (const item of items) {
    const quantity = `${getDisplayQuantity(item)} x ${money(item.unit_price_cents)}`;
    const amount = money(item.subtotal_cents);
    const figures = `${quantity} ${amount}`;
    // The comparison is strict so that at least one space stays between name and figures. On 58 mm
    // paper "Gari" has 4 columns, and 30 less 22 for "2.5 x GH₵8.00 GH₵20.00" leaves 8, so it
    // fits. Otherwise the name is cut to one line and quantity and amount share the next.
    if (columnsOf(item.product_name) < slip.width - columnsOf(figures)) slip.total(item.product_name, figures);
    else slip.lines(truncate(item.product_name, slip.width)).total(quantity, amount);
    slip.lines(...itemNotes(item));
  }
}

/**
 * The amount before the discount comes from the same calculation as the discount, so the two rows
 * agree. Without a discount nothing is written, and the minus sign comes from the negated cents.
 */
export function writeDiscount(slip: Slip, { transaction, items, money }: Receipt): void {
  const { discountCents, beforeCents } = discountOfSale(items, transaction.metadata);
  if (discountCents > 0) slip.total('Before discount:', money(beforeCents)).total('Discount:', money(-discountCents));
}

export function writeTaxLines(slip: Slip, receipt: Receipt, label = 'Tax:'): void {
  const { tax_breakdown, metadata } = receipt.transaction;
  // The breakdown of the transaction goes before the one in its metadata. If neither has
  // components, one row with the caller's label shows the whole tax.
  const components = asRecords(asRecord(tax_breakdown ?? asRecord(metadata).tax_breakdown).components);
  const taxes = components.length
    ? components.map((tax) => ({ label: `${firstText(tax.name, tax.code) ?? 'Tax'}:`, cents: wholeCents(tax.cents) }))
    : [{ label, cents: taxCents(receipt) }];
  // Rows of zero are left out, so a sale without tax shows no tax row at all.
  for (const tax of taxes) if (tax.cents !== 0) slip.total(tax.label, receipt.money(tax.cents));
}

/**
 * A settlement that is not in this map, store_collect included, gets the plain "Delivery:".
 */
const DELIVERY_LABELS = new Map<unknown, string>([
  ['courier_direct', 'Delivery (courier):'],
  ['store_absorb', 'Delivery (absorbed):'],
]);

export function writeDeliveryAndTotal(slip: Slip, { transaction, money }: Receipt): void {
  const meta = asRecord(transaction.metadata);
  const fee = firstNumber(meta.shippingCents, meta.shipping_cents) ?? 0;
  const settlement = meta.deliverySettlement ?? meta.delivery_settlement;
  // The fee is shown for every settlement, but is added to the amount due just when the store
  // collects it. With a courier paid directly, the total below stays that of the goods.
  if (fee > 0) {
    slip.total('Goods:', money(transaction.total_amount_cents));
    slip.total(DELIVERY_LABELS.get(settlement) ?? 'Delivery:', money(fee));
  }
  const collectsFee = settlement === 'store_collect' && fee > 0;
  // A fee that was agreed after the sale stands in the order alone.
  const due = transaction.total_amount_cents + (collectsFee ? fee : 0);
  // A positive amount recorded for the customer to pay wins. Zero, a negative or a missing one
  // falls back to the amount due: 132,000 and a collected fee of 1,500 give 133,500.
  const total = money(Math.max(0, wholeCents(meta.customerPaysStoreCents)) || due);
  const usual = meta.accountReceipt ? 'AMOUNT RECEIVED:' : 'GOODS TOTAL:';
  const label = collectsFee ? 'PAY STORE:' : usual;
  slip.rule('=').bold(slip.row(label, total)).rule('=');
}

/** What went back after a return or a void, or for goods that were missing. Answers whether anything did. */
function writeMoneyBack(slip: Slip, { transaction: sale, money }: Receipt): boolean {
  // Two sources are put together: the sale itself, and a refund for missing goods kept in its
  // metadata. The total is passed again as total_cents, the name givenBackBy is given it under.
  const givenBack = [
    ...givenBackBy({ ...sale, total_cents: sale.total_amount_cents }),
    ...givenBackBy({ metadata: asRecord(sale.metadata).refundForMissing }),
  ];
  slip.lines(givenBack.length > 0 && 'Given back:');
  // The heading says which way the money went, so the amounts are printed without a minus.
  for (const { way, cents } of givenBack) slip.total(`  ${way}`, money(Math.abs(cents)));
  const clearedCents = clearedDebtCents(sale);
  if (clearedCents > 0) slip.total('No longer owed:', money(clearedCents));
  // Debt that was cleared counts as well, so a return that only lowered what the customer owed is
  // not taken for one that gave nothing back.
  return givenBack.length > 0 || clearedCents > 0;
}

export function tenderText(sale: Receipt['transaction']): string {
  // The tender is what the sale was really settled with, so a sale paid by credit alone reads
  // STORE CREDIT. Just the "store_" prefix gets a space; on_account keeps its underscore.
  const tender = tenderOfSale(sale).replace('store_', 'store ');
  return (isToClear(sale) ? formatSalePaymentMethodLabel(tender, sale.metadata) : tender).toUpperCase();
}

export function writePaymentInfo(slip: Slip, receipt: Receipt): void {
  const { transaction: sale, money } = receipt;
  const isReturn = asRecord(sale.metadata).type === 'return';
  // A return that gave something back ends here, with no payment method or tender. If it gave
  // nothing back, this call wrote nothing, and the call further down adds nothing either, so no
  // row appears twice.
  if (isReturn && writeMoneyBack(slip, receipt)) return void slip.total('Status:', sale.status.toUpperCase());

  slip.total('Payment Method:', tenderText(sale));

  const split = resolveCashChequeSplit(sale);
  // Both parts are shown because the payment method names the cheque alone.
  if (split) slip.total('Cash:', money(split.cashCents)).total(`${split.chequeLabel}:`, money(split.chequeCents));
  // With the sale called off, the cheque goes back to the customer.
  if (!CALLED_OFF.includes(sale.status))
    slip.total(`${methodLabel(sale.payment_method)} status:`, formatChequeClearanceStatus(sale)?.toUpperCase());

  // Amount received and change belong to cash. A received amount of 0 is still printed, as only
  // null means that none was given.
  if (tenderOfSale(sale) === 'cash') {
    const received = firstNumber(asRecord(sale.metadata).amountReceived);
    const change = changeGiven(receipt);
    slip.total('Amount Received:', received !== null && money(received));
    if (change) slip.bold(slip.row('Change:', change));
  }
  slip.lines(...accountNotes(receipt));
  writeMoneyBack(slip, receipt);
  slip.total('Reference:', sale.payment_reference).total('Status:', sale.status.toUpperCase());
}

/** A long number breaks after a hyphen, so that it can still be read out. */
const brokenAtHyphens = (code: string, columns: number): string[] =>
  code.match(new RegExp(`.{1,${columns}}$|.{1,${columns - 1}}-|.{1,${columns}}`, 'g')) ?? [];

function writeStampField(slip: Slip, line: string): void {
  if (columnsOf(line) <= slip.columns) return void slip.lines(line);
  // A stamp line has its label padded to a fixed number of columns, so the value is cut out by
  // position and not by looking for the colon.
  const value = line.slice(EVAT_LABEL_COLUMNS);
  const indent = '  ';
  slip.lines(line.slice(0, EVAT_LABEL_COLUMNS).trimEnd());
  // Each piece gives up two columns to the indent. The pattern first tries to take the whole rest,
  // then the longest piece that ends in a hyphen, and cuts at the full width if there is no hyphen
  // to use.
  slip.lines(...brokenAtHyphens(value, slip.columns - indent.length).map((piece) => indent + piece));
}

/** Written while the slip is centred, and leaves it so. */
export function writeEvat(slip: Slip, { evat }: Receipt): void {
  // The first line of the block is its title, which is centred below any banners; what follows are
  // label and value pairs.
  const [title, ...fields] = evat.blockLines;
  const headings = [...evatPrintedBanners(evat), ...(title ? [title] : [])];
  if (headings.length > 0) slip.blank().lines(...headings);
  if (fields.length > 0) {
    // The fields need the left edge for their labels and values to line up. The centring comes
    // back for the code and for what the template writes next.
    slip.align('left');
    for (const field of fields) writeStampField(slip, field);
    slip.align('center');
  }
  if (evat.qrPayload) slip.qr(evat.qrPayload);
}
