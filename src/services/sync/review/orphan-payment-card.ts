// What the person who decides on an unlinked payment is told.
import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import type { TableName } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { formatDayOfMonth } from '#lib/calendar/index.ts';
import { formatCurrency, knownCurrency } from '#lib/money.ts';
import { parseTimeMs, toIso } from '#lib/time.ts';
import { personName } from '#lib/trade/people/person-name.ts';
import { firstNumber, firstText, type JsonRecord } from '#lib/values.ts';
import {
  ALLOCATION_DECIDER_NEEDED_MESSAGE,
  ORPHAN_PAYMENT_CHOICES,
  type OrphanPaymentChoice,
  recordedChoice,
} from './orphan-payment.ts';

/**
 * Gathers what is known about a payment that could not be linked to its order and words it as a
 * card with choices. lookUpOrphanPayment reads the local rows into these details, and
 * orphanPaymentCard turns them into text without touching the database. Facts that are not found
 * become null, and the wording falls back to general phrases. The last stored error decides
 * whether the card asks for a fresh choice or for the confirmation of one already recorded.
 */
export interface OrphanPaymentDetails {
  customerName: string | null;
  amountCents: number;
  currency: string;
  paidAt: string | null;
  collectorName: string | null;
  orderLabel: string | null;
  balanceIncludesPayment: boolean;
  needsDecider: boolean;
  pendingChoice: OrphanPaymentChoice | null;
}

const LOOKUP_FAILED = '[syncService] Orphan payment look-up failed';

/**
 * Keeps only the first ten characters of the ISO text, the calendar day. A time that cannot be
 * parsed gives null, and the card then leaves the date out.
 */
function shortDate(time: string | null | undefined): string | null {
  const ms = parseTimeMs(time);
  return ms === null ? null : formatDayOfMonth(toIso(ms).slice(0, 10));
}

/**
 * Prefers the receipt number, then the date with the total if there is one, and gives null when
 * neither is known. A total alone is not enough to name an order.
 */
export function describeOrderForCard(order: {
  receiptNumber?: string | null;
  placedAt?: string | null;
  totalCents?: number | null;
  currency: string;
}): string | null {
  const number = firstText(order.receiptNumber);
  // The pattern also matches an empty start, so both 1042 and #1042 become #1042.
  if (number) return number.replace(/^#?/, '#');
  const date = shortDate(order.placedAt);
  if (!date) return null;
  // Tests the type and not the truth of the value, so a total of 0 is still shown.
  const amount = typeof order.totalCents === 'number' ? ` for ${formatCurrency(order.totalCents, order.currency)}` : '';
  return `the order of ${date}${amount}`;
}

/**
 * Uses the first id that holds text, so the order of ids is an order of preference. With none, it
 * gives null without a query.
 */
async function find<T extends TableName>(table: T, ids: unknown[], db?: LocalDb) {
  const id = firstText(...ids);
  return id ? attempt(LOOKUP_FAILED, () => getRow(table, id, db)) : null;
}

/**
 * Takes the latest receipt that is not deleted. A null saleId matches no row, since in SQL nothing
 * equals NULL.
 */
const findReceipt = (saleId: string | null, db?: LocalDb) =>
  attempt(LOOKUP_FAILED, () =>
    withLocalDb(
      (db) =>
        db.first<{ receipt_number: string }>(
          'SELECT receipt_number FROM receipts WHERE transaction_id = ? AND deleted_at IS NULL ORDER BY generated_at DESC',
          [saleId],
        ),
      db,
    ),
  );

export async function lookUpOrphanPayment(
  payload: JsonRecord,
  lastError: string | null,
  db?: LocalDb,
): Promise<OrphanPaymentDetails> {
  const [customer, entry, sale, store, receipt] = await Promise.all([
    find('customers', [payload.customer_id], db),
    find('credit_transactions', [payload.credit_transaction_id], db),
    find('sales', [payload.sale_id], db),
    find('stores', [payload.tenant_id, payload.store_id], db),
    findReceipt(firstText(payload.sale_id), db),
  ]);
  // Has to wait for the look-ups above, because the person recorded on the ledger entry goes
  // before the one named in the payload.
  const collector = await find('users', [entry?.recorded_by, payload.recorded_by], db);
  const currency = knownCurrency(store?.currency_code);
  // Compares the whole message, so the constant serves as a signal as well as a text: an error
  // stored with other wording would not count.
  const needsDecider = lastError === ALLOCATION_DECIDER_NEEDED_MESSAGE;
  // The amount is rounded and never negative: 1250.6 becomes 1251, while -500 or a missing amount
  // becomes 0. The balance counts as including the payment only if its ledger entry was found.
  return {
    customerName: firstText(customer?.name),
    amountCents: Math.max(0, Math.round(firstNumber(payload.amount_cents) ?? 0)),
    currency,
    paidAt: firstText(entry?.created_at, payload.created_at),
    collectorName: personName(collector),
    orderLabel: describeOrderForCard({
      receiptNumber: receipt?.receipt_number,
      placedAt: firstText(sale?.placed_at, sale?.created_at),
      totalCents: sale?.total_cents,
      currency,
    }),
    balanceIncludesPayment: Boolean(entry),
    needsDecider,
    pendingChoice: needsDecider ? recordedChoice(payload) : null,
  };
}

export function orphanPaymentCard(details: OrphanPaymentDetails) {
  const customerName = firstText(details.customerName);
  const name = customerName ?? 'A customer';
  const firstName = customerName?.split(/\s+/)[0];
  const amount = formatCurrency(details.amountCents, details.currency);
  const date = shortDate(details.paidAt);
  // Set only when a decider is needed and a choice was recorded. If the choice is missing, the
  // card offers the full list again.
  const toConfirm = details.needsDecider ? details.pendingChoice : null;
  const when = date ? ` on ${date}` : '';
  const byWhom = details.collectorName ? ` (collected by ${details.collectorName})` : '';
  // A label without a receipt number already contains "the order".
  const order = details.orderLabel?.replace(/^(?!the order )/, 'order ') ?? 'the order it was for';
  // Parts that do not apply are false or null here and are filtered out before joining, so they
  // leave no double spaces.
  const sentences = [
    `${name} paid ${amount}${when}${byWhom}.`,
    `We couldn't link it to ${order}.`,
    details.balanceIncludesPayment && `${firstName ? `${firstName}'s` : 'The'} balance is already correct.`,
    toConfirm && ALLOCATION_DECIDER_NEEDED_MESSAGE,
  ];
  // With a choice to confirm, that one is the only choice offered. Otherwise the shared list is
  // copied, so a caller that alters choices does not alter the constant.
  return {
    title: `Payment from ${name} needs a decision`,
    body: sentences.filter(Boolean).join(' '),
    keepAsCredit: {
      label: 'Keep it as credit',
      hint: `${amount} stays on ${firstName ? `${firstName}'s` : 'the'} account. The order stays unpaid until it is paid.`,
      confirmTitle: 'Keep it as credit?',
      confirmBody: `${amount} stays on the customer's account as credit. Their balance does not change.`,
    },
    tryAgain: {
      label: 'Try again',
      hint: 'Send it once more. If it still cannot be linked, it comes back here.',
      confirmTitle: 'Try again?',
      confirmBody: 'We will send it once more now. Nothing changes on the balance.',
    },
    choices: toConfirm ? [toConfirm] : [...ORPHAN_PAYMENT_CHOICES],
    notAllowed: toConfirm ? ALLOCATION_DECIDER_NEEDED_MESSAGE : 'An owner or manager needs to decide this one.',
  };
}
