import type { LocalDb } from '#db/types.ts';
// Takes the money that a ticket still owes, by whichever way its tender needs.
import { attempt } from '#lib/attempt.ts';
import { formatCurrency } from '#lib/money.ts';
import { readBalance } from '#lib/trade/money/account-balance.ts';
import { CLEARS_LATER, PAID_LATER } from '#lib/trade/money/payment-methods.ts';
import { UserError } from '#lib/user-error.ts';
import { buildCollectWrite, type CollectTender } from '#services/customers/collecting/collect-rules.ts';
import { getCustomerById } from '#services/customers/customer-list.ts';
import type { CreditTransaction } from '#services/customers/types.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import type { AllocationLine } from '#services/sales/allocations/lines.ts';
import { getOutstandingSalePaymentCents, readOpenOrder } from '#services/sales/allocations/open-orders.ts';
import { isMarketplaceChannel } from '#services/sales/fulfillment/delivery/handover.ts';
import {
  type AskedSum,
  applyServerCashSettlementLocally,
  saleNeedsCashMethodSwitch,
  settleAskedPayment,
  settleInCash,
  settleOutstandingSalePayment,
} from '#services/sales/fulfillment/settlement.ts';
import { methodLabel } from '#services/sales/payments/policy/methods.ts';
import type { ChequeInput } from '#services/sales/payments/types.ts';
import type { OrderTicket } from './tickets.ts';

interface TicketPayment {
  tender: CollectTender;
  amountCents: number;
  notes: string;
  paymentRef?: string;
  cartSessionId?: string;
  cheque?: ChequeInput;
  allocationLines?: AllocationLine[];
  recordedBy: string | null;
  /** Where the customer was asked for all that the order owes. */
  sums?: AskedSum;
}

interface Collected {
  message: string;
  creditTransaction: CreditTransaction | null;
}

/** What a cheque is to pay is not asked for again. */
export const collectableCents = ({ dueCents, awaitingCents }: OrderTicket): number => dueCents - awaitingCents;

/**
 * Whoever brings the goods takes the cash on delivery. What a marketplace buyer pays online is the marketplace's to
 * take.
 */
export const canCollect = (ticket: OrderTicket): boolean =>
  collectableCents(ticket) > 0 &&
  !(ticket.isOutsideBook && ticket.paymentMethod !== 'cod') &&
  (!isMarketplaceChannel(ticket.saleChannel) || PAID_LATER.includes(ticket.paymentMethod));

/** What the customer owes in all. Null where the ticket's money does not go on their account. */
export async function accountDueCents(
  { id, customerId, paymentMethod }: OrderTicket,
  db?: LocalDb,
): Promise<number | null> {
  const isBooked = (await readOpenOrder(id, db)).isOnAccount && paymentMethod !== 'cod';
  if (!customerId || !(isBooked || paymentMethod === 'on_account')) return null;
  return readBalance((await getCustomerById(customerId, db))?.credit_balance_cents).dueCents;
}

/** Only the cloud records the cash of a marketplace order. */
const isSettledByCloud = ({ saleChannel, paymentMethod }: OrderTicket): boolean =>
  saleNeedsCashMethodSwitch(paymentMethod) || (isMarketplaceChannel(saleChannel) && paymentMethod === 'cod');

async function switchToCash(ticket: OrderTicket, payment: TicketPayment): Promise<Collected> {
  const { amountCents, notes, paymentRef, cartSessionId, sums } = payment;
  const owedCents = await getOutstandingSalePaymentCents(ticket.id);
  if (!sums && amountCents < owedCents)
    throw new UserError('Enter the full outstanding amount to confirm this payment.');
  const { id, storeId } = ticket;
  const askedCents = sums?.askedCents ?? owedCents;
  const { visitId } = await settleInCash(id, { storeId, askedCents, notes, paymentRef, cartSessionId });
  // The cloud has the cash. Told of a failure, the cashier would ask for it again.
  await attempt('[OrderReportScreen] Cash settlement not mirrored', () =>
    applyServerCashSettlementLocally(id, { notes, visitId }),
  );
  requestSync();
  return { message: 'Paid in cash — payment method changed to Cash', creditTransaction: null };
}

/** Answers what to tell the user, and throws what they must read. */
export async function collectTicketPayment(
  ticket: OrderTicket,
  payment: TicketPayment,
  currency: string,
): Promise<Collected> {
  const { tender, amountCents, notes, cheque, allocationLines, recordedBy, sums } = payment;
  // A sale that the till closed keeps its tender: what it still owes stands on the customer's account.
  if (tender === 'cash' && !ticket.buyerPaid && isSettledByCloud(ticket)) return switchToCash(ticket, payment);

  const { type, chequeDetails } = buildCollectWrite({ ...cheque, tender, amountCents, chequeEnabled: true });
  const settlement = {
    saleId: ticket.id,
    storeId: ticket.storeId,
    notes,
    allocationLines,
    recordedBy,
    collectType: type,
    chequeDetails: chequeDetails ?? undefined,
  };
  const result = await (sums
    ? settleAskedPayment({ ...settlement, ...sums })
    : settleOutstandingSalePayment({ ...settlement, amountCents }));
  requestSync();
  const told = (message: string) => ({ message, creditTransaction: result.creditTransaction });
  if (CLEARS_LATER.includes(type)) return told(`${methodLabel(type)} recorded — Due unchanged until it clears`);
  if (result.fullySettled)
    return told(result.creditPaymentRecorded ? 'Payment recorded — customer Due updated' : 'Payment confirmed');
  const amount = formatCurrency(result.amountCents, currency);
  return told(`Recorded ${amount} on the customer account. Sale stays unpaid until the rest is collected.`);
}
