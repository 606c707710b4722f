// Money that a till sends back through its provider. What that can't do waits until a person decides.
import { nonNegativeCents } from '#lib/money.ts';
import { BY_PROVIDER, HELD_IN_ESCROW, IN_CASH } from '#lib/trade/money/payment-methods.ts';
import {
  inAllCents,
  isInPlaceOfCash,
  type Refunds,
  refundedCents,
  refundsOf,
  UNDECIDED,
} from '#lib/trade/money/refunds.ts';
import { asRecord, clamp, firstText, type JsonRecord, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { omit, pick } from '../core/input.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { isWalletMoneyPaidOut } from '../payments/holds.ts';
import { broughtCents, isSentLater, mostCash, refundsWithin } from './fitting-refund.ts';
import { isExchange, returnedSaleId, returnsOf } from './returns.ts';
import { returnedCents } from './sale-money.ts';

const REFUND_KEYS = ['refundedBy', 'refundMethod', 'refundStatus', 'decidedRefund'];

/** Earlier tills take what the shop's own card terminal has paid on an account for a provider's, who would have to send it back. */
const isOfTerminal = ({ db }: Cloud, sale_id: string | null, way: string): boolean =>
  way === 'card' && db.get('sales', sale_id)?.payment_method !== way && !db.find('charges', { sale_id, method: way });

/** The till may not have heard of the payout. */
function isOutOfReach(cloud: Cloud, saleId: string | null, way: string): boolean {
  if (!BY_PROVIDER.includes(way)) return false;
  if (isOfTerminal(cloud, saleId, way)) return true;
  return !cloud.settings.provider_refunds || (HELD_IN_ESCROW.includes(way) && isWalletMoneyPaidOut(cloud, saleId));
}

/** The marketplace has the buyer's money until the goods are delivered, and sends it back. No drawer ever held it. */
function isWithMarketplace(cloud: Cloud, saleId: string | null): boolean {
  const { origin_platform, store_funds_status } = cloud.db.get('sales', saleId) ?? {};
  return origin_platform === 'marketplace' && store_funds_status === 'in_escrow';
}

function wayBack(cloud: Cloud, saleId: string | null, asked: string): string {
  const isOfShop = IN_CASH.includes(asked) || isInPlaceOfCash(asked);
  const way = isOfShop && isWithMarketplace(cloud, saleId) ? 'mobile_money' : asked;
  return isOutOfReach(cloud, saleId, way) ? UNDECIDED : way;
}

/** Null where all goes back as its till says. */
function otherRefunds(cloud: Cloud, saleId: string | null, refund: JsonRecord): Record<string, number> | null {
  const asked = Object.entries(refundsOf(refund));
  const refunds = asked.map(([way, cents = 0]) => ({ way: wayBack(cloud, saleId, way), cents }));
  if (!refunds.some(({ way, cents }, index) => way !== asked[index]?.[0] && cents > 0)) return null;
  const sums: Record<string, number> = {};
  for (const { way, cents } of refunds) sums[way] = (sums[way] ?? 0) + cents;
  return sums;
}

/** Somebody has yet to decide how its customer gets it. */
export const isWaiting = (refund: JsonRecord): boolean => (refundsOf(refund)[UNDECIDED] ?? 0) > 0;

const decisionOf = (transaction: JsonRecord | undefined): JsonRecord =>
  asRecord(asRecord(transaction?.metadata).decidedRefund);

/** Somebody has decided how the customer gets money that waited here. */
export const isDecision = (refund: JsonRecord, sent: JsonRecord): boolean =>
  isWaiting(refund) && firstText(decisionOf(sent).at) !== null;

/**
 * Another till's decision stands, and this one has paid the customer too. Store credit from both is one entry on the
 * account.
 */
export const isDecidedTwice = (known: JsonRecord, sent: JsonRecord): boolean => {
  const [first, second] = [decisionOf(known), decisionOf(sent)];
  const isOneEntry = first.way === 'store_credit' && second.way === first.way;
  return Boolean(first.at && second.at && first.at !== second.at) && !isOneEntry;
};

/** The money that waited, as the decision says. It is about no other. */
function asDecided(waiting: JsonRecord, sent: JsonRecord) {
  const { [UNDECIDED]: cents = 0, ...others } = refundsOf(waiting);
  const { at, way: sentWay, keptCents } = decisionOf(sent);
  const way = sentWay === 'store_credit' ? sentWay : 'cash';
  return {
    refundMethod: way,
    refundedBy: { ...others, [way]: (others[way] ?? 0) + cents },
    decidedRefund: { at, way, cents, ...(keptCents !== undefined && { keptCents }) },
  };
}

/** The same goods go out again: whoever gives money as well has taken goods back, and says so. */
function asExchange(sent: JsonRecord): JsonRecord {
  const details = omit(asRecord(sent.metadata), ['refundedBy', 'decidedRefund', 'outstandingReductionCents']);
  const amounts = { subtotal_cents: 0, tax_cents: 0, total_cents: 0, total_amount_cents: 0 };
  const metadata = { ...details, type: 'return', refundMethod: 'replacement' };
  return { ...sent, ...amounts, payment_method: 'replacement', metadata };
}

/** What somebody has decided before the return was sent is a part of what that has given. */
function withFittingDecision(refund: JsonRecord): JsonRecord {
  const { decidedRefund, ...metadata } = asRecord(refund.metadata);
  const { way, cents, ...decision } = asRecord(decidedRefund);
  const decidedCents = Math.min(nonNegativeCents(cents), nonNegativeCents(refundsOf(refund)[String(way)]));
  const decided = decidedCents > 0 && { decidedRefund: { ...decision, way, cents: decidedCents } };
  return decidedRefund ? { ...refund, metadata: { ...metadata, ...decided } } : refund;
}

/** What was sent, with its refund as it is to be recorded. */
export function withRefund(cloud: Cloud, before: Row<'transactions'> | undefined, sent: JsonRecord): JsonRecord {
  const metadata = asRecord(sent.metadata);
  if (before && !isDecision(before, sent)) {
    const kept = { ...omit(metadata, REFUND_KEYS), ...pick(asRecord(before.metadata), REFUND_KEYS) };
    return { ...sent, payment_method: before.payment_method, metadata: kept };
  }
  if (!before && isExchange(sent)) return asExchange(sent);
  // Somebody may have decided before its till sent the return at all.
  if (before || isDecision(sent, sent)) {
    const decided = asDecided(before ?? sent, sent);
    return { ...sent, payment_method: decided.refundMethod, metadata: { ...metadata, ...decided } };
  }
  const refundedBy = otherRefunds(cloud, returnedSaleId(sent), sent);
  if (!refundedBy) return withFittingDecision(sent);
  const way = isWaiting({ metadata: { refundedBy } }) ? UNDECIDED : 'mobile_money';
  const refundStatus = way === UNDECIDED ? way : 'completed';
  const details = { ...metadata, refundedBy, refundMethod: way, refundStatus };
  return withFittingDecision({ ...sent, payment_method: way, metadata: details });
}

/** Nobody hands back more cash than the customer has ever handed over, with what they had left on their account. */
function mostCashOf({ total_cents, metadata }: JsonRecord): number {
  const { amountReceivedCents, changeDueCents } = asRecord(metadata);
  return Math.max(
    nonNegativeCents(total_cents),
    nonNegativeCents(amountReceivedCents) - nonNegativeCents(changeDueCents),
  );
}

/**
 * The cash of a second void, by a till that had not heard of the first. What both have kept of it for spent store credit
 * is one payment, the first one's.
 */
export function cashPaidAgain(cloud: Cloud, known: Row<'transactions'>, again: JsonRecord): number {
  const hasKept = nonNegativeCents(asRecord(asRecord(known.metadata).void).keptCents) > 0;
  const paid = refundedCents({ metadata: again }, IN_CASH) - (hasKept ? nonNegativeCents(again.keptCents) : 0);
  return clamp(paid, 0, Math.min(mostCashOf(known), broughtCents(cloud, known.id, {})));
}

/** Of what returns have paid back, that which the till of a void knew of. */
export const heardRefundCents = (noted: JsonRecord, returnedCents: number): number =>
  Math.min(returnedCents, nonNegativeCents(noted.refundedCents));

/**
 * What a provider sends back, or somebody has yet to decide about, goes from here, where all is known that went back before.
 * Only the cash of a till that had not heard of that is out twice.
 */
function notSentBefore(cloud: Cloud, saleId: string, refunds: Refunds): Refunds {
  const { later = [], now = [] } = Object.groupBy(Object.entries(refunds), ([way]) =>
    isSentLater(way) ? 'later' : 'now',
  );
  const gone = returnedCents(cloud, saleId) + sumBy(now, ([, cents]) => nonNegativeCents(cents));
  const left = Math.max(0, broughtCents(cloud, saleId, refunds) - gone);
  return { ...Object.fromEntries(now), ...refundsWithin(Object.fromEntries(later), left) };
}

const cashOf = (refundedBy: Refunds): number => refundedCents({ metadata: { refundedBy } }, IN_CASH);

/** Of a void, the money is in its metadata. */
export function withVoidRefund(cloud: Cloud, before: Row<'transactions'> | undefined, sent: JsonRecord): JsonRecord {
  const { void: sentVoid, decidedRefund: _, ...metadata } = asRecord(sent.metadata);
  const [given, known] = [asRecord(sentVoid), asRecord(asRecord(before?.metadata).void)];
  if (before && known.at && isDecision({ metadata: known }, sent)) {
    const { refundedBy, decidedRefund } = asDecided({ metadata: known }, sent);
    return { ...sent, metadata: { ...metadata, void: { ...known, refundedBy }, decidedRefund } };
  }
  if (!given.at) return { ...sent, metadata };
  if (before && known.at) {
    // Another till has voided it too, without knowing of this void, and handed the cash back once more.
    const again = known.at !== given.at && {
      paidAgain: { ...asRecord(known.paidAgain), [String(given.at)]: cashPaidAgain(cloud, before, given) },
    };
    return { ...sent, metadata: { ...metadata, void: { ...known, ...again } } };
  }
  const asked = refundsOf({ metadata: given });
  // Of what returns had paid back by then, its till has paid back nothing. What it had not heard of is out twice.
  const heard = before ? heardRefundCents(given, returnedCents(cloud, before.id)) : 0;
  const most = before ? broughtCents(cloud, before.id, asked) - heard : mostCashOf(sent);
  const handedBack = given.refundedBy ? refundsWithin(asked, most, mostCash(cloud, String(sent.id))) : undefined;
  const paid = handedBack && before ? notSentBefore(cloud, before.id, handedBack) : handedBack;
  const refundedBy = otherRefunds(cloud, firstText(sent.id), { metadata: { ...given, refundedBy: paid } }) ?? paid;
  const aheadCents = handedBack ? cashOf(asked) - cashOf(handedBack) : 0;
  const notSent = handedBack && paid ? inAllCents(handedBack) - inAllCents(paid) : 0;
  const refundedCents = notSent > 0 && { refundedCents: nonNegativeCents(given.refundedCents) + notSent };
  const noted = { ...given, refundedBy, ...refundedCents, ...(aheadCents > 0 && { aheadCents }) };
  return { ...sent, metadata: { ...metadata, void: noted } };
}

/** Its void has handed back change that was left on the account, and only now is it known that there was any. */
export function letChangeGoBack(cloud: Cloud, { transaction_id, amount_cents }: Row<'credit_transactions'>): void {
  const sale = cloud.db.get('transactions', transaction_id);
  const { aheadCents, ...noted } = asRecord(asRecord(sale?.metadata).void);
  const cents = Math.min(nonNegativeCents(aheadCents), nonNegativeCents(-amount_cents));
  if (!sale || cents === 0) return;
  const { cash = 0, ...others } = refundsOf({ metadata: noted });
  const refundedBy = { ...others, cash: cash + cents };
  const after = { ...noted, refundedBy, aheadCents: nonNegativeCents(aheadCents) - cents };
  save(cloud, 'transactions', { id: sale.id, metadata: { ...asRecord(sale.metadata), void: after } }, { touch: true });
}

const THROUGH_PROVIDER = `SELECT sum(cents) FROM money_movements
  WHERE sale_id = ? AND place = 'provider' AND kind IN ('sale', 'refund', 'void')`;

/**
 * What has gone back, or is to, of the money that a provider brought for the sale without paying any of it: it came when
 * nothing was owed any more.
 */
export function sentBackCents(cloud: Cloud, saleId: string | null): number {
  const sale = cloud.db.get('sales', saleId);
  if (!sale) return 0;
  const refunds = returnsOf(cloud, sale.id);
  const voided = cloud.db.get('transactions', sale.id);
  const given = [...refunds, { metadata: asRecord(voided?.metadata).void }];
  const decided = [...refunds, voided].map(decisionOf).filter(({ way }) => IN_CASH.includes(way));
  const shares = cloud.db
    .where('payment_allocations', { sale_id: sale.id, status: 'applied', deleted_at: null })
    .filter((share) => BY_PROVIDER.includes(cloud.db.get('credit_transactions', share.credit_transaction_id)?.tender));
  return (
    sumBy(given, (refund) => refundsOf(refund)[UNDECIDED] ?? 0) +
    sumBy(decided, ({ cents }) => nonNegativeCents(cents)) -
    sumBy(shares, (share) => share.amount_cents) -
    cloud.db.number(THROUGH_PROVIDER, sale.id)
  );
}
