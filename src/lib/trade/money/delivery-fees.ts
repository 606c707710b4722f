// What customers have paid the shop for deliveries. A fee is part of no total and no payment, so each time that one comes in
// is noted by itself: whoever took it has that money until it is counted, or paid to a courier.

import { nonNegativeCents, wholeCents } from '../../money.ts';
import { asRecord, asRecords, clamp, firstText, sumBy } from '../../values.ts';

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
  const cents = nonNegativeCents(shipping_cents);
  if (status === 'unpaid') return Math.min(knownCents, cents);
  return status === 'collected' ? cents : 0;
}

/** What a device says of it that may not have heard of the fee as it stands. */
export interface SaidFee {
  /** What has changed hands there lies between these. */
  least?: number;
  most?: number;
  /** What was paid for the delivery in all, as far as the device knew. */
  inAllCents?: number | null;
}

/** What came in with a change of the fee, and in all. Below zero, it went back. Null where nothing has changed. */
export function feeChange(
  details: unknown,
  before: Fee,
  after: Fee,
  now: Omit<FeeTaken, 'cents'>,
  { least = -Infinity, most = Infinity, inAllCents = null }: SaidFee = {},
): { cents: number; inAllCents: number; feesTaken: FeeTaken[] } | null {
  const noted = feesTaken(details);
  const known = noted.length > 0 ? noted : [{ cents: collectedCents(before, 0), at: null, by: null }];
  const knownCents = sumBy(known, ({ cents }) => cents);
  const cents = clamp((inAllCents ?? collectedCents(after, knownCents)) - knownCents, least, most);
  const isSame =
    before.shipping_cents === after.shipping_cents && before.delivery_payment_status === after.delivery_payment_status;
  if (isSame && (inAllCents === null || cents === 0)) return null;
  return {
    cents,
    inAllCents: knownCents + cents,
    feesTaken: [...known, { ...now, cents }].filter((fee) => fee.cents !== 0),
  };
}
