// A receipt laid out in HTML, for slips that never go to a thermal printer.
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { escapeHtml } from '#lib/html.ts';
import { nowMs } from '#lib/time.ts';
import { customerLines, getAppInfoLine, labelled } from '../receipt/wording.ts';
import { printReceiptViaWindow } from './print-window.ts';

/** Amounts are cedis, not pesewas. */
interface WindowReceipt {
  appName?: string;
  appPlatform?: string;
  receiptType?: string;
  storeName: string;
  storeAddress?: string;
  storePhone?: string;
  customerName?: string;
  customerPhone?: string;
  customerEmail?: string;
  customerInstitution?: string;
  customerDepartment?: string;
  date: string;
  receiptNumber: string;
  /**
   * The total of an item is printed as given and not worked out from quantity and price, so the
   * caller must keep the three in agreement.
   */
  items: { name: string; quantity: number; price: number; total: number }[];
  subtotal: number;
  tax?: number;
  discount?: number;
  total: number;
  paymentMethod?: string;
  footer?: string;
}

/**
 * Puts its parts in as markup without escaping them. Text from outside has to pass through line
 * first.
 */
const box = (className: string, ...html: string[]): string => `<div class="${className}">${html.join('')}</div>`;
/**
 * The place where text gets escaped. Missing or empty text gives an empty string instead of an
 * empty div, so optional fields can be passed without a check.
 */
const line = (text?: string | null, className = ''): string => (text ? box(className, escapeHtml(text)) : '');
/**
 * Two decimals in all cases: 15.5 becomes "GHS 15.50".
 */
const cedis = (amount: number): string => `GHS ${amount.toFixed(2)}`;
const row = (label: string, amount: string): string => box('receipt-item', line(label), line(amount));
const DIVIDER = box('divider');

function header({ appName, appPlatform, storeName, storeAddress, storePhone }: WindowReceipt): string {
  // The app line and its divider appear together, and only when a name or a platform is given;
  // otherwise the header begins with the store name.
  const app = appName || appPlatform ? line(getAppInfoLine({ name: appName, platform: appPlatform })) + DIVIDER : '';
  return box('receipt-header', app, line(storeName, 'store-name'), line(storeAddress), line(storePhone));
}

function customerBlock(receipt: WindowReceipt): string {
  const customer = {
    name: receipt.customerName,
    institutionName: receipt.customerInstitution,
    departmentName: receipt.customerDepartment,
    phone: receipt.customerPhone,
    email: receipt.customerEmail,
  };
  // When all five fields are missing or empty, customerLines gets null instead of an object of
  // blanks, so that it can tell "no customer" from a customer with few details.
  const lines = customerLines(Object.values(customer).some(Boolean) ? customer : null);
  return line('CUSTOMER', 'text-bold') + lines.map((text) => line(text)).join('') + DIVIDER;
}

function itemRow({ name, quantity, price, total }: WindowReceipt['items'][number]): string {
  // The outer box has two children, the description and the total. The styles of the receipt
  // window push them to the two ends of the row.
  const what = box('', line(name), line(`${quantity} × ${cedis(price)}`, 'item-detail'));
  return box('receipt-item', what, line(cedis(total), 'text-bold'));
}

export function generateReceiptHTML(receipt: WindowReceipt): string {
  // Parts that do not apply are empty strings and vanish in the join. A tax or discount of 0
  // counts as absent and gets no row. The discount is expected as a positive number, since the
  // minus sign is added here: 5 prints as "-GHS 5.00". Subtotal and total are printed as received,
  // with no sum checked.
  return [
    header(receipt),
    receipt.receiptType ? line(receipt.receiptType.toUpperCase(), 'text-center text-bold') + DIVIDER : '',
    customerBlock(receipt),
    line(`Date: ${receipt.date}`),
    line(`Receipt #: ${receipt.receiptNumber}`),
    DIVIDER,
    ...receipt.items.map(itemRow),
    DIVIDER,
    row('Subtotal:', cedis(receipt.subtotal)),
    receipt.tax ? row('Tax:', cedis(receipt.tax)) : '',
    receipt.discount ? row('Discount:', `-${cedis(receipt.discount)}`) : '',
    box('receipt-total', row('TOTAL:', cedis(receipt.total))),
    line(labelled('Payment Method: ', receipt.paymentMethod)),
    line(receipt.footer, 'receipt-footer'),
  ].join('');
}

export function testPrint(storeName?: string): Promise<boolean> {
  // The sample adds up, as a real receipt should: 2 × 10 + 15.5 = 35.5, and with 3.55 tax 39.05.
  // It leaves out address, phone and discount, so those optional lines are not exercised.
  const html = generateReceiptHTML({
    appName: 'Tavo POS',
    appPlatform: 'Web',
    receiptType: 'Sales Receipt',
    storeName: storeName?.trim() || 'Test Store',
    customerName: 'Walk-in Test',
    date: formatStoreDateTime(nowMs()),
    receiptNumber: 'TEST-001',
    items: [
      { name: 'Test Item 1', quantity: 2, price: 10, total: 20 },
      { name: 'Test Item 2', quantity: 1, price: 15.5, total: 15.5 },
    ],
    subtotal: 35.5,
    tax: 3.55,
    total: 39.05,
    paymentMethod: 'Cash',
    footer: 'Thank you for your business!\nTest print successful',
  });
  // Resolves to false when the browser blocked the window, after the user has been told.
  return printReceiptViaWindow(html, 'Test Receipt');
}
