// A sale as the rules of returns read it, from a record or a row, and whether it may take a return at all.
import { wholeCents } from '#lib/money.ts';
import { PAYMENT_STATUS_WORDS } from '#lib/trade/money/payment-status.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { HANDED_OVER } from '#lib/trade/orders/fulfillment-stage.ts';
import { wordGroup } from '#lib/trade/word-group.ts';
import { asRecords, firstNumber, firstText, isRecord, snakeCase, statusWord } from '#lib/values.ts';
import type { ReturnCode } from './codes.ts';

/**
 * Looks a field up by its camelCase name and then in snake_case, so records and database rows can
 * be read alike. A null under the first name also falls through to the second. A value that is no
 * record yields undefined for any name.
 */
function fieldsOf(value: unknown) {
  const record = isRecord(value) ? value : {};
  return (name: string) => record[name] ?? record[snakeCase(name)];
}

export function normalizeSaleLine(value: unknown) {
  const field = fieldsOf(value);
  const quantity = firstNumber(field('quantity')) ?? 0;
  const selectedQuantity = firstNumber(field('selectedQuantity')) ?? quantity;
  // `||` and not `??`, so a factor of 0 becomes 1 as well and cannot wipe out the base quantity.
  // Without a stated base quantity, 2 selected at a factor of 12 make 24.
  const conversionFactor = firstNumber(field('conversionFactor')) || 1;
  return {
    id: String(field('id') ?? ''),
    productId: firstText(field('productId')),
    productName: String(field('productName') ?? ''),
    quantity,
    selectedQuantity,
    conversionFactor,
    baseQuantity: firstNumber(field('baseQuantity') ?? selectedQuantity * conversionFactor) ?? 0,
    selectedUomId: firstText(field('selectedUomId')),
    selectedUomName: firstText(field('selectedUomName')),
    selectedUomAbbreviation: firstText(field('selectedUomAbbreviation')),
    unitPriceCents: wholeCents(field('unitPriceCents')),
    subtotalCents: wholeCents(field('subtotalCents')),
    taxCents: wholeCents(field('taxCents')),
    discountCents: wholeCents(field('discountCents')),
    isFractional: Boolean(field('isFractional')),
    minSellQuantity: firstNumber(field('minSellQuantity')),
  };
}

export type SaleLine = ReturnType<typeof normalizeSaleLine>;

/**
 * A sale without a paid or received amount counts as paid in full, while a stated 0 is kept as 0.
 * The result uses the same names that are read here, so a snapshot can be passed in again.
 */
export function normalizeSaleSnapshot(value: unknown) {
  const field = fieldsOf(value);
  return {
    id: String(field('id') ?? ''),
    paymentStatus: firstText(field('paymentStatus')),
    buyerPaymentStatus: firstText(field('buyerPaymentStatus')),
    buyerPaid: Boolean(field('buyerPaid')),
    fulfillmentStatus: firstText(field('fulfillmentStatus')),
    paymentMethod: firstText(field('paymentMethod')),
    customerId: firstText(field('customerId')),
    totalCents: wholeCents(field('totalCents')),
    amountPaidCents: wholeCents(field('amountPaidCents') ?? field('amountReceivedCents') ?? field('totalCents')),
    taxCents: wholeCents(field('taxCents')),
    discountCents: wholeCents(field('discountCents')),
    storeFundsStatus: firstText(field('storeFundsStatus')),
    escrowStatus: firstText(field('escrowStatus')),
    payoutStatus: firstText(field('payoutStatus')),
    lines: asRecords(field('lines') ?? field('items')).map(normalizeSaleLine),
  };
}

export type SaleSnapshot = ReturnType<typeof normalizeSaleSnapshot>;

/**
 * A partly refunded or partly paid sale still counts as paid, since it can have goods left to
 * return.
 */
const PAID = [...PAYMENT_STATUS_WORDS.completed, ...PAYMENT_STATUS_WORDS.partially_refunded, 'partially_paid'];
const RETURNABLE = wordGroup(...HANDED_OVER.words, 'takeaway', 'take_now', 'take-now');

interface ReturnEligibility {
  eligible: boolean;
  code: ReturnCode;
  message: string;
}

const refuse = (code: ReturnCode, message: string): ReturnEligibility => ({ eligible: false, code, message });

/**
 * The order of the checks decides which reason is given. A voided or fully refunded sale is named
 * as such before its stage is looked at. With `requireLines` off, a sale can be judged without its
 * lines.
 */
export function evaluateReturnEligibility(value: unknown, { requireLines = true } = {}): ReturnEligibility {
  const sale = normalizeSaleSnapshot(value);
  if (!sale.id) return refuse('SALE_NOT_FOUND', 'Original sale not found');
  const payment = statusWord(sale.buyerPaymentStatus, sale.paymentStatus);
  const stage = statusWord(sale.fulfillmentStatus);
  if (CALLED_OFF.includes(payment)) return refuse('SALE_VOIDED', 'Cannot return items from a voided sale');
  if (payment === 'refunded') return refuse('SALE_FULLY_REFUNDED', 'This sale has already been fully returned');
  const isPaid = sale.buyerPaid || PAID.includes(payment);
  // A known stage must be one in which the goods have left the shop. Without a stage, payment has
  // to stand in for it. A delivered but unpaid sale therefore passes here and is refused by the
  // next check, with the message about payment.
  if (stage ? !RETURNABLE.includes(stage) : !isPaid)
    return refuse('SALE_INELIGIBLE_FULFILLMENT', 'Only completed take-now sales and delivered sales can be returned');
  if (!isPaid) return refuse('SALE_INELIGIBLE_FULFILLMENT', 'Only paid completed sales can be returned');
  if (requireLines && sale.lines.length === 0) return refuse('NO_ITEMS', 'Sale has no returnable lines');
  return { eligible: true, code: 'eligible', message: '' };
}
