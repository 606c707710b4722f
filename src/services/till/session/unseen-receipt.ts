// A till that dies right after "Complete sale" comes back with an empty cart, and its cashier with a customer who waits
// for change.
import type { LocalDb } from '#db/types.ts';
import { salesService } from '#services/sales/records/sales-service.ts';
import type { SalesDetail } from '#services/sales/records/types.ts';
import { useCartStore } from '#state/cart-store.ts';

/** As this page found it. What is sold here shows its receipt. */
const foundSaleId = useCartStore.getState().lastSold?.saleId;

export function putReceiptAway(): void {
  const { lastSold } = useCartStore.getState();
  if (lastSold?.isReceiptOpen) useCartStore.setState({ lastSold: { ...lastSold, isReceiptOpen: false } });
}

/** The cashier's last sale, if its receipt was still open when the page before this one ended. */
export async function readUnseenSale(db: LocalDb): Promise<SalesDetail | null> {
  const { lastSold, userId, storeId } = useCartStore.getState();
  if (!lastSold?.isReceiptOpen || lastSold.saleId !== foundSaleId || !storeId) return null;
  const sale = await salesService.getSaleDetail(storeId, lastSold.saleId, db);
  return sale?.cashierId === userId ? sale : null;
}
