import type { PastSale, SoldLine } from './past-sales.ts';
import type { PastVisit } from './seed-field.ts';

export interface PastMoment {
  daysAgo: number;
  hour: number;
}

/** From a place of the business, or from a supplier. */
export interface PastDelivery extends PastMoment {
  from?: string;
  supplier?: string;
  to: string;
  lines: SoldLine[];
}

export interface PastReturn extends PastMoment {
  key: string;
  sale: PastSale;
  line: SoldLine;
}

/** Of the whole sale, or of half of it. */
export interface PastPayment extends PastMoment {
  sale: PastSale;
  type: 'payment' | 'mobile_money';
  isHalf?: boolean;
  visit?: string;
}

/** What the demo business did besides the few sales that tests count on. */
export interface Trade {
  days: number;
  sales: PastSale[];
  returns: PastReturn[];
  payments: PastPayment[];
  deliveries: PastDelivery[];
  visits: (PastVisit & PastMoment)[];
}

export const NO_TRADE: Trade = { days: 0, sales: [], returns: [], payments: [], deliveries: [], visits: [] };
