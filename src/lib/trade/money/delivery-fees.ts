// What customers have paid the shop for deliveries. A fee is part of no total and no payment, so each time that one comes in
// is noted by itself: whoever took it has that money until it is counted, or paid to a courier.

import { nonNegativeCents, wholeCents } from '../../money.ts';
import { asRecord, asRecords, firstText, sumBy } from '../../values.ts';

interface Fee {
  shipping_cents: number | null;
  delivery_payment_status: string | null;
}

interface FeeTaken {
  /** Below zero, it went back. */
  cents: number;
  /** Not known of what came in before anybody noted it. */
  at: string | null;
  by: string | null;
}

export const feesTaken = (details: unknown): FeeTaken[] =>
  asRecords(asRecord(details).feesTaken).map(({ cents, at, by }) => ({
    cents: wholeCents(cents),
    at: firstText(at),
    by: firstText(by),
  }));

/** What came in of a fee that has been raised since stays. One that the shop does not collect after all went back. */
function collectedCents({ shipping_cents, delivery_payment_status: status }: Fee, knownCents: number): number {
  if (status === 'unpaid') return knownCents;
  return status === 'collected' ? nonNegativeCents(shipping_cents) : 0;
}

/**
 * What an order's details have to say besides, once its fee has changed. `paidCents`: what a device that had not heard of the
 * fee as it now stands was paid for the delivery in all.
 */
export function feesTakenSince(
  details: unknown,
  before: Fee,
  after: Fee,
  now: Omit<FeeTaken, 'cents'>,
  paidCents: number | null = null,
): { feesTaken?: FeeTaken[] } {
  const isSame =
    before.shipping_cents === after.shipping_cents && before.delivery_payment_status === after.delivery_payment_status;
  if (isSame && paidCents === null) return {};
  const noted = feesTaken(details);
  const known = noted.length > 0 ? noted : [{ cents: collectedCents(before, 0), at: null, by: null }];
  const knownCents = sumBy(known, ({ cents }) => cents);
  const cents =
    paidCents === null ? collectedCents(after, knownCents) - knownCents : Math.max(0, paidCents - knownCents);
  return { feesTaken: [...known, { ...now, cents }].filter((fee) => fee.cents !== 0) };
}
