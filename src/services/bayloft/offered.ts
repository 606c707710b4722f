// Offered to callers to come: totals, texts and slips of Bayloft's papers.
import { formatSlipTime } from '#lib/calendar/index.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { sumBy } from '#lib/values.ts';
import { type CountVariance, countVarianceFeedback } from './count-lines.ts';
import { type BayloftDocument, type BayloftPlace, type BayloftProduct, MOCK_PRODUCTS } from './model.ts';
import { initialOpeningLines, OPENING_OFFLINE_REASON, type OpeningLine } from './opening-rules.ts';
import { flattenProductQtyByUom, type QtyByUom } from './pack-quantities.ts';
import { formatReceiveCost, type ReceiveLine, receiveLineBaseQty, receiveProductOf } from './receive-lines.ts';
import { type ReceiptGoods, type ReceiptLists, type ReceiveReceipt, receiptLine } from './receive-receipt.ts';

/**
 * The value is added once the variance is ready; until then the quantity text stands alone.
 */
export function countVarianceBadgeLabel(variance: CountVariance): string {
  const { qtyLabel, valueLabel } = countVarianceFeedback(variance);
  return variance.ready ? `${qtyLabel} · ${valueLabel}` : qtyLabel;
}

export const openingOfflineReason = (online: boolean): string | null => (online ? null : OPENING_OFFLINE_REASON);

/**
 * One line for each given place, in their order. What was typed earlier for a place is kept whole,
 * with its key; if there are several such lines, the last wins. Earlier lines for places no longer
 * given are dropped.
 */
export const openingDraftLines = (
  product: BayloftProduct,
  places: readonly BayloftPlace[],
  earlier: readonly OpeningLine[] | undefined,
  prefix: string,
) =>
  initialOpeningLines(product, places, prefix).map(
    (fresh) => earlier?.findLast(({ placeId }) => placeId === fresh.placeId) ?? fresh,
  );

/**
 * A product without an entry is passed on with no quantities, not skipped.
 */
export const flattenCatalogQtyByUom = (products: readonly BayloftProduct[], byProduct: Record<string, QtyByUom>) =>
  products.flatMap((product) => flattenProductQtyByUom(product, byProduct[product.id] ?? {}));

export const receiveBaseUnitsTotal = (lines: readonly ReceiveLine[], products = MOCK_PRODUCTS): number =>
  roundQuantity(sumBy(lines, (line) => receiveLineBaseQty(receiveProductOf(line, products), line)));

/**
 * Lines with the same product, place and supplier become one receipt line. Two lines of 3 and 2 at
 * a unit cost of 4 give a quantity of 5 and a total of 20.
 */
export function buildReceiveReceipt(document: BayloftDocument, lists: ReceiptLists = {}): ReceiveReceipt {
  const groups = new Map<string, { goods: ReceiptGoods; qty: number; totalGhs: number }>();
  for (const line of document.lines) {
    // A line without its own place or supplier takes the document's before the key is built, so it
    // joins the lines that name the same one outright.
    const { productId, placeId = document.placeId ?? '', supplierId = document.supplierId ?? '' } = line;
    const key = `${productId}:${placeId}:${supplierId}`;
    const group = groups.get(key) ?? { goods: { productId, placeId, supplierId }, qty: 0, totalGhs: 0 };
    group.qty += line.qty;
    // The recorded line total goes first, as a rounded unit cost may not multiply back to it. A
    // line with neither counts as 0.
    group.totalGhs += line.lineTotalGhs ?? line.qty * (line.unitCostGhs ?? 0);
    groups.set(key, group);
  }
  // A Map keeps the order of insertion, so the receipt follows the document's lines.
  const summed = [...groups.values()];
  // An empty reference number gives way to the id. The document's total is preferred to the sum of
  // the groups, even when it is 0.
  return {
    id: document.id,
    invoiceRef: document.referenceNumber || document.id,
    when: formatSlipTime(document.at),
    actor: document.actor,
    grandTotalLabel: formatReceiveCost(document.totalCostGhs ?? sumBy(summed, ({ totalGhs }) => totalGhs)),
    lines: summed.map(({ goods, qty, totalGhs }) => receiptLine(goods, qty, totalGhs, lists)),
  };
}
