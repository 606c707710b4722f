import type { LocalDb } from '#db/types.ts';
// What is still owed on an order, with all that its customer has paid.
import { nonNegativeCents } from '#lib/money.ts';
import { HELD_IN_ESCROW } from '#lib/trade/money/payment-methods.ts';
import { type OpenOrder, openCents } from '#lib/trade/orders/open-orders.ts';
import { suppliedLines } from '#lib/trade/orders/short-supply.ts';
import { AWAITING_CHEQUE_LINE_LABEL } from '../allocations/debt-lines.ts';
import { readOpenOrders } from '../allocations/open-orders.ts';
import { creditAppliedCentsFromMetadata, PART_PAID_MONEY_LABEL, saleBalanceDueCents } from '../part-paid.ts';
import type { SaleItemRecord, SalesRecord } from './types.ts';

export const COVERED_BY_CREDIT_LABEL = 'Covered by credit';

/** What the sale's own state says. It knows of no payment on the account, and takes a cheque for money. */
const OWN_LABELS = ['Unpaid', 'On account', 'Buyer paid', PART_PAID_MONEY_LABEL];

interface Labelled {
  moneyStatusLabel: string;
  paymentMethod: string | null;
}

export function moneyLabelOf(sale: Labelled, order: OpenOrder, suppliedCents: number): string {
  const open = openCents(order);
  // Only what a provider has held is ever paid out; of cash it would read like a refund.
  const isPaidAtTill = sale.moneyStatusLabel === 'Paid out' && !HELD_IN_ESCROW.includes(sale.paymentMethod);
  const label = isPaidAtTill ? 'Paid' : sale.moneyStatusLabel;
  if (!OWN_LABELS.includes(label)) return label;
  if (open === 0) return order.coveredCents > 0 ? COVERED_BY_CREDIT_LABEL : label;
  if (order.pickableCents === 0) return AWAITING_CHEQUE_LINE_LABEL;
  if (open < suppliedCents) return PART_PAID_MONEY_LABEL;
  return label === 'On account' ? label : 'Unpaid';
}

/** `linkedDueCents` is all that is open, and `awaitingCents` the part of it that a cheque is to pay. */
export type WithLinkedDue<T extends SalesRecord = SalesRecord> = T & {
  linkedDueCents?: number;
  awaitingCents?: number;
};

/** The order's total, without the goods that it was packed without. */
export const suppliedCents = (record: SalesRecord): number =>
  nonNegativeCents(record.totalCents - (record.shortSupplyGoodsCents ?? 0));

/** For a screen that shows an order as it leaves the shop, and nothing of what was missing. */
export const asPacked = <T extends SalesRecord & { items?: readonly SaleItemRecord[] }>(order: T): T => ({
  ...order,
  totalCents: suppliedCents(order),
  ...(order.items && { items: suppliedLines(order.items) }),
});

export const withOpenMoney = <T extends SalesRecord>(record: T, order: OpenOrder): WithLinkedDue<T> => ({
  ...record,
  linkedDueCents: openCents(order),
  awaitingCents: order.awaitingCents,
  moneyStatusLabel: moneyLabelOf(record, order, suppliedCents(record)),
});

export async function withLinkedPaymentMoney<T extends SalesRecord>(
  records: readonly T[],
  db?: LocalDb,
): Promise<WithLinkedDue<T>[]> {
  const openOf = await readOpenOrders(
    records.map(({ id }) => id),
    db,
  );
  return records.map((record) => withOpenMoney(record, openOf(record.id)));
}

export function orderMoneyFigures(record: WithLinkedDue, { settled }: { settled: boolean }) {
  const total = suppliedCents(record);
  const received = nonNegativeCents(record.amountReceivedCents);
  const balanceDue = saleBalanceDueCents(total, received, creditAppliedCentsFromMetadata(record.metadata));
  const due = Math.min(balanceDue, nonNegativeCents(record.linkedDueCents ?? balanceDue));
  const owedCents = settled ? 0 : due;
  return { owedCents, partPaid: owedCents > 0 && owedCents < total, receivedCents: received + balanceDue - due };
}
