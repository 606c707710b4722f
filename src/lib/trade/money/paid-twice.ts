// Two tills without a network may both pay a customer back. The cloud notes the second payment on the transaction that it
// was for, by the time at which it was made, and the case stays open until a person closes it. So it does where customers
// have paid twice, or for an order that was called off.
import { nonNegativeCents } from '../../money.ts';
import { asRecord, firstText, type JsonRecord } from '../../values.ts';

/** The money is back where it belongs, or it stays where it is. */
export type PaidTwiceEnd = 'came_back' | 'written_off';

export interface PaidTwice {
  /** When the cash was handed over. */
  at: string;
  cents: number;
  /** No other row tells of this cash, so that the drawer is reckoned from here. */
  apart: boolean;
  /** It was for missing goods, which another packer found: only people know who is right. */
  packed: boolean;
  /** Who had found them. */
  packedBy: string | null;
  /** It came off the customer's account, and is charged there again if they had the goods. */
  onAccount: boolean;
  /** The customer has paid it, on that visit if on one, and gets it back. */
  byCustomer: boolean;
  /** Through the shop's card terminal, which shows it on its slip. It is given back in cash. Not `apart`, it is what the order says itself. */
  byCard: boolean;
  visit_id: string | null;
  /** Who has handed it out, or taken it. */
  by: string | null;
  closed: { at: string; how: PaidTwiceEnd } | null;
}

export function paidTwiceOf({ metadata }: { metadata?: unknown }): PaidTwice[] {
  return Object.entries(asRecord(asRecord(metadata).paidTwice)).map(([at, entry]) => {
    const { cents, apart, packed, packedBy, onAccount, byCustomer, byCard, visit_id, by, closedAt, end } =
      asRecord(entry);
    const closed = firstText(closedAt);
    return {
      at,
      cents: nonNegativeCents(cents),
      apart: apart === true,
      packed: packed === true,
      packedBy: firstText(packedBy),
      onAccount: onAccount === true,
      byCustomer: byCustomer === true,
      byCard: byCard === true,
      visit_id: firstText(visit_id),
      by: firstText(by),
      closed: closed ? { at: closed, how: end === 'came_back' ? end : 'written_off' } : null,
    };
  });
}

/** `stored` with what `sent` closes. Whoever is first decides, and nobody else adds a case. */
export function withPaidTwiceClosed(stored: unknown, sent: unknown): JsonRecord {
  const closing = asRecord(sent);
  const entries = Object.entries(asRecord(stored)).map(([at, known]) => {
    const { closedAt, end } = asRecord(closing[at]);
    const isOpen = firstText(asRecord(known).closedAt) === null;
    return [at, isOpen && closedAt ? { ...asRecord(known), closedAt, end } : known];
  });
  return Object.fromEntries(entries);
}
