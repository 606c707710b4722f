// What is still owed on an order, counting the customer's payments that are linked to it.
import { nonNegativeCents } from '#lib/money.ts';
import { loadSaleLinkedLedgerBySale } from '../allocations/linked-ledger.ts';
import { paymentFollowUpDueCents } from '../allocations/ticket-due.ts';
import { creditAppliedCentsFromMetadata, PART_PAID_MONEY_LABEL, saleBalanceDueCents } from '../part-paid.ts';
import type { SalesRecord } from './types.ts';

export type WithLinkedDue<T extends SalesRecord = SalesRecord> = T & { linkedDueCents?: number };

const readsUnpaid = ({ moneyStatusLabel }: SalesRecord): boolean => ['Unpaid', 'On account'].includes(moneyStatusLabel);

const suppliedCents = (record: SalesRecord): number =>
  nonNegativeCents(record.totalCents - (record.shortSupplyGoodsCents ?? 0));

export async function withLinkedPaymentMoney<T extends SalesRecord>(
  records: readonly T[],
): Promise<WithLinkedDue<T>[]> {
  const ledgers = await loadSaleLinkedLedgerBySale(records.filter(readsUnpaid).map(({ id }) => id));
  return records.map((record) => {
    if (!readsUnpaid(record)) return record;
    const paid = {
      amountPaidCents: record.amountReceivedCents,
      creditAppliedCents: creditAppliedCentsFromMetadata(record.metadata),
    };
    const linkedDueCents = paymentFollowUpDueCents({ ...record, ...paid }, ledgers);
    const isPartPaid = linkedDueCents > 0 && linkedDueCents < suppliedCents(record);
    return {
      ...record,
      linkedDueCents,
      moneyStatusLabel: isPartPaid ? PART_PAID_MONEY_LABEL : record.moneyStatusLabel,
    };
  });
}

export function orderMoneyFigures(record: WithLinkedDue, { settled }: { settled: boolean }) {
  const total = suppliedCents(record);
  const received = nonNegativeCents(record.amountReceivedCents);
  const balanceDue = saleBalanceDueCents(total, received, creditAppliedCentsFromMetadata(record.metadata));
  const due = Math.min(balanceDue, nonNegativeCents(record.linkedDueCents ?? balanceDue));
  const owedCents = settled ? 0 : due;
  return { owedCents, partPaid: owedCents > 0 && owedCents < total, receivedCents: received + balanceDue - due };
}
