/*
 * Shows the register's button for paused sales, with their count and how many have been paid for,
 * and opens the sheet that lists them. While a charge among them is unpaid, a timer keeps asking
 * for news; the counts are read again whenever chargesChanged reports. The sheet's code is loaded
 * through a dynamic import.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { SECOND_MS } from '#lib/time.ts';
import { chargesChanged } from '#services/sales/payments/online/open-charges.ts';
import { chargeOfSale, hearOfPausedSales } from '#services/till/cart/standing.ts';
import { useCartStore } from '#state/cart-store.ts';
import { type ParkedTillSession, sessionsFor, useParkedTillStore } from '#state/parked-till-store.ts';
import { cx, Icon, Pressable } from '#ui/index.ts';
import { later } from '#ui/later.tsx';
import styles from './register.module.css';

const PausedSalesSheet = later(async () => (await import('./paused-sales-sheet.tsx')).PausedSalesSheet, {
  needed: 'sale',
});

const ASK_EVERY_MS = 5 * SECOND_MS;

/** How many of these customers have paid meanwhile. */
function usePaidCount(sessions: readonly ParkedTillSession[]): number {
  // Sales without a charge drop out here. The array is new at each call, so the two store hooks
  // below hand React a boolean and a number made from it; the array itself as a snapshot would
  // look changed every time.
  const charges = () => sessions.flatMap(({ cart }) => chargeOfSale(cart.saleId) ?? []);
  const isWaiting = useSyncExternalStore(chargesChanged.subscribe, () => charges().some(({ paid }) => !paid));
  useEffect(() => {
    // Once nothing is unpaid the effect runs again, its cleanup stops the timer and no new one
    // starts.
    if (!isWaiting) return;
    const ask = () => void hearOfPausedSales(sessions.map(({ cart }) => cart.saleId));
    ask();
    const timer = setInterval(ask, ASK_EVERY_MS);
    return () => clearInterval(timer);
  }, [isWaiting, sessions]);
  return useSyncExternalStore(chargesChanged.subscribe, () => charges().filter(({ paid }) => paid).length);
}

/** The sales that this cashier has waiting at this outlet. */
export function PausedSalesButton() {
  const userId = useCartStore((cart) => cart.userId);
  const storeId = useCartStore((cart) => cart.storeId);
  // sessionsFor may build a new array, and useShallow keeps the former one while its entries are
  // the same. Otherwise the effect in usePaidCount, which depends on it, would restart its timer
  // and ask again.
  const sessions = useParkedTillStore(
    useShallow((tills) => sessionsFor(userId && storeId ? { userId, storeId } : null, tills)),
  );
  const [open, setOpen] = useState(false);
  const paid = usePaidCount(sessions);
  return (
    <>
      <Pressable
        aria-label={`Paused sales, ${sessions.length}`}
        aria-description={paid > 0 ? `${paid} paid` : undefined}
        className={cx(styles.paused, paid > 0 && styles.paid)}
        onPress={() => setOpen(true)}
      >
        <Icon name={paid > 0 ? 'checkmark' : 'pause-outline'} />
        <span className={cx('num', sessions.length === 0 && 'wide-only')}>
          <span className={cx(paid > 0 && 'wide-only')}>
            {sessions.length}
            <span className="wide-only"> paused</span>
          </span>
          {paid > 0 && (
            <>
              <span className="wide-only"> · </span>
              {paid} paid
            </>
          )}
        </span>
      </Pressable>
      {open && <PausedSalesSheet sessions={sessions} onClose={() => setOpen(false)} />}
    </>
  );
}
