import { expect, test } from 'vitest';
import type { SaleLinkedLedger } from '#services/sales/allocations/linked-ledger.ts';
import { COVERED_BY_CREDIT_LABEL } from '#services/sales/records/linked-money.ts';
import { returnItems } from '#services/sales/returns/return-items.ts';
import { loadReturnableSale } from '#services/sales/returns/returned-so-far.ts';
import { recordLocalSale } from '#services/sales/transactions/record-sale.ts';
import { milkSale, useStockedOutlet } from '#tests/stocked-outlet.ts';
import {
  filterSalesListRows,
  type MoneyTicket,
  salesReceivedHeaderCents,
  salesTicketClearedReceivedCents,
} from './ticket-money.ts';
import { readTickets } from './tickets.ts';
import { ticketsValueCents } from './view-rows.ts';

useStockedOutlet();

const EMPTY = { rows: [], collectedCents: 0, balanceCents: 0, allocatedOutsideLedgerCents: 0, creditSettledCents: 0 };
const ledgerOf = (ledger: Partial<SaleLinkedLedger>) => new Map([['a', { ...EMPTY, ...ledger }]]);
const TICKET = { id: 'a', totalCents: 1000, dueCents: 0 };

test.each<[Partial<MoneyTicket>, Partial<SaleLinkedLedger>, number]>([
  [{ amountPaidCents: 600 }, { collectedCents: 600 }, 600],
  [{}, { collectedCents: 400 }, 400],
  [{ amountPaidCents: 5000 }, {}, 1000],
  [{ amountPaidCents: 1000, creditAppliedCents: 300 }, {}, 700],
  [{ amountPaidCents: 1000 }, { creditSettledCents: 1000 }, 0],
  [{ amountPaidCents: 1000, displayStatusKey: 'cancelled' }, {}, 0],
  [{ amountPaidCents: 1000, valueCents: 700 }, { collectedCents: 700 }, 700],
  [{ amountPaidCents: 1000, valueCents: 700 }, {}, 700],
])('of 1000 with %o and %o, %i is received', (ticket, ledger, cents) => {
  expect(salesTicketClearedReceivedCents({ ...TICKET, ...ticket }, ledgerOf(ledger))).toBe(cents);
});

test('a ticket is listed by what is open on it', () => {
  const tickets: MoneyTicket[] = [
    { ...TICKET, id: 'uncleared cheque', dueCents: 1000, storeFundsReceived: true },
    { ...TICKET, id: 'covered', moneyStatusLabel: COVERED_BY_CREDIT_LABEL },
    { ...TICKET, id: 'paid', storeFundsReceived: true },
    { ...TICKET, id: 'in escrow', moneyStatusLabel: 'In escrow' },
  ];
  const listed = (view: 'received' | 'outstanding') => filterSalesListRows(tickets, view).map(({ id }) => id);
  expect([listed('outstanding'), listed('received')]).toEqual([['uncleared cheque', 'in escrow'], ['paid']]);
});

test.each([
  ['cash', 1, 5000],
  ['cash', 2, 0],
  ['store_credit', 1, 10_000],
  ['store_credit', 2, 10_000],
])(
  'with a refund by %s for %i of 2, the list under Received adds up to it',
  async (refundMethod, returnQuantity, cents) => {
    await recordLocalSale(milkSale({ customerId: 'ama' }));
    const items = [{ itemId: (await loadReturnableSale('adum', 'sale-1'))?.items[0]?.id, returnQuantity }];
    const back = { storeId: 'adum', saleId: 'sale-1', cashierId: 'kofi', reason: 'Other' };
    await returnItems({ ...back, items, refundMethod });
    const { orders, ledgers } = await readTickets({ storeId: 'adum', unbounded: true });
    expect(salesReceivedHeaderCents(orders, ledgers)).toBe(cents);
    expect(ticketsValueCents(filterSalesListRows(orders, 'received'))).toBe(cents);
    expect(filterSalesListRows(orders, 'outstanding')).toEqual([]);
  },
);
