import { expect, test } from 'vitest';
import type { SaleLinkedLedger } from '#services/sales/allocations/linked-ledger.ts';
import {
  filterSalesListRows,
  type MoneyTicket,
  salesCreditCoverByTicket,
  salesOutstandingHeaderCents,
  salesTicketClearedReceivedCents,
  salesTicketMoneyLabel,
} from './ticket-money.ts';

const EMPTY = { rows: [], collectedCents: 0, balanceCents: 0, allocatedOutsideLedgerCents: 0, creditSettledCents: 0 };
const ledgerOf = (ledger: Partial<SaleLinkedLedger>) => new Map([['a', { ...EMPTY, ...ledger }]]);
const TICKET = { id: 'a', totalCents: 1000, customerId: 'ama', paymentMethod: 'on_account' };

test.each<[Partial<MoneyTicket>, Partial<SaleLinkedLedger>, number]>([
  [{ amountPaidCents: 600 }, { collectedCents: 600 }, 600],
  [{}, { collectedCents: 400 }, 400],
  [{ amountPaidCents: 5000 }, {}, 1000],
  [{ amountPaidCents: 1000, creditAppliedCents: 300 }, {}, 700],
  [{ amountPaidCents: 1000 }, { creditSettledCents: 1000 }, 0],
  [{ amountPaidCents: 1000, displayStatusKey: 'cancelled' }, {}, 0],
  [{ amountPaidCents: 1000, paymentMethod: 'cod', leftBehindCents: 300 }, { collectedCents: 700 }, 700],
  [{ amountPaidCents: 1000, paymentMethod: 'cash', leftBehindCents: 300 }, {}, 700],
])('of 1000 with %o and %o, %i is received', (ticket, ledger, cents) => {
  expect(salesTicketClearedReceivedCents({ ...TICKET, ...ticket }, ledgerOf(ledger))).toBe(cents);
});

test.each([
  [300, 200, 0, ['newer']],
  [500, 300, 100, ['newer', 'older']],
])('tickets of %i and 200 with a Due of %i leave %i on the older', (totalCents, due, remainingCents, listed) => {
  const tickets = [
    { ...TICKET, id: 'newer', totalCents: 200, createdAt: '2026-03-02T00:00:00Z' },
    { ...TICKET, id: 'older', totalCents, createdAt: Date.UTC(2026, 2, 1) },
  ];
  const cover = salesCreditCoverByTicket(tickets, new Map(), new Map([['ama', due]]));
  expect(cover.get('older')).toMatchObject({ remainingCents, coveredCents: totalCents - remainingCents });
  expect(salesOutstandingHeaderCents(tickets, new Map(), cover)).toBe(due);
  const rows = tickets.map((row) => ({ ...row, moneyStatusLabel: salesTicketMoneyLabel('Unpaid', cover.get(row.id)) }));
  expect(filterSalesListRows(rows, 'outstanding', new Map()).map(({ id }) => id)).toEqual(listed);
});

test('a ticket that credit settled is covered only while its customer owes nothing', () => {
  const coverWith = (due: number) =>
    salesCreditCoverByTicket([TICKET], ledgerOf({ creditSettledCents: 1000 }), new Map([['ama', due]])).get('a');
  expect(coverWith(0)).toEqual({ remainingCents: 0, coveredCents: 1000, coveredByCredit: true });
  expect(coverWith(1)).toBeUndefined();
});

test('a bounced cheque keeps a ticket outstanding until the sale is paid in another way', () => {
  const rows = [{ type: 'cheque', amount_cents: -1000, cheque_details: '{"status":"bounced"}' }];
  const ticket = { ...TICKET, paymentMethod: 'cheque', storeFundsReceived: true };
  const outstanding = [0, 400, 1000].map((collectedCents) =>
    salesOutstandingHeaderCents([ticket], ledgerOf({ rows, collectedCents })),
  );
  expect(outstanding).toEqual([1000, 600, 0]);
});

test('an uncleared cheque keeps a ticket outstanding, unless the sale was cancelled', () => {
  const ledgers = ledgerOf({ rows: [{ type: 'cheque', amount_cents: -1000, cheque_details: '{"status":"pending"}' }] });
  const ticket = { ...TICKET, paymentMethod: 'cheque', storeFundsReceived: true };
  expect(filterSalesListRows([ticket], 'outstanding', ledgers)).toEqual([ticket]);
  expect(filterSalesListRows([ticket], 'received', ledgers)).toEqual([]);
  expect(salesOutstandingHeaderCents([ticket], ledgers)).toBe(1000);
  expect(salesOutstandingHeaderCents([{ ...ticket, displayStatusKey: 'cancelled' }], ledgers)).toBe(0);
});
