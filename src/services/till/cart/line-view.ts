// How cart lines are grouped and labelled, alike on every screen that shows them.
import { firstText, type JsonRecord } from '#lib/values.ts';
import type { CartItem, PartnerPricing } from '#state/cart-types.ts';

export interface CartGroup {
  productId: string;
  name: string;
  lines: CartItem[];
}

export const groupCartItemsByProduct = (items: readonly CartItem[]): CartGroup[] =>
  [...Map.groupBy(items, (line) => line.product_id)].map(([productId, lines]) => ({
    productId,
    name: lines[0]?.name ?? '',
    lines,
  }));

export const getCartLineUnitLabel = (line: CartItem): string | null =>
  firstText(line.selected_uom_label, line.selected_uom_abbreviation, line.selected_uom_name);

/** The price that an agreed one replaced, to be shown struck out. */
export const cartLineStruckOriginalCents = ({ price_source, price_cents, prior_unit_price_cents: prior }: CartItem) =>
  price_source === 'agreed' && prior !== price_cents ? prior : null;

type Book = PartnerPricing | null;

/** A cart line, or the sale line made of it. */
export interface LabelledLine {
  price_source?: string | null;
  metadata?: { price_book_label?: string | null };
}

export const cartLinePartnerPriceLabel = (line: LabelledLine, pricing: Book): string | null =>
  line.price_source === 'price_book' ? (firstText(pricing?.priceBookName) ?? 'Partner price') : null;

export const resolvePartnerBookLineLabel = (line: LabelledLine, pricing: Book): string | null =>
  firstText(line.metadata?.price_book_label) ?? cartLinePartnerPriceLabel(line, pricing);

/** A sale names the price book only when it is its own customer's. */
export function mergePartnerBookSaleMetadata<T extends JsonRecord>(
  metadata: T,
  pricing: Book,
  customerId?: string | null,
) {
  if (!pricing || !customerId || pricing.customerId !== customerId) return { ...metadata };
  const name = firstText(pricing.priceBookName);
  return {
    ...metadata,
    partner_id: pricing.partnerId,
    price_book_id: pricing.priceBookId,
    ...(name && { price_book_name: name }),
  };
}
