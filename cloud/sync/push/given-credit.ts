// Store credit is money that the shop owes. Tills give it with a return, a void, or a refund that somebody has decided
// about, and no screen gives it otherwise. Whoever may do all that could give a friend any sum by a row of its own.
import { formatCurrency } from '#lib/money.ts';
import { isCausedBy } from '#lib/trade/money/ledger-cause.ts';
import { decidedRefundCreditId, returnCreditTakenBackId } from '#lib/trade/money/ledger-ids.ts';
import { isDebit } from '#lib/trade/money/ledger-rows.ts';
import { undoingOf } from '#lib/trade/money/undoing.ts';
import { clamp, sumBy } from '#lib/values.ts';
import type { Cloud } from '../../core/cloud.ts';
import { timeHere } from '../../core/device-clock.ts';
import {
  confirmCardPayments,
  cutCents,
  entriesNaming,
  entryOf,
  type LedgerRow,
  rowsOfVoid,
} from '../../customers/ledger.ts';
import { displayName, leadersOf } from '../../members/members.ts';
import { type Gathered, gather } from '../../messages/gathered.ts';
import { tellOf } from '../../messages/send.ts';
import { ROWS_COME_WITHIN_MS } from '../../sales/awaited-rows.ts';
import { ROUNDING_CENTS } from '../../sales/lines.ts';
import { clearedByReturns, creditGivenBy, isReturn } from '../../sales/returns.ts';
import { moneyOf } from '../../sales/sale-state.ts';
import { saleVoidedBy } from '../../sales/voided-account.ts';
import type { AuthoredOperation } from './operation.ts';

/**
 * The shop's own card terminal tells nobody here what it has taken. What it is said to have paid of an order beyond what
 * that one came to is store credit.
 */
function paidByCardTwice(cloud: Cloud, { id, amount_cents, transaction_id }: LedgerRow): number {
  const sale = cloud.db.get('sales', transaction_id);
  const all = cloud.db.where('payment_allocations', { credit_transaction_id: id });
  const shares = all.filter(({ status }) => status === 'applied');
  const unshared = 0 - amount_cents - sumBy(shares, (share) => share.amount_cents);
  // With a share it pays no more of the sale that it names.
  const beyond = Math.max(
    sale ? moneyOf(cloud, sale.id).received - sale.total_cents : 0,
    sale && all.length === 0 ? 0 : unshared,
  );
  const paidIds = sale ? [sale.id] : shares.map(({ sale_id }) => sale_id);
  return clamp(beyond - sumBy(paidIds, (saleId) => cutCents(cloud, saleId)), 0, 0 - amount_cents);
}

/** What the sale has left on this account, or spent there. */
const chargedCents = (cloud: Cloud, saleId: string, customerId: string | null): number =>
  sumBy(entriesNaming(cloud, saleId), (row) => (row.customer_id === customerId && isDebit(row) ? row.amount_cents : 0));

/** How much a return, a void or a decision gives by this row. */
function explainedCents(cloud: Cloud, row: LedgerRow): number {
  const { id, transaction_id } = row;
  const sale = cloud.db.get('transactions', transaction_id);
  if (!sale) {
    const voided = saleVoidedBy(cloud, row);
    const ofVoid = voided ? rowsOfVoid(cloud, voided) : [];
    if (!voided || !ofVoid.some((each) => each.id === id)) return 0;
    // What these rows give too much is taken back here, but for voids of earlier tills.
    if (undoingOf(voided) === 'void') return Infinity;
    const givenBefore = ofVoid.filter((each) => each.id !== id && each.amount_cents < 0);
    return chargedCents(cloud, voided.id, row.customer_id) + sumBy(givenBefore, ({ amount_cents }) => amount_cents);
  }
  if (isReturn(sale) || id === decidedRefundCreditId(sale.id)) return creditGivenBy(sale, id);
  if (row.cause !== 'goods_returned') return 0;
  const named = entriesNaming(cloud, sale.id).filter(({ customer_id }) => customer_id === row.customer_id);
  const charged = chargedCents(cloud, sale.id, row.customer_id);
  const earlier = named.filter(
    (other) => other.id !== id && isCausedBy(other, 'goods_returned') && other.amount_cents < 0,
  );
  return Math.min(charged, clearedByReturns(cloud, sale.id)) + sumBy(earlier, ({ amount_cents }) => amount_cents);
}

/** Of a return that was refused, its till takes the credit back. */
function unexplainedCents(cloud: Cloud, row: LedgerRow): number {
  if (row.tender === 'card') return paidByCardTwice(cloud, row);
  const { transaction_id, store_id } = row;
  const undone =
    transaction_id &&
    entryOf(cloud, { id: returnCreditTakenBackId(transaction_id), store_id, transaction_id, type: 'debit' });
  const given = 0 - row.amount_cents - (undone ? undone.amount_cents : 0);
  return given <= explainedCents(cloud, row) + ROUNDING_CENTS ? 0 : given;
}

/** Call with a new row that gives store credit, or takes off a debt, without any money that came in. */
export function awaitReason({ cloud, worker, madeAt, clockAheadMs }: AuthoredOperation, row: LedgerRow): void {
  if (unexplainedCents(cloud, row) === 0) return;
  const { id: record_id, store_id } = row;
  const news = { kind: 'given_credit', record_id, store_id, user_id: worker.userId, about: record_id };
  gather(cloud, { ...news, at: timeHere(cloud, madeAt, clockAheadMs) }, ROWS_COME_WITHIN_MS);
}

/** Call with an order of which a till has told what the shop's card terminal, or a payment, has paid. */
export function noteCardPayments(authored: AuthoredOperation, saleId: string): void {
  for (const payment of confirmCardPayments(authored.cloud, saleId)) awaitReason(authored, payment);
}

/** Each waits for its own reason, and so comes alone. */
export function tellOfGivenCredit(cloud: Cloud, { store, by, news: [given] }: Gathered): void {
  const row = cloud.db.get('credit_transactions', given?.record_id);
  const cents = row && !row.deleted_at ? unexplainedCents(cloud, row) : 0;
  if (!given || !row || cents === 0) return;
  const name = displayName(cloud, by);
  const customer = cloud.db.get('customers', row.customer_id)?.name ?? 'a customer';
  const amount = formatCurrency(cents, store.currency_code);
  const words =
    row.tender === 'card'
      ? {
          subject: `A card payment that no order took, says ${name}`,
          body: `${name} says that the shop's card terminal has taken this, though it was paid already, or not owed any more. The customer may have paid at two tills that had not heard of each other, and has it as store credit now. Please see whether the terminal's slip shows it.`,
          line: `${amount} from ${customer}, as a card payment that no order took`,
        }
      : {
          subject: `Store credit given by ${name}`,
          body: `${name} has given this to customers, as store credit or off what they owe. It is not explained by goods that came back or a sale that was voided. Please see whether it is right.`,
          line: `${amount} to ${customer}`,
        };
  const deed = { ...words, store_id: store.id, by, type: 'given_credit', at: given.at };
  // No page gives any without a reason, so this may be somebody else's work at a leader's till.
  tellOf(cloud, deed, leadersOf(cloud, store.id));
}
