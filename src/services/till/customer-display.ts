// The till's side of the second monitor. The desktop host owns the window and its page.

import { attempt, attemptSync } from '#lib/attempt.ts';
import { knownCurrency } from '#lib/money.ts';
import { createSignal } from '#lib/signal.ts';
import { firstText, isFlagOn, sumBy } from '#lib/values.ts';
import type { CustomerDisplayInfo, CustomerDisplayState } from '#platform/bridge/payloads.ts';
import { getDesktopHostApi } from '#platform/runtime.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { showWarningToast } from '#platform/toast.ts';
import { type AuthStoreState, useAuthStore } from '#state/auth-store.ts';
import { useCartStore } from '#state/cart-store.ts';
import { cartLineTotalCents } from './cart/totals.ts';

const TAG = '[CustomerDisplay]';
const ENABLED_KEY = 'customer-display-enabled';

const enabledChanged = createSignal<boolean>(TAG);
/**
 * Undefined until the setting is first read from storage; from then on this copy is what counts.
 */
let enabled: boolean | undefined;

export function isCustomerDisplayEnabled(): boolean {
  enabled ??= isFlagOn(attemptSync(TAG, () => keyValueStorage.getItem(ENABLED_KEY)));
  return enabled;
}

export const subscribeCustomerDisplayEnabled = enabledChanged.subscribe;

/**
 * The copy in memory changes first, so listeners that read the setting back see the new value, and
 * it holds for this run even if storing it fails. Off is stored by removing the key.
 */
function setEnabled(on: boolean): void {
  enabled = on;
  enabledChanged.emit(on);
  attemptSync(TAG, () => (on ? keyValueStorage.setItem(ENABLED_KEY, '1') : keyValueStorage.removeItem(ENABLED_KEY)));
}

export function isCustomerDisplaySupported(): boolean {
  const host = getDesktopHostApi();
  // Both functions are needed to switch the display on, so a host that has just one of them counts
  // as unsupported.
  return typeof host?.getCustomerDisplayInfo === 'function' && typeof host.openCustomerDisplay === 'function';
}

export const getCustomerDisplayInfo = async (): Promise<CustomerDisplayInfo | null> =>
  (await attempt(TAG, () => getDesktopHostApi()?.getCustomerDisplayInfo())) ?? null;

/**
 * Everything about the shop that the display shows. The mirror also compares this to decide
 * whether a change in the auth store matters, so a field added here is followed automatically.
 */
const shopOf = ({ selectedStore: store }: AuthStoreState) => ({
  storeName: firstText(store?.name) ?? 'Welcome',
  logoUrl: firstText(store?.logo_url),
  currencyCode: knownCurrency(store?.currency_code),
});

function currentState(): CustomerDisplayState {
  const items = useCartStore.getState().items.map((line) => ({
    name: line.name,
    quantity: line.selected_quantity,
    lineTotalCents: cartLineTotalCents(line),
    unitLabel: firstText(line.selected_uom_abbreviation, line.selected_uom_label),
  }));
  // Added up from the very line totals that are sent, so the list and the total on the display
  // agree. An empty cart gives 0 and the idle mode.
  const totalCents = sumBy(items, (item) => item.lineTotalCents);
  return { mode: items.length > 0 ? 'cart' : 'idle', ...shopOf(useAuthStore.getState()), items, totalCents };
}

/** True when it reached an open display. Never fails. */
export async function pushCustomerDisplayState(state = currentState()): Promise<boolean> {
  // The default state is built anew at each call, so a push carries the cart as it is at that
  // moment. No host, a failed call and a refusal all give false.
  return (await attempt(TAG, () => getDesktopHostApi()?.pushCustomerDisplayState(state)))?.ok === true;
}

type Switched = { info?: CustomerDisplayInfo | null } & ({ ok: true } | { ok: false; error: string });

/**
 * Switches the setting on only after the window has opened. An unsupported device returns before
 * the setting is touched; the later failures go through `refuse`, which turns it off, so the next
 * start does not try again.
 */
export async function enableCustomerDisplay(): Promise<Switched> {
  if (!isCustomerDisplaySupported()) {
    return { ok: false, error: 'Dual monitor is only available in the desktop or Android app.' };
  }
  const info = await getCustomerDisplayInfo();
  function refuse(error: string): Switched {
    setEnabled(false);
    return { ok: false, error, info };
  }
  // This also covers a failed query, where `info` is null.
  if (!info?.hasSecondary) return refuse('No second monitor detected. Connect a customer display and try again.');
  const opened = await attempt(TAG, () => getDesktopHostApi()?.openCustomerDisplay());
  if (!opened?.ok) return refuse(opened?.error || 'Could not open the customer display.');
  // Must come before the push below: from here on `mirror` passes on cart changes, so one made
  // while the push is under way is not missed.
  setEnabled(true);
  await pushCustomerDisplayState();
  return { ok: true, info };
}

export async function disableCustomerDisplay(): Promise<void> {
  // Turned off before the window closes, so cart changes in the meantime are no longer pushed to
  // it.
  setEnabled(false);
  await attempt(TAG, () => getDesktopHostApi()?.closeCustomerDisplay());
}

function mirror(): void {
  if (isCustomerDisplayEnabled()) void pushCustomerDisplayState();
}

function onMonitorLost(): void {
  // The warning comes first because it depends on the setting, which the next step turns off. If
  // the display was off already, the cashier is told nothing.
  if (isCustomerDisplayEnabled()) showWarningToast('Second monitor disconnected. Dual monitor turned off.');
  setEnabled(false);
}

let isInstalled = false;

/** Opens the display again if it was on, and keeps it up with the cart. Returns what stops that. */
export function installCustomerDisplayMirror(): () => void {
  // A second install gets a function that does nothing, so calling it can't stop the mirror that
  // is already running.
  if (isInstalled || !isCustomerDisplaySupported()) return () => {};
  isInstalled = true;
  // `shopOf` returns a new object each time, so the two states are compared as text. Other changes
  // in the auth store then cause no push.
  const shopKey = (auth: AuthStoreState) => JSON.stringify(shopOf(auth));
  const stops = [
    useCartStore.subscribe(mirror),
    useAuthStore.subscribe((now, before) => shopKey(now) !== shopKey(before) && mirror()),
    getDesktopHostApi()?.onCustomerDisplayUnavailable(onMonitorLost),
  ];
  // Not awaited, so start-up does not wait for the monitor. If it can't be opened, the cashier
  // sees why.
  if (isCustomerDisplayEnabled())
    void enableCustomerDisplay().then((result) => result.ok || showWarningToast(result.error));
  return () => {
    // Each one is stopped in its own attempt, so a failure does not leave the others subscribed.
    // The host may have given no function for its event, hence the optional call.
    for (const stop of stops) attemptSync(TAG, () => stop?.());
    isInstalled = false;
  };
}
