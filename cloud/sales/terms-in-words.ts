// What whoever has sold something may be asked about later: who has its money or owes it, and who got it for less. Where a
// colleague sends that in their name, they read it beside the amount.

import { formatCurrency, nonNegativeCents } from '#lib/money.ts';
import { CLEARS_LATER, IN_CASH, isPaymentMethod, METHOD_NAMES } from '#lib/trade/money/payment-methods.ts';
import { belowPublicCents } from '#lib/trade/money/product-prices.ts';
import { clearedDebtCents, isInPlaceOfCash, refundedCents } from '#lib/trade/money/refunds.ts';
import { tenderAtTill } from '#lib/trade/money/tender-at-till.ts';
import { asRecord, isFlagOn, sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { isOnVisit } from '../field/awaited-visits.ts';
import { accountHolderOf } from './account-debts.ts';
import { linesOf, MOST_ROUNDED_CENTS } from './lines.ts';
import { isReturn } from './returns.ts';

type Transaction = Row<'transactions'>;
type Share = [cents: number, way: string | null];

/** Cash in the drawer goes without saying. */
export function wayInWords(
  cloud: Cloud,
  method: string | null,
  row: Pick<Transaction, 'id' | 'visit_id'>,
): string | null {
  if (IN_CASH.includes(method)) return isOnVisit(cloud, row) ? 'taken on a visit' : null;
  return isPaymentMethod(method) ? `paid by ${METHOD_NAMES[method].toLowerCase()}` : null;
}

function waysPaid(cloud: Cloud, sale: Transaction): Share[] {
  const { payment_method: method, total_cents } = sale;
  const details = asRecord(sale.metadata);
  const { creditCents, moneyCents } = tenderAtTill(sale);
  const leftCents = total_cents - creditCents - moneyCents;
  const byTerminalCents = Math.min(nonNegativeCents(details.card_paid_cents), leftCents);
  const isToClear = CLEARS_LATER.includes(method);
  const isOnAccount = method === 'on_account' || isFlagOn(details.isPartial);
  const unpaid = isOnAccount ? 'on account' : 'not paid';
  return [
    [creditCents, 'paid from store credit'],
    [moneyCents, wayInWords(cloud, isToClear ? 'cash' : method, sale)],
    [byTerminalCents, wayInWords(cloud, 'card', sale)],
    [leftCents - byTerminalCents, isToClear ? wayInWords(cloud, method, sale) : unpaid],
  ];
}

const waysBack = (refund: Transaction): Share[] => [
  [refundedCents(refund, { includes: isInPlaceOfCash }), 'as store credit'],
  [clearedDebtCents(refund), 'off the debt'],
];

/** Whatever that was called: a discount, a coupon, an agreed price, or one that nobody has agreed to. */
function belowUsualCents(cloud: Cloud, { id, total_cents }: Transaction): number {
  const usual = sumBy(linesOf(cloud, id), (line) => {
    const noted = cloud.db.get('unapproved_prices', line.id);
    const charged = noted && !noted.is_old ? noted.charged_cents * line.quantity : 0;
    return Math.max(line.subtotal_cents + belowPublicCents(line), charged);
  });
  return Math.max(cloud.db.get('sales', id)?.discount_cents ?? 0, Math.round(usual) - total_cents);
}

/** Begins with a comma, if there is anything to say. A sale that was refused has no lines here. */
export function termsInWords(cloud: Cloud, store: Row<'stores'>, sale: Transaction): string {
  const inWords = (cents: number) => formatCurrency(cents, store.currency_code);
  const customer = accountHolderOf(cloud, { ...sale, store_id: store.id });
  const isBack = isReturn(sale);
  const ways = (isBack ? waysBack(sale) : waysPaid(cloud, sale)).flatMap(([cents, way]) => {
    if (cents <= 0 || !way) return [];
    return cents === Math.abs(sale.total_cents) ? way : `${inWords(cents)} ${way}`;
  });
  const isHere = cloud.db.get('transactions', sale.id)?.store_id === store.id;
  const less = isHere && !isBack ? belowUsualCents(cloud, sale) : 0;
  const terms = [
    ...(customer ? [`for ${customer.name}`] : []),
    ...ways,
    ...(less > MOST_ROUNDED_CENTS ? [`${inWords(less)} below the usual price`] : []),
  ];
  return terms.map((term) => `, ${term}`).join('');
}
