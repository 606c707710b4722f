/*
 * Turns the live sale into a parked session and tracks the open payment sheet, which has to close
 * when its sale is put aside. A pause first passes the checks for a refusal, then takes a snapshot
 * of the cart, stores it and only then empties the till. The snapshot is also used on its own when
 * a till changes hands, so it checks nothing itself.
 */
import { newSyncUuid } from '#lib/ids.ts';
import { counted, roundQuantity } from '#lib/quantity.ts';
import { nowIso } from '#lib/time.ts';
import { firstText, sumBy } from '#lib/values.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { clearCart, liveSaleOf, liveTillHasSale, notePaymentBegan, useCartStore } from '#state/cart-store.ts';
import {
  addSession,
  PARKED_TILL_CAP,
  PARKED_TILL_SCHEMA_VERSION,
  type ParkedTillSession,
  sessionsFor,
  type TillOwner,
} from '#state/parked-till-store.ts';

export type PauseRefusal = 'processing' | 'empty' | 'no-context' | 'cap';

type PauseResult = { ok: true; session: ParkedTillSession } | { ok: false; reason: PauseRefusal };

/**
 * Doubles as the flag for an open sheet: null means that none is open.
 */
let closePaymentSheet: (() => void) | null = null;

/** The open payment sheet registers its close function here; pausing the sale calls it. */
export function setTillPaymentCloser(close: (() => void) | null): void {
  closePaymentSheet = close;
  // Registering a function notes the present time as the start of the payment; passing null clears
  // it through the &&.
  notePaymentBegan(close && nowIso());
}

export const isTillPaymentOpen = (): boolean => closePaymentSheet !== null;

/** False when none is open. */
export function closeTillPayment(): boolean {
  // Noted before the call, because the sheet may unregister itself while it closes and the answer
  // would then be false.
  const isOpen = isTillPaymentOpen();
  closePaymentSheet?.();
  return isOpen;
}

/** The current cashier and outlet. */
export function tillContext(): TillOwner | null {
  const { user, currentStoreId } = useAuthStore.getState();
  // The outlet that the cart is bound to goes before the one in the session, so a sale is parked
  // where it was begun.
  const storeId = useCartStore.getState().storeId ?? currentStoreId;
  return user && storeId ? { userId: user.id, storeId } : null;
}

export const buildParkedTillLabel = (customerName: string | null | undefined, itemCount: number): string =>
  `${firstText(customerName) ?? 'Walk-in'} · ${counted(itemCount, 'item')}`;

export function snapshotLiveTill(owner: TillOwner, customerName?: string | null): ParkedTillSession {
  const { checkout, ...cart } = liveSaleOf(useCartStore.getState());
  const units = roundQuantity(sumBy(cart.items, (line) => line.quantity));
  const name = firstText(customerName, cart.activeVisit?.customerName, cart.pendingOrder?.customerName);
  return {
    id: newSyncUuid(),
    schemaVersion: PARKED_TILL_SCHEMA_VERSION,
    ...owner,
    pausedAt: nowIso(),
    label: buildParkedTillLabel(name, Number.isInteger(units) ? units : cart.items.length),
    cart,
    checkout,
  };
}

/**
 * Returns the owner, or a string with the first reason that applies; callers tell them apart by
 * typeof. A payment in progress is tested first, so it hides the other reasons.
 */
function ownerOrRefusal(): TillOwner | PauseRefusal {
  if (useCartStore.getState().paymentProcessing) return 'processing';
  if (!liveTillHasSale()) return 'empty';
  const owner = tillContext();
  if (!owner) return 'no-context';
  return sessionsFor(owner).length >= PARKED_TILL_CAP ? 'cap' : owner;
}

/** For a button's look. That a sale is being stored must not show there at once: drawing it would hold the sale up. */
export function canPauseTill(): boolean {
  const owner = ownerOrRefusal();
  // "processing" passes for the button only; pauseLiveTill still refuses it.
  return typeof owner !== 'string' || owner === 'processing';
}

/** A rep's visit stays on the till, for the next sale there. */
export function pauseLiveTill({ customerName }: { customerName?: string | null } = {}): PauseResult {
  const owner = ownerOrRefusal();
  if (typeof owner === 'string') return { ok: false, reason: owner };
  const session = snapshotLiveTill(owner, customerName);
  // The session is stored before the cart is cleared, since clearing first would leave the sale in
  // neither place if storing threw an error.
  addSession(session);
  clearCart();
  closeTillPayment();
  return { ok: true, session };
}
