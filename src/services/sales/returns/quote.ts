// What returned goods are worth and where they go. Nothing here writes or throws.

import { allocateCents, nonNegativeCents } from '#lib/money.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { countText } from '#lib/trade/goods/unit-counts.ts';
import { moneyBack, owedAfterwards, refundCents, type SaleMoney, wayOfTender } from '#lib/trade/money/money-back.ts';
import { isInPlaceOfCash } from '#lib/trade/money/refunds.ts';
import { firstNumber, sumBy } from '#lib/values.ts';
import { fromDrawer } from '../money-back/words.ts';
import type { ReturnCode } from './codes.ts';
import { type RefundRequest, resolveRefundTender } from './refund-tender.ts';
import { evaluateReturnEligibility, normalizeSaleSnapshot, type SaleLine, type SaleSnapshot } from './snapshot.ts';

/**
 * Sums of fractions drift: 0.1 + 0.2 comes out just above 0.3, and without this slack the last
 * piece of such a line would be refused.
 */
export const QUANTITY_TOLERANCE = 1e-9;

export type ReturnCondition = 'sellable' | 'damaged' | 'expired';

export interface RequestedReturnItem {
  itemId?: string | null;
  productId?: string | null;
  /** In the unit that was sold. */
  returnQuantity: number;
  condition?: ReturnCondition;
  reasonCode?: string | null;
}

export interface QuoteRequest extends RefundRequest {
  sale: unknown;
  requestedItems?: readonly RequestedReturnItem[];
  /**
   * Keyed by sale line id, in the unit that was sold. A line without an entry counts as never
   * returned.
   */
  priorReturnedByLine?: Readonly<Record<string, number>>;
  alreadyRefundedCents?: number;
  /** What the sale has brought, by each way. Without it the sale's own tender brought all. */
  money?: SaleMoney;
}

/**
 * A factor of zero or less counts as 1, so the base quantity never drops to nothing. 2 units at a
 * factor of 12 make 24.
 */
export const toBaseQuantity = (quantity: number, factor: number): number => quantity * (factor > 0 ? factor : 1);

export const remainingSelectedQty = (selected: number, returned = 0): number =>
  Math.max(0, roundQuantity(selected - returned));

/**
 * The line id wins. A product id serves only when exactly one line carries it, since two lines of
 * the same product may have sold at different prices. An id that matches no line still falls back
 * to the product.
 */
export function findSaleLine(lines: readonly SaleLine[], { itemId, productId }: RequestedReturnItem): SaleLine | null {
  const byId = itemId ? lines.find((line) => line.id === itemId) : undefined;
  const [only, ...others] = productId ? lines.filter((line) => line.productId === productId) : [];
  return byId ?? (only && others.length === 0 ? only : null);
}

/**
 * Any condition but sellable keeps the goods off the shop floor.
 */
export const destinationOf = (condition: string) => (condition === 'sellable' ? 'current_outlet_floor' : 'isolation');

/** `returnedBefore` of the line came back earlier: all its returns together bring what it cost, to the pesewa. */
export function quoteLine(line: SaleLine, returnQuantity: number, item: RequestedReturnItem, returnedBefore = 0) {
  const condition = item.condition ?? 'sellable';
  const upTo = (cents: number, quantity: number) => allocateCents(cents, quantity, line.selectedQuantity);
  // A share is the difference of two running totals, not a rounding of its own. For 100 cents over
  // 3 units the totals are 33, 67 and 100, so the pieces bring 33, 34 and 33; rounded one by one
  // they would bring only 99.
  const share = (cents: number) => upTo(cents, returnedBefore + returnQuantity) - upTo(cents, returnedBefore);
  return {
    itemId: line.id,
    productId: line.productId,
    productName: line.productName,
    returnQuantity,
    baseQuantity: roundQuantity(toBaseQuantity(returnQuantity, line.conversionFactor)),
    conversionFactor: line.conversionFactor,
    selectedUomId: line.selectedUomId,
    selectedUomName: line.selectedUomName,
    selectedUomAbbreviation: line.selectedUomAbbreviation,
    unitPriceCents: line.unitPriceCents,
    refundCents: share(line.subtotalCents),
    taxCents: share(line.taxCents),
    allocatedDiscountCents: share(line.discountCents),
    condition,
    reasonCode: item.reasonCode ?? null,
    restockAction: condition === 'sellable' ? 'restocked' : 'pending',
    destination: destinationOf(condition),
  };
}

export type QuoteLine = ReturnType<typeof quoteLine>;

/**
 * Stands in when the caller gives no `money`. Earlier refunds lower what is left to pay back, but
 * not what was paid against the debt: a sale of 10000 with 6000 paid and 1000 refunded has 5000
 * left and still owes 4000.
 */
function moneyOfSnapshot(sale: SaleSnapshot, refundedCents: number | undefined): SaleMoney {
  const cents = Math.max(0, sale.amountPaidCents - nonNegativeCents(refundedCents));
  return {
    paid: [{ way: wayOfTender(sale.paymentMethod ?? 'cash'), isLater: false, cents }],
    owedCents: Math.max(0, sale.totalCents - sale.amountPaidCents),
    isOnAccount: true,
    beyondCents: 0,
    chequeCents: 0,
  };
}

/**
 * Every outcome goes through `answer`, so a refusal has the same shape as a quote, with no lines
 * and no goods value. The first item that fails ends the whole request; nothing is quoted in part.
 */
export function quoteReturn(request: QuoteRequest) {
  const sale = normalizeSaleSnapshot(request.sale);
  const eligibility = evaluateReturnEligibility(sale);
  // Starts with earlier returns and grows with each item accepted below. `remainingByItem` is
  // worked out before that, so it shows what was returnable ahead of this request.
  const taken = new Map(sale.lines.map(({ id }) => [id, firstNumber(request.priorReturnedByLine?.[id]) ?? 0]));
  const remainingByItem = Object.fromEntries(
    sale.lines.map((line) => [line.id, remainingSelectedQty(line.selectedQuantity, taken.get(line.id))]),
  );
  const money = request.money ?? moneyOfSnapshot(sale, request.alreadyRefundedCents);
  const asked = request.requestedRefundMethod;
  // Only a method that stands in place of cash is passed on; for any other request the cash part
  // stays cash.
  const cashAs = isInPlaceOfCash(asked) ? asked : 'cash';

  function answer(code: ReturnCode, message: string, lines: QuoteLine[] = []) {
    const merchandiseRefundCents = sumBy(lines, (line) => line.refundCents);
    // The goods first clear what is still owed on the sale; only the rest comes back as money. Goods for 40, with 30
    // owed, bring 10.
    const back = moneyBack(money, 'return', merchandiseRefundCents, cashAs);
    // The split is handed over only when the caller gave `money`; otherwise the tender is resolved
    // without one.
    const tender = resolveRefundTender({ ...request, sale, back: request.money && back });
    // The set drops repeats, so a second entry means that the goods go to both places. Without
    // lines the floor is the default.
    const [first = 'current_outlet_floor', second] = new Set(lines.map((line) => line.destination));
    return {
      ok: code === 'eligible',
      code,
      message,
      eligible: eligibility.eligible,
      lines,
      merchandiseRefundCents,
      taxCreditCents: sumBy(lines, (line) => line.taxCents),
      allocatedDiscountCents: sumBy(lines, (line) => line.allocatedDiscountCents),
      outstandingReductionCents: back.owed,
      totalRefundCents: tender.method === 'replacement' ? 0 : refundCents(back),
      remainingPaidCents: sumBy(money.paid, (part) => part.cents),
      remainingByItem,
      destination: second ? 'split' : first,
      tender,
      back,
      otherDebtCents: money.otherDebtCents,
      cashFrom: fromDrawer(money),
      owesCents: owedAfterwards(money, back),
    };
  }

  if (!eligibility.eligible) return answer(eligibility.code, eligibility.message);
  if (!request.requestedItems?.length) return answer('NO_ITEMS', 'Return items are required');
  const lines: QuoteLine[] = [];
  for (const item of request.requestedItems) {
    // A quantity that can't be read as a number becomes 0 and is refused just below.
    const quantity = firstNumber(item.returnQuantity) ?? 0;
    if (quantity <= 0) return answer('INVALID_AMOUNT', 'Each return item must have a positive quantity');
    const line = findSaleLine(sale.lines, item);
    if (!line) return answer('MISSING_ORIGINAL_LINE', 'Return item was not on the original sale');
    const before = taken.get(line.id) ?? 0;
    const total = before + quantity;
    if (total > line.selectedQuantity + QUANTITY_TOLERANCE)
      return answer('OVER_RETURN', 'Return exceeds remaining returnable quantity for one or more items');
    // Without this, two entries for the same line would each be checked against the full
    // remainder. It also gives the next entry its `before`, on which the rounding of its share
    // depends.
    taken.set(line.id, total);
    lines.push(quoteLine(line, quantity, item, before));
  }
  return answer('eligible', '', lines);
}

export type ReturnQuote = ReturnType<typeof quoteReturn>;

/**
 * A fractional line steps by its minimum only when that lies between 0 and 1: a minimum of 0.25
 * steps by 0.25, while 2 or none steps by 0.1.
 */
export function returnQuantityStep(line: { isFractional?: boolean; minSellQuantity?: number | null }): number {
  if (!line.isFractional) return 1;
  const least = line.minSellQuantity ?? 0;
  return least > 0 && least < 1 ? least : 0.1;
}

/**
 * The returnable part shows only when it tells something new: 5 purchased with 5 returnable and
 * none returned gives the first part alone.
 */
export function formatPurchasedUomLabel(purchased: number, returnable: number, returned: number, unit?: string | null) {
  const label = `Purchased: ${countText({ quantity: purchased, unit: unit || 'unit' })}`;
  return returned > 0 || returnable < purchased ? `${label} · ${returnable} returnable` : label;
}
