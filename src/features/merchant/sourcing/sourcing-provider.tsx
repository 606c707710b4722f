/*
 * Holds the sourcing desk in React state: the receiving warehouse, the cart lines and the orders
 * placed. One provider creates the desk, and the components beneath it read and change it through
 * the context hook. Totals and seller groups are worked out from the lines on each render, so they
 * cannot drift from the cart.
 */
import { createContext, type ReactNode, use, useState } from 'react';
import { sumBy } from '#lib/values.ts';
import {
  groupBySeller,
  purchasesOf,
  type SourcingCartLine,
  totalGhsOf,
  withOffer,
  withQty,
} from '#services/merchant/sourcing/cart.ts';
import { MOCK_WAREHOUSES, type SourcingOffer, type SourcingPurchase } from '#services/merchant/sourcing/sample-data.ts';
import { useToastStore } from '#ui/index.ts';

const ADDED_TOAST_MS = 2000;

/**
 * The literal false lets a caller test `ok` and then read `reason` or the success fields with the
 * right type.
 */
const refused = (reason: string) => ({ ok: false as const, reason });

function useDesk() {
  // Null when there are no warehouses, in which case placing an order is refused until one is set.
  const [warehouseId, setWarehouseId] = useState(MOCK_WAREHOUSES[0]?.id ?? null);
  const [lines, setLines] = useState<SourcingCartLine[]>([]);
  const [purchases, setPurchases] = useState<SourcingPurchase[]>([]);
  return {
    warehouseId,
    setWarehouseId,
    lines,
    purchases,
    /** Packs, not lines. */
    lineCount: sumBy(lines, ({ qty }) => qty),
    cartTotalGhs: totalGhsOf(lines),
    sellerGroups: groupBySeller(lines),
    addOffer(offer: SourcingOffer, qty?: number) {
      if (!offer.inStock) return refused('Out of stock at this seller');
      // The updater form builds on the latest lines, so two adds within one render both count.
      setLines((lines) => withOffer(lines, offer, qty));
      return { ok: true as const };
    },
    setQty: (offerId: string, qty: number) => setLines((lines) => withQty(lines, offerId, qty)),
    removeLine: (offerId: string) => setLines((lines) => lines.filter((line) => line.offerId !== offerId)),
    clearCart: () => setLines([]),
    // Turns the whole cart into purchases for the chosen warehouse, puts them ahead of the earlier
    // ones and empties the cart. A refusal leaves both lists as they were.
    placeOrder() {
      if (lines.length === 0) return refused('Cart is empty');
      if (!warehouseId) return refused('Pick a receiving warehouse');
      const placed = purchasesOf(lines, warehouseId);
      setPurchases([...placed, ...purchases]);
      setLines([]);
      return { ok: true as const, orderIds: placed.map(({ id }) => id) };
    },
  };
}

const DeskContext = createContext<ReturnType<typeof useDesk> | null>(null);

/** The cart and the placed orders live here only: nothing is stored or sent. */
export function SourcingMockProvider({ children }: { children: ReactNode }) {
  return <DeskContext value={useDesk()}>{children}</DeskContext>;
}

export function useSourcingMock() {
  const desk = use(DeskContext);
  if (!desk) throw new Error('useSourcingMock must be used within SourcingMockProvider');
  return desk;
}

/** Adds the least order of an offer, and tells how that went. */
export function useAddOffer(): (offer: SourcingOffer) => void {
  const { addOffer } = useSourcingMock();
  return (offer) => {
    const result = addOffer(offer);
    // Reads the store at the moment of the press, so callers do not render again when a toast
    // changes.
    const { show } = useToastStore.getState();
    show(result.ok ? `Added (MOQ ${offer.moq})` : result.reason, result.ok ? 'success' : 'error', ADDED_TOAST_MS);
  };
}
