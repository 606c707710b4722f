import { useEffect, useRef } from 'react';
import { router, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { Page, Stack } from '#ui/index.ts';
import { REGISTER_ROUTE } from '../layout.ts';
import { useShortcut } from '../shortcuts/use-shortcut.ts';
import { CartActionsProvider, useCartActions } from './cart-actions.tsx';
import { CartLines } from './cart-lines.tsx';
import { CartCustomer, CartPay, CartTools } from './cart-parts.tsx';

function CartPage() {
  const goBack = useSafeBackHandler(REGISTER_ROUTE);
  const { showsReceipt } = useCartActions();
  const showedReceipt = useRef(false);
  useShortcut('clearSearchOrBack', goBack);
  // Once the receipt is put away, the next customer is served at the register.
  useEffect(() => {
    if (showedReceipt.current && !showsReceipt) router.replace(REGISTER_ROUTE);
    showedReceipt.current = showsReceipt;
  }, [showsReceipt]);
  return (
    <Page title="Cart" compact onBack={goBack} actions={<CartTools />} maxWidth={640} footer={<CartPay />}>
      <Stack gap="xs">
        <CartCustomer />
        <CartLines />
      </Stack>
    </Page>
  );
}

export function CartScreen() {
  return (
    <CartActionsProvider>
      <CartPage />
    </CartActionsProvider>
  );
}
