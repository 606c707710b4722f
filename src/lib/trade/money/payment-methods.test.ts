/*
 * Runs every spelling in a row through normalizePaymentMethod and expects the row's first entry
 * back. "Store credit" is no method, so it keeps its capital and its space.
 */
import { expect, test } from 'vitest';
import { normalizePaymentMethod } from './payment-methods.ts';

test.each([
  ['cod', 'Cash on delivery', 'cash-on-delivery', 'cash_on_delivery', 'CashOnDelivery', ' COD '],
  ['on_account', 'On Account', 'on-account', 'account', 'credit'],
  ['mobile_money', 'MoMo', 'mobile-money', 'mtn', 'vodafone-gh', 'AirtelTigo', 'tigo-gh'],
  ['Store credit', 'Store credit'],
  ['', '', null],
])('%s has one spelling', (method, ...spellings) =>
  expect(spellings.map(normalizePaymentMethod)).toEqual(spellings.map(() => method)),
);
