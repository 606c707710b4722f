// Cash that two tills handed back for the same thing, or were paid for it. It stays an open case of the transaction until a person closes it.
import { formatCurrency } from '#lib/money.ts';
import { parseTimeMs, toIso } from '#lib/time.ts';
import { paidTwiceOf, withPaidTwiceClosed } from '#lib/trade/money/paid-twice.ts';
import { IN_CASH } from '#lib/trade/money/payment-methods.ts';
import { refundedCents } from '#lib/trade/money/refunds.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import { asRecord, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { displayName, leadersOf } from '../members/members.ts';
import { saleNumber } from '../messages/sale-number.ts';
import { tellOf } from '../messages/send.ts';

interface Again {
  at: unknown;
  cents: number;
  /** No other row tells the drawers of this cash. */
  apart?: true;
  /** Another packer found goods that it was for. */
  packed?: true;
  packedBy?: string | null;
  /** It came off the customer's account. */
  onAccount?: true;
  /** Somebody has paid it who owed nothing any more, on that visit if on one. */
  byCustomer?: true;
  /** Through the shop's card terminal. */
  byCard?: true;
  visit_id?: string | null;
  /** Else whoever says so just now. */
  by?: string | null;
}

/** Cash, a credit and what a customer has paid are cases of their own. */
const KINDS = ['packed', 'onAccount', 'byCustomer', 'byCard'] as const;

/** What comes again changes nothing. Of two of a kind that are said to have come at one moment the larger counts. */
export function notePaidTwice(cloud: Cloud, id: string, { at, by = cloud.workerId, ...paid }: Again): void {
  let time = parseTimeMs(at);
  const metadata = asRecord(cloud.db.get('transactions', id)?.metadata);
  const cases = asRecord(metadata.paidTwice);
  const isOther = (known: JsonRecord) => KINDS.some((kind) => Boolean(known[kind]) !== Boolean(paid[kind]));
  while (time !== null && toIso(time) in cases && isOther(asRecord(cases[toIso(time)]))) time += 1;
  if (time === null || paid.cents <= Number(asRecord(cases[toIso(time)]).cents ?? 0)) return;
  save(cloud, 'transactions', {
    id,
    metadata: { ...metadata, paidTwice: { ...cases, [toIso(time)]: { ...paid, by } } },
  });
}

/** So much of what wallets have paid for the sale was not due: somebody must send it back. Answers how much there was. */
export function flagCharges(cloud: Cloud, sale_id: string, cents: number): number {
  let left = cents;
  for (const { id, amount_cents, over_cents } of cloud.db.where('charges', { sale_id, status: 'success' })) {
    const over = Math.min(left, amount_cents - over_cents);
    if (over > 0) save(cloud, 'charges', { id, flagged: true, over_cents: over_cents + over });
    left -= over;
  }
  return cents - left;
}

/** The money is gone for good, and its case no longer asks for it. Somebody else may have closed that on a manager's till. */
function tellOfWrittenOff(cloud: Cloud, before: Row<'transactions'>, after: Row<'transactions'>): void {
  const store = cloud.db.get('stores', before.store_id);
  const open = paidTwiceOf(before).flatMap(({ at, closed }) => (closed ? [] : at));
  for (const { at, cents, byCustomer, by, closed } of paidTwiceOf(after)) {
    if (!store || closed?.how !== 'written_off' || !open.includes(at)) continue;
    const deed = {
      store_id: store.id,
      by: cloud.userId,
      type: 'written_off',
      subject: `Cash written off by ${displayName(cloud, cloud.userId)}`,
      body: 'Two tills had paid out this cash, or been paid it, for one and the same thing. It is now said to be gone, or never to have come in. Please see whether that is right.',
      at: cloud.nowIso(),
      line: `${formatCurrency(cents, store.currency_code)} of sale ${saleNumber(cloud, before.payment_ref ?? before.id)}, ${byCustomer ? 'paid by the customer' : `handed out by ${displayName(cloud, by ?? before.cashier_id)}`}`,
    };
    tellOf(cloud, deed, leadersOf(cloud, store.id));
  }
}

function saveClosed(cloud: Cloud, { id, metadata }: Row<'transactions'>, closing: unknown): Row<'transactions'> {
  const known = asRecord(metadata);
  const paidTwice = withPaidTwiceClosed(known.paidTwice, closing);
  return save(cloud, 'transactions', { id, metadata: { ...known, paidTwice } }, { touch: true });
}

export function closePaidTwice(cloud: Cloud, before: Row<'transactions'>, closing: unknown): void {
  if (asRecord(before.metadata).paidTwice) tellOfWrittenOff(cloud, before, saveClosed(cloud, before, closing));
}

/**
 * Call as an order is called off by somebody who knew that `knownCents` had gone back: what was paid for goods that a colleague had packed
 * is among the money that its customer has back now, so nobody asks for it. Cash that no refund tells of is none of that. What had gone
 * back by another way is left out of any void.
 */
export function endCasesOfPacked(cloud: Cloud, saleId: string, knownCents = Infinity): void {
  for (const id of [saleId, shortRefundIdForSale(saleId)]) {
    const row = cloud.db.get('transactions', id);
    const inCash = refundedCents(row ?? {}, IN_CASH);
    const ended = paidTwiceOf(row ?? {}).filter(
      ({ packed, apart, onAccount, closed, cents }) =>
        packed && !apart && !closed && (onAccount || Math.min(cents, inCash) <= knownCents),
    );
    if (!row || ended.length === 0) continue;
    const closing = { closedAt: cloud.nowIso(), end: 'written_off' };
    saveClosed(cloud, row, Object.fromEntries(ended.map(({ at }) => [at, closing])));
  }
}
