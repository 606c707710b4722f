// How a return or a void says by which ways its money went back.
import { nonNegativeCents, wholeCents } from '../../money.ts';
import { asRecord, asRecords, firstNumber, isRecord, sumBy } from '../../values.ts';
import type { wordGroup } from '../word-group.ts';
import type { MoneyRoute } from './payment-methods.ts';

/** Money that no provider sends back. It waits until a person decides how the customer is paid. */
export const UNDECIDED = 'finance_review';

/**
 * What a customer may take in place of the cash that goods had brought, and whether it needs a customer whom the shop
 * knows. `through`: how the shop owes or sends that money, for the cash itself stays in the drawer. What is owed on paper
 * lies on the `account` too.
 */
export const IN_PLACE_OF_CASH = {
  store_credit: { through: 'account', needsCustomer: true },
} as const satisfies Record<string, { through: Exclude<MoneyRoute, 'drawer'>; needsCustomer: boolean }>;

export type InPlaceOfCash = keyof typeof IN_PLACE_OF_CASH;

export const WAYS_IN_PLACE = Object.keys(IN_PLACE_OF_CASH) as InPlaceOfCash[];

export const isInPlaceOfCash = (way: unknown): way is InPlaceOfCash => Object.hasOwn(IN_PLACE_OF_CASH, String(way));

/** Cents by tender. */
export type Refunds = Partial<Record<string, number>>;

interface Refund {
  payment_method?: unknown;
  total_cents?: unknown;
  /** `refundedBy` where the money went several ways: of 27, 16 to a wallet and 11 to store credit. */
  metadata?: unknown;
}

export function refundsOf({ payment_method, total_cents, metadata }: Refund): Refunds {
  const { refundedBy } = asRecord(metadata);
  return isRecord(refundedBy)
    ? (refundedBy as Refunds)
    : { [String(payment_method ?? 'cash')]: Math.abs(firstNumber(total_cents) ?? 0) };
}

/** What a return took off the customer's debt, for which no money went back. */
export const clearedDebtCents = ({ metadata }: { metadata?: unknown }): number =>
  nonNegativeCents(asRecord(metadata).outstandingReductionCents);

/**
 * The tax in a return, below zero. Its row holds only the part of what was paid out: of goods for 20 that came off a
 * debt, it holds none.
 */
export const returnedTaxCents = (refund: { tax_cents: number; metadata?: unknown }): number =>
  clearedDebtCents(refund) > 0
    ? 0 - sumBy(asRecords(asRecord(refund.metadata).returnedItems), (line) => wholeCents(line.taxCents))
    : refund.tax_cents;

/** SQL over a row of `transactions`, a return: the same, above zero. */
export const returnedTaxSql = (refund: string): string => `iif(
  iif(json_valid(${refund}.metadata), ${refund}.metadata ->> '$.outstandingReductionCents', 0) > 0,
  (SELECT COALESCE(sum(value ->> '$.taxCents'), 0) FROM json_each(${refund}.metadata, '$.returnedItems')),
  abs(${refund}.tax_cents))`;

/** By whichever ways it went back. */
export const inAllCents = (refunds: Refunds): number => sumBy(Object.values(refunds), nonNegativeCents);

/** What left the shop with returns. What went onto the customer's account, a void of the sale takes back there. */
export const paidOutCents = (refunds: readonly Refunds[]): number =>
  sumBy(refunds, ({ store_credit: _, ...paid }) => inAllCents(paid));

type Ways = Pick<ReturnType<typeof wordGroup>, 'includes' | 'list'>;

export const refundedCents = (refund: Refund, ways: Pick<Ways, 'includes'>): number =>
  sumBy(Object.entries(refundsOf(refund)), ([way, cents]) => (ways.includes(way) ? nonNegativeCents(cents) : 0));
