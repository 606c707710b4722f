import { useEffect, useRef } from 'react';
import { router, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { IconButton, Panel, ScreenWrapper } from '#ui/index.ts';
import { REGISTER_ROUTE } from '../layout.ts';
import { useScanToCart } from '../register/use-scan-to-cart.ts';
import { useShortcut } from '../shortcuts/use-shortcut.ts';
import { CartActionsProvider, useCartActions } from './cart-actions.tsx';
import { CartLines } from './cart-lines.tsx';
import { CartCustomer, CartPay, CartTools } from './cart-parts.tsx';
import styles from './cart-screen.module.css';

function CartPage() {
  const goBack = useSafeBackHandler(REGISTER_ROUTE);
  const { showsReceipt } = useCartActions();
  const showedReceipt = useRef(false);
  useShortcut('clearSearchOrBack', goBack);
  useScanToCart();
  // Once the receipt is put away, the next customer is served at the register.
  useEffect(() => {
    if (showedReceipt.current && !showsReceipt) router.replace(REGISTER_ROUTE);
    showedReceipt.current = showsReceipt;
  }, [showsReceipt]);
  return (
    <ScreenWrapper className={styles.screen}>
      <div className={styles.column}>
        <Panel
          title={
            <>
              <IconButton icon="arrow-back" label="Go back" iconSize={24} className={styles.back} onPress={goBack} />
              Cart
            </>
          }
          actions={<CartTools />}
          top={<CartCustomer />}
          footer={<CartPay />}
        >
          <CartLines />
        </Panel>
      </div>
    </ScreenWrapper>
  );
}

export function CartScreen() {
  return (
    <CartActionsProvider>
      <CartPage />
    </CartActionsProvider>
  );
}
