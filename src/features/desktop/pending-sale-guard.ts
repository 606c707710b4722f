import { useEffect } from 'react';
import { useAddress } from '#platform/navigation.ts';
import { setPendingSaleGuard } from '#services/desktop/pending-sale.ts';
import { useCartStore } from '#stores/cart-store.ts';

/** While the cart has lines or a checkout screen is up, a quit asks first and an update's reload waits. */
export function PendingSaleGuard(): null {
  const atCheckout = useAddress(({ pathname }) => pathname.includes('checkout'));
  const saleIsOpen = useCartStore((cart) => cart.items.length > 0) || atCheckout;
  useEffect(() => {
    setPendingSaleGuard(saleIsOpen);
    return () => setPendingSaleGuard(false);
  }, [saleIsOpen]);
  return null;
}
