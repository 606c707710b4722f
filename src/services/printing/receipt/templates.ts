/*
 * Lays out one slip per template, from the top line to the cut. A template gets a fresh slip and a
 * prepared receipt, writes blocks in printing order, partly through the shared sections, and
 * returns the job that the cut hands back. Alignment and position live in the slip and carry over
 * from one call to the next, so moving a call can change how the lines after it look.
 */
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { sumBy } from '#lib/values.ts';
import { ESCPOS } from '../escpos/commands.ts';
import type { Slip } from '../escpos/slip.ts';
import { truncate } from '../escpos/text.ts';
import {
  accountNotes,
  changeGiven,
  indented,
  itemNotes,
  phoneLine,
  preTaxSubtotal,
  type Receipt,
  tenderText,
  thanksLines,
  writeAppInfo,
  writeCustomerAndType,
  writeDeliveryAndTotal,
  writeDiscount,
  writeEvat,
  writeItemsTable,
  writePaymentInfo,
  writeTaxLines,
  writeType,
} from './sections.ts';
import type { ReceiptTemplate } from './types.ts';
import {
  formatBaseQuantity,
  formatQuantityValue,
  formatReturnedAnnotation,
  getAppInfoLine,
  getCompactCustomerLine,
  getDisplayQuantity,
  getUnitDescriptor,
  labelled,
} from './wording.ts';

/**
 * The full customer receipt. Its amounts run from the subtotal before tax through the taxes to the
 * total, so a reader can add them up.
 */
function standard(slip: Slip, receipt: Receipt): string {
  const { store, transaction: sale } = receipt;
  writeAppInfo(slip, receipt);
  slip.align('center').heading(store.name).lines(store.location, phoneLine(receipt), store.email);
  slip.align('left').rule('=');
  writeCustomerAndType(slip, receipt);
  slip.lines(`Date: ${receipt.date}`, `TXN#: ${orderNumber(sale.id, sale.payment_reference)}`);
  slip.lines(labelled('CASHIER ', sale.cashier_name)).rule();
  writeItemsTable(slip, receipt);
  // The rule is drawn while the argument is made, before any discount, so it closes the items even
  // when there is no discount to show.
  writeDiscount(slip.rule(), receipt);
  slip.total('Subtotal:', preTaxSubtotal(receipt));
  writeTaxLines(slip, receipt);
  writeDeliveryAndTotal(slip, receipt);
  writePaymentInfo(slip, receipt);
  // Centred here for the thanks and also for the stamp, since writeEvat expects a centred slip.
  slip.rule().align('center');
  slip.lines(...thanksLines(receipt, 'Thank you for your business!'), 'Please visit us again');
  writeEvat(slip, receipt);
  // The paper is fed six lines before the cut, so that the last text is clear of the blade.
  return slip.cut(6);
}

/**
 * Saves paper: thin rules, no address or phone, and method and change on one line. The total is
 * the sale's own, without a delivery fee or an amount to pay at the store.
 */
function compact(slip: Slip, receipt: Receipt): string {
  const { transaction: sale, money } = receipt;
  writeAppInfo(slip, receipt, '-');
  slip.align('center').bold(receipt.store.name).lines(receipt.date).align('left');
  slip.lines(getCompactCustomerLine(receipt.customer));
  writeType(slip, receipt);
  slip.rule();
  for (const item of receipt.items) {
    // Cut to 18 columns on 58 mm paper, so a long name keeps to one line; quantity and amount have
    // the next.
    slip.lines(truncate(item.product_name, slip.columns - 14));
    slip.total(`  ${getDisplayQuantity(item)}x${money(item.unit_price_cents)}`, money(item.subtotal_cents));
    slip.lines(...itemNotes(item));
  }
  writeDiscount(slip.rule(), receipt);
  writeTaxLines(slip, receipt);
  slip.bold(slip.row('TOTAL', money(sale.total_amount_cents)));
  // Without change the label is missing too, and the empty text keeps a "null" or "undefined" from
  // being joined to the payment method.
  slip.lines(tenderText(sale) + (labelled(' | Change: ', changeGiven(receipt)) ?? ''));
  slip.lines(...accountNotes(receipt)).rule();
  slip.align('center').lines('Thank you!');
  writeEvat(slip, receipt);
  return slip.cut(5);
}

/**
 * Spells out what the other layouts shorten, such as the whole transaction id, the time, and the
 * SKU and barcode of each item.
 */
function detailed(slip: Slip, receipt: Receipt): string {
  const { store, transaction: sale, money } = receipt;
  writeAppInfo(slip, receipt);
  // At double size half as many letters fit on a line, so a store's name wraps sooner here than on
  // the standard receipt.
  slip.align('center').heading(store.name, ESCPOS.DOUBLE_SIZE);
  slip.lines(store.location, phoneLine(receipt), labelled('Email: ', store.email)).align('left').rule('=');
  writeCustomerAndType(slip, receipt);

  slip.lines('TRANSACTION DETAILS').rule();
  slip.lines(`Transaction ID: ${sale.id.toUpperCase()}`, `Date: ${receipt.date}`, `Time: ${receipt.time}`);
  slip.lines(labelled('Cashier: ', sale.cashier_name), `Status: ${sale.status.toUpperCase()}`).rule('=');

  slip.lines('ITEMS PURCHASED').rule();
  for (const item of receipt.items) {
    // Notes without a value drop out, so an item with no barcode or unit takes fewer lines.
    const details = indented(
      labelled('SKU: ', item.sku),
      labelled('Barcode: ', item.barcode),
      `Qty: ${getDisplayQuantity(item)} @ ${money(item.unit_price_cents)}`,
      labelled('Unit: ', getUnitDescriptor(item)),
      formatBaseQuantity(item),
      formatReturnedAnnotation(item),
    );
    slip.bold(item.product_name).lines(...details);
    slip.total('  Subtotal:', money(item.subtotal_cents)).blank();
  }
  writeDiscount(slip.rule(), receipt);
  slip.total('Items Subtotal:', preTaxSubtotal(receipt));
  writeTaxLines(slip, receipt, 'Tax/VAT:');
  // The row is made up first and then set as a heading, which keeps label and amount on one line.
  slip.rule('=').heading(slip.row('GRAND TOTAL:', money(sale.total_amount_cents)));

  slip.rule('=').lines('PAYMENT INFORMATION').rule();
  writePaymentInfo(slip, receipt);
  slip.rule('=').align('center');
  slip.lines(...thanksLines(receipt, 'Thank you for shopping with us!'), 'We appreciate your business.');
  writeEvat(slip, receipt);
  return slip.blank().lines('Powered by Tavo POS').cut(6);
}

/**
 * Made for preparing the order, so it has no prices, payment or stamp. Items are printed large,
 * with their unit below.
 */
function kitchen(slip: Slip, receipt: Receipt): string {
  const { transaction: sale, items } = receipt;
  slip.align('center').heading('KITCHEN ORDER', ESCPOS.DOUBLE_SIZE).rule('=');
  slip.lines(getAppInfoLine(receipt.app), getCompactCustomerLine(receipt.customer), receipt.receiptType?.toUpperCase());
  // Four characters are short enough to call out; an id that starts with 7f3a gives #7F3A. Two
  // orders can share them.
  slip.large(`#${sale.id.slice(0, 4).toUpperCase()}`);
  slip.lines(receipt.time).align('left').rule('=');
  for (const item of items) {
    slip.heading(`${getDisplayQuantity(item)}x ${item.product_name}`);
    slip.lines(...indented(getUnitDescriptor(item), formatBaseQuantity(item)));
  }
  slip.rule('=').align('center');
  // Adds up quantities and not lines: 2.5 and 2 make 4.5.
  return slip.lines(`Total Items: ${formatQuantityValue(sumBy(items, (item) => item.quantity))}`).cut(5);
}

/**
 * The store's own copy, with room for a signature. Items show no prices; just the discount, taxes
 * and total carry amounts.
 */
function merchant(slip: Slip, receipt: Receipt): string {
  const { transaction: sale, items } = receipt;
  writeAppInfo(slip, receipt);
  slip.align('center').bold('MERCHANT COPY').lines(receipt.store.name).align('left').rule('=');
  writeCustomerAndType(slip, receipt);
  slip.lines(
    `TXN: ${orderNumber(sale.id, sale.payment_reference)}`,
    `Date: ${receipt.date}`,
    labelled('Cashier: ', sale.cashier_name),
  );
  // Counts the lines of the sale, so 2.5 of one product and 2 of another give 2.
  slip.rule().lines(`Items: ${items.length}`);
  for (const item of items) {
    // The eight columns kept free are for the indent, the quantity and the "x". "  2.5x " takes
    // seven of them.
    slip.lines(`  ${getDisplayQuantity(item)}x ${truncate(item.product_name, slip.columns - 8)}`);
    slip.lines(labelled('    ', getUnitDescriptor(item)));
  }
  writeDiscount(slip.rule(), receipt);
  writeTaxLines(slip, receipt);
  slip.bold(slip.row('TOTAL:', receipt.money(sale.total_amount_cents)));
  slip.lines(`Payment: ${tenderText(sale)}`, ...accountNotes(receipt));
  slip.lines(labelled('Ref: ', sale.payment_reference));
  // The blank line between the two rules is the space to sign in, with the caption below.
  slip.rule('=').blank().rule().align('center').lines('Customer Signature');
  writeEvat(slip, receipt);
  return slip.cut(6);
}

/** The device knows neither the lines nor the amount of a credit note: both are behind its code. */
function creditNote(slip: Slip, receipt: Receipt): string {
  const { store, fiscal } = receipt;
  writeAppInfo(slip, receipt);
  slip.align('center').heading(store.name).lines(store.location, phoneLine(receipt), store.email);
  slip.align('left').rule('=');
  writeCustomerAndType(slip, receipt);
  // Either number may be missing, and its label then goes with it.
  slip.lines(labelled('Invoice: ', fiscal?.invoice_number), labelled('Corrects: ', fiscal?.original_invoice_number));
  // Centred first, because the slip is still aligned left from the lines above and writeEvat
  // counts on the centring.
  writeEvat(slip.align('center'), receipt);
  return slip.cut(6);
}

/**
 * The type demands an entry for each template name. formatReceipt looks names up here as own keys,
 * so a new layout can be chosen once it is added to both.
 */
export const TEMPLATES: Record<ReceiptTemplate, typeof standard> = {
  standard,
  compact,
  detailed,
  kitchen,
  merchant,
  creditNote,
};
