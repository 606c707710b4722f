// The power can fail between recording a sale and emptying its cart. So a cart carries the id of its sale from its
// first line on, and one that comes back can be told from one that is still to be paid.
import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import { attempt } from '#lib/attempt.ts';
import { isOutletsId, newOutletId } from '#lib/outlet-ids.ts';
import { getDesktopHostApi } from '#platform/runtime.ts';
import { forgetCharge } from '#services/sales/payments/online/open-charges.ts';
import { activeStoreId } from '#state/auth-store.ts';
import { isTillPaymentProcessing, useCartStore } from '#state/cart-store.ts';
import { clearParkedTill, sessionsFor } from '#state/parked-till-store.ts';
import { CART_SUBJECT } from '../cart/standing.ts';
import { tillContext } from '../session/pause.ts';
import { type SoldLine, saySoldElsewhere, takeOffTill } from '../session/sold-cart.ts';

/** The sale id is stable for the cart's life, across tabs and restarts, so a repeated payment books one sale. */
export function saleIdOfCart(): string {
  const [{ saleId }, storeId] = [useCartStore.getState(), activeStoreId()];
  // A window that shows another outlet may have begun it there, and the cloud would refuse it here.
  if (saleId && (!storeId || isOutletsId(saleId, storeId))) return saleId;
  const fresh = newOutletId(storeId);
  useCartStore.setState({ saleId: fresh });
  return fresh;
}

/** The sale is recorded with these lines: the till is free for the next customer, who may well buy the same. */
export function closeOpenSale(lines: readonly SoldLine[], saleId = useCartStore.getState().saleId): void {
  if (!saleId) return;
  forgetCharge(CART_SUBJECT + saleId);
  takeOffTill(saleId, lines);
  void attempt('[registerSale] Could not flush the storage', () => getDesktopHostApi()?.flushStorage());
}

export const isRecorded = async (saleId: string | null): Promise<boolean> =>
  saleId !== null && (await getRow('transactions', saleId)) !== null;

/** Empties a cart whose sale is recorded. True when there was one. */
export async function dropCartIfSold(): Promise<boolean> {
  if (isTillPaymentProcessing()) return false;
  const { saleId } = useCartStore.getState();
  if (!saleId || !(await isRecorded(saleId))) return false;
  const lines = await withLocalDb((db) =>
    db.all<SoldLine>('SELECT product_id, selected_uom_id, quantity FROM transaction_items WHERE transaction_id = ?', [
      saleId,
    ]),
  );
  if (useCartStore.getState().saleId !== saleId) return false;
  closeOpenSale(lines, saleId);
  return true;
}

/** Another window was quicker with this sale. */
export async function leaveToOtherWindow(saleId: string): Promise<void> {
  await attempt('[registerSale] Could not look for the sale of the other window', dropCartIfSold);
  saySoldElsewhere(saleId);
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
