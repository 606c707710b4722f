/*
 * Checks what counts as received, held and outstanding, and that each list adds up to its header.
 * The first tests feed hand-made tickets and ledgers to the sums; the last one records a sale and
 * a return in the stocked outlet and reads them back through `readTickets`.
 */
import { expect, test } from 'vitest';
import type { SaleLinkedLedger } from '#services/sales/allocations/linked-ledger.ts';
import { returnItems } from '#services/sales/returns/return-items.ts';
import { loadReturnableSale } from '#services/sales/returns/returned-so-far.ts';
import { recordLocalSale } from '#services/sales/transactions/record-sale.ts';
import { milkSale, useStockedOutlet } from '#tests/stocked-outlet.ts';
import { soldLines, sumText } from '../sum-lines.ts';
import {
  filterSalesListRows,
  type MoneyTicket,
  receivedLines,
  salesHeldHeaderCents,
  salesReceivedHeaderCents,
  salesTicketClearedReceivedCents,
  ticketSums,
} from './ticket-money.ts';
import { readTickets } from './tickets.ts';
import { ticketsValueCents } from './view-rows.ts';

useStockedOutlet();

const EMPTY = { rows: [], collectedCents: 0, balanceCents: 0, allocatedOutsideLedgerCents: 0, creditSettledCents: 0 };
/**
 * Keyed by 'a', the id of `TICKET`: a ticket given another id has no ledger.
 */
const ledgerOf = (ledger: Partial<SaleLinkedLedger>) => new Map([['a', { ...EMPTY, ...ledger }]]);
const TICKET = { id: 'a', totalCents: 1000, dueCents: 0 };

// Amount paid and ledger collections overlap, so the larger one counts, not their sum. It is then
// capped by the value and by the total less store credit: 1000 paid with 300 of credit leaves 700,
// and 1400 collected on a value of 700 stays 700.
test.each<[Partial<MoneyTicket>, Partial<SaleLinkedLedger>, number]>([
  [{ amountPaidCents: 600 }, { collectedCents: 600 }, 600],
  [{}, { collectedCents: 400 }, 400],
  [{ amountPaidCents: 5000 }, {}, 1000],
  [{ amountPaidCents: 1000, creditAppliedCents: 300 }, {}, 700],
  [{ amountPaidCents: 1000 }, { creditSettledCents: 1000 }, 0],
  [{ amountPaidCents: 1000, displayStatusKey: 'cancelled' }, {}, 0],
  [{ amountPaidCents: 1000, valueCents: 700 }, { collectedCents: 700 }, 700],
  [{ amountPaidCents: 1000, valueCents: 700 }, {}, 700],
  [{ amountPaidCents: 1000, valueCents: 700 }, { collectedCents: 1400 }, 700],
])('of 1000 with %o and %o, %i is received', (ticket, ledger, cents) => {
  expect(salesTicketClearedReceivedCents({ ...TICKET, ...ticket }, ledgerOf(ledger))).toBe(cents);
});

test('each figure opens the tickets that it adds up, and says what of it is held', () => {
  const held = { storeFundsState: 'held_in_escrow', paymentMethod: 'mobile_money' } as const;
  // The metadata ties this refund to the ticket 'by phone', whose held money it lowers.
  const refund = { totalCents: -300, paymentMethod: 'mobile_money', metadata: { originalTransactionId: 'by phone' } };
  const tickets: MoneyTicket[] = [
    { ...TICKET, id: 'uncleared cheque', dueCents: 1000 },
    { ...TICKET, id: 'paid in part', dueCents: 400, amountPaidCents: 600 },
    { ...TICKET, id: 'covered', amountPaidCents: 1000, creditAppliedCents: 1000 },
    { ...TICKET, id: 'paid', amountPaidCents: 1000 },
    { ...TICKET, id: 'by phone', amountPaidCents: 1000, ...held },
    { ...TICKET, ...refund, id: 'sent back' },
    { ...TICKET, id: 'a', amountPaidCents: 1000, ...held },
  ];
  // This 250 was paid in the shop, so the provider holds only 750 of ticket 'a'. It adds nothing
  // to the 1000 already shown as paid.
  const ledgers = ledgerOf({ rows: [{ type: 'payment', amount_cents: -250 }], collectedCents: 250 });
  const listed = (view: 'received' | 'outstanding') => filterSalesListRows(tickets, view, ledgers).map(({ id }) => id);
  expect(listed('outstanding')).toEqual(['uncleared cheque', 'paid in part']);
  // 'covered' is in neither list: store credit paid all of it and nothing is due. The refund is
  // listed because any figure other than zero counts, also one below it.
  expect(listed('received')).toEqual(['paid in part', 'paid', 'by phone', 'sent back', 'a']);
  expect(salesReceivedHeaderCents(tickets, ledgers)).toBe(600 + 1000 + 1000 - 300 + 1000);
  // 1000 less the 300 sent back, and 1000 less the 250 paid in the shop.
  expect(salesHeldHeaderCents(tickets, ledgers)).toBe(700 + 750);
});

// Credit is what remains: 1000 − 200 + 200 − 800 = 200. Without adding the undecided 200 it would
// come to 0, and the credit line would say nothing.
test('a refund that waits for a decision hides no store credit in the sum that leads to the received', () => {
  const tickets = [
    { ...TICKET, valueCents: 1000, amountPaidCents: 1000, creditAppliedCents: 200 },
    { ...TICKET, id: 'back', totalCents: -200, valueCents: -200, paymentMethod: 'finance_review' },
  ];
  const sums = ticketSums(tickets, new Map());
  expect(sumText([...soldLines(sums), ...receivedLines(sums)], String).replaceAll('\u00a0', ' ')).toBe(
    'Sold 1000 − returned 200 = net 800 − paid by store credit 200 + not refunded yet 200 = received 800',
  );
});

// Half of the sale of 10,000 handed back in cash leaves 5000. A refund to store credit moves no
// money, so its ticket brings 0, stays off the list, and the full 10,000 remains.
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
    expect(ticketsValueCents(filterSalesListRows(orders, 'received', ledgers))).toBe(cents);
    expect(filterSalesListRows(orders, 'outstanding', ledgers)).toEqual([]);
  },
);
