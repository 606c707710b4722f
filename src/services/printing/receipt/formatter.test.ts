/*
 * Formats sample sales and checks what comes out at two levels. The byte tests compare the print
 * job after toBytes, control codes included, which pins down column widths, alignment and the
 * order of commands. The others look for lines in the plain text, where the currency still reads
 * GH₵ and not the GHS that goes to the printer. The receipts start as cashReceipt(), a sale of two
 * lines for GH₵1,320.00, and each case changes just what it is about.
 */
import { describe, expect, test } from 'vitest';
import { cashReceipt, DRAWER_KICK } from '#tests/sample-receipts.ts';
import { toBytes } from '../escpos/text.ts';
import { formatReceiptAddress } from './address.ts';
import { formatReceipt } from './formatter.ts';
import type { ReceiptData, ReceiptOptions } from './types.ts';

/**
 * Makes one character of each byte, so that an expected string can hold commands as escapes beside
 * the printed words. The spelling by toBytes is part of what is compared.
 */
const sent = (...args: Parameters<typeof formatReceipt>) =>
  String.fromCharCode(...toBytes(formatReceipt(...args).escpos));

/** The printed lines, with their padding cut down to one space. */
const linesOf = (data: ReceiptData, options?: ReceiptOptions) =>
  formatReceipt(data, '80mm', options).plainText.replace(/ +/g, ' ').split('\n');

const TEMPLATES = ['standard', 'compact', 'detailed', 'kitchen', 'merchant'] as const;

describe('the bytes of a cash sale', () => {
  // The paper has 32 columns, as the rules show, but rows with figures end at column 30. A long
  // name is cut to the same 30, its two dots included. A change to either width moves nearly every
  // line here.
  test('on 58 mm paper', () => {
    expect(sent(cashReceipt(), '58mm').split('\n')).toEqual([
      '\x1b@\x1bt\x10\x1ba\x01Tavo POS \xb7 Web',
      '================================',
      '\x1ba\x01\x1b!\x10\x1bE\x01Adum Provisions',
      '\x1b!\x00\x1bE\x00Market Road, Kumasi',
      'Tel: +233322012345',
      '\x1ba\x00================================',
      'CUSTOMER',
      'Walk-in Customer',
      '================================',
      'SALES RECEIPT',
      '================================',
      'Date: 05 Jan 2025',
      'TXN#: 7F3A9C21',
      'CASHIER Akosua',
      '--------------------------------',
      'Gari    2.5 x GHS8.00 GHS20.00',
      'Golden Harvest Long Grain Pe..',
      '2 x GHS650.00      GHS1,300.00',
      '  bale (4 base units)',
      '  Base qty: 8',
      '--------------------------------',
      'Subtotal:          GHS1,100.00',
      'VAT:                 GHS165.00',
      'NHIL:                 GHS55.00',
      '================================',
      '\x1bE\x01GOODS TOTAL:       GHS1,320.00',
      '\x1bE\x00================================',
      'Payment Method:           CASH',
      'Amount Received:   GHS1,350.00',
      '\x1bE\x01Change:               GHS30.00',
      '\x1bE\x00Status:              COMPLETED',
      '--------------------------------',
      '\x1ba\x01Thank you for your business!',
      'Please visit us again',
      '\x1ba\x00\x1bd\x06\x1dV\x01',
    ]);
  });

  // The slice leaves out the 14 lines above the rule before the items, and stops after the change.
  // Here the rules take 48 columns and the rows with figures 47.
  test('on 80 mm paper, from the items to the change', () => {
    expect(sent(cashReceipt(), '80mm').split('\n').slice(14, 30)).toEqual([
      '------------------------------------------------',
      'Gari                     2.5 x GHS8.00 GHS20.00',
      'Golden Harvest Long Grain Perfumed Jasmine Ri..',
      '2 x GHS650.00                       GHS1,300.00',
      '  bale (4 base units)',
      '  Base qty: 8',
      '------------------------------------------------',
      'Subtotal:                           GHS1,100.00',
      'VAT:                                  GHS165.00',
      'NHIL:                                  GHS55.00',
      '================================================',
      '\x1bE\x01GOODS TOTAL:                        GHS1,320.00',
      '\x1bE\x00================================================',
      'Payment Method:                            CASH',
      'Amount Received:                    GHS1,350.00',
      '\x1bE\x01Change:                                GHS30.00',
    ]);
  });

  // The cases cover letters with a near relative, a letter with a separate accent that must become
  // one byte, a line break inside a name, and the cedi sign. That sign becomes GHS before a figure
  // and C when it stands alone. An emoji, though two units long in a string, becomes a single
  // question mark.
  test.each([
    ['Ɔdɔ Nkwan — “kɛse” 🍲', 'Odo Nkwan - "kese" ?'],
    ['Cafe\u0301 crème', 'Caf\xe9 cr\xe8me'],
    ['two\nlines', 'two lines'],
    ['₵5.00 and   ₵6.00, ₵', 'GHS5.00 and GHS6.00, C'],
  ])('spell %j as a printer can', (name, printed) => {
    expect(sent({ ...cashReceipt(), customer: { name } })).toContain(`CUSTOMER\n${printed}\n`);
  });
});

test('an older printer gets plain letters, since its character table is unknown', () => {
  const receipt = { ...cashReceipt(), customer: { name: 'Café Ɔdɔ — £5' } };
  // Here toBytes gets the job alone, so it has to tell from the job itself that accented letters
  // are out. The profile counts because no template is named, and the standard one follows the
  // profile.
  const job = formatReceipt(receipt, '80mm', { profileId: 'escpos_legacy' }).escpos;
  expect(toBytes(job).filter((code) => code > 126)).toEqual([]);
  expect(String.fromCharCode(...toBytes(job))).toMatch(/Tavo POS - Web\n.*Cafe Odo - L5\n/s);
});

// The number has 34 characters and the paper leaves 30 after the indent of two. The first piece
// ends with the hyphen at position 30, and the last four characters go to a second line. The short
// SDC ID stays beside its label.
test('a long number of the stamp breaks after a hyphen', () => {
  const internal_data = 'E28F-D5A6-0B3C-1A2B-3C4D-5E6F-7A8B';
  const fiscal = { status: 'stamped', mode: 'live', sdc_id: 'E123', internal_data };
  const { plainText } = formatReceipt(cashReceipt(), '58mm', { fiscal });
  expect(plainText).toMatch(/\nSDC ID: {11}E123\n.*\nINTERNAL DATA:\n {2}E28F-D5A6-0B3C-1A2B-3C4D-5E6F-\n {2}7A8B\n/s);
});

test.each(TEMPLATES)('lets no text on a %s receipt become a command', (template) => {
  // Puts the same text in the free fields of a receipt and keeps the control bytes of the job.
  // Line feeds are left out, since a longer text may wrap onto more lines. The cheque with 1
  // received in cash makes a split payment, so the cheque number is printed as the label of an
  // amount too.
  const commandsWith = (text: string) => {
    const receipt = cashReceipt({
      cashier_name: text,
      payment_method: 'cheque',
      payment_reference: text,
      tax_breakdown: { components: [{ name: text, cents: 1 }] },
      metadata: { cheque_details: JSON.stringify({ cheque_number: text }), amountReceived: 1 },
    });
    receipt.store = { name: text, location: text, email: text, phone: text, currency_code: text };
    receipt.customer = { name: text, institutionName: text };
    receipt.items = [
      { product_name: text, sku: text, selected_uom_name: text, quantity: 1, unit_price_cents: 1, subtotal_cents: 1 },
    ];
    return toBytes(formatReceipt(receipt, '80mm', { template, customFooter: text }).escpos).filter(
      (code) => code < 32 && code !== 10,
    );
  };
  // The second is the same kick in letters whose low bytes are those of the command.
  for (const hostile of [DRAWER_KICK, '\u011bp\u0100\u0119\xfa', '\x10\x14\x01\x00\x01x']) {
    // Compared with a harmless name and not with an empty list, because the layout has commands of
    // its own. Both jobs must hold the same ones in the same order.
    expect(commandsWith(hostile)).toEqual(commandsWith('Milk'));
  }
});

// Each case gives the changed fields of the sale and the lines that must follow from them. In the
// first, 133,000 less 132,000 for the lines leaves a tax of 1,000. In the second, 20,000 in cash
// leaves 112,000 for the cheque. In the delivery, 132,000 and a fee of 1,500 make 133,500 to pay.
test.each<[string, Partial<ReceiptData['transaction']>, string[]]>([
  [
    'tax that is not given is what the total exceeds the lines by',
    { tax_cents: null, tax_breakdown: null, total_amount_cents: 133_000 },
    ['Subtotal: GH₵1,320.00', 'Tax: GH₵10.00'],
  ],
  [
    'cash and a cheque for the rest',
    { payment_method: 'cheque', metadata: { amountReceived: 20_000, chequeDetails: { cheque_number: ' 0042 ' } } },
    ['Payment Method: CHEQUE 0042', 'Cash: GH₵200.00', 'Cheque 0042: GH₵1,120.00', 'Cheque status: PENDING CLEARANCE'],
  ],
  [
    'a sale that store credit has paid alone',
    { metadata: { amountReceived: 0, creditApplied: 132_000 } },
    ['Payment Method: STORE CREDIT', 'Store credit applied: GH₵1,320.00', 'Status: COMPLETED'],
  ],
  [
    'a voided sale, whose cheque goes back',
    { payment_method: 'cheque', status: 'cancelled', metadata: { chequeDetails: { cheque_number: '0042' } } },
    ['Payment Method: CHEQUE 0042', 'Status: CANCELLED'],
  ],
  [
    'a delivery that the store collects',
    { metadata: { shippingCents: 1500, deliverySettlement: 'store_collect', customerPaysStoreCents: 133_500 } },
    ['Goods: GH₵1,320.00', 'Delivery: GH₵15.00', '='.repeat(48), 'PAY STORE: GH₵1,335.00'],
  ],
  ['a time in milliseconds', { transaction_date: Date.UTC(2025, 2, 6) }, ['Date: 06 Mar 2025']],
  [
    'a sale on account',
    { payment_method: 'on_account', payment_reference: 'ref-1', metadata: {} },
    ['Payment Method: ON_ACCOUNT', 'GH₵1,320.00 charged to customer account', 'Reference: ref-1'],
  ],
])('%s', (_, sale, lines) => {
  // Joined with line breaks, the lines have to stand next to each other and in this order. In the
  // voided sale that shows that no cheque status comes between the method and the status.
  expect(linesOf(cashReceipt(sale)).join('\n')).toContain(lines.join('\n'));
});

// These lines may stand anywhere on the receipt. The kitchen's 4.5 adds up the quantities 2.5 and
// 2, while the merchant's 2 counts the lines. The sale is at 11:07 pm, so in Lagos, which is
// ahead, it is already the next day; an unknown time zone falls back to the usual one. The
// simulator's numbers can be written out here because the same id gives the same numbers.
test.each<[ReceiptOptions, string[]]>([
  [{ template: 'compact' }, [' 2.5xGH₵8.00 GH₵20.00', 'TOTAL GH₵1,320.00', 'CASH | Change: GH₵30.00']],
  [{ template: 'detailed' }, ['Time: 11:07 pm', ' Unit: bale (4 base units)', 'GRAND TOTAL: GH₵1,320.00']],
  [{ template: 'kitchen' }, ['#7F3A', '2.5x Gari', 'Total Items: 4.5']],
  [{ template: 'merchant' }, ['MERCHANT COPY', 'Items: 2', 'Customer Signature']],
  [{ timezone: 'Africa/Lagos' }, ['Date: 06 Jan 2025']],
  [{ timezone: 'Atlantis/Deep', customFooter: 'Medaase\n' }, ['Date: 05 Jan 2025', 'Medaase']],
  [{ evatEnabled: true, fiscalMode: 'live' }, ['EVAT STAMP PENDING — GRA QR not ready']],
  [
    { template: 'detailed', fiscal: { id: 'abc', mode: 'simulator' } },
    ['SIMULATOR — not a GRA invoice', 'SDC ID: E1A47E90B4', 'MRC: E9:0B:48:38:7F:2F', 'Powered by Tavo POS'],
  ],
])('prints with %j', (options, lines) => {
  expect(linesOf(cashReceipt(), options)).toEqual(expect.arrayContaining(lines));
});

// The figures take 19 columns of the 30 for such rows. Ten letters leave room for a space between;
// with eleven the name gets a line of its own and the figures go below it.
test('keeps a name on its line for as long as it fits beside the figures', () => {
  const itemLine = (length: number) => {
    const items = [{ product_name: 'N'.repeat(length), quantity: 1, unit_price_cents: 100, subtotal_cents: 100 }];
    return formatReceipt({ ...cashReceipt(), items }, '58mm').plainText.match(/^NN.*$/m)?.[0];
  };
  expect(itemLine(10)).toBe('NNNNNNNNNN 1 x GH₵1.00 GH₵1.00');
  expect(itemLine(11)).toBe('NNNNNNNNNNN');
});

// A part that was named before is dropped, whatever its capitals and whether a comma, semicolon,
// dot or line break sets it off. A blank address gives undefined, so that no empty line is printed
// for it.
test.each([
  ['Market Road, Accra; market road · Accra Accra', 'Market Road, Accra'],
  ['Tafo\ntafo', 'Tafo'],
  ['   ', undefined],
])('tidies the address %j', (given, line) => {
  expect(formatReceiptAddress(given)).toBe(line);
});

test.each(['standard', 'compact', 'detailed', 'merchant'] as const)(
  'a %s receipt shows what a coupon took off',
  (template) => {
    // The total is what is left after the coupon: 118,800 and 13,200 make the 132,000 before the
    // discount. The kitchen template is not among the cases, as it prints no amounts.
    const receipt = cashReceipt({ total_amount_cents: 118_800, metadata: { coupon_discount_cents: 13_200 } });
    expect(linesOf(receipt, { template }).join('\n')).toContain('Before discount: GH₵1,320.00\nDiscount: -GH₵132.00');
  },
);

test('a receipt shows what an agreed price took off, which is in its line already', () => {
  const receipt = cashReceipt();
  // Both public prices are 200 higher, but just the first line has an agreed price. Its 2.5 units
  // make a discount of 500, which is added to the 132,000 of the sale. A price from the price book
  // must not count as a discount.
  const items = receipt.items.map((item, at) => ({
    ...item,
    public_unit_price_cents: item.unit_price_cents + 200,
    price_source: at === 0 ? 'agreed' : 'price_book',
  }));
  expect(linesOf({ ...receipt, items }).join('\n')).toContain('Before discount: GH₵1,325.00\nDiscount: -GH₵5.00');
  expect(linesOf(receipt).join('\n')).not.toContain('Discount');
});

test('an amount stays in its column when its label takes the whole line', () => {
  // With its colon this label has 36 characters, more than the 30 of a row. It wraps, and the
  // amount goes beside its last line.
  const tax_breakdown = { components: [{ name: 'National Health Insurance Levy 2.5%', cents: 2750 }] };
  const { plainText } = formatReceipt(cashReceipt({ tax_breakdown }), '58mm');
  expect(plainText).toContain('\nNational Health\nInsurance Levy 2.5%:  GH₵27.50\n');
});

test('breaks long lines between words, and sooner where the letters are twice as wide', () => {
  const receipt = cashReceipt();
  // The detailed template prints the store's name at double width, so a line of 32 columns holds
  // 16 letters and the name breaks after 12. The address in normal letters gets 31 characters onto
  // its first line.
  receipt.store = { name: 'Adwoa Konadu Provisions', location: '14 Market Road, Kumasi, Ashanti Region' };
  const { plainText } = formatReceipt(receipt, '58mm', { template: 'detailed' });
  expect(plainText).toContain('Adwoa Konadu\nProvisions\n14 Market Road, Kumasi, Ashanti\nRegion\n');
});
