export const BY_STORE_CREDIT = 'store_credit';

interface PaidSale {
  method: string;
  cents: number;
  /** Taken on the shop's card terminal after the sale was booked with another tender. */
  cardCents: number;
  /** Store credit spent on it. */
  creditCents: number;
  /** How many sales it adds up. */
  count?: number;
}

export interface TenderShare {
  method: string;
  cents: number;
  /** The first share carries the ticket. */
  count: number;
}

/** What a sale was paid with. One that store credit has paid alone brought no cash. */
export const tenderOf = ({ method, cents, creditCents }: Pick<PaidSale, 'method' | 'cents' | 'creditCents'>): string =>
  method === 'cash' && cents > 0 && creditCents >= cents ? BY_STORE_CREDIT : method;

/** Under which tenders a sale counts. What of a cash sale was paid by card at the counter goes to the cards. */
export function tenderShares({
  method,
  cents,
  cardCents,
  creditCents,
  count = 1,
}: PaidSale): [TenderShare, ...TenderShare[]] {
  const tender = tenderOf({ method, cents, creditCents });
  const card = tender === 'cash' ? Math.min(cents, cardCents) : 0;
  if (card <= 0) return [{ method: tender, cents, count }];
  if (card === cents) return [{ method: 'card', cents, count }];
  return [
    { method, cents: cents - card, count },
    { method: 'card', cents: card, count: 0 },
  ];
}
