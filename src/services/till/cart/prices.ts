// What changes the prices in the live cart: the catalog, the customer, and a manager's approval.
import { approvalOf, type CartState, effectiveCartCustomerId, useCartStore } from '#state/cart-store.ts';
import type { AgreedPriceApproval, CartCheckout, CartItem, PartnerPricing } from '#state/cart-types.ts';
import {
  applyBookPrice,
  dropAgreedPrice,
  mapPrices,
  type PricedProduct,
  type Repriced,
  repriceCartItems,
  withUnitPrice,
} from './pricing.ts';

export const CUSTOMER_CHANGE_BLOCKED_MESSAGE =
  'Customer can’t be changed while a payment is in progress. Wait for it to finish, then change the customer.';

/** Every price change is announced to the cashier, and an approval ends when its last agreed line goes. */
export function storeRepriced({ items, changedNames }: Repriced, also?: Partial<CartState>): void {
  useCartStore.setState(({ priceUpdateNotice: notice, agreedPriceApproval }) => ({
    ...also,
    items,
    priceUpdateNotice: changedNames.length > 0 ? { count: changedNames.length, seq: (notice?.seq ?? 0) + 1 } : notice,
    agreedPriceApproval: items.some((line) => line.price_source === 'agreed')
      ? (agreedPriceApproval ?? approvalOf(items))
      : null,
  }));
}

export function setPartnerPricing(partnerPricing: PartnerPricing | null): void {
  const cart = useCartStore.getState();
  // All of it: two partners may share a book, and the sale names its partner and keeps to that one's minimum order.
  if (JSON.stringify(partnerPricing) === JSON.stringify(cart.partnerPricing)) return;
  const repriced = mapPrices(cart.items, (line) => applyBookPrice(line, line.public_unit_price_cents, partnerPricing));
  storeRepriced(repriced, { partnerPricing });
}

/** `products` is the whole catalog, with sell options: a line that isn't in it is no longer sold. */
export function applyCatalogPrices(products: readonly PricedProduct[]): void {
  const { items, partnerPricing } = useCartStore.getState();
  const repriced = repriceCartItems(items, products, partnerPricing);
  if (repriced.items !== items) storeRepriced(repriced);
}

export interface AgreedPriceLine {
  id: string;
  unitPriceCents: number;
  /** Of all its units, where no unit price comes to it. */
  totalCents?: number | null;
  priorUnitPriceCents: number;
  unitCostCents: number | null;
}

const atAgreedPrice = (line: CartItem, agreed: AgreedPriceLine, approval: AgreedPriceApproval): CartItem => ({
  ...withUnitPrice(line.outgrown_agreement ? dropAgreedPrice(line) : line, agreed.unitPriceCents),
  price_source: 'agreed',
  prior_unit_price_cents: agreed.priorUnitPriceCents,
  prior_price_source: line.price_source === 'agreed' ? (line.prior_price_source ?? 'public') : line.price_source,
  unit_cost_cents: agreed.unitCostCents,
  agreed_approver_user_id: approval.approverUserId,
  agreed_approved_at: approval.approvedAt,
  agreed_approved_quantity: line.quantity,
  agreed_total_cents: agreed.totalCents ?? null,
});

export function applyAgreedPrices(lines: readonly AgreedPriceLine[], approval: AgreedPriceApproval): void {
  if (!effectiveCartCustomerId()) return;
  const items = useCartStore.getState().items.map((line) => {
    const agreed = lines.find(({ id }) => id === line.id);
    return agreed ? atAgreedPrice(line, agreed, approval) : line;
  });
  useCartStore.setState({ items, agreedPriceApproval: approval });
}

type CustomerId = string | null | undefined;

export const customerChangeBlockReason = (paymentProcessing: boolean, current: CustomerId, next: CustomerId) =>
  paymentProcessing && (current ?? null) !== (next ?? null) ? CUSTOMER_CHANGE_BLOCKED_MESSAGE : null;

/** Prices agreed with one customer don't pass to the next. */
export function setCheckout(patch: Partial<CartCheckout>): void {
  const { checkout: current, items, paymentProcessing } = useCartStore.getState();
  const customerId = 'customerId' in patch && !paymentProcessing ? (patch.customerId ?? null) : current.customerId;
  useCartStore.setState({
    checkout: { ...current, ...patch, customerId },
    ...(customerId !== current.customerId && { items: items.map(dropAgreedPrice), agreedPriceApproval: null }),
  });
}
