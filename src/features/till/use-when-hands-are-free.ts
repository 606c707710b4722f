import { useEffect, useState } from 'react';
import { debounce } from '#lib/async.ts';
import { useAddress } from '#platform/navigation.ts';
import { hasOpenLayer, isPageHeld, pageUncovered } from '#ui/index.ts';
import { CHECKOUT_ROUTE } from './layout.ts';

/** One dialog may close a moment before the next opens, as the payment does before its receipt. */
const BETWEEN_DIALOGS_MS = 100;

/** True once no payment, other dialog or half-filled page is open: money that is changing hands goes first. */
export function useWhenHandsAreFree(isWanted: boolean): boolean {
  const [isFree, setFree] = useState(false);
  const isAtCheckout = useAddress((address) => address.pathname === CHECKOUT_ROUTE);
  useEffect(() => {
    if (!isWanted) return setFree(false);
    if (isAtCheckout) return;
    const look = debounce(() => hasOpenLayer() || isPageHeld() || setFree(true), BETWEEN_DIALOGS_MS);
    look();
    const unsubscribe = pageUncovered.subscribe(look);
    return () => {
      look.cancel();
      unsubscribe();
    };
  }, [isWanted, isAtCheckout]);
  return isWanted && isFree;
}
