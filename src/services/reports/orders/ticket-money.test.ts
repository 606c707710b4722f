import { expect, test } from 'vitest';
import { updateRow } from '#db/rows.ts';
import { businessDateInTimezone } from '#lib/calendar/index.ts';
import { nowMs } from '#lib/time.ts';
import type { SaleLinkedLedger } from '#services/sales/allocations/linked-ledger.ts';
import { COVERED_BY_CREDIT_LABEL } from '#services/sales/records/linked-money.ts';
import { returnItems } from '#services/sales/returns/return-items.ts';
import { loadReturnableSale } from '#services/sales/returns/returned-so-far.ts';
import { recordLocalSale } from '#services/sales/transactions/record-sale.ts';
import { milkSale, useStockedOutlet } from '#tests/stocked-outlet.ts';
import { listCommercialSales } from '../commercial-sales.ts';
import { computeDayClose } from '../till/day-close.ts';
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
  ['cash', 'received', 0, 10_000],
  ['cash', 'received', 1, 5000],
  ['cash', 'received', 2, 0],
  ['store_credit', 'received', 1, 10_000],
  ['store_credit', 'received', 2, 10_000],
  // It waits for somebody to decide how it is paid back.
  ['mobile_money', 'received', 1, 10_000],
  ['mobile_money', 'in_escrow', 0, 0],
  ['mobile_money', 'in_escrow', 1, 0],
])(
  'back by %s, with the money %s and %i of 2 returned, the list under Received adds up to it',
  async (method, funds, returnQuantity, cents) => {
    const paymentMethod = method === 'mobile_money' ? method : 'cash';
    await recordLocalSale(milkSale({ customerId: 'ama', paymentMethod }));
    await updateRow('sales', 'sale-1', { store_funds_status: funds });
    const items = [{ itemId: (await loadReturnableSale('adum', 'sale-1'))?.items[0]?.id, returnQuantity }];
    const back = { storeId: 'adum', saleId: 'sale-1', cashierId: 'kofi', reason: 'Other' };
    if (returnQuantity > 0) await returnItems({ ...back, items, refundMethod: method });
    const { orders, ledgers } = await readTickets({ storeId: 'adum', unbounded: true });
    expect(salesReceivedHeaderCents(orders, ledgers)).toBe(cents);
    expect(ticketsValueCents(filterSalesListRows(orders, 'received'))).toBe(cents);
    if (returnQuantity > 0) return;
    const today = businessDateInTimezone(nowMs());
    expect(computeDayClose(await listCommercialSales('adum', today, today), null, [today]).receivedCents).toBe(cents);
  },
);
