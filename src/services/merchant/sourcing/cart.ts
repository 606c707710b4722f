/*
 * Keeps a sourcing cart as a plain list of lines and turns it into purchases. The functions return
 * new lists and leave the given one alone, so callers must keep the result. Lines are grouped by
 * seller, and each group becomes one purchase.
 */
import { randomFraction } from '#lib/ids.ts';
import { nowMs, toIso } from '#lib/time.ts';
import { sumBy } from '#lib/values.ts';
import { productById, type SourcingOffer, type SourcingPurchase, sellerById } from './sample-data.ts';

export interface SourcingCartLine
  extends Pick<SourcingOffer, 'sellerId' | 'productId' | 'packLabel' | 'unitPriceGhs' | 'moq'> {
  offerId: string;
  qty: number;
}

export interface SourcingSellerGroup {
  sellerId: string;
  sellerName: string;
  lines: SourcingCartLine[];
  subtotal: number;
}

/**
 * Setting 0 does not remove a line with a least order of 5: it goes back to 5.
 */
export const withQty = (lines: SourcingCartLine[], offerId: string, qty: number) =>
  lines
    .map((line) => (line.offerId === offerId ? { ...line, qty: Math.max(line.moq, Math.floor(qty)) } : line))
    .filter((line) => line.qty > 0);

export function withOffer(lines: SourcingCartLine[], offer: SourcingOffer, qty = offer.moq): SourcingCartLine[] {
  const { id: offerId, sellerId, productId, packLabel, unitPriceGhs, moq } = offer;
  const known = lines.find((line) => line.offerId === offerId);
  // One line per offer: the quantity is added, while the price and least order stay those of the
  // first time.
  if (known) return withQty(lines, offerId, known.qty + qty);
  return [...lines, { offerId, sellerId, productId, packLabel, unitPriceGhs, moq, qty: Math.max(moq, qty) }];
}

export const totalGhsOf = (lines: SourcingCartLine[]): number => sumBy(lines, (line) => line.unitPriceGhs * line.qty);

export const groupBySeller = (cart: SourcingCartLine[]): SourcingSellerGroup[] =>
  [...Map.groupBy(cart, ({ sellerId }) => sellerId)].map(([sellerId, lines]) => ({
    sellerId,
    sellerName: sellerById(sellerId)?.name ?? sellerId,
    lines,
    subtotal: totalGhsOf(lines),
  }));

/** One purchase for each seller. */
export function purchasesOf(cart: SourcingCartLine[], warehouseId: string): SourcingPurchase[] {
  const now = nowMs();
  // All purchases share one time, so the index keeps their ids apart. The code has six digits: a
  // fraction of 0.5 gives 550000.
  return groupBySeller(cart).map(({ sellerId, lines, subtotal }, index) => ({
    id: `po-mock-${now}-${index}`,
    sellerId,
    status: 'placed',
    placedAt: toIso(now).slice(0, 10),
    totalGhs: subtotal,
    warehouseId,
    lineSummary: lines.map(({ productId, qty }) => `${productById(productId)?.name ?? 'Item'} ×${qty}`).join(' · '),
    deliveryCode: String(100000 + Math.floor(randomFraction() * 900000)),
  }));
}
