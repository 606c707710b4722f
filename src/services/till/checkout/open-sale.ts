// The power can fail between recording a sale and emptying its cart. So a cart carries the id of its sale from its
// first line on, and one that comes back can be told from one that is still to be paid.
import { getRow } from '#db/rows.ts';
import { attempt } from '#lib/attempt.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { getDesktopHostApi } from '#platform/runtime.ts';
import { forgetCharge, type OpenCharge, openChargeOf } from '#services/sales/payments/open-charges.ts';
import { clearLiveSale, isTillPaymentProcessing, useCartStore } from '#stores/cart-store.ts';
import { clearParkedTill, sessionsFor } from '#stores/parked-till-store.ts';
import { tillContext } from '../session/pause.ts';

/** The sale id is stable for the cart's life, across tabs and restarts, so a repeated payment books one sale. */
export function saleIdOfCart(): string {
  const { saleId } = useCartStore.getState();
  if (saleId) return saleId;
  const fresh = newSyncUuid();
  useCartStore.setState({ saleId: fresh });
  return fresh;
}

export const CART_SUBJECT = 'cart:';

/** The card or wallet charge that was started for the cart, and whose sale is not finished. */
export const chargeOfCart = (): OpenCharge | null => openChargeOf(CART_SUBJECT + useCartStore.getState().saleId);

/** The sale is recorded: the till is free for the next customer, who may well buy the same. */
export function closeOpenSale(): void {
  forgetCharge(CART_SUBJECT + useCartStore.getState().saleId);
  clearLiveSale();
  void attempt('[registerSale] Could not flush the storage', () => getDesktopHostApi()?.flushStorage());
}

const isRecorded = async (saleId: string | null): Promise<boolean> =>
  saleId !== null && (await getRow('transactions', saleId)) !== null;

/** Empties a cart whose sale is recorded. True when there was one. */
export async function dropCartIfSold(): Promise<boolean> {
  if (isTillPaymentProcessing()) return false;
  const { saleId } = useCartStore.getState();
  const sold = (await isRecorded(saleId)) && useCartStore.getState().saleId === saleId;
  if (sold) closeOpenSale();
  return sold;
}

/** Removes the cashier's parked tills whose sales are recorded. True when there was one. */
export async function dropSoldParkedTills(): Promise<boolean> {
  let dropped = false;
  for (const { id, cart } of sessionsFor(tillContext())) {
    if (!(await isRecorded(cart.saleId))) continue;
    clearParkedTill(id);
    dropped = true;
  }
  return dropped;
}
