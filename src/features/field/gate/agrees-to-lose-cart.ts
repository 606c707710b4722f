import { confirm } from '#platform/alerts.ts';
import { useCartStore } from '#state/cart-store.ts';

/** Ask before whatever ends the open visit: its cart goes with it. */
export async function agreesToLoseCart(): Promise<boolean> {
  const { activeVisit, items } = useCartStore.getState();
  if (!activeVisit || items.length === 0) return true;
  return confirm('A sale is open', 'What is in the cart has not been sold. Ending the visit empties it.', {
    confirmText: 'End visit',
    destructive: true,
  });
}
