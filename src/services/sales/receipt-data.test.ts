/*
 * Checks the wording of a receipt: the customer's name, the account notes, the title and the
 * outlet's phone. The first three are worked out from the sale passed in, mostly from its
 * metadata, so their tables need no rows. Only the phone is looked up in the database.
 */
import { expect, test } from 'vitest';
import { insertRow } from '#db/rows.ts';
import { useTestDatabase } from '#tests/database.ts';
import {
  buildReceiptAccountNoteLines,
  buildReceiptCustomerInfo,
  buildReceiptType,
  receiptCustomerDisplayName,
  resolveReceiptPhone,
} from './receipt-data.ts';

useTestDatabase();

// Walk-in is matched on the whole name, so `Kofi Walkington` stays a customer. The flag `isWalkIn`
// beats a real name.
test.each([
  [{ customerName: 'WALKIN' }, 'Walk-in Customer'],
  [{ customerName: 'walk in customer', customerPhone: '024' }, 'Walk-in Customer'],
  [{ customerName: 'Ama', isWalkIn: true }, 'Walk-in Customer'],
  [{ customer_name: 'Kofi Walkington' }, 'Kofi Walkington'],
  [{ customerName: 'Ama', source: { institution_name: 'KNUST' } }, 'Ama · KNUST'],
  [{ customerPhone: '024' }, '024'],
])('%j is printed as %s', (metadata, line) => {
  expect(receiptCustomerDisplayName(buildReceiptCustomerInfo({ metadata }))).toBe(line);
});

// The total is 5000, so a credit of 2200 leaves 2800 to charge, and one of 5000 leaves no charge
// line. With `isPartial`, `newCredit` is debt even though `changeToCredit` is set.
test.each([
  ['on_account', {}, ['5000 charged to customer account']],
  ['on_account', { creditApplied: 2200 }, ['Store credit applied: 2200', '2800 charged to customer account']],
  ['on_account', { creditApplied: 5000 }, ['Store credit applied: 5000']],
  ['on_account', { debtAmount: 2000 }, ['2000 added to customer debit']],
  ['cash', { isPartial: true, newCredit: 300, changeToCredit: true }, ['300 added to customer debit']],
  [
    'cash',
    { changeToCredit: true, newCredit: 300, debtCleared: 5 },
    ['300 credited to customer account', '5 cleared from customer debit'],
  ],
  ['cash', { creditApplied: 40, newCredit: 300 }, ['Store credit applied: 40']],
])('%s with %j tells the customer %j', (payment_method, metadata, lines) => {
  // `String` as the formatter prints bare cents, which keeps currency out of the expected lines.
  expect(buildReceiptAccountNoteLines({ payment_method, metadata, total_amount_cents: 5000 }, String)).toEqual(lines);
});

test('a given title wins over that of an order', () => {
  const titles = [{}, { payment_method: 'cod' }, { payment_method: 'cod', metadata: { receipt_type: 'Waybill' } }];
  expect(titles.map((sale) => buildReceiptType(sale))).toEqual(['Sales Receipt', 'Order Receipt', 'Waybill']);
});

// `delivered` alone makes an order only for a named customer; a walk-in's stays a counter sale.
test.each([
  [{ fulfillmentStatus: 'delivered' }, 'Sales Receipt'],
  [{ fulfillmentStatus: 'delivered', customerName: 'Ama' }, 'Order Receipt'],
  [{ fulfillmentStatus: 'not_required', customerName: 'Ama' }, 'Sales Receipt'],
  [{ fulfillmentMode: 'deliver_later', customerName: 'Ama' }, 'Order Receipt'],
  [{ fulfillment_status: 'placed' }, 'Order Receipt'],
])('a sale with %j has a %s', (metadata, title) => {
  expect(buildReceiptType({ metadata })).toBe(title);
});

// The leading space and the lower case must not hide the placeholder. `tafo` has neither phone nor
// owner, so null comes back.
test("an outlet whose phone is pending prints its owner's", async () => {
  await insertRow('users', { id: 'ama', phone: '0241112222' });
  await insertRow('store_members', { id: 'm', store_id: 'adum', user_id: 'ama', role: 'owner' });
  expect(await resolveReceiptPhone({ id: 'adum', phone: ' pending' })).toBe('0241112222');
  expect(await resolveReceiptPhone({ id: 'tafo' })).toBeNull();
});
