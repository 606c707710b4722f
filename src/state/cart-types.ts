export type PriceSource = 'public' | 'price_book' | 'agreed';

export type OutgrownAgreement = Pick<
  CartItem,
  | 'price_cents'
  | 'agreed_total_cents'
  | 'unit_cost_cents'
  | 'agreed_approver_user_id'
  | 'agreed_approved_at'
  | 'agreed_approved_quantity'
>;

/** One product in one sell unit. Money is in cents, quantities in sell units unless they say "base". */
export interface CartItem {
  /** The product id, a colon, and the unit id or "base". */
  id: string;
  product_id: string;
  name: string;
  price_cents: number;
  quantity: number;
  selected_quantity: number;
  base_quantity: number;
  conversion_factor: number;
  min_sell_quantity: number | null;
  max_sell_quantity: number | null;
  is_fractional: boolean;
  selected_uom_id: string | null;
  selected_uom_name: string | null;
  selected_uom_abbreviation: string | null;
  selected_uom_label: string | null;
  selected_unit_price_cents: number;
  price_source: PriceSource;
  public_unit_price_cents: number;
  base_uom_id: string | null;
  sku: string | null;
  barcode: string | null;
  /** In base units, as last loaded. Null: not tracked. */
  stock_quantity: number | null;
  image_url: string | null;
  image_path: string | null;
  tax_exempt: boolean;
  prior_unit_price_cents: number | null;
  prior_price_source: PriceSource | null;
  unit_cost_cents: number | null;
  agreed_approver_user_id: string | null;
  agreed_approved_at: string | null;
  agreed_approved_quantity: number | null;
  /** For that quantity, where no unit price comes to it: three tins for 20.00. */
  agreed_total_cents?: number | null;
  /** What was agreed for fewer, while the line holds more. */
  outgrown_agreement?: OutgrownAgreement;
  /** Present only while the outlet no longer offers the product or its unit. */
  unavailable_reason?: string;
  metadata?: { price_book_label?: string };
}

/** What a recorded sale took from the cart: quantities by product and unit. */
export interface SoldCart {
  saleId: string;
  quantities: Record<string, number>;
  /** Nobody has put its receipt away yet. */
  isReceiptOpen?: boolean;
}

export interface CartCheckout {
  customerId: string | null;
  fulfillmentMode: 'take_now' | 'deliver_later';
  fulfillSourceType: 'floor' | 'warehouse';
  fulfillSourceLocationId: string | null;
  /** For whoever packs and delivers the order. */
  note?: string;
}

export interface CartPendingOrder {
  customerId?: string;
  customerName?: string;
}

export const HUB_ACTIONS = [
  'fulfill',
  'take_order',
  'collect',
  'van_sale',
  'merchandising',
  'stock_count',
  'feedback',
] as const;

export interface CartActiveVisit {
  visitId: string;
  customerId: string;
  customerName?: string;
  startedAt: string;
  /** The rep's van. */
  bagLocationId: string | null;
  hubAction?: (typeof HUB_ACTIONS)[number];
}

/** All that belongs to one sale in the making: what is parked, and what comes back after a restart. */
export interface LiveSale {
  /** The id that the sale will be recorded under, given with the first line. */
  saleId: string | null;
  items: CartItem[];
  checkout: CartCheckout;
  pendingOrder: CartPendingOrder | null;
  activeVisit: CartActiveVisit | null;
}

export interface PartnerPricing {
  customerId: string;
  partnerId: string;
  partnerName: string;
  priceBookId: string;
  priceBookName: string | null;
  usesParentBook: boolean;
  effectiveMinimumOrderCents: number;
  effectiveNotices: string | null;
  usesParentMinimumOrder: boolean;
  usesParentNotices: boolean;
  /** Cents by `bookPriceKey`. */
  prices: Record<string, number>;
}

export type AgreedPriceApproval = { approverUserId: string; approvedAt: string };

export interface PriceUpdateNotice {
  count: number;
  /** Rises with every notice, so that a screen shows each once. */
  seq: number;
}
