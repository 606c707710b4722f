/*
 * Offers a switch for the second screen that keeps no state of its own. `isOn` is read from the
 * service through its subscription, so the switch moves when the service reports a change and
 * stays put when enabling fails.
 */
import { useSyncExternalStore } from 'react';
import { showWarningToast } from '#platform/toast.ts';
import {
  disableCustomerDisplay,
  enableCustomerDisplay,
  isCustomerDisplayEnabled,
  subscribeCustomerDisplayEnabled,
} from '#services/till/customer-display.ts';
import { Switch, useAction } from '#ui/index.ts';

/** For where `isCustomerDisplaySupported`. */
export function CustomerDisplaySwitch() {
  const isOn = useSyncExternalStore(subscribeCustomerDisplayEnabled, isCustomerDisplayEnabled);
  // Goes by `isOn` and ignores the value from the switch. A refusal comes back as a result with
  // `ok` false, and its text is shown as a warning.
  const { run } = useAction(async () => {
    if (isOn) return disableCustomerDisplay();
    const result = await enableCustomerDisplay();
    if (!result.ok) showWarningToast(result.error);
  });
  return (
    <Switch
      label="Dual monitor"
      hint="Show the customer the cart on a second screen"
      checked={isOn}
      onChange={() => void run()}
    />
  );
}
