import { useEffect } from 'react';
import { useLocation } from 'react-router';
import { isDesktopHost } from '#platform/runtime.ts';
import { setPendingSaleGuard } from '#services/desktop/pending-sale.ts';

/** A sale is open while the cart has lines or a checkout screen is up. */
export function useDesktopHostSaleGuard(cartLineCount: number): void {
  const { pathname } = useLocation();
  const saleIsOpen = cartLineCount > 0 || pathname.includes('checkout');
  useEffect(() => {
    if (isDesktopHost()) setPendingSaleGuard(saleIsOpen);
  }, [saleIsOpen]);
}
