import { useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { useCartStore } from '#state/cart-store.ts';
import { sessionsFor, useParkedTillStore } from '#state/parked-till-store.ts';
import { cx, Icon, Pressable } from '#ui/index.ts';
import { later } from '#ui/later.tsx';
import styles from './register.module.css';

const PausedSalesSheet = later(async () => (await import('./paused-sales-sheet.tsx')).PausedSalesSheet, {
  needed: 'sale',
});

/** The sales that this cashier has waiting at this outlet. */
export function PausedSalesButton() {
  const userId = useCartStore((cart) => cart.userId);
  const storeId = useCartStore((cart) => cart.storeId);
  const sessions = useParkedTillStore(
    useShallow((tills) => sessionsFor(userId && storeId ? { userId, storeId } : null, tills)),
  );
  const [open, setOpen] = useState(false);
  return (
    <>
      <Pressable
        aria-label={`Paused sales, ${sessions.length}`}
        className={styles.paused}
        onPress={() => setOpen(true)}
      >
        <Icon name="pause-outline" />
        <span className={cx('num', sessions.length === 0 && 'wide-only')}>
          {sessions.length}
          <span className="wide-only"> paused</span>
        </span>
      </Pressable>
      {open && <PausedSalesSheet sessions={sessions} onClose={() => setOpen(false)} />}
    </>
  );
}
