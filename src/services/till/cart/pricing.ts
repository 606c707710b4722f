/*
 * Works out what each cart line costs from the public price, the partner's price book and any
 * agreed price, without altering the lines it is given. repriceCartItems matches lines to products
 * and passes them to repriceLine, which settles unit and availability before applyBookPrice sets
 * the price; priceForQuantity suspends or restores an agreement as the quantity moves. An
 * unchanged line comes back as the same object, and mapPrices relies on that to tell whether the
 * cart changed.
 */
import { type PricedHere, resolvePosUnitPriceCents } from '#lib/trade/money/product-prices.ts';
import { bookPriceForLine } from '#services/catalog/price-book.ts';
import type { SellOption } from '#services/catalog/sell-options.ts';
import type { CartItem, PartnerPricing } from '#state/cart-types.ts';
import { inUnit } from './unit.ts';

export const NO_LONGER_SOLD = 'No longer sold here';

export interface PricedProduct extends PricedHere {
  id: string;
  base_uom_id?: string | null;
  sell_options?: SellOption[];
}

export const withUnitPrice = (line: CartItem, cents: number): CartItem => ({
  ...line,
  price_cents: cents,
  selected_unit_price_cents: cents,
});

/** The partner's price where the book has one, else the public one. An agreed price stands, and knows what it replaces. */
export function applyBookPrice(line: CartItem, publicCents: number, pricing: PartnerPricing | null): CartItem {
  // A book price of 0 stands, since ?? gives way on null and not on zero.
  const bookCents = bookPriceForLine(pricing, line.product_id, line.selected_uom_id);
  const cents = bookCents ?? publicCents;
  const source = bookCents === null ? 'public' : 'price_book';
  // An agreed line keeps its own price; new book or public figures go into the fields that
  // dropAgreedPrice later falls back on.
  if (line.price_source === 'agreed') {
    const isCurrent = line.public_unit_price_cents === publicCents && line.prior_unit_price_cents === cents;
    const replaced = { prior_unit_price_cents: cents, prior_price_source: source } as const;
    return isCurrent ? line : { ...line, ...replaced, public_unit_price_cents: publicCents };
  }
  if (line.price_cents === cents && line.public_unit_price_cents === publicCents && line.price_source === source) {
    return line;
  }
  return { ...withUnitPrice(line, cents), public_unit_price_cents: publicCents, price_source: source };
}

export const NO_AGREED_PRICE = {
  prior_unit_price_cents: null,
  prior_price_source: null,
  unit_cost_cents: null,
  agreed_approver_user_id: null,
  agreed_approved_at: null,
  agreed_approved_quantity: null,
  agreed_total_cents: null,
} satisfies Partial<CartItem>;

export function dropAgreedPrice(line: CartItem): CartItem {
  // An outgrown line is already back at its ordinary price, so the remembered terms go and the
  // price stays.
  if (line.outgrown_agreement) {
    const { outgrown_agreement, ...others } = line;
    return others;
  }
  if (line.price_source !== 'agreed') return line;
  return {
    ...withUnitPrice(line, line.prior_unit_price_cents ?? line.public_unit_price_cents),
    price_source: line.prior_price_source ?? 'public',
    ...NO_AGREED_PRICE,
  };
}

/** An agreed price covers the agreed quantity only: more needs a new approval, and one scan too many can be taken back. */
export function priceForQuantity(line: CartItem, quantity: number): CartItem {
  const agreed = line.price_source === 'agreed' ? line : line.outgrown_agreement;
  if (!agreed) return line;
  // Without an approved quantity the figure is compared with itself, so the agreement covers
  // whatever is asked.
  const isCovered = quantity <= (agreed.agreed_approved_quantity ?? quantity);
  // With 5 approved, 7 suspends the agreement and 5 again restores it; going on from 7 to 8
  // changes nothing, as it is suspended already.
  if (isCovered === (agreed === line)) return line;
  if (isCovered) {
    const { price_cents, ...terms } = agreed;
    // The prior price is read afresh from the line, which may have been repriced while the
    // agreement was suspended.
    const replaced = { prior_unit_price_cents: line.price_cents, prior_price_source: line.price_source };
    return { ...withUnitPrice(dropAgreedPrice(line), price_cents), price_source: 'agreed', ...replaced, ...terms };
  }
  // Copied out because dropAgreedPrice overwrites these on the line.
  const { price_cents, agreed_total_cents, unit_cost_cents, agreed_approver_user_id, agreed_approved_at } = line;
  const terms = { price_cents, agreed_total_cents, unit_cost_cents, agreed_approver_user_id, agreed_approved_at };
  const { agreed_approved_quantity } = line;
  return { ...dropAgreedPrice(line), outgrown_agreement: { ...terms, agreed_approved_quantity } };
}

export const filterPosSellableOptions = (product: Pick<PricedProduct, 'sell_options'>): SellOption[] =>
  product.sell_options?.filter((option) => option.allow_selling && option.pos_enabled !== false) ?? [];

function repriceLine(line: CartItem, product: PricedProduct | undefined, pricing: PartnerPricing | null): CartItem {
  const unitId = line.selected_uom_id;
  const option = product && filterPosSellableOptions(product).find(({ uom_id }) => uom_id === unitId);
  // The base unit sells without an option of its own. A line that fails here stays in the cart,
  // marked, and starts from its last public price, so the partner's book still applies.
  if (!product || (unitId && unitId !== product.base_uom_id && !option)) {
    const priced = applyBookPrice(line, line.public_unit_price_cents, pricing);
    return priced.unavailable_reason ? priced : { ...priced, unavailable_reason: NO_LONGER_SOLD };
  }
  const { unitPriceCents } = resolvePosUnitPriceCents(product, option);
  if (!Number.isFinite(unitPriceCents)) return line;
  const current = option ? inUnit(line, option) : line;
  // A price is agreed for a pack of the size that it had.
  const isResized = current.conversion_factor !== line.conversion_factor;
  // The agreement has to go first, since applyBookPrice leaves an agreed price in force.
  const priced = applyBookPrice(isResized ? dropAgreedPrice(current) : current, unitPriceCents, pricing);
  const { unavailable_reason, ...available } = priced;
  return unavailable_reason ? available : priced;
}

export interface Repriced {
  /** Returns the same array when no line changed. */
  items: CartItem[];
  changedNames: string[];
}

/**
 * A line whose availability alone changed gives a new array but no name, because changedNames
 * follows price_cents.
 */
export function mapPrices(items: CartItem[], reprice: (line: CartItem) => CartItem): Repriced {
  const next = items.map(reprice);
  return {
    items: next.some((line, index) => line !== items[index]) ? next : items,
    changedNames: next.filter((line, index) => line.price_cents !== items[index]?.price_cents).map(({ name }) => name),
  };
}

export function repriceCartItems(
  items: CartItem[],
  products: readonly PricedProduct[],
  pricing: PartnerPricing | null = null,
): Repriced {
  const wanted = new Set(items.map((line) => line.product_id));
  const byId = new Map(products.filter(({ id }) => wanted.has(id)).map((product) => [product.id, product]));
  return mapPrices(items, (line) => repriceLine(line, byId.get(line.product_id), pricing));
}
