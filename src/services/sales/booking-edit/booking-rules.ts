// Who may change a booked order, and what a change comes to before it is saved.

import { nonNegativeCents } from '#lib/money.ts';
import { moneyBack, offAccountCents, type SaleMoney } from '#lib/trade/money/money-back.ts';
import { PAID_BACK } from '#lib/trade/money/payment-status.ts';
import { calculateCartTax, proportionalReturnTax } from '#lib/trade/money/tax.ts';
import type { ResolvedTaxConfig } from '#lib/trade/money/tax-config.ts';
import { whyNotChanged } from '#lib/trade/orders/booking-changes.ts';
import { asRecord, firstText, parseJson, sumBy } from '#lib/values.ts';
import { isSalesRepJob } from '#services/auth/permissions/jobs.ts';
import { readDeliveryFieldsFromSource } from '../delivery-fields.ts';
import { isNamedCustomerOf } from '../fulfillment/orders/cancel-eligibility.ts';
import { partOffDebt } from '../money-back/words.ts';
import type { SalesRecord } from '../records/types.ts';

type Text = string | null | undefined;

/**
 * The checks run from cheap to detailed: who asks, whose order it is, then the channel, the
 * delivery mode and what whyNotChanged says of the order's state. Its null means that nothing
 * stands in the way.
 */
export function isEditablePosOrder(
  order: SalesRecord | null,
  userId: Text,
  jobRole: Text,
  canUpdate: boolean,
): boolean {
  if (!order || !userId || !jobRole || !canUpdate) return false;
  // A sales rep gets orders that hang on a visit and that they rang up themselves; every other job
  // gets orders without a visit. A rep's order is therefore closed to a manager here, whatever
  // canUpdate says.
  const isTheirs = isSalesRepJob(jobRole) ? !!order.visitId && order.cashierId === userId : !order.visitId;
  return (
    isTheirs &&
    order.saleChannel === 'pos' &&
    readDeliveryFieldsFromSource(order.metadata).fulfillment_mode === 'deliver_later' &&
    whyNotChanged({
      stage: order.fulfillmentStatus,
      isCalledOff: order.paymentStatus === 'cancelled',
      isPicked: nonNegativeCents(order.shortSupplyGoodsCents) > 0,
      isPaidBack: PAID_BACK.includes(order.paymentStatus),
      hasAccount: isNamedCustomerOf(order),
    }) === null
  );
}

/** Prices hold their tax. `fixedCents` is what the total has besides its lines: a delivery fee, less a coupon. */
export function computeRepBookingEditTotals(order: {
  lines: readonly { quantity: number; unitPriceCents: number; taxExempt?: boolean }[];
  taxConfig: Pick<ResolvedTaxConfig, 'taxEnabled' | 'taxRate' | 'components'> | null;
  fixedCents: number;
}) {
  // A quantity that is NaN, infinite, zero or negative drops its line from the gross and from the
  // tax alike, so a half-typed field does not spoil the totals.
  const lines = order.lines.filter(({ quantity }) => Number.isFinite(quantity) && quantity > 0);
  // Each line is rounded before the sum: 1.5 at 333 is 499.5 and counts as 500, so two such lines
  // make 1000 and not 999.
  const gross = sumBy(lines, (line) => Math.round(line.quantity * line.unitPriceCents));
  const items = lines.map((line) => ({ ...line, priceCents: line.unitPriceCents }));
  const tax = order.taxConfig;
  const lineTax = tax ? calculateCartTax(items, tax.taxRate, tax.taxEnabled, tax.components) : 0;
  // A coupon larger than the goods stops at zero: 500 gross with fixedCents of -800 gives 0.
  const totalCents = Math.max(0, gross + order.fixedCents);
  // lineTax was worked out on the lines alone, whereas totalCents also holds the fee or the
  // coupon, so both sums are handed over along with it.
  const { taxCents } = proportionalReturnTax(null, lineTax, totalCents, gross);
  // The subtotal leaves fixedCents out. With 11000 gross, 1000 tax and a fee of 500 it is 10000,
  // while the total is 11500.
  return { subtotalCents: gross - taxCents, taxCents, totalCents };
}

interface BookingMove {
  kind: 'debt' | 'credit';
  cents: number;
  text: string;
}

export function bookingEditMoneyPreview(edit: {
  money: SaleMoney | null;
  previousTotalCents: number;
  nextTotalCents: number;
  customerName: Text;
  formatMoney(cents: number): string;
}): BookingMove | null {
  const { money, formatMoney } = edit;
  // Positive when the order gets dearer. From 5000 to 4200 it is -800, which the credit branch
  // turns round and hands to moneyBack as 800.
  const rise = edit.nextTotalCents - edit.previousTotalCents;
  const name = firstText(edit.customerName) ?? 'the customer';
  // An order on which nothing was paid or charged yet costs its new total.
  if (!money || offAccountCents(money, moneyBack(money, 'edit')) === 0) return null;
  if (rise > 0)
    return {
      kind: 'debt',
      cents: rise,
      text: `${formatMoney(rise)} will be added to ${name}'s outstanding balance`,
    };
  const { owed, store_credit } = moneyBack(money, 'edit', -rise);
  const texts = [
    store_credit > 0 && `${formatMoney(store_credit)} will go to ${name}'s store credit`,
    partOffDebt(store_credit, money.otherDebtCents, formatMoney),
    money.isOnAccount && owed > 0 && `${formatMoney(owed)} will come off ${name}'s outstanding balance`,
  ].filter(Boolean);
  // The sentences are joined with a full stop between them and none at the end. A change that
  // moves nothing gives null, as an untouched account does.
  return texts.length > 0 ? { kind: 'credit', cents: store_credit + owed, text: texts.join('. ') } : null;
}

interface SavedMove {
  to_debt_cents: number;
  /** All that came off the account, also where it was owed. */
  to_store_credit_cents: number;
}

/** `money` is the order's before the change. */
export function bookingSavedMessage(saved: SavedMove, money: SaleMoney | null, formatMoney: (cents: number) => string) {
  const { to_debt_cents: debt, to_store_credit_cents: lowered } = saved;
  // The cloud reports one sum for all that came off, so moneyBack splits it into debt and store
  // credit. Without the order's money the whole sum is told as store credit.
  const { owed, store_credit } = money ? moneyBack(money, 'edit', lowered) : { owed: 0, store_credit: lowered };
  const paysDebt = partOffDebt(store_credit, money?.otherDebtCents, formatMoney);
  const moved = [
    debt > 0 && `${formatMoney(debt)} added to the customer's outstanding balance.`,
    store_credit > 0 && `${formatMoney(store_credit)} went to the customer's store credit.`,
    paysDebt && `${paysDebt}.`,
    owed > 0 && `${formatMoney(owed)} came off the customer's outstanding balance.`,
  ].filter(Boolean);
  return moved.length > 0 ? ['Order updated.', ...moved].join(' ') : 'Order updated';
}

/** The cloud refuses as "CODE: sentence", sometimes inside JSON. */
export function plainBookingEditText(raw: string): string {
  const text = raw.trim();
  // Text that opens like JSON is unpacked, error before message, and what it holds goes through
  // here again, so a code inside the JSON is taken off too. JSON with neither field comes back as
  // it is.
  if (/^[{[]/.test(text)) {
    const { error, message } = asRecord(parseJson(text));
    const inner = firstText(error, message);
    return inner ? plainBookingEditText(inner) : text;
  }
  // A code has at least four characters and a separator behind it: "ORDER_LOCKED: Try later"
  // becomes "Try later", while "The order" stays. If nothing is left after the code, the whole
  // text is kept.
  return text.replace(/^[A-Z][A-Z0-9_]{3,}\b[:\s-]+/, '') || text;
}

export function bookingEditErrorMessage(failure: unknown, fallback = 'Could not update this order.'): string {
  const { payload, message } = asRecord(failure);
  // What the reply's payload says goes before the message of the error that carried it. With none
  // of the three, the empty text makes way for the fallback.
  const said = firstText(asRecord(payload).error, asRecord(payload).message, message);
  return plainBookingEditText(said ?? '') || fallback;
}
