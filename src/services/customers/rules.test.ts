/*
 * Checks rules for ledger ids, deliveries, covered amounts, cancellations, ledger scope, banks and
 * cheque forms by calling them directly with plain values. No database is set up and the tests
 * share no state, so they can run in any order. Most are tables in which each row is one case,
 * with its inputs first and the expected result last.
 */
import { expect, test } from 'vitest';
import { seededUuid } from '#lib/seeded-ids.ts';
import {
  codBookingDebitIdForSale,
  codCollectCreditIdForSale,
  codShortSupplyCreditIdForSale,
} from '#lib/trade/money/ledger-ids.ts';
import { decideCodDelivery } from '#lib/trade/orders/unpaid-handover.ts';
import { banksForStoreCountry } from './cheques/banks.ts';
import { validateCollectInput } from './collecting/collect-rules.ts';
import { accountMoveForTotalChange, planCancelMoney, resolveCoveredCents } from './collecting/covered-amounts.ts';
import { resolveAndValidateCreditTransactionScope } from './ledger/credit-scope.ts';

test('ledger ids are the ones that every device and the cloud make', () => {
  // The ids are written out because rows already stored carry them. If the seeding changed, the
  // same event would get a second id and could be counted twice.
  expect(seededUuid('abc')).toBe('90015098-3cd2-4fb0-9696-3f7d28e17f72');
  expect(codBookingDebitIdForSale('sale-1')).toBe('bad18c12-9c57-4253-9818-fd53b0701553');
  expect(codCollectCreditIdForSale('sale-1')).toBe('90d9e247-6278-4c88-9d44-635ab07bbc6a');
  // A number after the sale id gives a further collection on the same sale an id of its own.
  expect(codCollectCreditIdForSale('sale-1', 1)).toBe('d6106bca-14fb-49e6-af35-fee6a491c18b');
  expect(codShortSupplyCreditIdForSale('sale-1')).toBe('9ebf2811-7872-4fc0-8e2d-58a569d3a6cd');
});

// With nothing owed the order goes out even without permission. A null reason asks for payment,
// while any text, even empty, counts as an attempt to override and needs permission first. A lone
// 'a' is too short once trimmed; ' a \n b ' is folded to 'a b', and 600 characters are cut to 500.
test.each([
  [0, null, false, { ok: true, override: null }],
  [5000, null, true, { reason: 'cod_unpaid', message: expect.stringContaining('Collect the payment first') }],
  [5000, '  a  ', true, { reason: 'cod_unpaid', message: 'Enter a reason for the override.' }],
  [5000, '', false, { reason: 'needs_permission' }],
  [5000, ' a \n b ', true, { ok: true, override: { reason: 'a b' } }],
  [5000, 'x'.repeat(600), true, { ok: true, override: { reason: 'x'.repeat(500) } }],
])('delivering an order that owes %i, case %#', (owedCents, overrideReason, canOverride, decision) => {
  expect(decideCodDelivery({ owedCents, overrideReason, canOverride })).toMatchObject(decision);
});

// On account the whole sale is covered when no charged amount is given, but a charge of 0 leaves
// only the 300 paid. 8000 charged and 4000 paid make 12000, yet the result stays at the sale's
// 10000. The status is matched despite its space and capital.
test.each([
  [{ paymentMethod: 'on_account' }, 10000],
  [{ paymentMethod: 'on_account', chargedLedgerCents: 0, amountPaidCents: 300 }, 300],
  [{ paymentMethod: 'cod', chargedLedgerCents: 8000, amountPaidCents: 4000 }, 10000],
  [{ paymentMethod: 'cash', paymentStatus: ' Completed' }, 10000],
])('of a sale of 10000 with %o, %i is covered', (sale, covered) => {
  expect(resolveCoveredCents({ ...sale, previousTotalCents: 10000 })).toBe(covered);
});

// Going down to 6000 gives back 4000, and no more when 12000 is covered; with 5000 covered, the
// new total still exceeds it and nothing moves. Going up to 12000 charges the full 2000 as soon as
// a single cent is covered, and nothing at 0.
test.each([
  [6000, 10000, -4000],
  [6000, 12000, -4000],
  [6000, 5000, 0],
  [12000, 1, 2000],
  [12000, 0, 0],
])(
  'a total that goes from 10000 to %i with %i covered moves the account by %i',
  (nextTotalCents, coveredCents, delta) => {
    const move = accountMoveForTotalChange({ previousTotalCents: 10000, nextTotalCents, coveredCents });
    expect(move.accountDeltaCents).toBe(delta);
  },
);

// A deposited cheque is not yet money, so the whole 10000 is cleared as debt. Once cleared, its
// 4000 becomes store credit and 6000 of debt goes; the two parts add up to 10000 either way.
test.each([
  ['deposited', 10000, 0],
  ['cleared', 6000, 4000],
])('cancelling a sale on account with a %s cheque', (status, owedClearedCents, storeCreditCents) => {
  const ledgerRows = [
    { type: 'debit', amount_cents: 10000 },
    { type: 'cheque', amount_cents: -4000, cheque_details: JSON.stringify({ status }) },
  ];
  expect(planCancelMoney({ ledgerRows, totalCents: 10000, paymentMethod: 'on_account' })).toEqual({
    totalCents: 10000,
    returnedCents: 10000,
    owedClearedCents,
    storeCreditCents,
  });
});

// The row's own store_id is trimmed and comes first, and the customer's outlet fills in for an
// empty one. A row that disagrees with its customer is refused, as is an outlet outside the given
// set.
test.each([
  [
    { store_id: ' A ', contextStoreId: 'A', customer: { store_id: 'A' } },
    { storeId: 'A', source: 'store_id' },
  ],
  [
    { store_id: '', customer: { store_id: 'A' } },
    { storeId: 'A', source: 'customer_store_id' },
  ],
  [{ tenant_id: 'A', customer: { store_id: 'B' } }, { error: { code: 'INVALID_CREDIT_SCOPE' } }],
  [{ store_id: 'B' }, { error: { message: expect.stringContaining('not present locally: B') } }],
  [{}, { error: { code: 'MISSING_CREDIT_SCOPE' } }],
])('the outlet of an incoming ledger row %j', (row, scope) => {
  expect(resolveAndValidateCreditTransactionScope(row, new Set(['A']))).toMatchObject(scope);
});

// The given 'OTHER' and the nameless bank are dropped, and one 'other' is put at the end. A
// country without banks gets an empty list, not a lone 'other'.
test('a bank list ends with one "Other", and only Ghana has banks of its own', () => {
  const banks = [
    { code: 'OTHER', name: 'Else' },
    { code: 'x', name: '' },
    { code: 'kcb', name: 'KCB' },
  ];
  expect(banksForStoreCountry([{ code: 'ke', banks }], 'KE').map(({ code }) => code)).toEqual(['kcb', 'other']);
  expect(banksForStoreCountry([], null)).toHaveLength(24);
  expect(banksForStoreCountry([], 'NG')).toEqual([]);
});

// Each row changes a valid form in one respect; an undefined message means that it passes.
test.each([
  [{}, undefined],
  [{ amountCents: null }, 'Enter an amount. It can be less than Due, or a deposit when not owing.'],
  [{ chequeNumber: ' ' }, 'Enter the cheque number'],
  [{ bankCode: '', banksCount: 0 }, 'No banks for this country. Ask Overdeck to add them.'],
  [{ dueDate: '' }, 'Select the due date'],
])('a cheque form with %o', (changes, message) => {
  const cheque = { chequeNumber: '1', bankCode: 'gcb', chequeDate: '2026-01-05', dueDate: '2026-01-09' };
  const verdict = validateCollectInput({
    amountCents: 500,
    tender: 'cheque',
    chequeEnabled: true,
    ...cheque,
    ...changes,
  });
  expect(verdict).toEqual({ ok: !message, message });
});
