// A transfer as it is being typed: its lines, what they do to both places, and what stops the save.
import { randomBase36 } from '#lib/ids.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { nowMs } from '#lib/time.ts';
import { sumBy } from '#lib/values.ts';
import {
  type BayloftBalances,
  type BayloftPlace,
  type BayloftProduct,
  type BayloftUnit,
  byId,
  MOCK_PRODUCTS,
  productUoms,
  qtyAt,
} from './model.ts';
import {
  emptyQtyByUom,
  flattenProductQtyByUom,
  inWholePacks,
  primaryReceiveUom,
  type QtyByUom,
  qtyByUomFromBase,
  unitsWithCount,
  uomQtyToBase,
  wholePacksError,
  wholeQty,
} from './pack-quantities.ts';
import { exactStock, stockHeadline } from './unit-words.ts';

export interface BayloftTransferLine {
  key: string;
  productId: string;
  qtyByUom: QtyByUom;
}

type Lines = readonly BayloftTransferLine[];

/**
 * The random tail tells apart lines made in the same millisecond, as happens when linesOfPlace
 * makes many at once.
 */
export const nextTransferLineKey = (): string => `tr-${nowMs().toString(36)}-${randomBase36(5)}`;

/**
 * The line keeps its key but loses what was typed, since quantities are held by unit and another
 * product has units of its own. Without a product it becomes a blank line.
 */
export const applyTransferProduct = ({ key }: { key: string }, product?: BayloftProduct): BayloftTransferLine => ({
  key,
  productId: product?.id ?? '',
  qtyByUom: product ? emptyQtyByUom(product) : {},
});

export const emptyTransferLine = (key: string, productId = '', products = MOCK_PRODUCTS) =>
  applyTransferProduct({ key }, byId(products, productId));

/** All that lies at a place. Parts of a kilo stay there: a transfer takes whole packs. */
export const linesOfPlace = (
  products: readonly BayloftProduct[],
  balances: BayloftBalances,
  placeId: string,
): BayloftTransferLine[] =>
  products
    .map((product) => ({ product, quantity: wholeQty(qtyAt(balances, product.id, placeId)) }))
    .filter(({ quantity }) => quantity > 0)
    .map(({ product, quantity }) => ({
      key: nextTransferLineKey(),
      productId: product.id,
      qtyByUom: { ...emptyQtyByUom(product), ...qtyByUomFromBase(product, quantity) },
    }));

export const transferProductOf = (line: BayloftTransferLine, products = MOCK_PRODUCTS) =>
  byId(products, line.productId);

/**
 * A line without a product counts as 0, so half-filled lines do not disturb the sums built on
 * this.
 */
export const transferLineBaseQty = (product: BayloftProduct | undefined, line: BayloftTransferLine): number =>
  product ? uomQtyToBase(product, line.qtyByUom) : 0;

export const transferBaseUnitsTotal = (lines: Lines, products = MOCK_PRODUCTS): number =>
  roundQuantity(sumBy(lines, (line) => transferLineBaseQty(transferProductOf(line, products), line)));

/**
 * One product may stand on several lines, so what leaves the source is the sum over all of them.
 */
export const transferMovingQty = (productId: string, lines: Lines, products = MOCK_PRODUCTS): number =>
  transferBaseUnitsTotal(
    lines.filter((line) => line.productId === productId),
    products,
  );

export const flattenTransferLines = (lines: Lines, products = MOCK_PRODUCTS) =>
  lines.flatMap((line) => {
    // A line whose product is not found adds nothing. If no line adds anything, firstTransferError
    // asks for a quantity.
    const product = transferProductOf(line, products);
    return product ? flattenProductQtyByUom(product, inWholePacks(product, line.qtyByUom)) : [];
  });

/**
 * Moving 4 from 10 to a place with 3 leaves 6 and 7. Moving all 10 is not short, only more than
 * that is; `fromAfter` then goes below zero.
 */
export const previewTransferBalances = (now: { fromCurrent: number; toCurrent: number; moving: number }) => ({
  ...now,
  fromAfter: roundQuantity(now.fromCurrent - now.moving),
  toAfter: roundQuantity(now.toCurrent + now.moving),
  short: now.moving > now.fromCurrent,
});

export type TransferBalancePreview = ReturnType<typeof previewTransferBalances>;

/** In the smallest pack that is typed. */
export function transferCompactDelta(product: BayloftProduct, preview: TransferBalancePreview, typed: QtyByUom = {}) {
  // Undefined while nothing is typed; exactStock then picks the packs by itself.
  const unit = unitsWithCount(product, typed).toSorted((a, b) => a.factor - b.factor)[0];
  const text = (...quantities: number[]) => quantities.map((each) => exactStock(product, each, unit)).join(' → ');
  return { source: text(preview.fromCurrent, preview.fromAfter), dest: text(preview.toCurrent, preview.toAfter) };
}

/** The largest pack that lies at the source. */
export function offeredUom(product: BayloftProduct, onHand: number): BayloftUnit {
  // With factors 48, 12 and 1 and 30 on hand, 48 is too large and 12 is offered. If not even the
  // smallest pack fits, as with nothing on hand, the product's primary receiving unit is offered.
  const largestFirst = productUoms(product).toSorted((a, b) => b.factor - a.factor);
  return largestFirst.find(({ factor }) => factor <= onHand) ?? primaryReceiveUom(product);
}

/**
 * Null means that the route is fine, which lets firstTransferError go on to the lines with `??`.
 */
export function transferRouteError(fromId: string, toId: string): string | null {
  if (!fromId || !toId) return 'Pick a source and a destination.';
  return fromId === toId ? 'Source and destination must be different.' : null;
}

export const notEnoughInSource = (available: number): string =>
  `Not enough qty in the source for that line (${available} available).`;

export const transferQtyError = (product: BayloftProduct | undefined, qtyByUom: QtyByUom) =>
  wholePacksError(product, qtyByUom, 'Transfer');

/**
 * Gives one message at a time, in a fixed order: the route, then the quantities line by line, then
 * an empty transfer, then the stock at the source. Null means that none of these stops the save.
 */
export function firstTransferError(
  lines: Lines,
  fromId: string,
  toId: string,
  products = MOCK_PRODUCTS,
  balances?: BayloftBalances,
): string | null {
  const problem =
    transferRouteError(fromId, toId) ??
    lines.map((line) => transferQtyError(transferProductOf(line, products), line.qtyByUom)).find(Boolean);
  if (problem) return problem;
  if (flattenTransferLines(lines, products).length === 0) return 'Add at least one qty.';
  // Without balances the stock at the source is not checked, and the transfer passes on its form
  // alone.
  if (!balances) return null;
  for (const { productId } of lines) {
    const available = qtyAt(balances, productId, fromId);
    // Compares the product's sum over all lines, not this line alone: two lines of 6 would each
    // fit into 10, but together they move 12.
    if (transferMovingQty(productId, lines, products) > available) return notEnoughInSource(available);
  }
  return null;
}

export const withoutPlace = (places: readonly BayloftPlace[], placeId: string) =>
  places.filter(({ id }) => id !== placeId);

/**
 * A preferred place wins without being looked up in `ids`. Otherwise the first other place is
 * taken. If there is none, the preferred id comes back even when it is empty or the excluded one,
 * and transferRouteError then reports it.
 */
export function distinctPlaceId(ids: readonly string[], excludedId: string, preferredId = ''): string {
  if (preferredId && preferredId !== excludedId) return preferredId;
  return ids.find((id) => id && id !== excludedId) ?? preferredId;
}

export const transferOnHandBadge = (product: BayloftProduct, quantity: number): string =>
  `${stockHeadline(product, quantity)} on hand`;

/**
 * Names of spaces alone count as missing.
 */
export const transferRouteLabel = (fromName = '', toName = ''): string =>
  `${fromName.trim() || 'Source'} → ${toName.trim() || 'Destination'}`;

export function transferSavedMessage(saved: { fromName?: string; toName?: string; productNames: readonly string[] }) {
  // Trimmed before the Set, so "Rice" and "Rice " count once and the message names the product.
  // Products that share a name also count as one, and with no names left the message says "stock".
  const names = [...new Set(saved.productNames.map((name) => name.trim()).filter(Boolean))];
  const what = names.length > 1 ? `${names.length} products` : (names[0] ?? 'stock');
  return `Transferred ${what} from ${saved.fromName?.trim() || 'source'} to ${saved.toName?.trim() || 'destination'}.`;
}
