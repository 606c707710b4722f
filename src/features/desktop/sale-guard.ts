import { useEffect } from 'react';
import { useAddress } from '#platform/navigation.ts';
import { isDesktopHost } from '#platform/runtime.ts';
import { setPendingSaleGuard } from '#services/desktop/pending-sale.ts';
import { useCartStore } from '#stores/cart-store.ts';

/** Tells the quit check that a sale is open: while the cart has lines or a checkout screen is up. */
export function DesktopHostSaleGuard(): null {
  const hasLines = useCartStore((cart) => cart.items.length > 0);
  const isAtCheckout = useAddress((address) => address.pathname.includes('checkout'));
  useEffect(() => {
    if (!isDesktopHost()) return;
    setPendingSaleGuard(hasLines || isAtCheckout);
    return () => setPendingSaleGuard(false);
  }, [hasLines, isAtCheckout]);
  return null;
}
