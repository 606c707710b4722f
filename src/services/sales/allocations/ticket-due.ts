// What is still to be collected on a sale, from its own figures and its linked ledger.
import { nonNegativeCents } from '#lib/money.ts';
import { saleBalanceDueCents } from '../part-paid.ts';
import {
  creditSpentAtTillCents,
  isBookingDebit,
  type LinkedLedgers,
  type LinkedRow,
  linkedLedgerBalanceCentsFromRows,
  missingGoodsCreditCents,
  openChequeCents,
  type SaleLinkedLedger,
} from './linked-ledger.ts';

type Cents = number | null | undefined;

interface TicketMoney {
  totalCents?: Cents;
  amountPaidCents?: Cents;
  creditAppliedCents?: Cents;
  paymentMethod?: string | null;
  storeFundsReceived?: boolean;
}

export interface SaleTicket extends TicketMoney {
  id: string;
}

export function saleTicketGoodsDueCents(
  sale: TicketMoney & {
    linkedCollectedCents?: Cents;
    linkedLedgerRows?: readonly LinkedRow[];
    allocatedOutsideLedgerCents?: Cents;
  },
): number {
  if (sale.storeFundsReceived) return 0;
  const rows = sale.linkedLedgerRows ?? [];
  const spentAtTill = creditSpentAtTillCents(rows);
  // The cloud adds collections to the amount paid, so the two overlap.
  const paid = Math.max(nonNegativeCents(sale.amountPaidCents), nonNegativeCents(sale.linkedCollectedCents));
  const credit = Math.max(nonNegativeCents(sale.creditAppliedCents), spentAtTill);
  const due = saleBalanceDueCents(sale.totalCents, paid, credit);
  if (sale.paymentMethod !== 'on_account') return due;
  const booked = linkedLedgerBalanceCentsFromRows(rows) - spentAtTill;
  const ledgerOpen = booked - nonNegativeCents(sale.allocatedOutsideLedgerCents);
  return Math.min(nonNegativeCents(sale.totalCents), Math.max(0, due - missingGoodsCreditCents(rows), ledgerOpen));
}

export const goodsDueWithLedger = (ticket: TicketMoney, ledger?: SaleLinkedLedger): number =>
  saleTicketGoodsDueCents({
    ...ticket,
    linkedCollectedCents: ledger?.collectedCents,
    linkedLedgerRows: ledger?.rows,
    allocatedOutsideLedgerCents: ledger?.allocatedOutsideLedgerCents,
  });

/** 100, less 30 of store credit at the till and a payment of 40, is 30: also once the cloud has noted that payment. */
export function followUpDueCents(ticket: TicketMoney, ledger?: SaleLinkedLedger): number {
  const settled = nonNegativeCents(ledger?.creditSettledCents);
  const cheques = openChequeCents(ledger);
  if (cheques > 0) return Math.max(0, Math.min(nonNegativeCents(ticket.totalCents), cheques) - settled);

  const rows = ledger?.rows ?? [];
  const credit = Math.max(nonNegativeCents(ticket.creditAppliedCents), settled + creditSpentAtTillCents(rows));
  const credited = { ...ticket, creditAppliedCents: credit };
  if (ticket.paymentMethod === 'on_account') return goodsDueWithLedger(credited, ledger);
  if (!ledger || ticket.paymentMethod !== 'cod' || !rows.some(isBookingDebit)) {
    return saleTicketGoodsDueCents(credited);
  }
  // Once synced, the amount paid holds the shares too: each may come off only once.
  const amountPaidCents = Math.max(nonNegativeCents(ticket.amountPaidCents), ledger.collectedCents + settled);
  const due = saleTicketGoodsDueCents({ ...ticket, amountPaidCents, creditAppliedCents: credit - settled });
  return Math.max(0, due - missingGoodsCreditCents(rows));
}

export const paymentFollowUpDueCents = (ticket: SaleTicket, ledgers: LinkedLedgers): number =>
  followUpDueCents(ticket, ledgers.get(ticket.id));
