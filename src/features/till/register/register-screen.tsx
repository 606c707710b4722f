/*
 * Lays out the register: the goods beside a cart sidebar when the till is split, or with a
 * floating cart bar when it is not. The provider wraps both sides, so that goods and cart share
 * the same cart actions.
 */
import { useState } from 'react';
import { useFieldRegisterGuard } from '#features/field/gate/use-field-register.ts';
import { router } from '#platform/navigation.ts';
import { ScreenWrapper } from '#ui/index.ts';
import { CartActionsProvider } from '../cart/cart-actions.tsx';
import { CartSidebar } from '../cart/cart-sidebar.tsx';
import { StoreFloatingCartBar } from '../cart/floating-cart-bar.tsx';
import { CART_ROUTE, useTillSplit } from '../layout.ts';
import { useShortcut } from '../shortcuts/use-shortcut.ts';
import { Goods } from './goods.tsx';
import styles from './register.module.css';

/** The register: the goods, and the sale that is being made of them. */
export function POSScreen() {
  useFieldRegisterGuard();
  const split = useTillSplit();
  const [collapsed, setCollapsed] = useState(false);
  // The shortcut unfolds the sidebar only if there is one and it is collapsed. In the other cases,
  // also beside an open sidebar, it goes to the cart's own page.
  useShortcut('openCart', () => (split && collapsed ? setCollapsed(false) : router.push(CART_ROUTE)));
  return (
    <CartActionsProvider>
      <ScreenWrapper>
        <div className={styles.register}>
          <Goods />
          {split ? (
            <CartSidebar collapsed={collapsed} onToggle={() => setCollapsed(!collapsed)} />
          ) : (
            <StoreFloatingCartBar />
          )}
        </div>
      </ScreenWrapper>
    </CartActionsProvider>
  );
}
