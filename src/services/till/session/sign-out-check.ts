/*
 * Counts what the signed-in cashier would lose by signing out, on the till and among paused and
 * interrupted sales, and asks before it goes. With no user or nothing to lose it resolves to true
 * without a dialog.
 */
import { counted } from '#lib/quantity.ts';
import { confirm } from '#platform/alerts.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { liveTillHasSale } from '#state/cart-store.ts';
import { useParkedTillStore } from '#state/parked-till-store.ts';

/** Signing out clears the cashier's sales at every outlet, so they are asked when they have any. */
export async function mayDropSalesAtSignOut(): Promise<boolean> {
  const { user } = useAuthStore.getState();
  const { sessions, interrupted } = useParkedTillStore.getState();
  const paused = [...sessions, ...interrupted].filter((till) => till.userId === user?.id).length;
  // Entries that don't apply are `false` and get filtered out, so ' and ' appears only between two
  // real losses.
  const lost = [liveTillHasSale() && 'the sale on the till', paused > 0 && counted(paused, 'paused sale')].filter(
    Boolean,
  );
  if (!user || lost.length === 0) return true;
  return confirm('Sale in progress', `Signing out clears ${lost.join(' and ')}.`, {
    confirmText: 'Clear and sign out',
    destructive: true,
  });
}
