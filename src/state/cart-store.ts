import { create } from 'zustand';
import { persist } from 'zustand/middleware';
import { useShallow } from 'zustand/react/shallow';
import type { JsonRecord } from '#lib/values.ts';
import type {
  AgreedPriceApproval,
  CartActiveVisit,
  CartCheckout,
  CartItem,
  LiveSale,
  PartnerPricing,
  PriceUpdateNotice,
  SoldCart,
} from './cart-types.ts';
import { parseSoldCart, parseStoredSale, storedText } from './stored-sale.ts';
import { cartStorage } from './till-storage.ts';

export const CART_STORAGE_KEY = 'pos-cart-storage';

/** What all windows of the till share. */
export interface StoredCart extends LiveSale {
  /** Whose cart it is, and where. */
  userId: string | null;
  storeId: string | null;
  /** A window that still has it on the till learns from this what was sold. */
  lastSold: SoldCart | null;
}

export interface CartState extends StoredCart {
  partnerPricing: PartnerPricing | null;
  agreedPriceApproval: AgreedPriceApproval | null;
  priceUpdateNotice: PriceUpdateNotice | null;
  /** A payment sheet is taking money: the customer can't change and the sale can't be paused. */
  paymentProcessing: boolean;
}

export const EMPTY_CART_CHECKOUT: CartCheckout = {
  customerId: null,
  fulfillmentMode: 'take_now',
  fulfillSourceType: 'floor',
  fulfillSourceLocationId: null,
};

const NO_SALE: LiveSale = {
  saleId: null,
  items: [],
  checkout: EMPTY_CART_CHECKOUT,
  pendingOrder: null,
  activeVisit: null,
};

/** Agreed lines name their approver, so a sale that comes back from storage brings its approval along. */
export function approvalOf(items: CartItem[]): AgreedPriceApproval | null {
  const line = items.find((item) => item.price_source === 'agreed');
  return line?.agreed_approver_user_id && line.agreed_approved_at
    ? { approverUserId: line.agreed_approver_user_id, approvedAt: line.agreed_approved_at }
    : null;
}

const withApproval = <Sale extends LiveSale>(sale: Sale) => ({ ...sale, agreedPriceApproval: approvalOf(sale.items) });

export const liveSaleOf = ({ saleId, items, checkout, pendingOrder, activeVisit }: LiveSale): LiveSale => ({
  saleId,
  items,
  checkout,
  pendingOrder,
  activeVisit,
});

const storage = cartStorage(
  (stored: JsonRecord): StoredCart => ({
    ...parseStoredSale(stored),
    userId: storedText(stored.userId) ?? null,
    storeId: storedText(stored.storeId) ?? null,
    lastSold: parseSoldCart(stored.lastSold),
  }),
);

export const { takeOverwritten: takeOverwrittenCart } = storage;

/** The sale on the till. What needs prices or stock to change it is in `#services/till/cart/`. */
export const useCartStore = create<CartState>()(
  persist(
    (): CartState => ({
      ...NO_SALE,
      userId: null,
      storeId: null,
      partnerPricing: null,
      agreedPriceApproval: null,
      priceUpdateNotice: null,
      lastSold: null,
      paymentProcessing: false,
    }),
    {
      name: CART_STORAGE_KEY,
      storage,
      partialize: (cart): StoredCart => ({
        ...liveSaleOf(cart),
        userId: cart.userId,
        storeId: cart.storeId,
        lastSold: cart.lastSold,
      }),
      merge: (stored, current) => ({ ...current, ...withApproval(stored as StoredCart) }),
    },
  ),
);

/**
 * For screens. That a payment is under way changes nothing they show, and drawing them again would hold up the sale.
 * Without its lines, the cart stays the same while it fills.
 */
export const useCart = ({ withLines = true } = {}) =>
  useCartStore(
    useShallow(({ paymentProcessing, items, ...cart }: CartState) => ({
      ...cart,
      items: withLines ? items : NO_SALE.items,
    })),
  );

export const effectiveCartCustomerId = (sale: LiveSale = useCartStore.getState()): string | null =>
  sale.checkout.customerId || sale.activeVisit?.customerId || sale.pendingOrder?.customerId || null;

/** An order: somebody gets it later. A walk-in takes the goods along. */
export const isCartForLater = (sale: LiveSale = useCartStore.getState()): boolean =>
  sale.checkout.fulfillmentMode === 'deliver_later' && effectiveCartCustomerId(sale) !== null;

/** A rep's open visit alone is no sale: there is nothing to pause, and nothing to lose. */
export const liveTillHasSale = (sale: LiveSale = useCartStore.getState()): boolean =>
  sale.items.length > 0 || sale.pendingOrder !== null;

export const liveTillHasWork = (sale: LiveSale = useCartStore.getState()): boolean =>
  liveTillHasSale(sale) || sale.activeVisit !== null;

/** A rep who takes an order sells what is not in the van yet. */
export const ignoresStock = (sale: LiveSale = useCartStore.getState()): boolean =>
  sale.activeVisit?.hubAction === 'take_order';

export const replaceLiveTill = (sale: LiveSale): void => void useCartStore.setState(withApproval(liveSaleOf(sale)));

/** Afterwards the till has no work, and the next customer can be served. */
export const clearLiveSale = (): void => replaceLiveTill(NO_SALE);

/** Gives up the sale, customer and all. A visit goes on, with its customer. */
export function clearCart(): void {
  const { activeVisit, checkout } = useCartStore.getState();
  const customerId = activeVisit?.customerId ?? null;
  replaceLiveTill(activeVisit ? { ...NO_SALE, activeVisit, checkout: { ...checkout, customerId } } : NO_SALE);
}

export const startActiveVisit = (activeVisit: CartActiveVisit): void => void useCartStore.setState({ activeVisit });

export const clearActiveVisit = (): void => void useCartStore.setState({ activeVisit: null });

export const setTillPaymentProcessing = (paymentProcessing: boolean): void =>
  void useCartStore.setState({ paymentProcessing });

let paymentBegunAt: string | null = null;

/** When the open payment sheet was opened. No screen shows it. */
export const whenPaymentBegan = (): string | null => paymentBegunAt;

export const notePaymentBegan = (at: string | null): void => {
  paymentBegunAt = at;
};

export const isTillPaymentProcessing = (): boolean => useCartStore.getState().paymentProcessing;
