/*
 * Follows the credit switch and its amount field through a checkout, by feeding each session back
 * in as the previous one. The tests change one input at a time, such as the customer, the sale
 * total or the balance, and look at what survives.
 */
import { expect, test } from 'vitest';
import {
  editCashCreditAmount,
  resolveCashApplyCreditSession as resolve,
  setCashApplyCredit,
} from './apply-credit-choice.ts';

/**
 * A balance below zero is credit: 50.00 is there for a sale of 80.00, so all of it can apply.
 */
const ama = { customerKey: 'ama', checkoutKey: '1', named: true, balanceCents: -5000, saleTotalCents: 8000 };

test('credit is offered to a named customer, stays off once turned off, and is offered again to the next', () => {
  const offered = resolve(null, ama);
  expect(offered).toMatchObject({ apply: true, appliedCents: 5000, creditInput: '50.00' });
  expect(resolve(null, { ...ama, named: false })).toMatchObject({ apply: false, appliedCents: 0 });

  const off = setCashApplyCredit(offered, false, 5000);
  expect(resolve(off, { ...ama, saleTotalCents: 100 })).toMatchObject({
    apply: false,
    appliedCents: 0,
    creditInput: '',
  });
  expect(resolve(off, { ...ama, customerKey: 'kofi' })).toMatchObject({ apply: true, appliedCents: 5000 });
});

test('a typed amount is kept as typed, within what can apply', () => {
  const type = (raw: string) =>
    editCashCreditAmount(resolve(null, ama), { raw, cents: Number(raw) * 100, maxCents: 5000 });
  // 90.00 is over the limit of 50.00, so both the amount and the text fall back to the limit.
  expect(type('90.00')).toMatchObject({ appliedCents: 5000, creditInput: '50.00' });
  expect(type('0')).toMatchObject({ apply: false, userTurnedOff: true, creditInput: '' });
  expect(resolve(type('20'), ama)).toMatchObject({ appliedCents: 2000, creditInput: '20' });
  // The sale has shrunk to 5.00, and the typed 20 may not exceed it.
  expect(resolve(type('20'), { ...ama, saleTotalCents: 500 }).appliedCents).toBe(500);
  expect(resolve(type('20'), { ...ama, balanceCents: 0 })).toMatchObject({ apply: false, userTurnedOff: true });
});
