/*
 * Tells navigation where an active stop leads, and keeps the outlet refusal flag: a refusal sets
 * it, entering an outlet or ending the session clears it.
 */
import { outletEntered, sessionEnded } from '#services/auth/hooks.ts';
import { salesRepsOutletRefused } from '#services/cloud/signals.ts';
import {
  flagSalesRepsOutletUnavailableFromApi,
  resetSalesRepsOutletUnavailableFromApi,
} from '#services/field/outlet-refusal.ts';
import { navigationHooks } from '#services/navigation/hooks.ts';
import { FIELD_SELL_HUB_HREF } from '#services/navigation/paths.ts';
import { isNamedStop } from '#services/till/checkout/field-sell-gate.ts';
import { useCartStore } from '#state/cart-store.ts';

export function wireField(): void {
  navigationHooks.hang({
    // Reads the cart at each call. Without an active visit the check gets an empty object instead
    // of null.
    activeStopHref: () => (isNamedStop(useCartStore.getState().activeVisit ?? {}) ? FIELD_SELL_HUB_HREF : null),
  });
  salesRepsOutletRefused.subscribe(flagSalesRepsOutletUnavailableFromApi);
  outletEntered.subscribe(resetSalesRepsOutletUnavailableFromApi);
  sessionEnded.subscribe(resetSalesRepsOutletUnavailableFromApi);
}
