import { router } from '#platform/navigation.ts';
import { showErrorToast, showInfoToast } from '#platform/toast.ts';
import { canPauseTill, type PauseRefusal, pauseLiveTill } from '#services/till/session/pause.ts';
import { useCartStore } from '#state/cart-store.ts';
import { PARKED_TILL_CAP, useParkedTillStore } from '#state/parked-till-store.ts';
import { IconButton, Tooltip } from '#ui/index.ts';
import { REGISTER_ROUTE } from '../layout.ts';
import { type ShortcutOptions, useShortcut } from '../shortcuts/use-shortcut.ts';
import { useCartCustomer } from './use-cart-customer.ts';

const REFUSALS: Partial<Record<PauseRefusal, string>> = {
  processing: 'Finish this payment before pausing.',
  cap: `Too many paused sales (${PARKED_TILL_CAP}). Resume or clear one first.`,
};

/** Parks the sale under its customer's name, and leaves the cashier at an empty register. */
export function usePauseTillAction() {
  const { customer } = useCartCustomer();
  const allowedByCart = useCartStore(canPauseTill);
  const allowedByParked = useParkedTillStore(canPauseTill);
  function pause() {
    const result = pauseLiveTill({ customerName: customer?.name });
    const refusal = result.ok ? undefined : REFUSALS[result.reason];
    if (result.ok) router.replace(REGISTER_ROUTE);
    if (refusal) showErrorToast(refusal);
    return result;
  }
  return { pause, enabled: allowedByCart && allowedByParked };
}

/**
 * A key can be hit by mistake, and the cart must not vanish without a word. A component of its own, so that what it
 * reads of the customer redraws nothing else.
 */
export function PauseTillKey(options: ShortcutOptions) {
  const { pause } = usePauseTillAction();
  useShortcut('pauseTill', () => pause().ok && showInfoToast('Sale paused.'), options);
  return null;
}

/**
 * With something to pause it only looks disabled: a cashier who can't pause should learn why. `paying` says that a payment
 * takes its time.
 */
export function PauseTillButton({ className, paying }: { className?: string; paying?: boolean }) {
  const { pause, enabled } = usePauseTillAction();
  const isEmpty = useCartStore((cart) => cart.items.length === 0);
  return (
    <Tooltip text="Pause this sale">
      <IconButton
        icon="pause-outline"
        label="Pause sale"
        aria-disabled={!enabled && isEmpty}
        className={className}
        style={enabled && !paying ? undefined : { opacity: 0.45 }}
        onPress={pause}
      />
    </Tooltip>
  );
}
