// How the rows of a customer's account read.
import { formatAmount, plainAmount } from '#lib/money.ts';
import { DAY_MS, nowMs, parseTimeMs } from '#lib/time.ts';
import { isCausedBy } from '#lib/trade/money/ledger-cause.ts';
import { CARD_PAYMENT_NOTES } from '#lib/trade/money/ledger-notes.ts';
import { chequeStatus, creditRowBalanceAmount } from '#lib/trade/money/ledger-rows.ts';
import { CLEARS_LATER, PAYMENT_ENTRIES, type PaymentEntry } from '#lib/trade/money/payment-methods.ts';
import { dotted, firstText, statusWord } from '#lib/values.ts';
import { clearingLabel } from '../cheques/details.ts';
import type { CreditTransaction } from '../types.ts';

type Text = string | null | undefined;

/**
 * Also sets the order of the payment filters below, since their ids and labels are spread from
 * these entries. The Record type demands a label for each PaymentEntry, so a new one does not
 * compile without it.
 */
const PAYMENT_LABELS: Record<PaymentEntry, string> = { payment: 'Received', mobile_money: 'MoMo', cheque: 'Cheque' };

/**
 * Apart from "all", an id is compared with a row's type as it stands, so it has to match the
 * stored word. The labels on the rows come from here too, and through them the text that a search
 * looks in.
 */
export const CREDIT_LEDGER_FILTERS = [
  { id: 'all', label: 'All' },
  { id: 'debit', label: 'Due' },
  ...Object.entries(PAYMENT_LABELS).map(([id, label]) => ({ id, label })),
  { id: 'credit', label: 'Store credit' },
  { id: 'adjustment', label: 'Adjustment' },
];

export const LEGACY_PAYMENT_ORDER_TRACKING_LABEL =
  'Payment before debt tracking — account balance unchanged; split not stored.';

/**
 * Has to stay without the g flag: with it, exec and test would remember their last position
 * between calls and miss ids.
 */
const UUID = /[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}/i;

/** A payment's key looks like a sale's id, but is neither a sale nor anything to read. */
const readableNotes = (notes: Text): string =>
  (notes ?? '').replace(/(?:^\s*added_to_credit|(?:pay_key|use_credit):\S*)(?: · )?/gi, '').trim();

/**
 * A type that has no filter reads as itself. A cheque reads "Cheque", followed by its clearing
 * label in lower case where there is one.
 */
export function getCreditTypeLabel(type: string, chequeDetails?: unknown): string {
  const label = CREDIT_LEDGER_FILTERS.find(({ id }) => id === type)?.label ?? type;
  const status = CLEARS_LATER.includes(type) ? chequeStatus(chequeDetails) : null;
  return dotted(label, clearingLabel(status)?.toLowerCase());
}

type NotedEntry = Pick<CreditTransaction, 'transaction_id' | 'notes'> &
  Partial<Pick<CreditTransaction, 'type' | 'tender' | 'cause' | 'request_key'>>;

/** The notes on a mobile money payment name its own key. */
export function resolveCreditOrderId({ transaction_id, notes, request_key }: NotedEntry): string | null {
  const named = UUID.exec(readableNotes(notes))?.[0];
  // The row's own transaction_id goes before an id found in the notes.
  return firstText(transaction_id, named === request_key ? null : named);
}

/** What other tills and the cloud know a row by, as a customer would say it. */
const PLAIN_WORDS = new Map<Text, string>([
  ['Void: Revert debit increase', 'Sale voided, no longer owed'],
  ['Void: Revert debt payment', 'Sale voided, what it had paid off is owed again'],
  ['Void: Restore store credit', 'Sale voided, store credit given back'],
  ['Void: Revert store credit of a return', 'Sale voided, store credit of its return taken back'],
]);

/**
 * Takes the order's id out of the text and closes the gap: "Paid for <id> today" becomes "Paid for
 * today". Only the first mention is removed.
 */
export function formatCreditNotes(notes: Text, orderId: Text): string | null {
  const text = readableNotes(notes);
  if (/^On account sale\s/.test(text) && UUID.test(text)) return 'On account sale';
  return firstText(orderId && text.includes(orderId) ? text.replace(orderId, '').replace(/\s+/g, ' ') : text);
}

export function entryNotes(row: NotedEntry): string | null {
  // When the notes name the payment's own key, no order is resolved, so the key itself is passed
  // on to be cut out of the text.
  const notes = formatCreditNotes(row.notes, resolveCreditOrderId(row) ?? row.request_key);
  // Looked up after the cleaning, since the map is keyed by the bare phrase. The same words on a
  // row with another cause stay as they were typed.
  return (isCausedBy(row, 'sale_voided') && PLAIN_WORDS.get(notes)) || notes;
}

const WAYS_PAID = new Map<Text, string>([
  ['cash', 'Paid in cash'],
  ['card', CARD_PAYMENT_NOTES],
]);

/** "Received" may be cash or card, and people type either word beside it. */
export function entryDetails(row: NotedEntry): string | null {
  const way = row.type === 'payment' ? WAYS_PAID.get(row.tender) : null;
  // The Set drops notes that repeat the way of paying word for word, as on a card payment whose
  // notes are CARD_PAYMENT_NOTES.
  return dotted(...new Set([way, entryNotes(row)])) || null;
}

export const accountHistoryFieldMark = (row: Pick<CreditTransaction, 'visit_id'>): string | null =>
  firstText(row.visit_id) && 'Field';

export function ledgerAmountTone(row: CreditTransaction): 'increase' | 'decrease' | 'neutral' {
  // The sign comes from the row's effect on the balance, not from amount_cents, so a row that
  // leaves the balance alone is neutral whatever its amount.
  const effect = creditRowBalanceAmount(row);
  if (effect === 0) return 'neutral';
  return effect > 0 ? 'increase' : 'decrease';
}

function searchTextOf(row: CreditTransaction): string {
  // The sign is dropped, so a search finds an amount whichever way it went. Raw cents are included
  // as well: 1250 is found by "1250".
  const [cents, orderId] = [Math.abs(row.amount_cents), resolveCreditOrderId(row)];
  const words = [getCreditTypeLabel(row.type, row.cheque_details), accountHistoryFieldMark(row), entryDetails(row)];
  const amounts = [formatAmount(cents), plainAmount(cents), cents];
  return [...words, ...amounts, row.created_at, orderId, row.visit_id].join(' ').toLowerCase();
}

export function filterCreditTransactions<Entry extends CreditTransaction>(
  rows: readonly Entry[],
  { filter, query }: { filter: string; query?: string },
): Entry[] {
  const text = statusWord(query);
  return rows.filter((row) => (filter === 'all' || filter === row.type) && (!text || searchTextOf(row).includes(text)));
}

/** Counted back from today's balance, so that the top row always agrees with it. Rows come newest first. */
export function withBalancesAfter<Entry extends CreditTransaction>(rows: readonly Entry[], balanceCents: number) {
  // With a balance of 500 and effects of +200 and then -100, the rows get 500 and 300, and 400 is
  // what stood before both. Filter afterwards: a row left out earlier would shift the balances of
  // the older ones.
  let balance = balanceCents;
  return rows.map((row) => {
    const balanceAfterCents = balance;
    balance -= creditRowBalanceAmount(row);
    return { ...row, balanceAfterCents };
  });
}

export const isTrackedCollectCreditType = (type: Text): boolean => PAYMENT_ENTRIES.includes(type);

/** The shares of a payment that another till has just taken follow a little later. */
const mayHaveSharesToCome = (createdAt: Text): boolean => nowMs() - (parseTimeMs(createdAt) ?? 0) < DAY_MS;

/**
 * A creation time that cannot be read counts as 1970, which is long past the day of waiting, so it
 * does not hold the label back.
 */
export const showLegacyPaymentTrackingLabel = (payment: {
  paymentType: Text;
  hasAllocationRows: boolean;
  requestKey: Text;
  createdAt?: Text;
}) =>
  !mayHaveSharesToCome(payment.createdAt) &&
  isTrackedCollectCreditType(payment.paymentType) &&
  !payment.hasAllocationRows &&
  !payment.requestKey;

/**
 * The cheque matters only for a reversed line; a status other than pending or reversed adds
 * nothing.
 */
export function allocationLineStatusSuffix(lineStatus: Text, cheque: Text): string {
  if (statusWord(lineStatus) === 'pending') return ' (pending)';
  if (statusWord(lineStatus) !== 'reversed') return '';
  return statusWord(cheque) === 'bounced'
    ? ' (cheque bounced, reversed)'
    : ' (reversed, not applied, kept as account credit)';
}
